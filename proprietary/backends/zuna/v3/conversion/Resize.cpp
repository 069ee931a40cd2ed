#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Pictures of another size. Column c of the result comes from column start + c * scale.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;
using qir::ResizeMode;

struct Axis {
  double scale = 0, start = 0;
};

double GetScale(bool alignCorners, uint32_t from, uint32_t to) {
  if (!alignCorners) return static_cast<double>(from) / to;
  return to == 1 ? 0 : static_cast<double>(from - 1) / (to - 1);
}

// Commands have 32 bits for the scale, and 37 for the start, one of them its sign.
bool IsEncodable(const Axis& axis) {
  constexpr double kMostColumns = 1 << 13;
  return EncodePoolRecip(axis.scale).high == 0 && std::abs(axis.start) < kMostColumns;
}

// The fields that say where columns and rows come from.
struct Places {
  Axis x, y;
  FixedPoint23 startX = EncodePoolRecip(x.start), startY = EncodePoolRecip(y.start);
  uint32_t scaleX = EncodePoolRecip(x.scale).low, scaleY = EncodePoolRecip(y.scale).low;
  bool alignCorners = false;
  // Set when the network computes them: the fields hold the numbers of registers, which these two
  // commands fill.
  Value commandX = nullptr, commandY = nullptr;
};

// The last part of a flow that has begun.
Value Resize(LoweringContext& context, ShapeType result, Value input, PoolMode mode,
             const Places& places) {
  auto load = context.Load(input);
  if (!places.commandY && places.y.scale > 2.5) RequireBufferCMode(load, 16);
  const Dimensions from = NormalizeTo4D(GetValueShape(input)), &to = result.getShape();
  auto bilinear = context.Create<SbldBlOp>(
      context.GetNode(NodeKind::SbldBLResult), load.getCfg(), llvm::APFloat(places.x.scale),
      llvm::APFloat(places.y.scale), places.startX.low, places.startX.high, places.startY.low,
      places.startY.high, places.scaleX, places.scaleY, NNSize{from[2], from[1]},
      NNSize{to[2], to[1]}, places.alignCorners, places.commandX != nullptr, places.commandX,
      places.commandY);
  return context.Store(result, context.Create<ResizeOp>(context.GetNode(NodeKind::SharedBuffer),
                                                        load, bilinear, mode));
}

// A planner that cuts pictures up leaves its own: two starts, then two scales, columns first.
std::optional<std::array<double, 4>> GetResizeParameter(mlir::Operation* layer) {
  const auto array = layer->getAttrOfType<mlir::ArrayAttr>(notes::ResizeParameter);
  std::array<double, 4> values;
  if (!array || array.size() != values.size()) return std::nullopt;
  for (size_t i = 0; i < values.size(); ++i) {
    const auto value = mlir::dyn_cast<mlir::FloatAttr>(array[i]);
    if (!value) return std::nullopt;
    values[i] = value.getValueAsDouble();
  }
  return values;
}

LogicalResult LowerResize(mlir::qir::ResizeLayerOp layer, LoweringContext& context) {
  const ShapeType result = context.GetResultType();
  const Dimensions from = NormalizeTo4D(GetValueShape(context.operands[0]));
  const bool isBilinear = layer.getMode() == uint32_t(ResizeMode::kBilinear);
  const bool alignCorners = layer.getAlignCorners();
  const auto getAxis = [&](Dimensions::Index axis) {
    Axis places{GetScale(alignCorners, from[axis], result.getShape()[axis])};
    if (layer.getHalfPixelCenters()) places.start = places.scale / 2 - (isBilinear ? 0.5 : 0);
    return places;
  };
  Axis x = getAxis(Dimensions::W), y = getAxis(Dimensions::H);
  if (const auto given = GetResizeParameter(layer)) {
    x = {(*given)[2], (*given)[0]};
    y = {(*given)[3], (*given)[1]};
  }
  if (!IsEncodable(x) || !IsEncodable(y)) return mlir::failure();
  const PoolMode mode = isBilinear     ? PoolMode::Bilinear
                        : alignCorners ? PoolMode::Nearest
                                       : PoolMode::NearestFloor;
  context.StartLayerBlock();
  return context.Replace(Resize(context, result, context.operands[0], mode,
                                {.x = x, .y = y, .alignCorners = alignCorners}));
}

struct Crop {
  ShapeType result;  // of one box
  ShapeType picture;
  PoolMode mode;
};

