#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "common/Log.h"
#include "qir/LayerVisitor.h"

namespace quiren {

struct CompilerOptions;

// Returns true if no operand or result of the layer has a dynamic extent.
bool VerifyNoDynamicShape(const qir::Layer& layer);

// Decides for every layer of a graph whether a backend can run it. Each backend derives a class
// that overrides visits: those of kinds or families of layers, or VisitLayer, which gets all
// others. A visit makes a Report, and rejects the layer if the backend can't run it:
//
//   void VisitReLULayer(const qir::ReLULayer& layer) override {
//     Report report(*this);
//     if (rank > 4) report.Reject("rank {} is too high", rank);
//   }
class SupportChecker : public qir::GraphVisitor {
 public:
  SupportChecker(std::string_view backend, const CompilerOptions& options, const qir::Graph& graph);

  // The verdict on the layer that is visited. The layer is supported unless it is rejected.
  class Report {
   public:
    explicit Report(SupportChecker& checker);
    Report(const Report&) = delete;

    template <typename... Args>
    void Reject(fmt::format_string<Args...> format, Args&&... args) {
      RejectSilently();
      AddReason(format, fmt::make_format_args(args...));
    }
    // Rejects the layer without a message.
    void RejectSilently() { checker_.verdicts_.back() = false; }
    // Rejects the layer with `reason` if `condition` is false. Returns `condition`.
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

  // Return a verdict and a message for each layer, in the order of the graph. The verdict is true
  // if the layer is supported. If not, the message holds a line for each reason that was given.
  const std::vector<bool>& GetVerdicts() const { return verdicts_; }
  const std::vector<std::string>& GetMessages() const { return messages_; }

  // Visits the layer, unless it is a ResizeLayer that computes only a part of the resized image.
  // Most backends would compute the whole image, so such a layer is rejected. A backend that
  // supports it must override this function.
  void Visit(const qir::Layer& layer) override;

  // Rejects the layer as unsupported. A layer gets here if the backend overrides neither the
  // function for its kind, such as VisitReLULayer, nor the one for its family, such as
  // VisitActivationBase. A backend can override VisitLayer, too.
  void VisitLayer(const qir::Layer& layer) override;

 protected:
  // Accepts the visited layer: the constructor of Report marks it as supported. A backend calls
  // this function for kinds of layers that it can run with any operands and parameters.
  void MarkSupported() { Report report(*this); }

  const CompilerOptions& options;

 private:
  std::string prefix_;  // begins each line of the messages
  std::vector<bool> verdicts_;
  std::vector<std::string> messages_;
};

}  // namespace quiren
