#pragma once

#include <optional>

#include "qir/Rewrite.h"
#include "qir/SupportChecker.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna {

// Whether engines reach all elements of such a tensor. Its pixels may have to begin at multiples of
// 16 bytes, and where they lie in the buffer is said in 31 bits.
bool IsReachable(const qir::Shape& shape);

// The verdict on a layer, with the rules that generations and many kinds have in common. Those that
// answer something say whether the layer keeps them.
class LayerReport : public SupportChecker::Report {
 public:
  LayerReport(SupportChecker& checker, const CompilerOptions& compilerOptions,
              const qir::Layer& layer);

  const qir::Layer& layer;
  const qir::Shape& in;   // the first operand
  const qir::Shape& out;  // the first result
  const CompilerOptions& options;

  void NeedRank();
  void NeedSoundQuantisation();
  // A caller may claim any extents for a result. Those that follow must be the stated ones.
  void NeedStatedExtents();

  void NeedSameBitWidth();
  // On each side less than a command's field holds.
  void NeedSmallPadding(const NNPadding& padding);
  // But for symmetric against asymmetric quantisation.
  void NeedSameElementType();
  // Of the first operand, as rows of whole channels.
  void NeedCountableRows();
  void NeedReachable(const qir::Tensor& tensor);

  // What the layer becomes: no layers when it stays as it is, nothing when it can't run.
  const std::optional<qir::Expansion>& GetExpansion();

 protected:
  ~LayerReport() = default;
  // Results and operands.
  std::vector<const qir::Tensor*> GetTensors() const;
  virtual std::optional<qir::Expansion> Expand(qir::Context& context,
                                               qir::Layer& expanded) const = 0;

 private:
  qir::Context context_;                                    // of the expansion
  std::optional<std::optional<qir::Expansion>> expansion_;  // once somebody asks
};

}  // namespace quiren::zuna