Value GetPicture(LoweringContext& context, const Crop& crop, uint32_t index) {
  const Value pictures = context.operands[0];
  if (pictures.getType() == crop.picture) return pictures;
  return LoadView(context, crop.picture, pictures, {index, 0, 0, 0});
}

// Boxes are (y1, x1, y2, x2), and go from 0 to 1.
LogicalResult CropConstantBoxes(LoweringContext& context, const Crop& crop, ArrayRef<float> boxes,
                                ArrayRef<int32_t> pictures) {
  const Dimensions &from = crop.picture.getShape(), &to = crop.result.getShape();
  const auto getAxis = [&](Dimensions::Index axis, float begin, float end) -> Axis {
    return {GetScale(true, from[axis], to[axis]) * (end - begin), begin * float(from[axis] - 1)};
  };
  llvm::SmallVector<Value, 8> parts;
  for (size_t i = 0; i < pictures.size(); ++i) {
    const ArrayRef<float> box = boxes.slice(4 * i, 4);
    const Axis x = getAxis(Dimensions::W, box[1], box[3]),
               y = getAxis(Dimensions::H, box[0], box[2]);
    if (!IsEncodable(x) || !IsEncodable(y)) return mlir::failure();
    const Value picture = GetPicture(context, crop, pictures[i]);
    context.StartLayerBlock();
    parts.push_back(Resize(context, crop.result, picture, crop.mode, {.x = x, .y = y}));
  }
  return context.Replace(Concatenate(context, context.GetResultType(), parts, Dimensions::N));
}

// A single box. The accelerator works out its scales and starts before the flow.
LogicalResult CropComputedBox(LoweringContext& context, const Crop& crop, uint32_t index) {
  const Dimensions &from = crop.picture.getShape(), &to = crop.result.getShape();
  const Value picture = GetPicture(context, crop, index), box = context.operands[1];
  // x1 and x2 each stand behind y1 and y2.
  const Value shifted = LoadView(context, mlir::cast<ShapeType>(box.getType()), box, {0, 0, 0, 1});
  // Registers: scales 0 and 1, then the low and the high part of each start.
  context.StartLayerBlock();
  const auto compute = [&](Value corner, uint32_t scale, uint32_t start, Dimensions::Index axis) {
    return context.Create<CalSfOp>(context.GetNode(NodeKind::CtrlResult), scale, start, start + 1,
                                   corner, from[axis], to[axis]);
  };
  Places places{.x = {GetScale(true, from[2], to[2])}, .y = {GetScale(true, from[1], to[1])}};
  places.commandX = compute(shifted, 0, 2, Dimensions::W);
  places.commandY = compute(box, 1, 4, Dimensions::H);
  places.scaleX = 0;
  places.scaleY = 1;
  places.startX = {2, 3};
  places.startY = {4, 5};
  places.alignCorners = true;
  return context.Replace(Resize(context, crop.result, picture, crop.mode, places));
}

LogicalResult LowerCropAndResize(mlir::qir::CropAndResizeLayerOp layer, LoweringContext& context) {
  qir::Shape picture = NormalizeTypeTo4D(GetValueShape(context.operands[0]));
  qir::Shape result = context.GetResultType().getShape();
  const uint32_t pictures = picture[0], boxes = result[0];
  const qir::Shape& boxType = GetValueShape(layer->getOperand(1));
  const auto indices = context.GetConstant(2);
  const auto values = indices ? indices->GetValues<int32_t>() : ArrayRef<int32_t>();
  if (values.size() != boxes || BaseType(boxType.type) != qir::DataType::Float32 ||
      boxType.GetNumElements() != 4 * boxes ||
      !llvm::all_of(values, [&](int32_t i) { return i >= 0 && uint32_t(i) < pictures; })) {
    return mlir::failure();
  }
  picture[0] = result[0] = 1;
  const Crop crop{
      context.GetType(result), context.GetType(picture),
      layer.getMode() == uint32_t(ResizeMode::kBilinear) ? PoolMode::Bilinear : PoolMode::Nearest};
  if (const auto constant = context.GetConstant(1)) {
    const auto corners = constant->GetValues<float>();
    if (corners.empty()) return mlir::failure();
    return CropConstantBoxes(context, crop, corners, values);
  }
  return boxes == 1 ? CropComputedBox(context, crop, values[0]) : mlir::failure();
}

}  // namespace

void AddResizeLowerings(LoweringTable& table) {
  table.Add<mlir::qir::ResizeLayerOp>(LowerResize);
  table.Add<mlir::qir::CropAndResizeLayerOp>(LowerCropAndResize);
}

}  // namespace quiren::zuna::V3_0
