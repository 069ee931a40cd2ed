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

// Returns the scale of a resize that turns `from` columns or rows into `to`. With `alignCorners`,
// the first and the last column of the image become the first and the last column of the result.
double GetScale(bool alignCorners, uint32_t from, uint32_t to) {
  if (!alignCorners) return static_cast<double>(from) / to;
  return to == 1 ? 0 : static_cast<double>(from - 1) / (to - 1);
}

// Returns whether the command has room for the scale and the start. It holds them as multiples of
// 2^-23. The scale has 32 bits and no sign. The start has 37 bits, one of which is the sign.
bool IsEncodable(const Axis& axis) {
  constexpr double kMaxStart = 1 << 13;
  return EncodePoolRecip(axis.scale).high == 0 && std::abs(axis.start) < kMaxStart;
}

// The fields of the command for the starts and scales of a resize. They hold either these numbers,
// or the registers in which the numbers will be when the network runs.
struct PositionFields {
  FixedPoint23 startX, startY;
  uint32_t scaleX = 0, scaleY = 0;
};
PositionFields EncodePositions(const Axis& x, const Axis& y) {
  return {.startX = EncodePoolRecip(x.start),
          .startY = EncodePoolRecip(y.start),
          .scaleX = EncodePoolRecip(x.scale).low,
          .scaleY = EncodePoolRecip(y.scale).low};
}

// The starts and scales of a resize, also in the form in which the command needs them.
struct Positions {
  Axis x, y;
  PositionFields fields = EncodePositions(x, y);
  // Whether the layer aligns the corners of the image and of the result. The operation only records
  // this, since `x` and `y` have been computed accordingly. It is always false for constant boxes.
  bool alignCorners = false;
  // Commands that compute the starts and scales of the resize when the network runs, and write them
  // to registers. They are only needed if the network computes the box that is resized. Then
  // `fields` has the numbers of these registers, and `x` and `y` are only estimates. Otherwise,
  // both commands are null.
  Value commandX = nullptr, commandY = nullptr;
};

// Creates the operation that tells the loader which pixels of the input to bring to the chip for
// each pixel of the result. `from` and `to` are the extents of both.
SbldBlOp CreateResizePositions(LoweringContext& context, Value configuration,
                               const Dimensions& from, const Dimensions& to,
                               const Positions& positions) {
  const NNSize inputSize{from[kColumns], from[kRows]}, resultSize{to[kColumns], to[kRows]};
  // Later passes need the scales as real numbers, for example to cut the resize into tiles.
  const llvm::APFloat realScaleX(positions.x.scale), realScaleY(positions.y.scale);
  // The command itself needs the starts and scales in fixed point. If they are only computed when
  // the network runs, it needs the numbers of the registers that will hold them instead.
  const auto& [startX, startY, scaleX, scaleY] = positions.fields;
  const bool areInRegisters = positions.commandX != nullptr;

  return context.Create<SbldBlOp>(
      context.GetNode(NodeKind::SbldBLResult), configuration, realScaleX, realScaleY, startX.low,
      startX.high, startY.low, startY.high, scaleX, scaleY, inputSize, resultSize,
      positions.alignCorners, areInRegisters, positions.commandX, positions.commandY);
}

// Returns whether the image, or the box in it, shrinks so much that there are more than 2.5 input
// rows for each row of the result. Returns false if the network computes the scale.
bool ShrinksMuch(const Positions& positions) {
  constexpr double kMaxInputRows = 2.5;  // for each row of the result
  const bool isScaleKnown = !positions.commandY;
  return isScaleKnown && positions.y.scale > kMaxInputRows;
}

// Demands that the pixels which `load` reads are filled up to whole lines of memory. That is what
// the default channel mode means.
void RequirePixelsOfWholeLines(SbldAct1Op load) { RequireBufferCMode(load, kDefaultCMode); }

// Creates the operations that load `input`, resize it, and store the result. The caller has begun
// the flow for them, and this function ends it.
Value Resize(LoweringContext& context, ShapeType result, Value input, PoolMode mode,
             const Positions& positions) {
  auto load = context.Load(input);
  if (ShrinksMuch(positions)) RequirePixelsOfWholeLines(load);

  const Dimensions from = NormalizeTo4D(GetValueShape(input)), &to = result.getShape();
  auto resizePositions = CreateResizePositions(context, load.getCfg(), from, to, positions);
  auto resize = context.Create<ResizeOp>(context.GetNode(NodeKind::SharedBuffer), load,
                                         resizePositions, mode);
  return context.Store(result, resize);
}

