#include "host/kipu/KernelMaker.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace quiren::host::kipu {

using kernels::Op;
using kernels::Shape;
using quiren::kipu::DataType;
using quiren::kipu::KernelTiles;
using quiren::kipu::KipuTensorDesc;
using quiren::kipu::Role;
using quiren::kipu::TileBufferDesc;

namespace {

constexpr int32_t kTableSize = 256;  // one entry for each value of an 8-bit element
constexpr size_t kImageRank = 4;

bool IsConstant(const KipuTensorDesc& tensor) { return tensor.role == Role::kConstant; }
bool Is8Bit(const KipuTensorDesc& tensor) {
  return tensor.type == DataType::kUInt8 || tensor.type == DataType::kInt8;
}

// Returns whether the compiler makes tiles for an input of an operation. It makes none for a few
// inputs that are no tensors of the network, such as the axis of ArgMax.
bool HasTiles(const quiren::kipu::KipuOpDesc& description, size_t input) {
  namespace op = quiren::kipu::op;
  const bool isLast = input + 1 == description.inputs.size();
  if (description.inputs[input].type == DataType::kInvalid) return false;
  switch (description.type) {
    case op::kArgMax:
    case op::kArgMin:
    case op::kSplit:
      return !isLast;
    case op::kStridedSlice: {
      constexpr size_t kEnd = 2;  // the inputs are data, begin, end and strides
      return input != kEnd;
    }
    case op::kNamed: {
      // All named operations but VYK_REQUANTIZE are for image processing. The compiler makes no
      // tiles for their last input if it is constant.
      const bool isForImages = description.name != "VYK_REQUANTIZE";
      return !(isForImages && isLast && IsConstant(description.inputs[input]));
    }
    default:
      return true;
  }
}

// Returns a tile that consists of a whole tensor with these extents and this padding.
TileBufferDesc MakeWholeTile(const quiren::kipu::Shape& extents,
                             const quiren::kipu::Borders& padding = {}) {
  TileBufferDesc tile;
  tile.bufferShape = extents;
  for (size_t i = 0; i < std::min(padding.size(), extents.size()); ++i) {
    tile.bufferShape[i] += padding[i].first + padding[i].second;
  }
  tile.pitch = tile.bufferShape;
  tile.padding = padding;
  return tile;
}

// Returns an input or output of a kernel: the part of a tensor that begins at `begin` and has the
// extents of `tensor`. It lies in the buffer of `tile`. Throws Unsupported if the buffer doesn't
// have all of it.
KernelOperand MakeOperand(kernels::Tensor tensor, const Shape& begin, const TileBufferDesc& tile,
                          quiren::kipu::MemoryController* memory) {
  const size_t rank = tensor.shape.rank();
  Require(tile.pitch.size() == rank && tile.bufferShape.size() == rank,
          "a tile has another number of dimensions than its tensor");

  // Find the part in the buffer. The tile begins at `dataOffset` of its buffer, with the border
  // `padding`. Then come the elements of the tensor from `offset` on.
  KernelOperand operand = {.tensor = tensor, .buffer = nullptr, .extents = {}, .begin = {}};
  const auto getOrZero = [](const quiren::kipu::Shape& shape, size_t i) {
    return i < shape.size() ? shape[i] : 0;
  };
  for (size_t i = 0; i < rank; ++i) {
    const int32_t padding = i < tile.padding.size() ? tile.padding[i].first : 0;
    const int64_t inTile = int64_t{padding} + begin[i] - getOrZero(tile.offset, i);
    Require(inTile >= 0 && inTile + tensor.shape[i] <= tile.bufferShape[i],
            "it needs more of an input than there is");
    operand.begin.Append(getOrZero(tile.dataOffset, i) + static_cast<int32_t>(inTile));
    operand.extents.Append(tile.pitch[i]);
  }
  if (memory) operand.buffer = memory->GetMemoryObject(tile.handle, 0).buffer;
  return operand;
}

}  // namespace

Shape ToShape(const quiren::kipu::Shape& extents) {
  Require(extents.size() <= 4, "a tensor has more than four dimensions");
  Shape shape;
  for (const int32_t extent : extents) shape.Append(extent);
  return shape;
}

// Returns the type that host/kernels/ has for this type of the KIPU's compiler. Throws Unsupported
// if there is none.
kernels::Type ToType(DataType type) {
  switch (type) {
    case DataType::kBoolean:
      return kernels::Type::kBool;
    case DataType::kInt8:
      return kernels::Type::kInt8;
    case DataType::kInt16:
      return kernels::Type::kInt16;
    case DataType::kInt32:
      return kernels::Type::kInt32;
    case DataType::kUInt8:
      return kernels::Type::kUInt8;
    case DataType::kFloat16:
      return kernels::Type::kFloat16;
    case DataType::kFloat32:
      return kernels::Type::kFloat32;
    default:
      throw Unsupported("there are no kernels for the type of a tensor");
  }
}

