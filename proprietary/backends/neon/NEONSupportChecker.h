#pragma once

#include "proprietary/backends/neon/DriverLibrary.h"
#include "proprietary/backends/neon/LayerReport.h"

namespace quiren::neon {

// Whether the driver library can run a layer. Its own answer goes by operation and types alone; the
// rules here look at the rest, so that what they let through also prepares and runs.
class NEONSupportChecker : public SupportChecker {
 public:
  NEONSupportChecker(const CompilerOptions& compilerOptions, const qir::Graph& checkedGraph,
                     const NeonDriverLibrary& library);
  ~NEONSupportChecker() override { library_.DriverDelete(driver_); }

  // Layers whose result is like their one operand.
  void VisitLayer(const qir::Layer& layer) override;
  void VisitPool2DBase(const qir::Pool2DBase& layer) override;  // in WindowRules.cpp
  void VisitOutputLayer(const qir::OutputLayer&) override { MarkSupported(); }

 private:
  // Kinds with rules of their own, which only look at known shapes.
#define X(name)                                         \
  void Visit##name(const qir::name& layer) override {   \
    LayerReport report(*this, layer);                   \
    if (report.NeedKnownShapes()) Check(layer, report); \
  }                                                     \
  void Check(const qir::name& layer, LayerReport& report);
  X(PReluLayer)
  X(SoftMaxLayer)
  X(ArgMinMaxBase)
  X(BatchToSpaceLayer)
  X(SpaceToBatchLayer)
  X(ConcatLayer)
  X(DepthToSpaceLayer)
  X(SpaceToDepthLayer)
  X(ElementWiseBase)
  X(ComparisonBase)
  X(LogicalBinaryBase)
  X(DequantizeLayer)
  X(QuantizeLayer)
  X(ReshapeLayer)
  X(L2NormLayer)
  X(InstanceNormLayer)
  X(LSTMLayer)
  X(QLSTMLayer)
  X(PadLayer)
  X(MeanLayer)
  X(ResizeLayer)
  X(StridedSliceLayer)
  X(TransposeLayer)
  // In WindowRules.cpp.
  X(Conv2DLayer)
  X(DepthwiseConv2DLayer)
  X(GroupConv2DLayer)
  X(TransposeConv2DLayer)
  X(FullyConnectedLayer)
#undef X

  // The last rule of every layer. Without an operation the driver is asked for one that it can't
  // have.
  void AskDriver(const qir::Layer& layer, LayerReport& report);
  void AskDriver(const qir::Layer& layer, LayerReport& report,
                 const std::optional<NeonParameterBlock>& operation);

  // What layers of two operands end with: these broadcast to the result.
  void CheckOperands(const qir::TwoOperandLayer& layer, LayerReport& report);

  const NeonDriverLibrary& library_;
  NeonDriver* driver_;
};

}  // namespace quiren::neon