// If a planner has cut a resize along its rows or columns, each tile is a layer, annotated with its
// starts and scales. Returns these numbers in the order startX, startY, scaleX, scaleY. Returns
// std::nullopt for a layer without this annotation.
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

// Returns the start of a resize with half-pixel centres: the position in the image from which the
// first column of the result comes. Each column of the result covers `scale` columns of the image,
// and comes from their centre. With a scale of 3, for example, the first centre lies 1.5 columns
// behind the left edge of the image. For rows, the function works in the same way.
double GetStartOfCentres(double scale, bool isBilinear) {
  const double centre = 0.5 * scale;  // counted from the edge of the image
  // A bilinear resize counts positions from the centre of the image's first column, not from the
  // edge of the image. This centre lies half a column behind the edge.
  return isBilinear ? centre - 0.5 : centre;
}

bool IsBilinear(mlir::qir::ResizeLayerOp layer) {
  return layer.getMode() == uint32_t(ResizeMode::kBilinear);
}

// Returns the start and the scale of a resize that turns `from` columns or rows into `to`.
Axis ComputeAxis(mlir::qir::ResizeLayerOp layer, uint32_t from, uint32_t to) {
  const double scale = GetScale(layer.getAlignCorners(), from, to);
  const double start =
      layer.getHalfPixelCenters() ? GetStartOfCentres(scale, IsBilinear(layer)) : 0;
  return {.scale = scale, .start = start};
}

// Returns the starts and scales of a resize, for columns and then for rows. `from` and `to` are the
// extents of the image and of the result.
std::pair<Axis, Axis> GetAxes(mlir::qir::ResizeLayerOp layer, const Dimensions& from,
                              const Dimensions& to) {
  // A layer that computes only some rows or columns of a resized image is annotated with its starts
  // and scales.
  if (const auto given = GetResizeParameter(layer)) {
    const auto [startX, startY, scaleX, scaleY] = *given;
    return {{.scale = scaleX, .start = startX}, {.scale = scaleY, .start = startY}};
  }
  return {ComputeAxis(layer, from[kColumns], to[kColumns]),
          ComputeAxis(layer, from[kRows], to[kRows])};
}

PoolMode GetMode(mlir::qir::ResizeLayerOp layer) {
  if (IsBilinear(layer)) return PoolMode::Bilinear;
  return layer.getAlignCorners() ? PoolMode::Nearest : PoolMode::NearestFloor;
}

// Converts a layer that resizes whole images into operations that load, resize and store them.
LogicalResult LowerResize(mlir::qir::ResizeLayerOp layer, LoweringContext& context) {
  const ShapeType result = context.GetResultType();
  const Dimensions from = NormalizeTo4D(GetValueShape(context.operands[0]));
  const auto [x, y] = GetAxes(layer, from, result.getShape());
  if (!IsEncodable(x) || !IsEncodable(y)) return mlir::failure();  // the command can't hold them

  const Positions positions{.x = x, .y = y, .alignCorners = layer.getAlignCorners()};
  context.StartLayerBlock();  // begins the flow, which Resize ends
  return context.Replace(Resize(context, result, context.operands[0], GetMode(layer), positions));
}

// The operands of a layer that cuts boxes out of images and resizes each box.
enum CropOperand : uint32_t { kImages, kBoxes, kImageOfBox };
// A box has four numbers, y1, x1, y2 and x2, which go from 0 to 1 over the whole image.
constexpr uint32_t kBoxNumbers = 4;

// What all boxes of a CropAndResizeLayerOp have in common.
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

// Returns the start and the scale of a resize that turns a part of an image into `to` columns or
// rows. The whole image has `from` columns or rows. The part goes from `begin` to `end`, where 0 is
// the centre of the image's first column or row, and 1 the centre of the last one. The outermost
// pixels of the part become those of the result.
Axis GetAxisOfBox(uint32_t from, uint32_t to, float begin, float end) {
  return {.scale = GetScale(/*alignCorners=*/true, from, to) * (end - begin),
          .start = begin * float(from - 1)};
}

