#pragma once

#include "proprietary/backends/kipu/OperationLibraries.h"
#include "qir/SupportChecker.h"

namespace quiren::kipu {

// Decides which layers can run on the KIPU, mostly by asking the operation libraries.
class QirConverter : public SupportChecker {
 public:
  // All arguments must outlive this object.
  QirConverter(const CompilerOptions& compilerOptions, const qir::Graph& graph,
               const KipuOpRegistrationTable& operations)
      : SupportChecker("KIPU", compilerOptions, graph), operations_(operations) {}

  void VisitLayer(const qir::Layer& layer) override;
  // Outputs and semaphores need no operation.
  void VisitOutputLayer(const qir::OutputLayer&) override { MarkSupported(); }
  void VisitWaitLayer(const qir::WaitLayer&) override { MarkSupported(); }
  void VisitWakeLayer(const qir::WakeLayer&) override { MarkSupported(); }

 private:
  const KipuOpRegistrationTable& operations_;
  qir::Context context_;  // owns the constants that ConvertLayer makes
};

}  // namespace quiren::kipu
