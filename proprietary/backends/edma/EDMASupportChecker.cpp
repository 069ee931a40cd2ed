#include "proprietary/backends/edma/EDMASupportChecker.h"

#include <sstream>

#include "common/HwConfig.h"
#include "proprietary/backends/edma/ImageCopy.h"
#include "qir/Dump.h"

namespace quiren::edma::V3_0 {
namespace {

using namespace qir;

using Report = SupportChecker::Report;

std::vector<const Tensor*> GetOutputs(const Layer& layer) {
  std::vector<const Tensor*> outputs;
  for (const OpResult& output : layer.GetOutputs()) outputs.push_back(&output);
  return outputs;
}

// The functions below check rules that several kinds of layers have in common. If the layer breaks
// a rule, they reject it and add the reason to the report.

bool CheckRank(std::string_view side, llvm::ArrayRef<const Tensor*> tensors, Report& report) {
  constexpr uint32_t kMaxRank = 4;
  const auto fits = [](const Tensor* tensor) { return tensor->shape.GetRank() <= kMaxRank; };
  return report.Need(llvm::all_of(tensors, fits),
                     "the rank of {} tensor should be in range [0, {}]", side, kMaxRank);
}

// Checks that each extent, multiplied by the size of an element, fits a field of a descriptor.
void CheckExtents(std::string_view side, llvm::ArrayRef<const Tensor*> tensors, Report& report) {
  for (const Tensor* tensor : tensors) {
    const uint64_t size = GetDataTypeSize(tensor->shape.type);
    const auto fits = [&](uint32_t extent) { return extent * size <= kMaxCount; };
    if (llvm::all_of(tensor->shape.extents(), fits)) continue;
    std::ostringstream text;
    PrintTensor(text, *tensor);
    report.Reject("supported Dimensions (in bytes) of {} tensor {} should be in range [0, {}]",
                  side, text.str(), kMaxCount);
  }
}

// Checks the rules that hold for every kind of layer: few dimensions, known shapes, extents that a
// descriptor can hold, and an input that isn't constant. With `isFrame`, for layers that compress
// images or decompress them, extents aren't limited. Returns false if the layer breaks a rule;
// `report` then has the reason.
bool CheckOperands(const Layer& layer, Report& report, bool isFrame = false) {
  const auto inputs = layer.GetInputTensors();
  const std::vector<const Tensor*> outputs = GetOutputs(layer);
  const std::vector<const Tensor*> operands(inputs.begin(), inputs.end());
  if (CheckRank("input", operands, report)) CheckRank("output", outputs, report);

  // All extents must be known already.
  for (const Tensor* tensor : operands) {
    report.Need(!tensor->shape.IsDynamic(),
                "!use.GetDefTensor()->GetShape().IsDynamic() Dynamic shape not supported.");
  }
  for (const Tensor* tensor : outputs) {
    report.Need(!tensor->shape.IsDynamic(),
                "!result.GetShape().IsDynamic() Dynamic shape not supported.");
  }

  // Extents must fit the fields of a descriptor, unless the layer works on a frame.
  if (!isFrame) {
    CheckExtents("input", operands, report);
    CheckExtents("output", outputs, report);
  }

  // A layer that reads nothing but constants isn't supported.
  const auto isConstant = [](const Tensor* tensor) { return tensor->IsConstant(); };
  report.Need(!llvm::all_of(operands, isConstant),
              "hasNonConstant Do not support all inputs are constant.");
  return report.IsSupported();
}

// Checks that the tensor has a batch of 1.
void CheckBatch(std::string_view what, const Tensor& tensor, Report& report) {
  const uint32_t batch = NormalizeTo4D(tensor.shape)[Dimensions::N];
  report.Need(batch == 1, "{} ({})", what, batch);
}

// Checks that the chip has ZUNA 3.0: only there, EDMA 3.0 has all of its features.
void CheckAdvancedFeatures(std::string_view operation, Report& report) {
  report.Need(HwConfig::HasZuna30(), "IsEDMA_3_0AdvancedFeatureSupported() {} is not supported",
              operation);
}

void CheckNormalizedInput(const Layer& layer, Report& report) {
  report.Need(layer.GetInput(0)->shape.GetRank() == 4,
              "inputShape.IsNormalized() Input shape must be normalized to 4D");
}
void CheckNormalizedOutput(const Layer& layer, Report& report) {
  report.Need(layer.GetOutput()->shape.GetRank() == 4,
              "outputShape.IsNormalized() Output shape must be normalized to 4D");
}

void CheckElementSize(std::string_view side, const Tensor& tensor, uint32_t expected,
                      Report& report) {
  const uint32_t size = GetDataTypeSize(tensor.shape.type);
  report.Need(size == expected, "{} element size ({})", side, size);
}

// Checks a DepthToSpaceLayer or a SpaceToDepthLayer. It is only supported if it turns pixels with
// four channels into squares of 2 x 2 pixels with one channel, or back.
template <typename T>
void CheckBlocks(const T& layer, std::string_view name, uint32_t inputChannels,
                 uint32_t outputChannels, Report& report) {
  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  CheckAdvancedFeatures(name, report);
  report.Need(layer.blockSize == 2, "block size ({})", layer.blockSize);
  CheckNormalizedInput(layer, report);
  CheckNormalizedOutput(layer, report);
  CheckBatch("batch", *layer.GetInput(0), report);
  report.Need(input.Back() == inputChannels && output.Back() == outputChannels,
              "inputShape.GetSizeOf(Index::C) == {0} && outputShape.GetSizeOf(Index::C) == {1} "
              "support {0}c -> {1}c only",
              inputChannels, outputChannels);
  const uint32_t size = GetDataTypeSize(input.type);
  report.Need(size == 1 || size == 2, "elemSize == 1 || elemSize == 2 support 8 or 16 bits only");

  // A row with four channels must fit a field of a descriptor.
  const Shape& wideSide = inputChannels == 4 ? input : output;
  const uint64_t rowSize = 4ull * NormalizeTo4D(wideSide)[Dimensions::W] * size;
  report.Need(rowSize <= kMaxCount, "rows of {} bytes are too long", rowSize);
}

// Checks a conversion between the image of a camera's sensor and `pixels`, an image with four
// channels of two bytes. The samples of the sensor have 10 or 12 bits and are packed without gaps.
template <typename T>
void CheckBayer(const T& layer, std::string_view side, const Tensor& pixels,
                std::string_view pitchName, const Pitch& bayerPitch, Report& report) {
  CheckElementSize(side, pixels, /*expected=*/2, report);
  CheckBatch("input batch", *layer.GetInput(0), report);
  CheckBatch("output batch", *layer.GetOutput(), report);

  // The sensor has two samples for each pixel of a row. Such a row must begin and end with a whole
  // byte, so count in bits.
  const uint64_t bits = layer.mode == decltype(layer.mode)::kBayer10 ? 10 : 12;
  const Dimensions dims = NormalizeTo4D(pixels.shape);
  const uint64_t size = 2 * bits * dims[Dimensions::W], offset = 2 * bits * layer.offset.width;
  report.Need(size % 8 == 0, "bayer size % 8 ({})", size % 8);
  report.Need(offset % 8 == 0, "bayer offset % 8 ({})", offset % 8);
  report.Need((size + offset) / 8 <= uint64_t{bayerPitch.w} * bayerPitch.c &&
                  2 * (uint64_t{dims[Dimensions::H]} + layer.offset.height) <= bayerPitch.h,
              "((bayerSizeW + bayerOffsetW) / kBitsPerByte) <= qir.{}().GetWidthPitch() "
              "Invalid bayer pitch",
              pitchName);

  constexpr uint64_t kPixelSize = 8;  // four channels of two bytes
  const uint64_t rowSize = kPixelSize * dims[Dimensions::W];
  report.Need(rowSize <= kMaxCount, "rows of {} bytes are too long", rowSize);
}

}  // namespace

void EDMASupportChecker::VisitDepthToSpaceLayer(const DepthToSpaceLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report)) return;
  CheckBlocks(layer, "DepthToSpace", /*inputChannels=*/4, /*outputChannels=*/1, report);
}

