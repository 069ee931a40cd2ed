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

// Returns the part of a member's result that `tiles` has for the tile at `place`.
Box GetBox(const std::array<AxisTiles, 4>& tiles, size_t member, const Grid& place) {
  Box box;
  for (size_t axis = 0; axis < 4; ++axis) box[axis] = tiles[axis][member][place[axis]];
  return box;
}

// Returns `part` with positions counted from where `whole` begins.
Box GetRelative(const Box& part, const Box& whole) {
  Box relative = part;
  for (size_t i = 0; i < 4; ++i) relative[i].begin -= whole[i].begin;
  return relative;
}

void SetPadding(NNPadding& padding, Axis axis, const Reading& reading) {
  if (axis == Dimensions::H) {
    padding.top = reading.before;
    padding.bottom = reading.after;
  } else {
    padding.left = reading.before;
    padding.right = reading.after;
  }
}

// Adapts `part`, a copy of the slice `whole` that computes only the part `result` of its result:
// sets where it begins in its operand, and for a SliceLayer also how much it takes.
void AdjustSlice(qir::Context& context, const Layer& whole, Layer& part, const Box& result) {
  const auto oldBegins = qir::GetConstantValues<int32_t>(whole.GetInput(kBegins));
  std::array<int32_t, 4> begins, sizes;
  for (const Axis axis : kAxes) {
    // Along an axis that is cut, the operand is cut as well, and begins with the first value that
    // the slice takes. Along the other axes, the slice begins where it did before.
    const bool isCut = result[axis].size != whole.GetOutput()->shape[axis];
    begins[axis] = isCut ? 0 : oldBegins[axis];
    sizes[axis] = result[axis].size;
  }
  part.SetInput(kBegins, MakeInts(context, begins));
  if (part.Is<qir::SliceLayer>()) part.SetInput(kSizes, MakeInts(context, sizes));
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
// supernode depends on it.
Layer* TileBuilder::Build(size_t member) {
  const Layer& layer = *plan_.node.members[member].layer;
  if (plan_.computed[Dimensions::N][member].empty()) return nullptr;

  // Copy the layer, and give it only those parts of its operands that the tile needs.
  const Box result = GetBox(plan_.computed, member, place_);
  builder_.origin = layer.origin;
  qir::LayerPtr<> copy = builder_.context.Clone(layer);
  for (uint32_t i = 0; i < copy->GetNumInputs(); ++i) {
    Tensor* operand = copy->GetInput(i);
    switch (GetOperandRole(layer, i)) {
      case OperandRole::kData:
        copy->SetInput(i, GetPart(layer, operand, result));
        break;
      case OperandRole::kChannels:
        copy->SetInput(i, CropParameter(layer, *AsConstant(operand), result));
        break;
      case OperandRole::kWhole:
        break;
    }
  }

  // Adapt the shape of its result, and the parameters.
  copy->GetOutput()->shape.SetDimensions(GetDimensions(result));
  AdjustParameters(layer, *copy, result);
  copy->DeriveParameters();
  Layer* built = builder_.Insert(std::move(copy));
  results_[member] = built->GetOutput();
  return built;
}

Tensor* TileBuilder::Trim(size_t member, const Grid& place, Tensor* result) {
  const Box kept = GetBox(plan_.kept, member, place);
  if (llvm::any_of(kept, [](Range range) { return range.size == 0; })) return nullptr;
  builder_.origin = result->GetProducer()->origin;
  return Cut(result, GetBox(plan_.computed, member, place), kept);
}

// Returns the part of an operand that the layer reads to compute `result`, its part of the current
// tile.
Tensor* TileBuilder::GetPart(const Layer& layer, Tensor* operand, const Box& result) {
  if (operand->shape.GetRank() != 4) return operand;  // a single number from outside
  Box part;
  for (const Axis axis : kAxes) part[axis] = tiler_.GetReading(layer, *operand, axis, result[axis]);

  // If a member of the supernode computes the operand, only the part that it has computed for this
  // tile can be cut.
  const auto member = members_.find(operand);
  if (member != members_.end()) {
    const Box computed = GetBox(plan_.computed, member->second, place_);
    return Cut(results_[member->second], computed, part);
  }

  // Otherwise the operand comes from outside the supernode, as a whole.
  Box whole;
  for (const Axis axis : kAxes) whole[axis] = {0, operand->shape[axis]};
  return Cut(operand, whole, part);
}

// Returns the part `part` of a tensor. `source` has only the part `whole` of that tensor, which
// contains `part`. A constant is cut at once. For any other tensor, `cutter_` adds a layer that
// cuts it.
Tensor* TileBuilder::Cut(Tensor* source, const Box& whole, const Box& part) {
  if (part == whole) return source;
  const Box relative = GetRelative(part, whole);
  if (!source->IsConstant()) return cutter_(builder_, source, relative);

  for (size_t axis = 0; axis < 4; ++axis) {
    if (part[axis] == whole[axis]) continue;
    source = CropConstant(builder_.context, *AsConstant(source), axis, relative[axis]);
  }
  return source;
}

Tensor* TileBuilder::CropParameter(const Layer& layer, Constant& constant, const Box& result) {
  const auto axis = GetChannelAxis(layer, constant);
  const Range channels = result[Dimensions::C];
  if (!axis || channels.size == constant.shape[*axis]) return &constant;
  return CropConstant(builder_.context, constant, *axis, channels);
}

// Adjusts the parameters of `part`, a copy of `whole` that computes only the part `result` of its
// result.
void TileBuilder::AdjustParameters(const Layer& whole, Layer& part, const Box& result) {
  // How much padding a window needs depends on where the tile lies in the image.
  NNPadding* padding = nullptr;
  if (auto* convolution = part.As<qir::Conv2DBase>()) padding = &convolution->padding;
  if (auto* pool = part.As<qir::Pool2DBase>()) padding = &pool->padding;
  if (padding) {
    for (const Axis axis : {Dimensions::H, Dimensions::W}) {
      // `reading` has the part of the image that the tile reads, and the padding around it.
      const Reading reading = tiler_.GetReading(whole, *whole.GetInput(0), axis, result[axis]);
      SetPadding(*padding, axis, reading);
    }
  }

  // A TransposeConv2DVariant describes a transposed convolution as a plain one, and stores the
  // padding of that. GetReading has returned the padding of the transposed one, so convert it.
  if (auto* variant = part.As<qir::TransposeConv2DVariant>()) {
    variant->padding = GetComplementPadding(*variant);
  }

  if (const auto* resize = whole.As<qir::ResizeLayer>()) {
    tiler_.SetResizeParameter(*resize, part, result);
  }

  if (part.Is<qir::SliceFamilyBase>()) AdjustSlice(builder_.context, whole, part, result);
}

}  // namespace quiren::compiler::graphite
