#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Layers that resize images, or boxes in them. Column c of the result comes from column
// start + c * scale of the image, and rows likewise.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;
using qir::ResizeMode;

// Which columns or rows of the image the result comes from.
struct Axis {
  double scale = 0, start = 0;
};

// Returns the scale that turns `from` columns or rows into `to`. With `alignCorners`, the outermost
// ones of the image become the outermost ones of the result.
double GetScale(bool alignCorners, uint32_t from, uint32_t to) {
  if (!alignCorners) return static_cast<double>(from) / to;
  return to == 1 ? 0 : static_cast<double>(from - 1) / (to - 1);
}

// Returns whether the command has room for these numbers, which it takes in 2^-23: 32 bits for the
// scale, and 37 bits for the start, one of which is the sign.
bool IsEncodable(const Axis& axis) {
  constexpr double kMaxStart = 1 << 13;
  return EncodePoolRecip(axis.scale).high == 0 && std::abs(axis.start) < kMaxStart;
}

// Starts and scales, also in the form that the command takes.
struct Places {
  Axis x, y;
  FixedPoint23 startX = EncodePoolRecip(x.start), startY = EncodePoolRecip(y.start);
  uint32_t scaleX = EncodePoolRecip(x.scale).low, scaleY = EncodePoolRecip(y.scale).low;
  bool alignCorners = false;
  // The commands that compute starts and scales when the network runs, or null. With these, startX,
  // startY, scaleX and scaleY hold the numbers of the registers that get the results.
  Value commandX = nullptr, commandY = nullptr;
};

// Creates the operations that resize `input`, and ends the flow. The caller has begun it.
Value Resize(LoweringContext& context, ShapeType result, Value input, PoolMode mode,
             const Places& places) {
  auto load = context.Load(input);
  // Above this vertical scale, the pixels of the input must take whole lines of memory.
  constexpr double kMaxScaleOfNarrowPixels = 2.5;
  if (!places.commandY && places.y.scale > kMaxScaleOfNarrowPixels) {
    RequireBufferCMode(load, kDefaultCMode);
  }

  const Dimensions from = NormalizeTo4D(GetValueShape(input)), &to = result.getShape();
  auto bilinear = context.Create<SbldBlOp>(
      context.GetNode(NodeKind::SbldBLResult), load.getCfg(), llvm::APFloat(places.x.scale),
      llvm::APFloat(places.y.scale), places.startX.low, places.startX.high, places.startY.low,
      places.startY.high, places.scaleX, places.scaleY, NNSize{from[kColumns], from[kRows]},
      NNSize{to[kColumns], to[kRows]}, places.alignCorners,
      /*scaleFactorIDF=*/places.commandX != nullptr, places.commandX, places.commandY);
  return context.Store(result, context.Create<ResizeOp>(context.GetNode(NodeKind::SharedBuffer),
                                                        load, bilinear, mode));
}

// If the planner has cut the layer into tiles, it has left the starts and scales of this tile on
// the layer. Returns startX, startY, scaleX and scaleY, or std::nullopt for a whole layer.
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
  const auto getAxis = [&](Dimensions::Index dimension) {
    Axis axis{GetScale(alignCorners, from[dimension], result.getShape()[dimension])};
    if (layer.getHalfPixelCenters()) axis.start = axis.scale / 2 - (isBilinear ? 0.5 : 0);
    return axis;
  };
  Axis x = getAxis(Dimensions::W), y = getAxis(Dimensions::H);
  if (const auto given = GetResizeParameter(layer)) {
    const auto [startX, startY, scaleX, scaleY] = *given;
    x = {scaleX, startX};
    y = {scaleY, startY};
  }
  if (!IsEncodable(x) || !IsEncodable(y)) return mlir::failure();

  const PoolMode mode = isBilinear     ? PoolMode::Bilinear
                        : alignCorners ? PoolMode::Nearest
                                       : PoolMode::NearestFloor;
  context.StartLayerBlock();
  return context.Replace(Resize(context, result, context.operands[0], mode,
                                {.x = x, .y = y, .alignCorners = alignCorners}));
}

// A layer that cuts boxes out of images, and resizes each box.
enum CropOperand : uint32_t { kImages, kBoxes, kImageOfBox };
// A box has four numbers, y1, x1, y2 and x2, which go from 0 to 1 over the whole image.
constexpr uint32_t kBoxNumbers = 4;

struct Crop {
  ShapeType result;  // of one box
  ShapeType image;   // of one image
  PoolMode mode;
};

Value GetImage(LoweringContext& context, const Crop& crop, uint32_t index) {
  const Value images = context.operands[kImages];
  if (images.getType() == crop.image) return images;
  return LoadView(context, crop.image, images, {index, 0, 0, 0});
}

