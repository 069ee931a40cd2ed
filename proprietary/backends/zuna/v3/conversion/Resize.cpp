#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Converts layers that resize images, or boxes in them. Column c of the result comes from column
// start + c * scale of the image, and the same applies to rows.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;
using qir::ResizeMode;

// The start and the scale of a resize, for columns or for rows.
struct Axis {
  double scale = 0, start = 0;
};

// Returns the scale that turns `from` columns or rows into `to`. With `alignCorners`, the outermost
// ones of the image become the outermost ones of the result.
double GetScale(bool alignCorners, uint32_t from, uint32_t to) {
  if (!alignCorners) return static_cast<double>(from) / to;
  return to == 1 ? 0 : static_cast<double>(from - 1) / (to - 1);
}

// Returns whether the command has room for these numbers, which it holds as multiples of 2^-23: 32
// bits for the scale, and 37 bits for the start, one of which is the sign.
bool IsEncodable(const Axis& axis) {
  constexpr double kMaxStart = 1 << 13;
  return EncodePoolRecip(axis.scale).high == 0 && std::abs(axis.start) < kMaxStart;
}

// The starts and scales of a resize, also in the form in which the command needs them.
struct Positions {
  Axis x, y;
  FixedPoint23 startX = EncodePoolRecip(x.start), startY = EncodePoolRecip(y.start);
  uint32_t scaleX = EncodePoolRecip(x.scale).low, scaleY = EncodePoolRecip(y.scale).low;
  bool alignCorners = false;
  // The commands that compute starts and scales when the network runs, or null. If they are there,
  // startX, startY, scaleX and scaleY hold the numbers of registers for the results.
  Value commandX = nullptr, commandY = nullptr;
};

// Creates the operations that load `input`, resize it, and store the result. `positions` tells
// which pixels of the input to read for each pixel of the result. The caller has begun the flow for
// these operations, and this function ends it.
Value Resize(LoweringContext& context, ShapeType result, Value input, PoolMode mode,
             const Positions& positions) {
  auto load = context.Load(input);
  // Above this vertical scale, the pixels of the input must take whole lines of memory.
  constexpr double kMaxScaleOfNarrowPixels = 2.5;
  if (!positions.commandY && positions.y.scale > kMaxScaleOfNarrowPixels) {
    RequireBufferCMode(load, kDefaultCMode);
  }

  // The loader gets the positions, because it must bring the right pixels to the chip.
  const Dimensions from = NormalizeTo4D(GetValueShape(input)), &to = result.getShape();
  auto bilinear = context.Create<SbldBlOp>(
      context.GetNode(NodeKind::SbldBLResult), load.getCfg(), llvm::APFloat(positions.x.scale),
      llvm::APFloat(positions.y.scale), positions.startX.low, positions.startX.high,
      positions.startY.low, positions.startY.high, positions.scaleX, positions.scaleY,
      NNSize{from[kColumns], from[kRows]}, NNSize{to[kColumns], to[kRows]}, positions.alignCorners,
      /*scaleFactorIDF=*/positions.commandX != nullptr, positions.commandX, positions.commandY);
  return context.Store(result, context.Create<ResizeOp>(context.GetNode(NodeKind::SharedBuffer),
                                                        load, bilinear, mode));
}

// If a planner has cut a resize into tiles, each tile is a layer, annotated with its starts and
// scales. Returns the start and the scale of its columns and rows, in the order startX, startY,
// scaleX, scaleY. Returns std::nullopt for a layer that wasn't cut.
std::optional<std::array<double, 4>> GetResizeParameter(mlir::Operation* layer) {
  const auto array = layer->getAttrOfType<mlir::ArrayAttr>(annotations::ResizeParameter);
  std::array<double, 4> values;
  if (!array || array.size() != values.size()) return std::nullopt;
  for (size_t i = 0; i < values.size(); ++i) {
    const auto value = mlir::dyn_cast<mlir::FloatAttr>(array[i]);
    if (!value) return std::nullopt;
    values[i] = value.getValueAsDouble();
  }
  return values;
}