std::vector<int32_t> Call::GetIntegers(size_t input) const {
  Require(input < description.inputs.size(), "an input is missing");
  const KipuTensorDesc& tensor = description.inputs[input];
  Require(IsConstant(tensor) && tensor.data, "a parameter isn't constant");
  Require(tensor.type == DataType::kInt32 || tensor.type == DataType::kUInt32,
          "a parameter is no whole number");
  std::vector<int32_t> values(tensor.size / sizeof(int32_t));
  if (!values.empty()) std::memcpy(values.data(), tensor.data, values.size() * sizeof values[0]);
  return values;
}

Shape Call::GetShape(size_t input) const {
  Require(input < description.inputs.size(), "an input is missing");
  return ToShape(description.inputs[input].dimensions);
}

// Makes the operation limit its result as the fused activation does. Throws Unsupported for tanh,
// which isn't a limit.
void SetActivation(Call& call, quiren::kipu::FusedActivation activation) {
  using quiren::kipu::FusedActivation;
  kernels::Attributes& attributes = call.operation.attributes;
  switch (activation) {
    case FusedActivation::kNone:
      return;
    case FusedActivation::kReLU:
      attributes.low = 0;
      return;
    case FusedActivation::kReLU1:
      attributes.low = -1;
      attributes.high = 1;
      return;
    case FusedActivation::kReLU6:
      attributes.low = 0;
      attributes.high = 6;
      return;
    default:
      throw Unsupported("its activation can't be fused");
  }
}

// Prepares to make kernels for one operation: finds out which inputs have tiles, which inputs the
// kernel gets, its attributes, and how the operation can be cut into tiles.
KernelMaker::KernelMaker(const Kind& kind, const quiren::kipu::KipuOpDesc& description)
    : kind_(kind), description_(description), call_{description, {kind.op}} {
  Require(!description.outputs.empty(), "it has no results");
  for (size_t i = 0; i < description.inputs.size(); ++i) {
    tileIndices_.push_back(HasTiles(description, i) ? std::optional(tiledInputCount_++)
                                                    : std::nullopt);
    if (i < kind.dataInputs && tileIndices_[i]) call_.kernelInputs.push_back(i);
  }
  kind.readAttributes(call_);  // can also change which inputs the kernel gets
  for (const size_t input : call_.kernelInputs) {
    Require(input < tileIndices_.size() && tileIndices_[input], "an input is missing");
  }
  Require(!call_.kernelInputs.empty(), "it has no inputs");
  cut_ = FindCut();
}

// Returns how the operation can be cut into tiles. Its Kind says how that is possible in principle,
// but all inputs of the kernel must allow it, too.
Cut KernelMaker::FindCut() const {
  const auto& inputs = description_.inputs;
  const auto& result = description_.outputs[0].dimensions;
  const auto allowsCut = [&](size_t input) {
    const KipuTensorDesc& tensor = inputs[input];
    // If the operation has windows, as a convolution does, the image must not be constant, and the
    // filter and the bias must be.
    if (kind_.cut == Cut::kWindow) {
      const bool isImage = input == call_.kernelInputs[0];
      return isImage ? !IsConstant(tensor) : IsConstant(tensor);
    }
    if (!IsConstant(tensor)) return tensor.dimensions == result;
    // All tiles read the same constant. That works if it only has extents in the last two
    // dimensions, which are never cut.
    const auto& extents = tensor.dimensions;
    return extents.size() <= 2 || std::all_of(extents.begin(), extents.end() - 2,
                                              [](int32_t extent) { return extent == 1; });
  };
  const bool isComputed = std::ranges::any_of(
      call_.kernelInputs, [&](size_t input) { return !IsConstant(inputs[input]); });
  const bool canBeCut = isComputed && std::ranges::all_of(call_.kernelInputs, allowsCut);
  return canBeCut ? kind_.cut : Cut::kNever;
}

// Returns how many columns and rows of the image a window covers. For a convolution, that follows
// from the extents of its filter and the gaps between its weights.
kernels::Size KernelMaker::GetWindow() const {
  if (kind_.op != Op::kConv2D && kind_.op != Op::kDepthwiseConv2D) return GetAttributes().window;
  constexpr size_t kFilter = 1;
  const Shape filter = call_.GetShape(kFilter);
  Require(filter.rank() == kImageRank, "its filter has an impossible number of dimensions");
  const auto getExtent = [](int64_t weights, int64_t dilation) {
    const int64_t extent = (weights - 1) * dilation + 1;
    Require(extent <= kMaxWindow, "its window is too large");
    return static_cast<int32_t>(extent);
  };
  const kernels::Size& dilation = GetAttributes().dilation;
  return {getExtent(filter[kW], dilation.width), getExtent(filter[kH], dilation.height)};
}

