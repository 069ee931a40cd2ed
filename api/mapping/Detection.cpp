#include "api/InterfaceFrame.h"
#include "api/mapping/Mapping.h"

// The functions that convert a model's operations for boxes, key points and regions of images into
// layers, and also those for TOPK_V2 and QUANTIZED_16BIT_LSTM. Most of these functions begin with
// an enum, which names the inputs of the operation.

namespace quiren {
namespace {

using namespace qir;

// Creates a layer with several results, or refuses the operation if one has an invalid type.
template <typename Layer>
void CreateWithResults(Operation& op, llvm::ArrayRef<Tensor*> inputs) {
  for (uint32_t i = 0; i < Layer::kNumResults; ++i) op.ResultShape(i);
  op.Create<Layer>(op.ResultShapes(), inputs);
}

// Creates a layer that moves and scales boxes. There can be several for each of the original boxes.
void MapBboxTransform(Operation& op) {
  enum { kBoxes, kDeltas, kBatchIndexes, kImageSizes, kNumInputs };
  op.CheckIndexes(kBatchIndexes, kImageSizes, /*axis=*/0);
  op.Emit<BboxTransformLayer>(op.Inputs(0, kNumInputs));
}

// Creates a layer that chooses the boxes with the highest scores. Boxes that overlap a better one
// can be left out or get a lower score, depending on kKernel (non-maximum suppression).
void MapBoxNmsLimit(Operation& op) {
  enum {
    kScores,
    kBoxes,
    kBatchIndexes,
    kScoreThreshold,
    kMaxDetections,
    kKernel,
    kIouThreshold,
    kSigma,
    kNmsScoreThreshold
  };

  const auto shapes = op.ResultShapes();
  const auto isInvalid = [](const Shape& shape) { return shape.type == DataType::Invalid; };
  // An operation without any valid result is unsupported. Create then creates no layer.
  if (llvm::all_of(shapes, isInvalid)) op.MarkUnsupported(" does not support invalid shape.");

  op.Create<BoxNmsLimitLayer>(
      shapes, {op.Input(kScores), op.Input(kBoxes), op.Input(kBatchIndexes)},
      op.ReadFloat(kScoreThreshold), op.ReadInt(kMaxDetections), op.ReadInt(kKernel),
      op.ReadFloat(kIouThreshold), op.ReadFloat(kSigma), op.ReadFloat(kNmsScoreThreshold));
}

void MapHeatmapMaxKeypoint(Operation& op) {
  enum { kHeatmaps, kBoxes, kNchw };
  op.MarkUnsupportedIfNchw(kNchw);
  CreateWithResults<HeatmapMaxKeyLayer>(op, op.Inputs(kHeatmaps, kNchw));
}

// Creates a layer that finds the k largest elements along the last axis, and their indexes.
void MapTopK(Operation& op) {
  enum { kTensor, kK };
  CreateWithResults<TopKLayer>(op, {op.Input(kTensor), op.CreateInt32Constant({}, op.ReadInt(kK))});
}

void MapQLSTM(Operation& op) {
  CreateWithResults<QLSTMLayer>(op, op.Inputs(0, QLSTMLayer::kNumInputs));
}

// Creates a layer that cuts regions out of a feature map and scales them to one size. The inputs
// kHeight and kWidth, which give this size, aren't read: the model states it for the result, too.
void MapRoiAlign(Operation& op) {
  enum {
    kImage,
    kBoxes,
    kBatchIndexes,
    kHeight,
    kWidth,
    kHeightRatio,
    kWidthRatio,
    kSamplesAlongHeight,
    kSamplesAlongWidth,
    kNchw
  };
  op.MarkUnsupportedIfNchw(kNchw);
  op.CheckIndexes(kBatchIndexes, kImage, /*axis=*/0);

  // Emit creates no layer if the operation was refused above.
  op.Emit<RoiAlignLayer>({op.Input(kImage), op.Input(kBoxes), op.Input(kBatchIndexes)},
                         op.ReadFloat(kHeightRatio), op.ReadFloat(kWidthRatio),
                         op.ReadInt(kSamplesAlongHeight), op.ReadInt(kSamplesAlongWidth));
}

// Converts VYKEXT_ROI_ALIGN, an operation of the general-operation extension. The created layer
// cuts regions out of a feature map and scales them to one size. The input kSize isn't read: the
// layer takes the size from the dimensions that the model states for the result.
void MapRoiAlignOem(Operation& op) {
  enum {
    kImage,
    kBoxes,
    kBatchIndexes,
    kSize,
    kHeightRatio,
    kWidthRatio,
    kSamplesAlongHeight,
    kSamplesAlongWidth
  };
  op.CheckIndexes(kBatchIndexes, kImage, /*axis=*/0);
  op.Emit<RoiAlignLayer>({op.Input(kImage), op.Input(kBoxes), op.Input(kBatchIndexes)},
                         op.ReadFloat(kHeightRatio), op.ReadFloat(kWidthRatio),
                         op.ReadInt(kSamplesAlongHeight), op.ReadInt(kSamplesAlongWidth));
}

// Creates a layer that cuts boxes out of images and scales them to one size. The input kSize isn't
// read: the layer takes the size from the dimensions that the model states for the result.
void MapCropAndResize(Operation& op) {
  enum { kImage, kBoxes, kBatchIndexes, kSize, kExtrapolationValue, kMode };
  enum Method : uint8_t { kBilinear = 1, kNearest = 2 };
  const int32_t mode = op.ReadInt(kMode);
  if (IsDebugging(kDebugCompilation)) LogInfo("MapCropAndResize mode: {}", mode);
  const auto method = static_cast<uint8_t>(mode);  // only the lowest byte of the mode counts
  if (!op.IsRefused() && method != kBilinear && method != kNearest) {
    op.MarkUnsupportedWithError("No vaild crop and resize mode!");
  }

  op.CheckIndexes(kBatchIndexes, kImage, /*axis=*/0);

  // Emit creates no layer if the operation was refused above.
  op.Emit<CropAndResizeLayer>({op.Input(kImage), op.Input(kBoxes), op.Input(kBatchIndexes)},
                              op.ReadFloat(kExtrapolationValue),
                              method == kNearest ? ResizeMode::kNearest : ResizeMode::kBilinear);
}

constexpr int32_t kNone = Mapping::kNoCode;

// A row for each operation: its code, its name in the general-operation extension, its name in the
// log, the accepted numbers of inputs, and the function that creates its layers. The number of
// inputs isn't checked if the caller has added the operation by its name.
constexpr Mapping kMappings[] = {
    {QUIREN_AXIS_ALIGNED_BBOX_TRANSFORM, "", "MapBboxTransform", Inputs(4), MapBboxTransform},
    {QUIREN_BOX_WITH_NMS_LIMIT, "", "MapBoxNmsLimit", Inputs(9), MapBoxNmsLimit, Outputs(4),
     Mapping::kCountsSilently},
    {QUIREN_HEATMAP_MAX_KEYPOINT, "", "MapHeatmapMaxKeypoint", Inputs(3), MapHeatmapMaxKeypoint,
     Outputs(2)},
    {QUIREN_TOPK_V2, "", "MapTopKV2", Inputs(2), MapTopK, Outputs(2)},
    {QUIREN_ROI_ALIGN, "", "MapRoiAlign", Inputs(10), MapRoiAlign},
    {kNone, "VYKEXT_ROI_ALIGN", "MapRoiAlign", kUnchecked, MapRoiAlignOem},
    {kNone, "VYKEXT_CROP_AND_RESIZE", "MapCropAndResize", kUnchecked, MapCropAndResize},
    {QUIREN_QUANTIZED_16BIT_LSTM, "", "MapQLSTM", Inputs(15), MapQLSTM, Outputs(2)},
};

}  // namespace

std::span<const Mapping> GetDetectionMappings() { return kMappings; }

}  // namespace quiren