void EDMASupportChecker::VisitSpaceToDepthLayer(const SpaceToDepthLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report)) return;
  CheckBlocks(layer, "SpaceToDepth", /*inputChannels=*/1, /*outputChannels=*/4, report);
}

// Checks a layer that copies each of its inputs to a place in the output. The engine can only copy
// inputs as they are, without gaps between their elements.
void EDMASupportChecker::VisitStoreLayer(const StoreLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report)) return;
  CheckBatch("output batch", *layer.GetOutput(), report);
  const size_t inputs = layer.GetNumInputs();
  // `offsets` and `pitchMultipliers` must have an entry for each input.
  if (layer.offsets.size() != inputs || layer.pitchMultipliers.size() != inputs) {
    return report.Reject("every input needs its place");
  }
  for (uint32_t i = 0; i < inputs; ++i) {
    CheckBatch("batch", *layer.GetInput(i), report);
    report.Need(layer.pitchMultipliers[i] == NNMultiplier{},
                "pitchMultiplier == expectPitchMultiplier unsupported pitch multiplier");
  }
}

// Checks a layer that copies a part of its input. The position of this part must be constant, and
// the part must lie inside the input.
void EDMASupportChecker::VisitSliceLayer(const SliceLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report)) return;
  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  report.Need(output.GetRank() >= 1, "rank ({})", output.GetRank());
  constexpr uint32_t kBegin = 1;  // the operand with the first index in each dimension
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(kBegin));
  report.Need(begin.size() == input.GetRank(), "begin must be constant");
  for (const int32_t value : begin) report.Need(value >= 0, "begin ({})", value);

  // The part must lie inside the input.
  if (begin.size() == input.size() && output.size() == input.size()) {
    for (size_t i = 0; i < input.size(); ++i) {
      report.Need(int64_t{begin[i]} + output[i] <= input[i], "{} elements from {} on, of {}",
                  output[i], begin[i], input[i]);
    }
  }

  // Elements are copied as they are.
  report.Need(input.type == output.type && HasSameQuantization(input, output),
              "a slice keeps its type and quantisation");
  CheckBatch("input batch", *layer.GetInput(0), report);
  CheckBatch("output batch", *layer.GetOutput(), report);
}