// Converts a layer that resizes whole images into operations that load, resize and store them. For
// columns and for rows, they must know where the first pixel of the result lies in the image (the
// start), and how far neighbouring pixels of the result lie apart there (the scale).
LogicalResult LowerResize(mlir::qir::ResizeLayerOp layer, LoweringContext& context) {
  const ShapeType result = context.GetResultType();
  const Dimensions from = NormalizeTo4D(GetValueShape(context.operands[0]));
  const bool isBilinear = layer.getMode() == uint32_t(ResizeMode::kBilinear);
  const bool alignCorners = layer.getAlignCorners();
  const auto getAxis = [&](Dimensions::Index dimension) {
    Axis axis{GetScale(alignCorners, from[dimension], result.getShape()[dimension])};
    // The centre of column c lies at (c + 0.5) * scale in the image. Bilinear resizes count from
    // the centre of the image's first column, others from its edge.
    if (layer.getHalfPixelCenters()) axis.start = axis.scale / 2 - (isBilinear ? 0.5 : 0);
    return axis;
  };
  Axis x = getAxis(Dimensions::W), y = getAxis(Dimensions::H);
  // If the layer computes only a part of a resized image, an annotation says where this part
  // begins.
  if (const auto given = GetResizeParameter(layer)) {
    const auto [startX, startY, scaleX, scaleY] = *given;
    x = {scaleX, startX};
    y = {scaleY, startY};
  }
  if (!IsEncodable(x) || !IsEncodable(y)) return mlir::failure();  // too large for the command

  const PoolMode mode = isBilinear     ? PoolMode::Bilinear
                        : alignCorners ? PoolMode::Nearest
                                       : PoolMode::NearestFloor;
  context.StartLayerBlock();  // begins the flow, which Resize ends
  return context.Replace(Resize(context, result, context.operands[0], mode,
                                {.x = x, .y = y, .alignCorners = alignCorners}));
}

// The operands of a layer that cuts boxes out of images and resizes each box.
enum CropOperand : uint32_t { kImages, kBoxes, kImageOfBox };
// A box has four numbers, y1, x1, y2 and x2, which go from 0 to 1 over the whole image.
constexpr uint32_t kBoxNumbers = 4;

// What all boxes of such a layer have in common.
struct Crop {
  ShapeType result;  // the type of one resized box
  ShapeType image;   // the type of one image
  PoolMode mode;
};

// Returns the image with this index.
Value GetImage(LoweringContext& context, const Crop& crop, uint32_t index) {
  const Value images = context.operands[kImages];
  if (images.getType() == crop.image) return images;
  return LoadView(context, crop.image, images, {index, 0, 0, 0});
}

// Cuts constant boxes out of images and resizes them, with a chain of operations for each box. The
// results become a batch of images. `boxes` has the edges of all boxes, and `images` the index of
// the image for each box.
LogicalResult CropConstantBoxes(LoweringContext& context, const Crop& crop, ArrayRef<float> boxes,
                                ArrayRef<int32_t> images) {
  const Dimensions &from = crop.image.getShape(), &to = crop.result.getShape();
  // Returns the start and the scale of a resize along one axis. The edges of a box, `begin` and
  // `end`, are fractions of the image, from 0 to 1.
  const auto getAxis = [&](Dimensions::Index dimension, float begin, float end) -> Axis {
    return {GetScale(/*alignCorners=*/true, from[dimension], to[dimension]) * (end - begin),
            begin * float(from[dimension] - 1)};
  };
  llvm::SmallVector<Value, 8> parts;
  for (size_t i = 0; i < images.size(); ++i) {
    const float* const box = &boxes[kBoxNumbers * i];
    const float y1 = box[0], x1 = box[1], y2 = box[2], x2 = box[3];
    const Axis x = getAxis(Dimensions::W, x1, x2), y = getAxis(Dimensions::H, y1, y2);
    if (!IsEncodable(x) || !IsEncodable(y)) return mlir::failure();  // too large for the command

    const Value image = GetImage(context, crop, images[i]);
    context.StartLayerBlock();  // begins a flow, a chain of operations, which Resize ends
    parts.push_back(Resize(context, crop.result, image, crop.mode, {.x = x, .y = y}));
  }
  return context.Replace(Concatenate(context, context.GetResultType(), parts, Dimensions::N));
}

