#include "host/kipu/KernelMaker.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <span>

namespace quiren::host::kipu {

using kernels::Op;
using kernels::Shape;
using quiren::kipu::DataType;
using quiren::kipu::KernelTiles;
using quiren::kipu::KipuTensorDesc;
using quiren::kipu::TileBufferDesc;

namespace {

constexpr int32_t kTableSize = 256;  // one entry for each value of an 8-bit element
constexpr size_t kImageRank = 4;

bool Is8Bit(const KipuTensorDesc& tensor) {
  return tensor.type == DataType::kUInt8 || tensor.type == DataType::kInt8;
}

// Returns whether an operation is for image processing. That holds for all named operations of the
// libraries but VYK_REQUANTIZE.
bool IsForImageProcessing(const quiren::kipu::KipuOpDesc& description) {
  return description.type == quiren::kipu::op::kNamed && description.name != "VYK_REQUANTIZE";
}

// Returns whether the compiler makes tiles for an input of an operation. A few inputs don't stand
// for a tensor of the network, and so have no tiles. The comment on KipuOpDesc lists these inputs.
bool HasTiles(const quiren::kipu::KipuOpDesc& description, size_t input) {
  namespace op = quiren::kipu::op;
  const KipuTensorDesc& tensor = description.inputs[input];
  const bool isLeftOut = tensor.type == DataType::kInvalid;  // an optional input
  if (isLeftOut) return false;

  const bool isLast = input + 1 == description.inputs.size();
  if (IsForImageProcessing(description)) {
    // By a rule of the compiler, the last input has no tiles if it is constant.
    return !(isLast && IsConstant(tensor));
  }
  switch (description.type) {
    case op::kArgMax:
    case op::kArgMin:
    case op::kSplit: {
      const bool isAxis = isLast;
      return !isAxis;
    }
    case op::kStridedSlice: {
      // The inputs are data, begin, end and strides. The compiler makes no tiles for the end, since
      // the layer in the network has no such operand.
      constexpr size_t kEnd = 2;
      return input != kEnd;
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

// Returns where an element of a tensor lies in a tile of the tensor, along dimension `i`. For
// example, if the tile begins with row 8 of the tensor, row 9 of the tensor is row 1 of the tile.
// If the tile begins with 1 row of padding, and row 0 of the tensor follows, row 9 of the tensor is
// row 10 of the tile.
int64_t ToPositionInTile(const TileBufferDesc& tile, size_t i, int32_t positionInTensor) {
  const int32_t padding = i < tile.padding.size() ? tile.padding[i].first : 0;
  const int32_t firstInTensor = i < tile.offset.size() ? tile.offset[i] : 0;
  return int64_t{padding} + positionInTensor - firstInTensor;
}

// Returns an input or output of a kernel: the part of a tensor that begins at `beginInTensor` and
// has the extents of `part`. `tile` tells which elements of the tensor are in a buffer, and where.
// Throws Unsupported if the buffer lacks some elements of this part.
KernelOperand MakeOperand(const kernels::Tensor& part, const Shape& beginInTensor,
                          const TileBufferDesc& tile, quiren::kipu::MemoryController* memory) {
  const size_t rank = part.shape.rank();
  Require(tile.pitch.size() == rank && tile.bufferShape.size() == rank,
          "a tile has another number of dimensions than its tensor");

  KernelOperand operand = {.tensor = part, .buffer = nullptr, .extents = {}, .begin = {}};
  for (size_t i = 0; i < rank; ++i) {
    const int64_t beginInTile = ToPositionInTile(tile, i, beginInTensor[i]);
    Require(beginInTile >= 0 && beginInTile + part.shape[i] <= tile.bufferShape[i],
            "it needs more of an input than there is");

    // The tile can lie inside a larger buffer.
    const int32_t tileBegin = i < tile.dataOffset.size() ? tile.dataOffset[i] : 0;
    operand.begin.Append(tileBegin + static_cast<int32_t>(beginInTile));
    const int32_t bufferExtent = tile.pitch[i];
    operand.extents.Append(bufferExtent);
  }
  if (memory) operand.buffer = memory->GetMemoryObject(tile.handle, /*offset=*/0).buffer;
  return operand;
}

// Returns whether an operation that works element by element can be cut into tiles, as far as this
// input is concerned. `resultExtents` are those of the operation's result.
bool AllowsCutByElements(const KipuTensorDesc& input, const quiren::kipu::Shape& resultExtents) {
  const quiren::kipu::Shape& extents = input.dimensions;
  if (!IsConstant(input)) return extents == resultExtents;
  // All tiles read the same constant. That works if its extents are 1 in all but the last two
  // dimensions, which are never cut.
  return extents.size() <= 2 || std::all_of(extents.begin(), extents.end() - 2,
                                            [](int32_t extent) { return extent == 1; });
}

// Returns whether each element of the result is computed from a window of the first input, as in a
// convolution or pool. `kind.cut` is kWindow for all operations of such a kind, even for one that
// can't be cut into tiles because of its inputs.
bool HasWindows(const Kind& kind) { return kind.cut == Cut::kWindow; }

// The windows of a convolution or pool along one dimension of its image.
struct Windows {
  int32_t extent, stride;
  int32_t paddingBefore;  // how far the first window begins before the image
};

// Rows or columns from number `begin` on, and before number `end`.
struct Range {
  int32_t begin, end;
};

// Returns which rows of an image lie under the windows that compute `resultCount` rows of the
// result, from row `firstResult` on. These can include padding: rows before 0, and rows from
// `imageExtent` on. Columns work in the same way.
Range GetRangeUnderWindows(const Windows& windows, int32_t firstResult, int32_t resultCount,
                           int32_t imageExtent) {
  const auto& [extent, stride, paddingBefore] = windows;
  Require(extent > 0 && stride > 0 && paddingBefore >= 0, "an attribute is out of range");
  // Each window must cover at least one pixel of the image, and not only padding.
  Require(paddingBefore < extent, "a window fits into the border");
  const int64_t begin = int64_t{firstResult} * stride - paddingBefore;
  const int64_t lastWindow = begin + int64_t{resultCount - 1} * stride;
  Require(lastWindow < imageExtent, "a window lies behind the picture");
  return {static_cast<int32_t>(begin), static_cast<int32_t>(lastWindow + extent)};
}

// Returns the rows or columns of the range that lie inside an image of this height or width.
Range ClipToImage(Range range, int32_t imageExtent) {
  return {std::max(0, range.begin), std::min(range.end, imageExtent)};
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

// Prepares to make kernels for one operation: finds out which inputs have tiles, the attributes of
// the kernel, which inputs it gets, and how the operation can be cut into tiles.
KernelMaker::KernelMaker(const Kind& kind, const quiren::kipu::KipuOpDesc& description)
    : kind_(kind), description_(description), call_{description, {kind.op}} {
  Require(!description.outputs.empty(), "it has no results");

  // Number the inputs that have tiles. A few inputs have none, such as the axis of ArgMax. For
  // example, if input 1 of 3 has no tiles, inputs 0 and 2 get the numbers 0 and 1.
  for (size_t i = 0; i < description.inputs.size(); ++i) {
    std::optional<size_t>& tileIndex = tileIndices_.emplace_back();
    if (HasTiles(description, i)) tileIndex = tiledInputCount_++;
  }

  // Fill in the operation's attributes in `call_`. For a few operations, `readAttributes` also sets
  // `kernelInputs`, the inputs that the kernel gets. For example, the kernel of a select takes them
  // in another order.
  kind.readAttributes(call_);

  // If `readAttributes` hasn't set `kernelInputs`, the kernel gets the first `dataInputs` inputs.
  // Of these, leave out inputs without tiles, such as an optional input that is absent.
  if (call_.kernelInputs.empty()) {
    for (size_t i = 0; i < std::min(kind.dataInputs, description.inputs.size()); ++i) {
      if (tileIndices_[i]) call_.kernelInputs.push_back(i);
    }
  }

  for (const size_t input : call_.kernelInputs) {
    Require(input < tileIndices_.size() && tileIndices_[input], "an input is missing");
  }
  Require(!call_.kernelInputs.empty(), "it has no inputs");
  cut_ = FindCut();
}

// Returns how the operation can be cut into tiles: as its Kind says, or not at all if the inputs of
// its kernel don't allow that.
Cut KernelMaker::FindCut() const {
  const std::span<const size_t> inputs = call_.kernelInputs;
  const auto isConstant = [&](size_t input) { return IsConstant(description_.inputs[input]); };
  const auto allowsCut = [&](size_t input) {
    return AllowsCutByElements(description_.inputs[input], description_.outputs[0].dimensions);
  };

  // The compiler never cuts constants: each tile of the operation gets them as a whole.
  if (std::ranges::all_of(inputs, isConstant)) return Cut::kNever;
  bool canBeCut = false;
  if (kind_.cut == Cut::kWindow) {
    // The first input, the image, is cut. Each tile needs the whole filter and the whole bias of a
    // convolution, so these must be constant.
    canBeCut = !isConstant(inputs[0]) && std::ranges::all_of(inputs.subspan(1), isConstant);
  } else if (kind_.cut == Cut::kElements) {
    canBeCut = std::ranges::all_of(inputs, allowsCut);
  }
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

// Returns the part of an input that the kernel needs to compute `result`, a part of the operation's
// result. If the input is the image of a convolution or pool, also sets the padding in `attributes`
// to what the kernel must add around the part of the image.
KernelMaker::Region KernelMaker::GetNeededRegion(size_t input, const Region& result,
                                                 kernels::Attributes& attributes) const {
  const bool isUnderWindows = HasWindows(kind_) && input == call_.kernelInputs[0];
  if (isUnderWindows) return GetRegionOfWindows(result, attributes);

  const Shape wholeShape = call_.GetShape(input);
  if (cut_ == Cut::kElements) return GetRegionOfElements(wholeShape, result);

  // A filter or bias is needed as a whole, and so are the inputs of operations that can't be cut.
  Region whole = {.shape = wholeShape, .begin = {}};
  for (size_t i = 0; i < wholeShape.rank(); ++i) whole.begin.Append(0);
  return whole;
}

// For an operation that works element by element, such as an addition: returns the part of an input
// that the kernel needs to compute `result`, a part of the operation's result. These are the
// elements at the same positions. `wholeShape` is the shape of the whole input.
KernelMaker::Region KernelMaker::GetRegionOfElements(const Shape& wholeShape,
                                                     const Region& result) {
  // An input with fewer dimensions than the result lacks the first ones.
  const size_t missing = result.shape.rank() - std::min(wholeShape.rank(), result.shape.rank());
  Region region;
  for (size_t i = 0; i < wholeShape.rank(); ++i) {
    // Along a dimension with the extent 1, the input is broadcast: its only element is always used.
    const bool isBroadcast = wholeShape[i] == 1;
    region.shape.Append(isBroadcast ? 1 : result.shape[i + missing]);
    region.begin.Append(isBroadcast ? 0 : result.begin[i + missing]);
  }
  return region;
}

// Returns the part of an image that a convolution or pool needs to compute `result`, a part of its
// whole result: all pixels under the windows. Sets the padding in `attributes` to what the kernel
// must add around the part of the image.
KernelMaker::Region KernelMaker::GetRegionOfWindows(const Region& result,
                                                    kernels::Attributes& attributes) const {
  const Shape wholeShape = call_.GetShape(call_.kernelInputs[0]);
  Require(wholeShape.rank() == kImageRank && result.shape.rank() == kImageRank,
          "it works on no pictures");
  const int32_t height = wholeShape[kH], width = wholeShape[kW];
  const kernels::Size window = GetWindow(), stride = GetAttributes().stride;
  const kernels::Padding& imagePadding = GetAttributes().padding;

  // Find the rows and columns under the windows. These can include padding around the image.
  Range rows = GetRangeUnderWindows({window.height, stride.height, imagePadding.top},
                                    result.begin[kH], result.shape[kH], height);
  Range columns = GetRangeUnderWindows({window.width, stride.width, imagePadding.left},
                                       result.begin[kW], result.shape[kW], width);

  if (ReadsPadding()) {
    attributes.padding = {};  // it is in the buffer already, around the image
  } else {
    // The buffer has no padding around the image. The kernel adds this padding itself.
    attributes.padding = {.top = std::max(0, -rows.begin),
                          .bottom = std::max(0, rows.end - height),
                          .left = std::max(0, -columns.begin),
                          .right = std::max(0, columns.end - width)};
    rows = ClipToImage(rows, height);
    columns = ClipToImage(columns, width);
  }
  return {.shape = {result.shape[kN], rows.end - rows.begin, columns.end - columns.begin,
                    wholeShape[kC]},
          .begin = {result.begin[kN], rows.begin, columns.begin, 0}};
}

// Returns the call of a kernel that computes one tile of the operation. `tiles` tells where each
// output, each input with tiles, and the table, if any, lie in `memory`.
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
  // Describe each input as a single tile.
  KernelTiles tiles;
  for (size_t i = 0; i < description_.inputs.size(); ++i) {
    if (!tileIndices_[i]) continue;  // for example, the axis of ArgMax
    tiles.inputs.push_back(MakeWholeTile(description_.inputs[i].dimensions));
  }
  if (ReadsPadding()) {
    // The first input is the image of a convolution. Its tile must include the padding around it.
    const KipuTensorDesc& image = description_.inputs[call_.kernelInputs[0]];
    const auto& [top, bottom, left, right] = GetAttributes().padding;
    tiles.inputs[0] =
        MakeWholeTile(image.dimensions, {{0, 0}, {top, bottom}, {left, right}, {0, 0}});
  }
  // An operation that is computed by a table gets it as an additional last input.
  if (HasTable()) tiles.inputs.push_back(MakeWholeTile({kTableSize}));

  for (const KipuTensorDesc& output : description_.outputs) {
    tiles.outputs.push_back(MakeWholeTile(output.dimensions));
  }
  return Make(tiles, /*memory=*/nullptr);
}

}  // namespace quiren::host::kipu
