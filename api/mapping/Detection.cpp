#include "api/InterfaceFrame.h"
#include "api/mapping/Mapping.h"

// Boxes, key points and regions of images; the largest values; the quantised LSTM.

namespace quiren {
namespace {

using namespace qir;

// A layer with several results, all of valid types.
template <typename Layer>
void MapResults(Operation& op, llvm::ArrayRef<Tensor*> inputs) {
  for (uint32_t i = 0; i < Layer::kNumResults; ++i) op.Out(i);
  op.Create<Layer>(op.OutTypes(), inputs);
}

void MapBoxNmsLimit(Operation& op) {
  const auto types = op.OutTypes();
  const auto isInvalid = [](const Shape& shape) { return shape.type == DataType::Invalid; };
  if (llvm::all_of(types, isInvalid)) op.Decline(" does not support invalid shape.");
  op.Create<BoxNmsLimitLayer>(types, op.In(0, 3), op.Float(3), op.Int(4), op.Int(5), op.Float(6),
                              op.Float(7), op.Float(8));
}

void MapHeatmapMaxKeypoint(Operation& op) {
  op.DeclineNchw(2);
  MapResults<HeatmapMaxKeyLayer>(op, op.In(0, 2));
}

void MapTopK(Operation& op) { MapResults<TopKLayer>(op, {op.In(0), op.Constant({}, op.Int(1))}); }

void MapQLSTM(Operation& op) { MapResults<QLSTMLayer>(op, op.In(0, 15)); }

// The numbers begin at `kRatios`: height and width ratio, samples along height and width. The size
// before them is that of the result.
template <uint32_t kRatios>
void MapRoiAlign(Operation& op) {
  constexpr bool kIsExtension = kRatios == 4;
  if (!kIsExtension) op.DeclineNchw(9);
  op.Emit<RoiAlignLayer>(op.In(0, 3), op.Float(kRatios), op.Float(kRatios + 1), op.Int(kRatios + 2),
                         op.Int(kRatios + 3));
}

//   image, boxes, boxIndexes, size, extrapolationValue, mode
void MapCropAndResize(Operation& op) {
  const int32_t mode = op.Int(5);
  if (Debugs(kDebugCompilation)) LogInfo("MapCropAndResize mode: {}", mode);
  const uint8_t method = static_cast<uint8_t>(mode);  // the other bytes are for someone else
  if (!op.IsRefused() && method != 1 && method != 2) {
    op.DeclineWithError("No vaild crop and resize mode!");
  }
  op.Emit<CropAndResizeLayer>(op.In(0, 3), op.Float(4),
                              method == 2 ? ResizeMode::kNearest : ResizeMode::kBilinear);
}

constexpr int32_t kNone = Mapping::kNoCode;

constexpr Mapping kMappings[] = {
    {QUIREN_AXIS_ALIGNED_BBOX_TRANSFORM, "", "MapBboxTransform", In(4),
     MapPlain<BboxTransformLayer>},
    {QUIREN_BOX_WITH_NMS_LIMIT, "", "MapBoxNmsLimit", In(9), MapBoxNmsLimit, Out(4),
     Mapping::kCountsSilently},
    {QUIREN_HEATMAP_MAX_KEYPOINT, "", "MapHeatmapMaxKeypoint", In(3), MapHeatmapMaxKeypoint,
     Out(2)},
    {QUIREN_TOPK_V2, "", "MapTopKV2", In(2), MapTopK, Out(2)},
    {QUIREN_ROI_ALIGN, "", "MapRoiAlign", In(10), MapRoiAlign<5>},
    {kNone, "VYKEXT_ROI_ALIGN", "MapRoiAlign", 0, MapRoiAlign<4>},
    {kNone, "VYKEXT_CROP_AND_RESIZE", "MapCropAndResize", 0, MapCropAndResize},
    {QUIREN_QUANTIZED_16BIT_LSTM, "", "MapQLSTM", In(15), MapQLSTM, Out(2)},
};

}  // namespace

std::span<const Mapping> GetDetectionMappings() { return kMappings; }

}  // namespace quiren