// Cuts a box out of an image and resizes it. The network computes the box, so its edges aren't
// known yet. Two commands will compute the scales and the starts of the resize from the edges, and
// write them to registers.
LogicalResult CropComputedBox(LoweringContext& context, const Crop& crop, uint32_t imageIndex) {
  enum Register : uint32_t { kScaleX, kScaleY, kStartXLow, kStartXHigh, kStartYLow, kStartYHigh };

  const Dimensions &from = crop.image.getShape(), &to = crop.result.getShape();
  const Value image = GetImage(context, crop, imageIndex), box = context.operands[kBoxes];
  // A box consists of y1, x1, y2 and x2. Each command reads a number and the one after the next, so
  // the command for the columns needs a view that begins with x1.
  const Value boxFromX1 =
      LoadView(context, mlir::cast<ShapeType>(box.getType()), box, {0, 0, 0, 1});

  // Begin a flow, a chain of operations, with the two commands, for columns and for rows. The call
  // of Resize below ends it.
  context.StartLayerBlock();
  const auto compute = [&](Value corners, uint32_t scale, uint32_t startLow, uint32_t startHigh,
                           Dimensions::Index dimension) {
    return context.Create<CalSfOp>(context.GetNode(NodeKind::CtrlResult), scale, startLow,
                                   startHigh, corners, from[dimension], to[dimension]);
  };
  // The search for tiles needs scales, too. Since the box isn't known yet, it gets those of the
  // whole image.
  Positions positions{.x = {GetScale(/*alignCorners=*/true, from[kColumns], to[kColumns])},
                      .y = {GetScale(/*alignCorners=*/true, from[kRows], to[kRows])}};
  positions.commandX = compute(boxFromX1, kScaleX, kStartXLow, kStartXHigh, Dimensions::W);
  positions.commandY = compute(box, kScaleY, kStartYLow, kStartYHigh, Dimensions::H);
  // In place of the numbers that aren't known, give the resize the registers that will hold them.
  positions.scaleX = kScaleX;
  positions.scaleY = kScaleY;
  positions.startX = {kStartXLow, kStartXHigh};
  positions.startY = {kStartYLow, kStartYHigh};
  positions.alignCorners = true;
  return context.Replace(Resize(context, crop.result, image, crop.mode, positions));
}

// Returns the index of the image from which each box is cut. Returns an empty array if the indexes
// aren't constant, or if there aren't `numBoxes` valid ones.
ArrayRef<int32_t> GetImageIndexes(const LoweringContext& context, uint32_t numBoxes,
                                  uint32_t numImages) {
  const auto constant = context.GetConstant(kImageOfBox);
  const auto indexes = constant ? constant->GetValues<int32_t>() : ArrayRef<int32_t>();
  const auto isValid = [&](int32_t i) { return i >= 0 && uint32_t(i) < numImages; };
  const bool areValid = indexes.size() == numBoxes && llvm::all_of(indexes, isValid);
  return areValid ? indexes : ArrayRef<int32_t>();
}

// Converts a layer that cuts boxes out of images and resizes them. The boxes can be constant. If
// the network computes them, there can only be one.
LogicalResult LowerCropAndResize(mlir::qir::CropAndResizeLayerOp layer, LoweringContext& context) {
  qir::Shape image = NormalizeTypeTo4D(GetValueShape(context.operands[kImages]));
  qir::Shape result = context.GetResultType().getShape();
  const uint32_t numImages = image[kBatch], numBoxes = result[kBatch];
  const ArrayRef<int32_t> imageOfBox = GetImageIndexes(context, numBoxes, numImages);
  const qir::Shape& boxType = GetValueShape(layer->getOperand(kBoxes));
  const bool hasBoxes = BaseType(boxType.type) == qir::DataType::Float32 &&
                        boxType.GetNumElements() == kBoxNumbers * numBoxes;
  if (imageOfBox.empty() || !hasBoxes) return mlir::failure();

  // Each box is cut out of one image, and becomes one image of the result.
  image[kBatch] = result[kBatch] = 1;
  const Crop crop{
      context.GetType(result), context.GetType(image),
      layer.getMode() == uint32_t(ResizeMode::kBilinear) ? PoolMode::Bilinear : PoolMode::Nearest};
  if (const auto constant = context.GetConstant(kBoxes)) {
    const auto boxes = constant->GetValues<float>();
    if (boxes.empty()) return mlir::failure();
    return CropConstantBoxes(context, crop, boxes, imageOfBox);
  }
  return numBoxes == 1 ? CropComputedBox(context, crop, imageOfBox[0]) : mlir::failure();
}

}  // namespace

void AddResizeLowerings(LoweringTable& table) {
  table.Add<mlir::qir::ResizeLayerOp>(LowerResize);
  table.Add<mlir::qir::CropAndResizeLayerOp>(LowerCropAndResize);
}

}  // namespace quiren::zuna::V3_0
