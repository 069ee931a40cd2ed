#pragma once

#include <string>
#include <string_view>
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
//     Report report(*this);
//     if (rank > 4) report.Reject("rank {} is too high", rank);
//   }
class SupportChecker : public qir::GraphVisitor {
 public:
  SupportChecker(std::string_view backend, const CompilerOptions& options, const qir::Graph& graph);

  // The verdict on the layer that is visited: supported until something is rejected.
  class Report {
   public:
    explicit Report(SupportChecker& checker);
    Report(const Report&) = delete;

    template <typename... Args>
    void Reject(fmt::format_string<Args...> format, Args&&... args) {
      RejectSilently();
      AddReason(format, fmt::make_format_args(args...));
    }
    void RejectSilently() { checker_.verdicts_.back() = false; }
    // Rejects the layer when the condition doesn't hold, and answers whether it does.
    template <typename... Args>
    bool Need(bool condition, fmt::format_string<Args...> reason, Args&&... args) {
      if (!condition) Reject(reason, std::forward<Args>(args)...);
      return condition;
    }
    bool IsSupported() const { return checker_.verdicts_.back(); }

   private:
    void AddReason(fmt::string_view format, fmt::format_args args);

    SupportChecker& checker_;
  };

  // One each layer, in the graph's order. The messages of supported layers are empty.
  const std::vector<bool>& GetVerdicts() const { return verdicts_; }
  const std::vector<std::string>& GetMessages() const { return messages_; }

  // Refuses what makes only a part of a resized picture: all accelerators but one would take it for
  // the whole.
  void Visit(const qir::Layer& layer) override;

  // Every kind without a visit of its own is unsupported.
  void VisitLayer(const qir::Layer& layer) override;

 protected:
  void MarkSupported() { Report report(*this); }

  const CompilerOptions& options;

 private:
  std::string prefix_;
  std::vector<bool> verdicts_;
  std::vector<std::string> messages_;
};

}  // namespace quiren
