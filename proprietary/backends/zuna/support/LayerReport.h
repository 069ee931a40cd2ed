#pragma once

#include <optional>

#include "qir/Rewrite.h"
#include "qir/SupportChecker.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna {

// Returns whether the engines can address all elements of a tensor with this shape. They hold
// offsets in 31 bits, and each pixel may have to begin at a multiple of 16 bytes. Returns false if
// an extent is dynamic.
bool IsAddressable(const qir::Shape& shape);

// Collects the reasons why the accelerator can't run a layer. Each function named Need... checks a
// rule that applies to many kinds of layers, on all ZUNA generations, and records a reason if the
// layer breaks it.
class LayerReport : public SupportChecker::Report {
 public:
  LayerReport(SupportChecker& checker, const CompilerOptions& compilerOptions,
              const qir::Layer& layer);

  const qir::Layer& layer;
  const qir::Shape& input;   // the first operand
  const qir::Shape& output;  // the first result
  const CompilerOptions& options;

  void NeedRank();
  void NeedSoundQuantisation();
  // The extents that the model states for the results must fit the operands. Leaves out extents
  // that other rules check, such as the height of a convolution's result.
  void NeedStatedExtents();

  // The first result must have as many bits per element as each operand.
  void NeedSameBitWidth();
  // The padding on each side must fit into the four bits that a command has for it.
  void NeedSmallPadding(const NNPadding& padding);
  // The first operand and the first result must have the same element type. One may be quantised
  // symmetrically, the other one asymmetrically.
  void NeedSameElementType();
  // The first operand must have a known number of rows, at most 65,535 in the whole batch. A row
  // has the elements along the last axis, that is, the channels of one pixel.
  void NeedCountableRows();
  // The engines must be able to address all elements of the tensor, see IsAddressable.
  void NeedAddressable(const qir::Tensor& tensor);

  // Returns the simpler layers that the layer is replaced by: none if it stays as it is, and
  // std::nullopt if it must be replaced, and can't be.
  const std::optional<qir::Expansion>& GetExpansion();
  // Returns whether GetExpansion returns a value. If it doesn't, rejects the layer for `reason`,
  // and for the errors that tell more about it.
  bool NeedExpansion(std::string_view reason);

 protected:
  ~LayerReport() = default;
  // Returns all results of the layer, then all operands that aren't nullptr. If the layer has no
  // value for an optional operand, the list can have a tensor of the type Invalid for it.
  std::vector<const qir::Tensor*> GetTensors() const;
  // Computes what GetExpansion returns. Each generation has its own rewrites for that.
  virtual std::optional<qir::Expansion> Expand(qir::Context& context,
                                               qir::Layer& expanded) const = 0;

 private:
  void RejectFor(std::string_view reason, llvm::ArrayRef<std::string> errors);

  qir::Context context_;  // owns the layers of the expansion
  // What GetExpansion returns. The outer optional is empty until its first call.
  std::optional<std::optional<qir::Expansion>> expansion_;
  std::vector<std::string> expansionErrors_;  // the errors that Expand has tried to log
};

}  // namespace quiren::zuna
