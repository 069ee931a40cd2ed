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

// Messages that say why a layer is rejected. Each message begins with a C++ condition, such as
// "elemSize == 1". This condition is only text, and can name functions that don't exist. The
// messages must stay as they are.
constexpr char kWrongChannels[] =
    "inputShape.GetSizeOf(Index::C) == {0} && outputShape.GetSizeOf(Index::C) == {1} "
    "support {0}c -> {1}c only";
constexpr char kWrongElementSize[] = "elemSize == 1 || elemSize == 2 support 8 or 16 bits only";
constexpr char kInvalidBayerPitch[] =
    "((bayerSizeW + bayerOffsetW) / kBitsPerByte) <= qir.{}().GetWidthPitch() "
    "Invalid bayer pitch";
constexpr char kWrongCompressMode[] =
    "qir.GetMode() == qir::AfbcCompressLayer::Mode::RGBA2ZFBC Compress mode {} is not supported";
constexpr char kWrongDecompressMode[] =
    "qir.GetMode() == qir::AfbcDecompressLayer::Mode::ZFBC2RGBA || "
    "qir.GetMode() == qir::AfbcDecompressLayer::Mode::ZFBC2RGB "
    "Decompress mode {} is not supported";
constexpr char kInvalidOffset[] = "qir.GetOffset().width % 32 == 0 Invalid offset {}";

// The functions below check rules. If the layer breaks a rule, they reject it and add the reason to
// the report.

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

// Checks that no input or output has a dynamic extent. The messages must stay as they are, although
// they mention functions that don't exist, such as GetDefTensor().
void CheckNotDynamic(llvm::ArrayRef<const Tensor*> inputs, llvm::ArrayRef<const Tensor*> outputs,
                     Report& report) {
  for (const Tensor* input : inputs) {
    report.Need(!input->shape.IsDynamic(),
                "!use.GetDefTensor()->GetShape().IsDynamic() Dynamic shape not supported.");
  }
  for (const Tensor* output : outputs) {
    report.Need(!output->shape.IsDynamic(),
                "!result.GetShape().IsDynamic() Dynamic shape not supported.");
  }
}

// Checks the rules that hold for all layers with data: few dimensions, known shapes, extents that a
// descriptor can hold, and an input that isn't constant. With `isFrame`, for layers that compress
// images or decompress them, extents aren't limited. Returns false if the layer breaks a rule;
// `report` then has the reason.
bool CheckOperands(const Layer& layer, Report& report, bool isFrame = false) {
  const auto inputTensors = layer.GetInputTensors();
  const std::vector<const Tensor*> inputs(inputTensors.begin(), inputTensors.end());
  const std::vector<const Tensor*> outputs = GetOutputs(layer);

  // Check the rank of the outputs only if that of the inputs is valid, since one message about too
  // many dimensions is enough.
  const bool haveInputsValidRank = CheckRank("input", inputs, report);
  if (haveInputsValidRank) CheckRank("output", outputs, report);

  CheckNotDynamic(inputs, outputs, report);
  if (!isFrame) {
    CheckExtents("input", inputs, report);
    CheckExtents("output", outputs, report);
  }

  const auto isConstant = [](const Tensor* tensor) { return tensor->IsConstant(); };
  report.Need(!llvm::all_of(inputs, isConstant),
              "hasNonConstant Do not support all inputs are constant.");
  return report.IsSupported();
}

// Checks that the tensor has a batch of 1. `what` names the batch in the message.
void NeedBatchOfOne(std::string_view what, const Tensor& tensor, Report& report) {
  const uint32_t batch = NormalizeTo4D(tensor.shape)[Dimensions::N];
  report.Need(batch == 1, "{} ({})", what, batch);
}

// Checks that the copy engine has its advanced features, which `operation` needs. It only has them
// on chips with ZUNA 3.0.
void NeedAdvancedFeatures(std::string_view operation, Report& report) {
  report.Need(HwConfig::HasZuna30(), "IsEDMA_3_0AdvancedFeatureSupported() {} is not supported",
              operation);
}

void NeedInputOfRank4(const Layer& layer, Report& report) {
  report.Need(layer.GetInput(0)->shape.GetRank() == 4,
              "inputShape.IsNormalized() Input shape must be normalized to 4D");
}
void NeedOutputOfRank4(const Layer& layer, Report& report) {
  report.Need(layer.GetOutput()->shape.GetRank() == 4,
              "outputShape.IsNormalized() Output shape must be normalized to 4D");
}