bool KernelMaker::ReadsPadding() const {
  return cut_ == Cut::kWindow && (kind_.op == Op::kConv2D || kind_.op == Op::kDepthwiseConv2D);
}

bool KernelMaker::HasTable() const {
  return (kind_.op == Op::kSigmoid || kind_.op == Op::kTanh || kind_.op == Op::kExp) &&
         Is8Bit(description_.inputs[0]) &&
         description_.inputs[0].type == description_.outputs[0].type;
}

std::vector<uint8_t> KernelMaker::MakeTable() const {
  if (!HasTable()) return {};
  std::vector<uint8_t> bytes(kTableSize), table(kTableSize);
  std::iota(bytes.begin(), bytes.end(), uint8_t{0});
  kernels::Tensor x = MakeTensor(description_.inputs[0]), y = MakeTensor(description_.outputs[0]);
  x.shape = y.shape = {kTableSize};
  x.data = bytes.data();
  y.data = table.data();
  kernels::Compute(call_.operation, {&x}, {&y});
  return table;
}

// Returns a tensor of the operation in the form that host/kernels/ takes it, without data.
kernels::Tensor KernelMaker::MakeTensor(const KipuTensorDesc& description) const {
  kernels::Tensor tensor = {ToType(description.type), ToShape(description.dimensions)};
  const auto& [perChannel, scales, zeroPoints] = description.quantisation;
  // Tensors that aren't quantised have the scale 1. That is also right for a bias, whose scale the
  // kernels derive from the other inputs.
  if (!IsQuantised(tensor.type) || call_.ignoresQuantisation) return tensor;
  Require(!scales.empty() && !zeroPoints.empty(), "a tensor has no scale or no zero point");
  tensor.scale = scales[0];
  tensor.zeroPoint = zeroPoints[0];
  if (perChannel) {
    Require(std::ranges::all_of(zeroPoints, [&](int32_t zero) { return zero == zeroPoints[0]; }),
            "channels have zero points of their own");
    tensor.scales = scales;
  }
  return tensor;
}

// Returns the part of an input that is needed to compute the part `result` of the result, which is
// a tile.
KernelMaker::Region KernelMaker::GetNeededRegion(size_t input, const Region& result,
                                                 kernels::Attributes& attributes) const {
  const Shape wholeShape = call_.GetShape(input);
  Region region = {wholeShape, {}};
  for (size_t i = 0; i < wholeShape.rank(); ++i) region.begin.Append(0);

  // Convolutions and pools need the part of the image that lies under their windows. That also
  // holds for one that can't be cut into tiles: `result` is then the whole result.
  const bool hasWindows = kind_.cut == Cut::kWindow;
  if (hasWindows && input == call_.kernelInputs[0]) return GetRegionOfWindows(result, attributes);

  // Each tile needs the whole input, unless the operation is cut into tiles element by element.
  if (cut_ != Cut::kElements) return region;

  // An element of the result needs the element of the input at the same position. An input with
  // fewer dimensions than the result lacks the first ones. Along a dimension with the extent 1, the
  // input is broadcast, so each tile needs all of it.
  const size_t missing = result.shape.rank() - std::min(wholeShape.rank(), result.shape.rank());
  for (size_t i = 0; i < wholeShape.rank(); ++i) {
    if (wholeShape[i] == 1) continue;
    region.shape[i] = result.shape[i + missing];
    region.begin[i] = result.begin[i + missing];
  }
  return region;
}

// Returns the part of an image that a convolution or pool needs to compute the part `result` of its
// result: everything under the windows of these pixels. Sets the padding in `attributes` to the
// part of the windows that lies beyond the edges of the image.
KernelMaker::Region KernelMaker::GetRegionOfWindows(const Region& result,
                                                    kernels::Attributes& attributes) const {
  const Shape wholeShape = call_.GetShape(call_.kernelInputs[0]);
  Require(wholeShape.rank() == kImageRank && result.shape.rank() == kImageRank,
          "it works on no pictures");
  const kernels::Size window = GetWindow();

  // Returns the first row or column under the windows, and the one behind the last. Both can lie
  // beyond the edges of the image.
  const auto findRange = [&](Dimension i, int32_t extent, int32_t stride, int32_t paddingBefore) {
    Require(extent > 0 && stride > 0 && paddingBefore >= 0, "an attribute is out of range");
    // Each window must cover at least one pixel of the image, and not only padding.
    Require(paddingBefore < extent, "a window fits into the border");
    const int64_t begin = int64_t{result.begin[i]} * stride - paddingBefore;
    const int64_t end = begin + int64_t{result.shape[i] - 1} * stride + extent;
    Require(end - extent < wholeShape[i], "a window lies behind the picture");
    return std::pair(static_cast<int32_t>(begin), static_cast<int32_t>(end));
  };
  kernels::Padding& padding = attributes.padding;
  auto [top, bottom] = findRange(kH, window.height, attributes.stride.height, padding.top);
  auto [left, right] = findRange(kW, window.width, attributes.stride.width, padding.left);

  // The image's buffer can have the padding as elements around the image. Then the part includes
  // these elements, and the kernel adds no padding. Otherwise, the part ends at the edges of the
  // image, and the kernel gets the padding as an attribute.
  if (ReadsPadding()) {
    padding = {};
  } else {
    padding = {std::max(0, -top), std::max(0, bottom - wholeShape[kH]), std::max(0, -left),
               std::max(0, right - wholeShape[kW])};
    top += padding.top;
    bottom -= padding.bottom;
    left += padding.left;
    right -= padding.right;
  }
  return {{result.shape[kN], bottom - top, right - left, wholeShape[kC]},
          {result.begin[kN], top, left, 0}};
}

