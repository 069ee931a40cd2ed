#include "compiler/graphite/TileBuilder.h"

#include <cstring>

namespace quiren::compiler::graphite {

using qir::Constant;
using qir::Dimensions;
using qir::Layer;
using qir::Tensor;

namespace {

// Positions of operands.
constexpr uint32_t kBegins = 1;  // of SliceLayer and StridedSliceLayer
constexpr uint32_t kSizes = 2;   // of SliceLayer

Dimensions GetDimensions(const Box& box) {
  return {box[0].size, box[1].size, box[2].size, box[3].size};
}

// Makes a list with a value for each axis.
Constant* MakeInts(qir::Context& context, const std::array<int32_t, 4>& values) {
  return context.CreateConstant<int32_t>({qir::DataType::Int32, {4}}, values);
}

// Returns the part of a member's result that belongs to one tile. `place` has the tile's number
// along each axis, and `tiles` has the ranges of all members and tiles.
Box GetBox(const std::array<AxisTiles, 4>& tiles, size_t member, const Grid& place) {
  Box box;
  for (size_t axis = 0; axis < 4; ++axis) box[axis] = tiles[axis][member][place[axis]];
  return box;
}

// Returns the box that has all of a tensor.
Box GetWholeBox(const Tensor& tensor) {
  Box whole;
  for (const Axis axis : kAxes) whole[axis] = {0, tensor.shape[axis]};
  return whole;
}

// Returns `part` with positions counted from where `whole` begins.
Box GetRelative(const Box& part, const Box& whole) {
  Box relative = part;
  for (size_t i = 0; i < 4; ++i) relative[i].begin -= whole[i].begin;
  return relative;
}

// Returns the padding with which a convolution or a pooling layer computes one tile of its result.
NNPadding GetPaddingOfTile(const Tiler& tiler, const Layer& layer, const Box& tile) {
  // GetReading tells which rows (or columns) of the image the tile reads, and how much padding it
  // needs before and after them.
  const Tensor& image = *layer.GetInput(0);
  const Reading rows = tiler.GetReading(layer, image, Dimensions::H, tile[Dimensions::H]);
  const Reading columns = tiler.GetReading(layer, image, Dimensions::W, tile[Dimensions::W]);
  return {.top = rows.before, .right = columns.after, .bottom = rows.after, .left = columns.before};
}

// Sets the padding of `copy`, a copy of `layer` that computes only one tile of the result. Does
// nothing if the layer is neither a convolution nor a pooling layer.
void AdjustPadding(const Tiler& tiler, const Layer& layer, Layer& copy, const Box& tile) {
  if (auto* pool = copy.As<qir::Pool2DBase>()) {
    pool->padding = GetPaddingOfTile(tiler, layer, tile);
  }
  if (auto* convolution = copy.As<qir::Conv2DBase>()) {
    convolution->padding = GetPaddingOfTile(tiler, layer, tile);

    // A TransposeConv2DVariant computes a transposed convolution as a plain one, over an image with
    // zeros between the pixels. GetPaddingOfTile has returned the padding of the transposed one, so
    // convert it to that of the plain one.
    if (copy.Is<qir::TransposeConv2DVariant>()) {
      convolution->padding = GetComplementPadding(*convolution);
    }
  }
}

// Adjusts `copy`, a copy of `slice` that computes only one tile of the result. The operand of the
// copy has been cut already, along the same axes. For instance, if the slice takes the rows 10 to
// 29, the operand for the lower half has just the rows 20 to 29. So the copy must begin at row 0 of
// its operand.
void AdjustSlice(qir::Context& context, const Layer& slice, Layer& copy, const Box& tile) {
  const auto oldBegins = qir::GetConstantValues<int32_t>(slice.GetInput(kBegins));
  std::array<int32_t, 4> begins, sizes;
  for (const Axis axis : kAxes) {
    sizes[axis] = tile[axis].size;

    // If the result is cut along this axis, the layer `copy` reads an operand that has been cut,
    // too. This operand has only the positions for the tile, so `copy` begins at 0. Otherwise the
    // operand is whole along this axis, and `copy` begins at the same position as `slice`.
    const bool isCut = tile[axis].size != slice.GetOutput()->shape[axis];
    begins[axis] = isCut ? 0 : oldBegins[axis];
  }
  copy.SetInput(kBegins, MakeInts(context, begins));

  // The other kind of slice, StridedSliceLayer, has no operand with sizes.
  if (copy.Is<qir::SliceLayer>()) copy.SetInput(kSizes, MakeInts(context, sizes));
}

}  // namespace

// Returns the part of a constant that lies in `range` along an axis, for instance the filters of
// some output channels. If this part lies in one piece in memory, the new constant uses the old
// one's bytes.
Constant* CropConstant(qir::Context& context, const Constant& constant, size_t axis, Range range) {
  qir::Shape shape = constant.shape;
  const size_t oldExtent = shape[axis], newExtent = range.size;
  shape[axis] = newExtent;

  // In memory, a constant has a block of consecutive values for each position along the axes before
  // `axis`. Within a block, each position along `axis` takes `positionBytes`.
  size_t blockCount = 1, positionBytes = GetDataTypeSize(shape.type);
  for (size_t i = 0; i < axis; ++i) blockCount *= shape[i];
  for (size_t i = axis + 1; i < shape.size(); ++i) positionBytes *= shape[i];
  const size_t oldBlockBytes = oldExtent * positionBytes;
  const size_t newBlockBytes = newExtent * positionBytes;

  // A single block needs no copy.
  const char* source = static_cast<const char*>(constant.data) + range.begin * positionBytes;
  if (blockCount == 1) return context.CreateConstant(shape, source);

  // Copy the part of each block that lies in `range`.
  char* data = context.AllocateArray<char>(blockCount * newBlockBytes).data();
  for (size_t i = 0; i < blockCount; ++i) {
    std::memcpy(data + i * newBlockBytes, source + i * oldBlockBytes, newBlockBytes);
  }
  return context.CreateConstant(shape, data);
}

Tensor* TileBuilder::CutWithSlice(qir::GraphBuilder& builder, Tensor* source, const Box& part) {
  qir::Shape shape = source->shape;
  shape.SetDimensions(GetDimensions(part));
  std::array<int32_t, 4> begin, size;
  for (size_t i = 0; i < 4; ++i) begin[i] = part[i].begin, size[i] = part[i].size;
  return builder
      .Create<qir::SliceLayer>(
          shape, {source, MakeInts(builder.context, begin), MakeInts(builder.context, size)})
      ->GetOutput();
}

TileBuilder::TileBuilder(const Tiler& tiler, const TiledSuperNode& plan, qir::Context& context,
                         qir::LayerList& layers, Cutter cutter)
    : tiler_(tiler), plan_(plan), builder_(context, layers), cutter_(std::move(cutter)) {
  for (const SuperNode::Member& member : plan.node.members) {
    members_[member.layer->GetOutput()] = members_.size();
  }
}

void TileBuilder::BeginTile(const Grid& place) {
  place_ = place;
  results_.assign(plan_.node.members.size(), nullptr);
}

// Makes the layers that compute a member's part of the current tile: a copy of the member's layer,
// and before it layers that cut its operands. Returns the copy, or nullptr if no output of the
// supernode depends on the member.
Layer* TileBuilder::Build(size_t member) {
  const Layer& layer = *plan_.node.members[member].layer;
  // If no output of the supernode depends on the member, the plan has no ranges for it along any
  // axis. So it is enough to look at one axis, such as N.
  const bool isNeeded = !plan_.computed[Dimensions::N][member].empty();
  if (!isNeeded) return nullptr;

  // Copy the layer, and let the copy compute only `result`, the member's part of the tile.
  const Box result = GetBox(plan_.computed, member, place_);
  builder_.origin = layer.origin;
  qir::LayerPtr<> copy = builder_.context.Clone(layer);
  CutOperands(layer, *copy, result);
  copy->GetOutput()->shape.SetDimensions(GetDimensions(result));

  // Some parameters depend on where the tile lies, such as the padding of a convolution. Others
  // follow from the new shapes.
  AdjustToPosition(layer, *copy, result);
  copy->DeriveParameters();

  Layer* built = builder_.Insert(std::move(copy));
  results_[member] = built->GetOutput();
  return built;
}

// Cuts the operands of the layer `part` to what this layer reads to compute the tile `result`, for
// instance to some rows of an image. `part` is a copy of the layer `whole`.
void TileBuilder::CutOperands(const Layer& whole, Layer& part, const Box& result) {
  for (uint32_t i = 0; i < part.GetNumInputs(); ++i) {
    Tensor* operand = part.GetInput(i);
    switch (GetOperandRole(whole, i)) {
      case OperandRole::kData:
        part.SetInput(i, GetPart(whole, operand, result));
        break;
      case OperandRole::kChannels:  // such as filters: one for each channel of the result
        part.SetInput(i, CropToChannels(whole, *AsConstant(operand), result[Dimensions::C]));
        break;
      case OperandRole::kWhole:  // isn't cut, but AdjustSlice can replace it
        break;
    }
  }
}

Tensor* TileBuilder::Trim(size_t member, const Grid& place, Tensor* result) {
  const Box delivered = GetBox(plan_.delivered, member, place);
  if (llvm::any_of(delivered, [](Range range) { return range.size == 0; })) return nullptr;
  builder_.origin = result->GetProducer()->origin;
  return Cut(result, GetBox(plan_.computed, member, place), delivered);
}

// Returns the part of `operand` that `layer` reads for the current tile. `result` is the part of
// the layer's result that is computed for this tile.
Tensor* TileBuilder::GetPart(const Layer& layer, Tensor* operand, const Box& result) {
  // An operand that doesn't have four axes is a single number, which every tile reads.
  if (operand->shape.GetRank() != 4) return operand;

  // Find out which part the layer reads.
  Box needed;
  for (const Axis axis : kAxes) {
    needed[axis] = tiler_.GetReading(layer, *operand, axis, result[axis]);
  }

  // If the operand comes from outside the supernode, cut the part `needed` out of the whole
  // operand.
  const auto producer = members_.find(operand);
  if (producer == members_.end()) {
    return Cut(operand, /*available=*/GetWholeBox(*operand), needed);
  }

  // Otherwise the operand is the result of another member, which has computed the part `computed`
  // for this tile. This part can be larger than `needed`, so cut `needed` out of it.
  const size_t member = producer->second;
  const Box computed = GetBox(plan_.computed, member, place_);
  return Cut(results_[member], /*available=*/computed, needed);
}

// Returns the part `needed` of a tensor. `source` has only the part `available` of that tensor,
// which contains `needed`. A constant is cut at once. For any other tensor, `cutter_` adds a layer
// that cuts it.
Tensor* TileBuilder::Cut(Tensor* source, const Box& available, const Box& needed) {
  if (needed == available) return source;
  const Box relative = GetRelative(needed, available);
  if (!source->IsConstant()) return cutter_(builder_, source, relative);

  for (size_t axis = 0; axis < 4; ++axis) {
    if (needed[axis] == available[axis]) continue;
    source = CropConstant(builder_.context, *AsConstant(source), axis, relative[axis]);
  }
  return source;
}

Tensor* TileBuilder::CropToChannels(const Layer& layer, Constant& constant, Range channels) {
  const auto axis = GetChannelAxis(layer, constant);
  if (!axis || channels.size == constant.shape[*axis]) return &constant;
  return CropConstant(builder_.context, constant, *axis, channels);
}

// Adjusts the parameters of `part` that depend on the position of its tile, such as the padding of
// a convolution. `part` is a copy of the layer `whole`, but computes only the tile `result`.
void TileBuilder::AdjustToPosition(const Layer& whole, Layer& part, const Box& result) {
  AdjustPadding(tiler_, whole, part, result);
  if (const auto* resize = whole.As<qir::ResizeLayer>()) {
    tiler_.SetResizeParameter(*resize, part, result);
  }
  if (part.Is<qir::SliceFamilyBase>()) AdjustSlice(builder_.context, whole, part, result);
}

}  // namespace quiren::compiler::graphite