// Checks that the elements of the tensor have `expected` bytes.
void NeedElementSize(std::string_view side, const Tensor& tensor, uint32_t expected,
                     Report& report) {
  const uint32_t size = GetDataTypeSize(tensor.shape.type);
  report.Need(size == expected, "{} element size ({})", side, size);
}

// Checks that a row of the image fits a field of a descriptor. `pixelSize` is in bytes.
void NeedShortRows(const Shape& image, uint32_t pixelSize, Report& report) {
  const uint64_t rowSize = uint64_t{pixelSize} * NormalizeTo4D(image)[Dimensions::W];
  report.Need(rowSize <= kMaxCount, "rows of {} bytes are too long", rowSize);
}

// Checks a DepthToSpaceLayer or a SpaceToDepthLayer. It is only supported if it turns pixels with
// four channels into squares of 2 x 2 pixels with one channel, or back.
template <typename T>
void CheckBlocks(const T& layer, std::string_view name, uint32_t inputChannels,
                 uint32_t outputChannels, Report& report) {
  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  NeedAdvancedFeatures(name, report);
  report.Need(layer.blockSize == 2, "block size ({})", layer.blockSize);
  NeedInputOfRank4(layer, report);
  NeedOutputOfRank4(layer, report);
  NeedBatchOfOne("batch", *layer.GetInput(0), report);
  report.Need(input.Back() == inputChannels && output.Back() == outputChannels, kWrongChannels,
              inputChannels, outputChannels);
  const uint32_t elementSize = GetDataTypeSize(input.type);
  report.Need(elementSize == 1 || elementSize == 2, kWrongElementSize);

  // A row of the image with four channels must fit a descriptor. The rows of the image with one
  // channel are shorter: they have twice as many pixels, but a quarter of the bytes for each pixel.
  const Shape& imageWithFourChannels = inputChannels == 4 ? input : output;
  NeedShortRows(imageWithFourChannels, /*pixelSize=*/4 * elementSize, report);
}

// The part of a sensor's image that a layer converts.
struct SensorPart {
  uint64_t firstBit, endBit;  // of each row
  uint64_t endRow;            // the index of the row behind the part
};

// Returns which part of a sensor's image a layer converts. `pixels` are the extents of the part, in
// pixels. A pixel consists of two samples of one row, and two of the next.
template <typename T>
SensorPart FindSensorPart(const T& layer, const Dimensions& pixels) {
  using Mode = decltype(layer.mode);  // each of the two kinds of layers has a type of its own
  const uint64_t bitsPerSample = layer.mode == Mode::kBayer10 ? 10 : 12;
  const uint64_t bitsPerPixel = 2 * bitsPerSample;  // in one row

  const uint64_t firstColumn = layer.offset.width, firstRow = layer.offset.height;
  return {.firstBit = bitsPerPixel * firstColumn,
          .endBit = bitsPerPixel * (firstColumn + pixels[Dimensions::W]),
          .endRow = 2 * (firstRow + pixels[Dimensions::H])};
}

// Checks the part of a sensor's image that a layer converts. It must lie inside the image, and its
// rows must begin and end with a whole byte. `image` has the extents of the image, whose rows have
// w * c bytes.
void CheckSensorPart(const SensorPart& part, const Pitch& image, std::string_view pitchName,
                     Report& report) {
  const uint64_t numBits = part.endBit - part.firstBit;
  report.Need(numBits % 8 == 0, "bayer size % 8 ({})", numBits % 8);
  report.Need(part.firstBit % 8 == 0, "bayer offset % 8 ({})", part.firstBit % 8);

  const uint64_t endByte = part.endBit / 8;
  const uint64_t bytesPerRow = uint64_t{image.w} * image.c;
  const bool isInsideImage = endByte <= bytesPerRow && part.endRow <= image.h;
  report.Need(isInsideImage, kInvalidBayerPitch, pitchName);
}

