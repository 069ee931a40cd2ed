#pragma once

#include <sstream>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "common/Log.h"
#include "qir/LayerVisitor.h"

namespace quiren {

struct CompilerOptions;

// Whether the extents of all operands and results are known when the network is compiled.
bool VerifyNoDynamicShape(const qir::Layer& layer);

// Decides for every layer of a graph whether a backend can run it, and says why not. A backend
// overrides the visits of the kinds that it knows:
//
//   void VisitReLULayer(const qir::ReLULayer& layer) override {
//     Report report(*this, layer);
//     if (rank > 4) report.Reject("rank {} is too high", rank);
//   }
class SupportChecker : public qir::GraphVisitor {
 public:
  SupportChecker(std::string_view backend, const CompilerOptions& options, const qir::Graph& graph,
                 bool keepReasons);

  // The verdict on one layer: supported until something is rejected. Recorded when it ends.
  class Report {
   public:
    Report(SupportChecker& checker, const qir::Layer& layer) : checker_(checker), layer_(layer) {}
    Report(const Report&) = delete;
    ~Report();

    template <typename... Args>
    void Reject(fmt::format_string<Args...> format, Args&&... args) {
      supported_ = false;
      if (checker_.keepReasons_) AddReason(fmt::vformat(format, fmt::make_format_args(args...)));
    }
    bool IsSupported() const { return supported_; }

   private:
    void AddReason(const std::string& text);

    SupportChecker& checker_;
    const qir::Layer& layer_;
    std::string reasons_;
    bool supported_ = true;
  };

  // One each layer, in the graph's order. Messages are only kept when reasons are, and empty for a
  // supported layer.
  const std::vector<bool>& GetVerdicts() const { return verdicts_; }
  const std::vector<std::string>& GetMessages() const { return messages_; }

  // Every kind without a visit of its own is unsupported.
  void VisitLayer(const qir::Layer& layer) override;

 protected:
  void MarkSupported(const qir::Layer& layer) { Report report(*this, layer); }
  // Whether this backend runs the layer that computes the tensor.
  bool IsTensorSupported(const qir::Tensor& tensor) const {
    return supportedTensors_.count(tensor.GetId()) != 0;
  }

  const CompilerOptions& options;

 private:
  std::string prefix_;
  bool keepReasons_;
  std::vector<bool> verdicts_;
  std::vector<std::string> messages_;
  std::unordered_set<uint64_t> supportedTensors_;
};

}  // namespace quiren