// Cuts constant boxes out of images and resizes them. Each box gets a flow, which is a group of
// operations that run together. `boxes` has the edges of all boxes, and `images` the index of the
// image for each box.
LogicalResult CropConstantBoxes(LoweringContext& context, const Crop& crop, ArrayRef<float> boxes,
                                ArrayRef<int32_t> images) {
  const Dimensions &from = crop.image.getShape(), &to = crop.result.getShape();
  llvm::SmallVector<Value, 8> parts;
  for (size_t i = 0; i < images.size(); ++i) {
    const float* const box = &boxes[kBoxNumbers * i];
    const float y1 = box[0], x1 = box[1], y2 = box[2], x2 = box[3];
    const Axis x = GetAxisOfBox(from[kColumns], to[kColumns], x1, x2);
    const Axis y = GetAxisOfBox(from[kRows], to[kRows], y1, y2);
    if (!IsEncodable(x) || !IsEncodable(y)) return mlir::failure();  // the command can't hold them

    const Value image = GetImage(context, crop, images[i]);
    context.StartLayerBlock();  // begins the flow, which Resize ends when it stores the box
    const Positions positions{.x = x, .y = y};
    parts.push_back(Resize(context, crop.result, image, crop.mode, positions));
  }
  return context.Replace(Concatenate(context, context.GetResultType(), parts, Dimensions::N));
}

// Returns the start and the scale of a resize along one axis if the box is the whole image.
Axis GetAxisOfImage(uint32_t from, uint32_t to) {
  return {.scale = GetScale(/*alignCorners=*/true, from, to)};
}

// The numbers of the registers for the scale and the start of a resize along one axis. The start
// needs two registers.
struct AxisRegisters {
  uint32_t scale, startLow, startHigh;
};

// Creates a command that computes the scale and the start of a resize along one axis when the
// network runs. The first number of `edges` says where the box begins along this axis, and the
// third number says where it ends. The whole image has `from` rows or columns, and the result has
// `to`.
Value ComputeAxisOfBox(LoweringContext& context, const AxisRegisters& registers, Value edges,
                       uint32_t from, uint32_t to) {
  return context.Create<CalSfOp>(context.GetNode(NodeKind::CtrlResult), registers.scale,
                                 registers.startLow, registers.startHigh, edges, from, to);
}

// The registers for the starts and scales of a resize whose box is computed by the network. When
// the network runs, a CalSfOp for each axis writes the start and the scale to these registers.
constexpr AxisRegisters kRegistersX{.scale = 0, .startLow = 2, .startHigh = 3};
constexpr AxisRegisters kRegistersY{.scale = 1, .startLow = 4, .startHigh = 5};
// The fields of the loader's command if the starts and scales are in registers. Each field has the
// number of a register, instead of a start or scale.
constexpr PositionFields kRegisterFields{.startX = {kRegistersX.startLow, kRegistersX.startHigh},
                                         .startY = {kRegistersY.startLow, kRegistersY.startHigh},
                                         .scaleX = kRegistersX.scale,
                                         .scaleY = kRegistersY.scale};

// Returns the starts and scales for a box that the network computes. They are only known when the
// network runs, so this creates commands that compute them then: one for the columns, and one for
// the rows. A box has the numbers y1, x1, y2 and x2. `boxFromX1` is a view that begins with x1.
Positions ComputePositions(LoweringContext& context, const Crop& crop, Value box, Value boxFromX1) {
  const Dimensions &from = crop.image.getShape(), &to = crop.result.getShape();
  Positions positions;
  positions.commandX =
      ComputeAxisOfBox(context, kRegistersX, boxFromX1, from[kColumns], to[kColumns]);
  positions.commandY = ComputeAxisOfBox(context, kRegistersY, box, from[kRows], to[kRows]);
  // The commands write their results to registers. These fields tell the loader which ones.
  positions.fields = kRegisterFields;

  // The compiler needs estimates of the scales now, to cut the resize into tiles. It doesn't know
  // the box yet, so give it the scales for the whole image.
  positions.x = GetAxisOfImage(from[kColumns], to[kColumns]);
  positions.y = GetAxisOfImage(from[kRows], to[kRows]);
  positions.alignCorners = true;  // the corners of the box become those of the result
  return positions;
}

