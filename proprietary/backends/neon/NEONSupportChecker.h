#pragma once

#include "proprietary/backends/neon/DriverLibrary.h"
#include "proprietary/backends/neon/LayerReport.h"

namespace quiren::neon {

// Decides which layers the driver library can run. The library itself can be asked, but its answer
// depends only on the operation and the data types. The rules here also check shapes, parameters
// and constants.
class NEONSupportChecker : public SupportChecker {
 public:
  NEONSupportChecker(const CompilerOptions& compilerOptions, const qir::Graph& checkedGraph,
                     const NeonDriverLibrary& library);
  ~NEONSupportChecker() override { library_.DriverDelete(driver_); }

  // Checks layers with one input and an output of the same shape and type, such as activations.
  // Rejects the kinds of layers for which this class has no rules.
  void VisitLayer(const qir::Layer& layer) override;
  void VisitPool2DBase(const qir::Pool2DBase& layer) override;  // in WindowRules.cpp
  void VisitOutputLayer(const qir::OutputLayer&) override { MarkSupported(); }

 private:
  // For each of these kinds of layers, Visit rejects dynamic shapes, and Check has the other rules.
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
  // The functions Check for these kinds are in WindowRules.cpp.
  X(Conv2DLayer)
  X(DepthwiseConv2DLayer)
  X(GroupConv2DLayer)
  X(TransposeConv2DLayer)
  X(FullyConnectedLayer)
#undef X

  // Returns whether the driver library has a kernel for `operation` and the data types of the
  // layer's inputs and outputs. `operation` is std::nullopt if MakeOperation has none for the
  // layer.
  bool HasKernel(const qir::Layer& layer, const std::optional<NeonParameterBlock>& operation) const;

  // Rejects the layer if the driver library has no kernel for it, or can't compute with its scales
  // and zero points. Called after the layer's other rules have been checked. `operation` is
  // std::nullopt if MakeOperation has none for the layer.
  void AskDriver(const qir::Layer& layer, LayerReport& report);
  void AskDriver(const qir::Layer& layer, LayerReport& report,
                 const std::optional<NeonParameterBlock>& operation);

  // Checks that the two operands can be broadcast to the shape of the output, then asks the driver.
  void CheckOperands(const qir::TwoOperandLayer& layer, LayerReport& report);

  const NeonDriverLibrary& library_;
  NeonDriver* driver_;
};

}  // namespace quiren::neon
