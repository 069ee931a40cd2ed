#include "qir/SupportChecker.h"

#include <algorithm>

#include "qir/LayerQueries.h"

namespace quiren {

bool VerifyNoDynamicShape(const qir::Layer& layer) {
  const auto isDynamic = [](const qir::Tensor& tensor) { return tensor.shape.IsDynamic(); };
  return std::ranges::none_of(layer.GetOutputs(), isDynamic) &&
         std::ranges::none_of(layer.GetInputs(), [&](const qir::InputLink& input) {
           return input.Get() && isDynamic(*input.Get());
         });
}

SupportChecker::SupportChecker(std::string_view backend, const CompilerOptions& compilerOptions,
                               const qir::Graph& graph)
    : GraphVisitor(graph), options(compilerOptions), prefix_(fmt::format(" ├ {}: ", backend)) {}

SupportChecker::Report::Report(SupportChecker& checker) : checker_(checker) {
  checker_.verdicts_.push_back(true);
  checker_.messages_.emplace_back();
}

void SupportChecker::Report::AddReason(fmt::string_view format, fmt::format_args args) {
  std::string& reasons = checker_.messages_.back();
  reasons += checker_.prefix_;
  fmt::vformat_to(std::back_inserter(reasons), format, args);
  reasons += '\n';
}

void SupportChecker::Visit(const qir::Layer& layer) {
  if (!HasResizeParameter(layer)) return GraphVisitor::Visit(layer);
  Report(*this).Reject("makes only a part of a resized picture");
}

void SupportChecker::VisitLayer(const qir::Layer&) {
  Report(*this).Reject("unsupported operation");
}

}  // namespace quiren
