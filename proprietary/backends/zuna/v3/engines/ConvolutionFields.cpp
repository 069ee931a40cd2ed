#include "proprietary/backends/zuna/v3/engines/ConvolutionFields.h"

namespace mlir::zuna::V3_0 {

using quiren::zuna3::DataFormat;

quiren::NNSize GetPixelsAtOnce(ConvWeightMode mode) {
  if (mode == ConvWeightMode::WgtOC4) return {2, 2};
  if (mode == ConvWeightMode::WgtOC8) return {2, 1};
  return {1, 1};
}

uint32_t GetInputMode(quiren::qir::DataType input, quiren::qir::DataType filter) {
  const uint32_t inputCode = GetTypeCode(input);
  if (inputCode == static_cast<uint32_t>(DataFormat::k16) &&
      GetTypeCode(filter) == static_cast<uint32_t>(DataFormat::kSymmetric8)) {
    return static_cast<uint32_t>(DataFormat::k16With8BitFilter);
  }
  return inputCode;
}

// Returns the number by which commands tell the layout of a filter. For most filters, it says how
// many outputs each of the engine's 16 lanes computes at a time.
uint32_t GetWeightModeCode(ConvWeightMode mode) {
  enum : uint32_t { kOneOutput, kTwoOutputs, kFourOutputs, kDepthwise };
  switch (mode) {
    case ConvWeightMode::Wgt2OC:
      return kTwoOutputs;
    case ConvWeightMode::Wgt4OC:
    case ConvWeightMode::WgtFCBatch1248:
    case ConvWeightMode::WgtFCActZeroSkip:
      return kFourOutputs;
    case ConvWeightMode::WgtDW:
      return kDepthwise;
    default:
      return kOneOutput;
  }
}

uint32_t GetBufferMode(int64_t workMode) {
  // These two modes have other numbers in commands than in annotations.
  constexpr int64_t kOneTileAtATime = 3, kLayersOf3D = 4;
  if (workMode == kOneTileAtATime) return 0;
  return workMode == kLayersOf3D ? 3 : workMode;
}

quiren::NNSize GetSteps(ConvOp convolution) {
  return IsDilated(convolution) ? convolution.getDilationRate() : convolution.getStride();
}

// Reports an error on `op` if the engines don't support this stride or dilation. `direction` is the
// word for its axis in the message.
static LogicalResult CheckStep(Operation* op, uint32_t step, bool isDilated, StringRef direction) {
  const bool isSupported =
      step == 1 || step == 2 || step == 4 || step == 8 || (step == 3 && !isDilated);
  if (isSupported) return success();
  return op->emitError(isDilated ? "dilated rate " : "stride ")
         << direction << " '" << step << "' is unsupported.";
}

LogicalResult CheckSteps(ConvOp convolution, Operation* op, StringRef horizontal) {
  const quiren::NNSize steps = GetSteps(convolution);
  const bool isDilated = IsDilated(convolution);
  // Check width and height before returning, so that each error is reported.
  const LogicalResult width = CheckStep(op, steps.width, isDilated, horizontal);
  const LogicalResult height = CheckStep(op, steps.height, isDilated, "height");
  return success(succeeded(width) && succeeded(height));
}

}  // namespace mlir::zuna::V3_0
