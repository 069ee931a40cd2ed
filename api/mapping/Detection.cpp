#include "api/InterfaceFrame.h"
#include "api/mapping/Mapping.h"

// Operations that find boxes and key points in images, or cut regions out of them, the one that
// finds the largest values of a tensor, and the quantised LSTM. Most mappings name the inputs of
// their operation by an enum.

namespace quiren {
namespace {

using namespace qir;

// Creates a layer with several results, and refuses the operation if one has an invalid type.
template <typename Layer>
void CreateWithResults(Operation& op, llvm::ArrayRef<Tensor*> inputs) {
  for (uint32_t i = 0; i < Layer::kNumResults; ++i) op.ResultShape(i);
  op.Create<Layer>(op.ResultShapes(), inputs);
}

void MapBoxNmsLimit(Operation& op) {
  enum {
    kScores,
    kBoxes,
    kBatchIndexes,
    kScoreThreshold,  // the tensors end before this input
    kMaxDetections,
    kKernel,
    kIouThreshold,
    kSigma,
    kNmsScoreThreshold
  };
  const auto shapes = op.ResultShapes();
  const auto isInvalid = [](const Shape& shape) { return shape.type == DataType::Invalid; };
  if (llvm::all_of(shapes, isInvalid)) op.Decline(" does not support invalid shape.");
  op.Create<BoxNmsLimitLayer>(shapes, op.Inputs(kScores, kScoreThreshold),
                              op.ReadFloat(kScoreThreshold), op.ReadInt(kMaxDetections),
                              op.ReadInt(kKernel), op.ReadFloat(kIouThreshold),
                              op.ReadFloat(kSigma), op.ReadFloat(kNmsScoreThreshold));
}

void MapHeatmapMaxKeypoint(Operation& op) {
  enum { kHeatmaps, kBoxes, kNchw };
  op.DeclineNchw(kNchw);
  CreateWithResults<HeatmapMaxKeyLayer>(op, op.Inputs(kHeatmaps, kNchw));
}

// Finds the k largest values.
void MapTopK(Operation& op) {
  enum { kTensor, kK };
  CreateWithResults<TopKLayer>(op, {op.Input(kTensor), op.CreateInt32Constant({}, op.ReadInt(kK))});
}

void MapQLSTM(Operation& op) {
  CreateWithResults<QLSTMLayer>(op, op.Inputs(0, QLSTMLayer::kNumInputs));
}

// Where the ratios of ROI_ALIGN are. The general-operation extension has the size of the result in
// one input instead of two.
constexpr uint32_t kRoiRatios = 5;
constexpr uint32_t kExtensionRoiRatios = 4;

// The inputs are an image, boxes and their batch indexes, then the size of the result, which isn't
// read, and then, from `kRatios` on, the numbers that the layer takes.
template <uint32_t kRatios>
void MapRoiAlign(Operation& op) {
  enum {
    kHeightRatio = kRatios,
    kWidthRatio,
    kSamplesAlongHeight,
    kSamplesAlongWidth,
    kNchw,
  };
  constexpr bool kIsExtension = kRatios == kExtensionRoiRatios;
  if (!kIsExtension) op.DeclineNchw(kNchw);
  op.Emit<RoiAlignLayer>(op.Inputs(0, RoiAlignLayer::kNumInputs), op.ReadFloat(kHeightRatio),
                         op.ReadFloat(kWidthRatio), op.ReadInt(kSamplesAlongHeight),
                         op.ReadInt(kSamplesAlongWidth));
}

void MapCropAndResize(Operation& op) {
  enum { kImage, kBoxes, kBatchIndexes, kSize, kExtrapolationValue, kMode };
  enum Method : uint8_t { kBilinear = 1, kNearest = 2 };
  const int32_t mode = op.ReadInt(kMode);
  if (IsDebugging(kDebugCompilation)) LogInfo("MapCropAndResize mode: {}", mode);
  const auto method = static_cast<uint8_t>(mode);  // only the lowest byte of the mode counts
  if (!op.IsRefused() && method != kBilinear && method != kNearest) {
    op.DeclineWithError("No vaild crop and resize mode!");
  }
  op.Emit<CropAndResizeLayer>(op.Inputs(kImage, kSize), op.ReadFloat(kExtrapolationValue),
                              method == kNearest ? ResizeMode::kNearest : ResizeMode::kBilinear);
}

constexpr int32_t kNone = Mapping::kNoCode;

// See Mapping.h for the columns.
constexpr Mapping kMappings[] = {
    {QUIREN_AXIS_ALIGNED_BBOX_TRANSFORM, "", "MapBboxTransform", Inputs(4),
     MapToLayer<BboxTransformLayer>},
    {QUIREN_BOX_WITH_NMS_LIMIT, "", "MapBoxNmsLimit", Inputs(9), MapBoxNmsLimit, Outputs(4),
     Mapping::kCountsSilently},
    {QUIREN_HEATMAP_MAX_KEYPOINT, "", "MapHeatmapMaxKeypoint", Inputs(3), MapHeatmapMaxKeypoint,
     Outputs(2)},
    {QUIREN_TOPK_V2, "", "MapTopKV2", Inputs(2), MapTopK, Outputs(2)},
    {QUIREN_ROI_ALIGN, "", "MapRoiAlign", Inputs(10), MapRoiAlign<kRoiRatios>},
    {kNone, "VYKEXT_ROI_ALIGN", "MapRoiAlign", kUnchecked, MapRoiAlign<kExtensionRoiRatios>},
    {kNone, "VYKEXT_CROP_AND_RESIZE", "MapCropAndResize", kUnchecked, MapCropAndResize},
    {QUIREN_QUANTIZED_16BIT_LSTM, "", "MapQLSTM", Inputs(15), MapQLSTM, Outputs(2)},
};

}  // namespace

std::span<const Mapping> GetDetectionMappings() { return kMappings; }

}  // namespace quiren