// Returns the call of a kernel that computes one tile of the operation. `tiles` has the tile of
// each output and input, and `memory` knows the buffers that they lie in.
KernelCommand KernelMaker::Make(const KernelTiles& tiles,
                                quiren::kipu::MemoryController* memory) const {
  Require(tiles.inputs.size() == tiledInputCount_ + HasTable() &&
              tiles.outputs.size() == description_.outputs.size(),
          "it gets a wrong number of tiles");
  KernelCommand kernel = {.operation = call_.operation};
  if (kind_.cut != Cut::kNever) {
    // The kernels have a fast and a plain way to compute, which can round differently. Normally
    // they choose one by the size of the work, but all tiles must be computed in the same way.
    const bool isPlain = kind_.op == Op::kAveragePool && Is8Bit(description_.outputs[0]);
    kernel.way = isPlain ? kernels::Way::kPlain : kernels::Way::kFast;
  }

  // Describe the outputs. If the operation is cut into tiles, the kernel only computes the part of
  // each output that belongs to this tile.
  Region result;  // the part of the first output
  for (size_t i = 0; i < tiles.outputs.size(); ++i) {
    const TileBufferDesc& tile = tiles.outputs[i];
    kernels::Tensor tensor = MakeTensor(description_.outputs[i]);
    Region region = {tensor.shape, {}};
    const bool isCut = cut_ != Cut::kNever;
    if (isCut) region.shape = tensor.shape = ToShape(tile.bufferShape);
    for (size_t k = 0; k < tensor.shape.rank(); ++k) {
      region.begin.Append(isCut && k < tile.offset.size() ? tile.offset[k] : 0);
    }
    if (i == 0) result = region;
    kernel.outputs.push_back(MakeOperand(tensor, region.begin, tile, memory));
  }

  // Describe the parts of the inputs that the kernel needs to compute `result`.
  for (const size_t input : call_.kernelInputs) {
    const Region region = GetNeededRegion(input, result, kernel.operation.attributes);
    kernels::Tensor tensor = MakeTensor(description_.inputs[input]);
    tensor.shape = region.shape;
    kernel.inputs.push_back(
        MakeOperand(tensor, region.begin, tiles.inputs[*tileIndices_[input]], memory));
  }

  // If there is a table with the results of the operation, the kernel only looks them up.
  if (HasTable()) {
    kernel.operation = {Op::kLookup};
    const kernels::Tensor table = {kernel.outputs[0].tensor.type, {kTableSize}};
    kernel.inputs.push_back(MakeOperand(table, {0}, tiles.inputs.back(), memory));
  }
  return kernel;
}

// Returns the call of a kernel that computes the whole operation at once. It has no buffers, and
// only serves to check whether the kernel supports the operation.
KernelCommand KernelMaker::MakeWhole() const {
  KernelTiles tiles;
  for (size_t i = 0; i < description_.inputs.size(); ++i) {
    if (!tileIndices_[i]) continue;
    quiren::kipu::Borders padding;
    if (ReadsPadding() && i == call_.kernelInputs[0]) {
      const auto& [top, bottom, left, right] = GetAttributes().padding;
      padding = {{0, 0}, {top, bottom}, {left, right}, {0, 0}};
    }
    tiles.inputs.push_back(MakeWholeTile(description_.inputs[i].dimensions, padding));
  }
  if (HasTable()) tiles.inputs.push_back(MakeWholeTile({kTableSize}));
  for (const KipuTensorDesc& output : description_.outputs) {
    tiles.outputs.push_back(MakeWholeTile(output.dimensions));
  }
  return Make(tiles, nullptr);
}

}  // namespace quiren::host::kipu
