#pragma once

#include "proprietary/backends/kipu/OperationLibraries.h"
#include "qir/SupportChecker.h"

namespace quiren::kipu {

// Which layers the KIPU's operation libraries take.
class QirConverter : public SupportChecker {
 public:
  // The operations outlive it.
  QirConverter(const CompilerOptions& compilerOptions, const qir::Graph& graph,
               const KipuOpRegistrationTable& operations)
      : SupportChecker("KIPU", compilerOptions, graph), operations_(operations) {}

  void VisitLayer(const qir::Layer& layer) override;
  // These compute nothing.
  void VisitOutputLayer(const qir::OutputLayer&) override { MarkSupported(); }
  void VisitWaitLayer(const qir::WaitLayer&) override { MarkSupported(); }
  void VisitWakeLayer(const qir::WakeLayer&) override { MarkSupported(); }

 private:
  const KipuOpRegistrationTable& operations_;
  qir::Context context_;  // of constants in descriptions
};

}  // namespace quiren::kipu