void EDMASupportChecker::VisitCastLayer(const CastLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report)) return;
  const DataType from = layer.GetInput(0)->shape.type, to = layer.GetOutput()->shape.type;
  const bool converts = (from == DataType::Float16 && to == DataType::Float32) ||
                        (from == DataType::Float32 && to == DataType::Float16);
  report.Need(converts,
              "CheckConversion(srcType, dstType) Unsupported data type conversion: {} -> {}.",
              GetBaseTypeName(from), GetBaseTypeName(to));
}

void EDMASupportChecker::VisitRelayoutLayer(const RelayoutLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report)) return;
  report.Reject("false RelayoutLayer should be inserted after compile stage");
}

// Checks a layer that compresses an RGBA image into a frame. The image must have 8-bit channels,
// and begin at a column of the frame that is a multiple of 32.
void EDMASupportChecker::VisitAfbcCompressLayer(const AfbcCompressLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report, /*isFrame=*/true)) return;
  const Tensor& input = *layer.GetInput(0);
  CheckAdvancedFeatures("AFBC compress", report);
  CheckNormalizedInput(layer, report);
  CheckBatch("batch", input, report);
  CheckElementSize("input", input, /*expected=*/1, report);
  report.Need(layer.mode == AfbcCompressMode::kRGBA,
              "qir.GetMode() == qir::AfbcCompressLayer::Mode::RGBA2ZFBC "
              "Compress mode {} is not supported",
              layer.mode);
  constexpr uint32_t kOffsetAlignment = 32;  // in pixels
  report.Need(layer.offset.width % kOffsetAlignment == 0,
              "qir.GetOffset().width % 32 == 0 Invalid offset {}", layer.offset);
}

// Checks a layer that decompresses an image from a frame. The pixels must get three or four 8-bit
// channels.
void EDMASupportChecker::VisitAfbcDecompressLayer(const AfbcDecompressLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report, /*isFrame=*/true)) return;
  const Tensor& output = *layer.GetOutput();
  CheckAdvancedFeatures("AFBC decompress", report);
  CheckNormalizedOutput(layer, report);
  CheckBatch("batch", output, report);
  CheckElementSize("output", output, /*expected=*/1, report);
  report.Need(layer.mode == AfbcDecompressMode::kRGB || layer.mode == AfbcDecompressMode::kRGBA,
              "qir.GetMode() == qir::AfbcDecompressLayer::Mode::ZFBC2RGBA || "
              "qir.GetMode() == qir::AfbcDecompressLayer::Mode::ZFBC2RGB "
              "Decompress mode {} is not supported",
              layer.mode);
}

void EDMASupportChecker::VisitBayerToRGBLayer(const BayerToRGBLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report)) return;
  CheckBayer(layer, "output", *layer.GetOutput(), "GetInputPitch", layer.inputPitch, report);
}

void EDMASupportChecker::VisitRGBToBayerLayer(const RGBToBayerLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report)) return;
  CheckBayer(layer, "input", *layer.GetInput(0), "GetOutputPitch", layer.outputPitch, report);
}

}  // namespace quiren::edma::V3_0