// Creates a flow for each box. `images` has the number of the image for each box.
LogicalResult CropConstantBoxes(LoweringContext& context, const Crop& crop, ArrayRef<float> boxes,
                                ArrayRef<int32_t> images) {
  const Dimensions &from = crop.image.getShape(), &to = crop.result.getShape();
  const auto getAxis = [&](Dimensions::Index dimension, float begin, float end) -> Axis {
    return {GetScale(/*alignCorners=*/true, from[dimension], to[dimension]) * (end - begin),
            begin * float(from[dimension] - 1)};
  };
  llvm::SmallVector<Value, 8> parts;
  for (size_t i = 0; i < images.size(); ++i) {
    const float* const box = &boxes[kBoxNumbers * i];
    const float y1 = box[0], x1 = box[1], y2 = box[2], x2 = box[3];
    const Axis x = getAxis(Dimensions::W, x1, x2), y = getAxis(Dimensions::H, y1, y2);
    if (!IsEncodable(x) || !IsEncodable(y)) return mlir::failure();
    const Value image = GetImage(context, crop, images[i]);
    context.StartLayerBlock();
    parts.push_back(Resize(context, crop.result, image, crop.mode, {.x = x, .y = y}));
  }
  return context.Replace(Concatenate(context, context.GetResultType(), parts, Dimensions::N));
}

// Creates the flow for a single box that the network computes. The flow begins with two commands
// that compute scales and starts from the box, and keep them in registers.
LogicalResult CropComputedBox(LoweringContext& context, const Crop& crop, uint32_t imageIndex) {
  enum Register : uint32_t { kScaleX, kScaleY, kStartXLow, kStartXHigh, kStartYLow, kStartYHigh };

  const Dimensions &from = crop.image.getShape(), &to = crop.result.getShape();
  const Value image = GetImage(context, crop, imageIndex), box = context.operands[kBoxes];
  // The command for an axis reads one number, skips the next one, and reads the one after that: y1
  // and y2 from the box itself, x1 and x2 from a view that begins one number later.
  const Value boxFromX1 =
      LoadView(context, mlir::cast<ShapeType>(box.getType()), box, {0, 0, 0, 1});

  context.StartLayerBlock();
  const auto compute = [&](Value corners, uint32_t scale, uint32_t startLow, uint32_t startHigh,
                           Dimensions::Index dimension) {
    return context.Create<CalSfOp>(context.GetNode(NodeKind::CtrlResult), scale, startLow,
                                   startHigh, corners, from[dimension], to[dimension]);
  };
  // The search for tiles works with the scales of a box that is the whole image.
  Places places{.x = {GetScale(/*alignCorners=*/true, from[kColumns], to[kColumns])},
                .y = {GetScale(/*alignCorners=*/true, from[kRows], to[kRows])}};
  places.commandX = compute(boxFromX1, kScaleX, kStartXLow, kStartXHigh, Dimensions::W);
  places.commandY = compute(box, kScaleY, kStartYLow, kStartYHigh, Dimensions::H);
  places.scaleX = kScaleX;
  places.scaleY = kScaleY;
  places.startX = {kStartXLow, kStartXHigh};
  places.startY = {kStartYLow, kStartYHigh};
  places.alignCorners = true;
  return context.Replace(Resize(context, crop.result, image, crop.mode, places));
}

LogicalResult LowerCropAndResize(mlir::qir::CropAndResizeLayerOp layer, LoweringContext& context) {
  qir::Shape image = NormalizeTypeTo4D(GetValueShape(context.operands[kImages]));
  qir::Shape result = context.GetResultType().getShape();
  const uint32_t numImages = image[kBatch], numBoxes = result[kBatch];
  const qir::Shape& boxType = GetValueShape(layer->getOperand(kBoxes));
  const auto imageOfBox = context.GetConstant(kImageOfBox);
  const auto indices = imageOfBox ? imageOfBox->GetValues<int32_t>() : ArrayRef<int32_t>();
  if (indices.size() != numBoxes || BaseType(boxType.type) != qir::DataType::Float32 ||
      boxType.GetNumElements() != kBoxNumbers * numBoxes ||
      !llvm::all_of(indices, [&](int32_t i) { return i >= 0 && uint32_t(i) < numImages; })) {
    return mlir::failure();
  }

  image[kBatch] = result[kBatch] = 1;
  const Crop crop{
      context.GetType(result), context.GetType(image),
      layer.getMode() == uint32_t(ResizeMode::kBilinear) ? PoolMode::Bilinear : PoolMode::Nearest};
  if (const auto constant = context.GetConstant(kBoxes)) {
    const auto boxes = constant->GetValues<float>();
    if (boxes.empty()) return mlir::failure();
    return CropConstantBoxes(context, crop, boxes, indices);
  }
  return numBoxes == 1 ? CropComputedBox(context, crop, indices[0]) : mlir::failure();
}

}  // namespace

void AddResizeLowerings(LoweringTable& table) {
  table.Add<mlir::qir::ResizeLayerOp>(LowerResize);
  table.Add<mlir::qir::CropAndResizeLayerOp>(LowerCropAndResize);
}

}  // namespace quiren::zuna::V3_0