// Cuts a box that the network computes out of an image, and resizes it.
LogicalResult CropComputedBox(LoweringContext& context, const Crop& crop, uint32_t imageIndex) {
  const Value image = GetImage(context, crop, imageIndex), box = context.operands[kBoxes];
  // A box consists of y1, x1, y2 and x2. The command for the rows reads the first and the third
  // number of the box: y1 and y2. The command for the columns also reads a first and a third
  // number. To get x1 and x2, it needs a view that begins with x1.
  const Value boxFromX1 =
      LoadView(context, mlir::cast<ShapeType>(box.getType()), box, {0, 0, 0, 1});

  context.StartLayerBlock();  // begins the flow, which Resize ends
  const Positions positions = ComputePositions(context, crop, box, boxFromX1);
  return context.Replace(Resize(context, crop.result, image, crop.mode, positions));
}

// Returns the index of the image from which each box is cut. Returns an empty array if the indexes
// aren't constant, or if there aren't `numBoxes` valid ones.
ArrayRef<int32_t> GetImageIndexes(const LoweringContext& context, uint32_t numBoxes) {
  const uint32_t numImages = NormalizeTo4D(GetValueShape(context.operands[kImages]))[kBatch];
  const auto constant = context.GetConstant(kImageOfBox);
  const auto indexes = constant ? constant->GetValues<int32_t>() : ArrayRef<int32_t>();
  const auto isValid = [&](int32_t i) { return i >= 0 && uint32_t(i) < numImages; };
  const bool areValid = indexes.size() == numBoxes && llvm::all_of(indexes, isValid);
  return areValid ? indexes : ArrayRef<int32_t>();
}

// Returns whether the layer has the four edges of `count` boxes, as 32-bit floats.
bool HasFloatEdges(mlir::qir::CropAndResizeLayerOp layer, uint32_t count) {
  const qir::Shape& boxes = GetValueShape(layer->getOperand(kBoxes));
  return BaseType(boxes.type) == qir::DataType::Float32 &&
         boxes.GetNumElements() == kBoxNumbers * count;
}

// Returns what all boxes of the layer have in common. Each box is cut out of one image, and becomes
// one image of the result.
Crop DescribeCrop(mlir::qir::CropAndResizeLayerOp layer, LoweringContext& context) {
  const qir::Shape images = NormalizeTypeTo4D(GetValueShape(context.operands[kImages]));
  const bool isBilinear = layer.getMode() == uint32_t(ResizeMode::kBilinear);
  return {.result = GetTypeOfOneImage(context, context.GetResultType().getShape()),
          .image = GetTypeOfOneImage(context, images),
          .mode = isBilinear ? PoolMode::Bilinear : PoolMode::Nearest};
}

// Converts a layer that cuts boxes out of images and resizes them. The boxes can be constant. If
// the network computes them, there can only be one.
LogicalResult LowerCropAndResize(mlir::qir::CropAndResizeLayerOp layer, LoweringContext& context) {
  const uint32_t numBoxes = context.GetResultType().getShape()[kBatch];  // an image for each box
  if (!HasFloatEdges(layer, numBoxes)) return mlir::failure();

  // The layer also has the index of the image for each box. The array is empty if the indexes are
  // invalid, or if they aren't constant.
  const ArrayRef<int32_t> imageOfBox = GetImageIndexes(context, numBoxes);
  if (imageOfBox.empty()) return mlir::failure();

  const Crop crop = DescribeCrop(layer, context);
  const auto constantBoxes = context.GetConstant(kBoxes);
  if (constantBoxes) {
    return CropConstantBoxes(context, crop, constantBoxes->GetValues<float>(), imageOfBox);
  }
  return numBoxes == 1 ? CropComputedBox(context, crop, imageOfBox[0]) : mlir::failure();
}

}  // namespace

void AddResizeLowerings(LoweringTable& table) {
  table.Add<mlir::qir::ResizeLayerOp>(LowerResize);
  table.Add<mlir::qir::CropAndResizeLayerOp>(LowerCropAndResize);
}

}  // namespace quiren::zuna::V3_0