// Checks a conversion between the raw image of a camera's sensor and `pixels`, an image with four
// 16-bit channels. `side` says whether `pixels` is the input or the output.
template <typename T>
void CheckBayer(const T& layer, std::string_view side, const Tensor& pixels,
                std::string_view pitchName, const Pitch& sensorPitch, Report& report) {
  NeedElementSize(side, pixels, /*expected=*/2, report);
  NeedBatchOfOne("input batch", *layer.GetInput(0), report);
  NeedBatchOfOne("output batch", *layer.GetOutput(), report);
  const SensorPart part = FindSensorPart(layer, NormalizeTo4D(pixels.shape));
  CheckSensorPart(part, sensorPitch, pitchName, report);
  constexpr uint32_t kPixelSize = 8;  // four channels of two bytes
  NeedShortRows(pixels.shape, kPixelSize, report);
}

// Checks that the part which a SliceLayer copies begins at a constant position, and lies inside the
// input.
void CheckSlicePosition(const SliceLayer& layer, Report& report) {
  constexpr uint32_t kBegin = 1;  // the operand with the first index in each dimension
  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  const uint32_t rank = input.GetRank();
  // This list is empty if the operand isn't constant, for example.
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(kBegin));
  report.Need(begin.size() == rank, "begin must be constant");
  for (const int32_t value : begin) report.Need(value >= 0, "begin ({})", value);

  // Check that the copied part ends inside the input. This is only possible if `begin` has a value
  // for each dimension of the input, and the output has as many dimensions.
  if (begin.size() != rank || output.GetRank() != rank) return;
  for (uint32_t i = 0; i < rank; ++i) {
    report.Need(int64_t{begin[i]} + output[i] <= input[i], "{} elements from {} on, of {}",
                output[i], begin[i], input[i]);
  }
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

// Checks a layer that copies each of its inputs to a place in the output. The layer isn't
// supported if it spreads an input, for example over every second row of the output.
void EDMASupportChecker::VisitStoreLayer(const StoreLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report)) return;
  NeedBatchOfOne("output batch", *layer.GetOutput(), report);
  // Each input needs an offset in the output, and pitch multipliers, which are the steps in which
  // its rows and pixels are written. For example, if the step for rows is 2, the input is written
  // to every second row of the output.
  const size_t inputs = layer.GetNumInputs();
  if (layer.offsets.size() != inputs || layer.pitchMultipliers.size() != inputs) {
    return report.Reject("every input needs its place");
  }
  for (uint32_t i = 0; i < inputs; ++i) {
    NeedBatchOfOne("batch", *layer.GetInput(i), report);
    // Only steps of 1 are supported, as in NNMultiplier{}. They leave no gaps between the rows or
    // pixels of the input.
    report.Need(layer.pitchMultipliers[i] == NNMultiplier{},
                "pitchMultiplier == expectPitchMultiplier unsupported pitch multiplier");
  }
}

// Checks a layer that copies a part of its input as it is. The part must have a constant position
// inside the input.
void EDMASupportChecker::VisitSliceLayer(const SliceLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report)) return;
  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  report.Need(output.GetRank() >= 1, "rank ({})", output.GetRank());
  CheckSlicePosition(layer, report);
  report.Need(input.type == output.type && HasSameQuantization(input, output),
              "a slice keeps its type and quantisation");
  NeedBatchOfOne("input batch", *layer.GetInput(0), report);
  NeedBatchOfOne("output batch", *layer.GetOutput(), report);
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
  NeedAdvancedFeatures("AFBC compress", report);
  NeedInputOfRank4(layer, report);
  NeedBatchOfOne("batch", input, report);
  NeedElementSize("input", input, /*expected=*/1, report);
  report.Need(layer.mode == AfbcCompressMode::kRGBA, kWrongCompressMode, layer.mode);
  report.Need(layer.offset.width % 32 == 0, kInvalidOffset, layer.offset);
}

// Checks a layer that decompresses an image from a frame. The pixels must get three or four 8-bit
// channels.
void EDMASupportChecker::VisitAfbcDecompressLayer(const AfbcDecompressLayer& layer) {
  Report report(*this);
  if (!CheckOperands(layer, report, /*isFrame=*/true)) return;
  const Tensor& output = *layer.GetOutput();
  NeedAdvancedFeatures("AFBC decompress", report);
  NeedOutputOfRank4(layer, report);
  NeedBatchOfOne("batch", output, report);
  NeedElementSize("output", output, /*expected=*/1, report);
  report.Need(layer.mode == AfbcDecompressMode::kRGB || layer.mode == AfbcDecompressMode::kRGBA,
              kWrongDecompressMode, layer.mode);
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
