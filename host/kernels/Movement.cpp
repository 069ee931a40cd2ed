// Operations that move elements. Each of them describes by nested loops which elements of its
// input go where in its result, and CopyElements runs the loops.

#include <algorithm>
#include <cstring>

#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"
#include "host/kernels/LoopNest.h"

namespace quiren::kernels {
namespace {

// How far an element is from another one in the input of a copy, and how far in its result. Both
// are counted in elements.
struct CopyDistance {
  int64_t input = 0, result = 0;
};

// Nested loops over the elements to copy.
class CopyLoops : public LoopNest<2> {
 public:
  // `begin` tells where the first element is.
  explicit CopyLoops(CopyDistance begin = {}) : LoopNest<2>({begin.input, begin.result}) {}

  // Adds a loop with `count` iterations inside the others. From one iteration to the next, the
  // position in the input moves by stride.input elements, and that in the result by stride.result.
  void AddLoop(int64_t count, CopyDistance stride) {
    LoopNest<2>::AddLoop(count, {stride.input, stride.result});
  }
};

// Copies elements as they are stored. T has their size, but not always their type.
template <class T>
void CopyStoredElements(const CopyLoops& loops, const Tensor& x, const Tensor& y) {
  const T* from = x.As<T>();
  T* to = y.As<T>();
  loops.ForEachRow([&](const auto& begin, int64_t count, const auto& step) {
    if (step[0] == 1 && step[1] == 1) {
      std::memmove(to + begin[1], from + begin[0], count * sizeof(T));
      return;
    }
    for (int64_t i = 0; i < count; ++i) to[begin[1] + i * step[1]] = from[begin[0] + i * step[0]];
  });
}

// Copies the elements that `loops` visit from x to y. If these are 8-bit tensors with different
// types, scales or zero points, the elements are converted. x and y must have passed CanCopy.
void CopyElements(const CopyLoops& loops, const Tensor& x, const Tensor& y) {
  if (IsEightBit(x.type) && !SameQuantisation(x, y)) {
    // Look each element up in a table that holds the converted element for all 256 values.
    const ByteTable table = MakeByteTable(Op::kConvert, {}, x, y);
    loops.ForEachRow([&](const auto& begins, int64_t count, const auto& steps) {
      // `begins` and `steps` have a number for each tensor.
      const auto [xBegin, yBegin] = begins;
      const auto [xStep, yStep] = steps;
      const uint8_t* from = x.As<uint8_t>() + xBegin;
      uint8_t* to = y.As<uint8_t>() + yBegin;
      for (int64_t i = 0; i < count; ++i) to[i * yStep] = table[from[i * xStep]];
    });
    return;
  }

  // Otherwise, the type doesn't matter, but only the size of an element.
  switch (SizeOf(x.type)) {
    case 1:
      return CopyStoredElements<uint8_t>(loops, x, y);
    case 2:
      return CopyStoredElements<uint16_t>(loops, x, y);
    default:
      return CopyStoredElements<uint32_t>(loops, x, y);
  }
}

// Sets all elements of y to `value`.
void FillWith(const Tensor& y, float value) {
  const int64_t count = y.Count();
  if (IsEightBit(y.type)) {
    // Quantise the value only once: set the first element, and copy its byte to all others.
    WithElements<uint8_t, int8_t>(y, [&](auto elements) { elements.Set(0, value); });
    const uint8_t firstByte = *y.As<uint8_t>();
    std::memset(y.data, firstByte, count);
    return;
  }
  WithElements<float, Float16, int32_t, int16_t, Truth>(y, [&](auto elements) {
    for (int64_t i = 0; i < count; ++i) elements.Set(i, value);
  });
}

// Returns whether CopyElements can copy elements from x to y. 8-bit elements can have different
// types, scales and zero points in x and y, since CopyElements converts them. Int16 elements need
// the same scale and zero point in both. For all other elements, only the type must be the same.
bool CanCopy(const Tensor& x, const Tensor& y) {
  if (x.type == Type::kInt16 && !SameQuantisation(x, y)) return false;
  return x.type == y.type || (IsEightBit(x.type) && IsEightBit(y.type));
}

// kSpaceToDepth and kSpaceToBatch cut an image into blocks and turn each block into one pixel of a
// smaller, packed image. kSpaceToDepth puts the pixels of a block into different channels: those of
// the first pixel come first, then those of the second one, and so on. kSpaceToBatch puts them into
// different images of the batch in the same way. kDepthToSpace and kBatchToSpace do the reverse.
struct Blocking {
  const Tensor& image;
  const Tensor& packed;
  bool unpacks;     // true if `packed` is the input and `image` the result
  bool onChannels;  // true if the pixels of a block are in different channels, false if in images

  explicit Blocking(const Call& call)
      : image(Unpacks(call.op) ? call.result() : call.input()),
        packed(Unpacks(call.op) ? call.input() : call.result()),
        unpacks(Unpacks(call.op)),
        onChannels(call.op == Op::kDepthToSpace || call.op == Op::kSpaceToDepth) {}

  static bool Unpacks(Op op) { return op == Op::kDepthToSpace || op == Op::kBatchToSpace; }
};

}  // namespace

const char* CheckReshape(const Call& call) {
  if (!CanCopy(call.input(), call.result())) return kWrongTypes;
  return call.input().Count() != call.result().Count() ? kWrongShapes : nullptr;
}

void Reshape(const Call& call) {
  CopyLoops loops;
  loops.AddLoop(call.result().Count(), {.input = 1, .result = 1});
  CopyElements(loops, call.input(), call.result());
}

// Returns why kTranspose can't be computed on these operands, or nullptr if it can. The attribute
// `dimensions` must name each dimension of the input once.
const char* CheckTranspose(const Call& call) {
  const Shape& x = call.input().shape;
  const Shape& y = call.result().shape;
  const auto& order = call.attributes.dimensions;
  if (!CanCopy(call.input(), call.result())) return kWrongTypes;
  if (order.size() != x.rank()) return kWrongAttributes;
  if (y.rank() != x.rank()) return kWrongShapes;

  std::array<bool, kMaxRank> isNamed = {};  // for each dimension: whether `order` has named it
  for (size_t i = 0; i < order.size(); ++i) {
    const int32_t dimension = order[i];
    const bool exists = dimension >= 0 && dimension < static_cast<int32_t>(order.size());
    if (!exists || isNamed[dimension]) return kWrongAttributes;
    isNamed[dimension] = true;
    if (y[i] != x[dimension]) return kWrongShapes;
  }
  return nullptr;
}

void Transpose(const Call& call) {
  const auto inputStrides = Strides(call.input().shape),
             outputStrides = Strides(call.result().shape);
  CopyLoops loops;
  for (size_t i = 0; i < call.result().shape.rank(); ++i) {
    loops.AddLoop(call.result().shape[i], {.input = inputStrides[call.attributes.dimensions[i]],
                                           .result = outputStrides[i]});
  }
  CopyElements(loops, call.input(), call.result());
}

// Returns why kConcat or kSplit can't be computed on these operands, or nullptr if it can. kConcat
// joins parts into a whole tensor, and kSplit cuts a whole tensor into parts. Along the axis, the
// extents of the parts must add up to the extent of the whole tensor. Along all other dimensions,
// each part must have the same extent as the whole tensor.
const char* CheckConcat(const Call& call) {
  const bool splits = call.op == Op::kSplit;
  const Tensor& whole = splits ? call.input() : call.result();
  const int32_t axis = ResolveAxis(call.attributes.axis, whole.shape);
  if (axis < 0) return kWrongAttributes;
  int64_t total = 0;
  for (const Tensor* part : splits ? call.outputs : call.inputs) {
    if (!CanCopy(*part, whole)) return kWrongTypes;
    Shape shape = part->shape;
    if (shape.rank() != whole.shape.rank()) return kWrongShapes;
    total += shape[axis];
    shape[axis] = whole.shape[axis];
    if (shape != whole.shape) return kWrongShapes;
  }
  return total != whole.shape[axis] ? kWrongShapes : nullptr;
}

// Computes kConcat: joins the inputs along the axis. For example, inputs of 2 x 3 and 2 x 5
// elements become a result of 2 x 8, each row of which has a row of the first input and one of the
// second.
void Concat(const Call& call) {
  const Shape& y = call.result().shape;
  const int32_t axis = ResolveAxis(call.attributes.axis, y);

  // Regard each tensor as a matrix: the dimensions before the axis make up its rows.
  const int64_t rows = y.Count(0, axis), resultRowLength = y.Count(axis, y.rank());
  int64_t firstColumn = 0;  // where the input begins in each row of the result
  for (const Tensor* input : call.inputs) {
    const int64_t inputRowLength = input->shape.Count(axis, y.rank());
    CopyLoops loops(/*begin=*/{.input = 0, .result = firstColumn});
    loops.AddLoop(rows, /*stride=*/{.input = inputRowLength, .result = resultRowLength});
    loops.AddLoop(inputRowLength, /*stride=*/{.input = 1, .result = 1});
    CopyElements(loops, *input, call.result());
    firstColumn += inputRowLength;
  }
}

// Computes kSplit: cuts the input along the axis. For example, an input of 2 x 8 elements can
// become results of 2 x 3 and 2 x 5, each of which gets a part of each row.
void Split(const Call& call) {
  const Shape& x = call.input().shape;
  const int32_t axis = ResolveAxis(call.attributes.axis, x);

  // Regard each tensor as a matrix: the dimensions before the axis make up its rows.
  const int64_t rows = x.Count(0, axis), inputRowLength = x.Count(axis, x.rank());
  int64_t firstColumn = 0;  // where the part for the result begins in each row of the input
  for (const Tensor* result : call.outputs) {
    const int64_t resultRowLength = result->shape.Count(axis, x.rank());
    CopyLoops loops(/*begin=*/{.input = firstColumn, .result = 0});
    loops.AddLoop(rows, /*stride=*/{.input = inputRowLength, .result = resultRowLength});
    loops.AddLoop(resultRowLength, /*stride=*/{.input = 1, .result = 1});
    CopyElements(loops, call.input(), *result);
    firstColumn += resultRowLength;
  }
}

const char* CheckPad(const Call& call) {
  if (!CanCopy(call.input(), call.result())) return kWrongTypes;
  if (call.input().shape.rank() != call.result().shape.rank()) return kWrongShapes;
  return call.attributes.dimensions.size() != call.input().shape.rank() ? kWrongAttributes
                                                                        : nullptr;
}

// Computes kPad: fills the result with the padding's value, and copies the input to where it begins
// behind the padding.
void Pad(const Call& call) {
  const Shape& x = call.input().shape;
  const Shape& y = call.result().shape;
  const auto inputStrides = Strides(x), outputStrides = Strides(y);
  FillWith(call.result(), call.attributes.padValue);

  // Find the part of the input that appears in the result. A negative padding cuts off elements at
  // the beginning, and a result that is too small cuts off elements at the end.
  CopyDistance begin;  // of this part, in the input and in the result
  std::array<int64_t, kMaxRank> extents = {};
  for (size_t i = 0; i < x.rank(); ++i) {
    // Along this dimension, input element k becomes result element k + paddingBefore.
    const int64_t paddingBefore = call.attributes.dimensions[i];
    const int64_t first = std::max<int64_t>(-paddingBefore, 0);
    const int64_t end = std::min<int64_t>(x[i], y[i] - paddingBefore);
    extents[i] = end - first;
    if (extents[i] <= 0) return;
    begin.input += first * inputStrides[i];
    begin.result += (first + paddingBefore) * outputStrides[i];
  }

  CopyLoops loops(begin);
  for (size_t i = 0; i < x.rank(); ++i) {
    loops.AddLoop(extents[i], {.input = inputStrides[i], .result = outputStrides[i]});
  }
  CopyElements(loops, call.input(), call.result());
}

// Returns why kStridedSlice can't be computed on these operands, or nullptr if it can. Along each
// dimension, the first and the last element that it takes must lie in the input.
const char* CheckStridedSlice(const Call& call) {
  const Shape& x = call.input().shape;
  const Shape& y = call.result().shape;
  const std::vector<int32_t>& begin = call.attributes.dimensions;
  const std::vector<int32_t>& steps = call.attributes.steps;
  if (!CanCopy(call.input(), call.result())) return kWrongTypes;
  if (y.rank() != x.rank()) return kWrongShapes;
  if (begin.size() != x.rank() || steps.size() != x.rank()) return kWrongAttributes;
  for (size_t i = 0; i < x.rank(); ++i) {
    const int64_t first = begin[i] < 0 ? int64_t{begin[i]} + x[i] : begin[i];
    const int64_t last = first + int64_t{steps[i]} * (y[i] - 1);
    if (steps[i] == 0 || std::min(first, last) < 0 || std::max(first, last) >= x[i]) {
      return "its slice reaches beyond the input";
    }
  }
  return nullptr;
}

// Computes kStridedSlice: along each dimension, copies the element at a first index and then every
// element that is `steps` farther, until the result is full.
void StridedSlice(const Call& call) {
  const Shape& x = call.input().shape;
  const Shape& y = call.result().shape;
  const auto inputStrides = Strides(x), outputStrides = Strides(y);

  // For this operation, the attribute `dimensions` has the first index along each dimension.
  const std::vector<int32_t>& firstIndexes = call.attributes.dimensions;
  int64_t begin = 0;  // the first element that is taken from the input
  for (size_t i = 0; i < x.rank(); ++i) {
    int64_t firstIndex = firstIndexes[i];
    if (firstIndex < 0) firstIndex += x[i];  // a negative index counts from the end
    begin += firstIndex * inputStrides[i];
  }

  CopyLoops loops({.input = begin, .result = 0});
  for (size_t i = 0; i < x.rank(); ++i) {
    const int64_t step = call.attributes.steps[i];
    loops.AddLoop(y[i], {.input = step * inputStrides[i], .result = outputStrides[i]});
  }
  CopyElements(loops, call.input(), call.result());
}

namespace {

// Returns whether `blocking.packed` has the right number of channels, and the right number of
// images in its batch. For example, blocks of 2 x 2 pixels turn 3 channels into 12 (kSpaceToDepth),
// or a batch of 3 images into a batch of 12 (kSpaceToBatch).
bool DoChannelsAndBatchFit(const Blocking& blocking, const Size& block) {
  const Shape& image = blocking.image.shape;
  const Shape& packed = blocking.packed.shape;
  const size_t multiplied = blocking.onChannels ? kChannel : kBatch;
  const size_t unchanged = blocking.onChannels ? kBatch : kChannel;
  const int64_t blockPixels = int64_t{block.width} * block.height;
  return packed[unchanged] == image[unchanged] && packed[multiplied] % blockPixels == 0 &&
         packed[multiplied] / blockPixels == image[multiplied];
}

// Returns whether each pixel of the image lies in a block. The blocks also cover the padding above
// and to the left of the image.
bool DoBlocksCoverImage(const Blocking& blocking, const Size& block, const Padding& padding) {
  const Shape& image = blocking.image.shape;
  const Shape& packed = blocking.packed.shape;
  return int64_t{packed[kHeight]} * block.height >= int64_t{image[kHeight]} + padding.top &&
         int64_t{packed[kWidth]} * block.width >= int64_t{image[kWidth]} + padding.left;
}

}  // namespace

// Returns why an operation that packs or unpacks blocks of pixels, such as kSpaceToDepth, can't be
// computed on these operands, or nullptr if it can.
const char* CheckBlocks(const Call& call) {
  if (!CanCopy(call.input(), call.result())) return kWrongTypes;
  if (call.input().shape.rank() != 4 || call.result().shape.rank() != 4) return kWrongShapes;

  const Size& block = call.attributes.block;
  const Padding& padding = call.attributes.padding;
  if (block.width < 1 || block.height < 1) return kWrongAttributes;
  if (std::min({padding.top, padding.bottom, padding.left, padding.right}) < 0) {
    return kWrongAttributes;
  }

  const Blocking blocking(call);  // tells which operand is the image, and which its packed form
  if (!DoChannelsAndBatchFit(blocking, block)) return kWrongShapes;
  // When blocks are unpacked, they must fill the whole result. When they are packed, the result may
  // have any height and width: pixels that don't fit are left out, and missing ones are 0.
  if (blocking.unpacks && !DoBlocksCoverImage(blocking, block, padding)) return kWrongShapes;
  return nullptr;
}

void RearrangeBlocks(const Call& call) {
  const Blocking blocking(call);
  const Shape& image = blocking.image.shape;
  const Shape& packed = blocking.packed.shape;
  const auto imageStrides = Strides(image), packedStrides = Strides(packed);
  const auto& [width, height] = call.attributes.block;

  // Along one dimension, pixel `inBlock` of block b is the image's pixel
  // b * blockExtent + inBlock - padding. Returns for which blocks this pixel lies inside the image:
  // the first such block, and the block after the last one.
  const auto findBlocks = [](int64_t inBlock, int64_t padding, int64_t blockExtent,
                             int64_t imageExtent, int64_t blocks) {
    const int64_t first =
        inBlock >= padding ? 0 : (padding - inBlock + blockExtent - 1) / blockExtent;
    const int64_t end = (imageExtent + padding - inBlock + blockExtent - 1) / blockExtent;
    return std::pair(first, std::min(end, blocks));
  };

  // When an image is packed, blocks can reach beyond its edges. The result has 0 for the pixels
  // that lie there.
  if (!blocking.unpacks) FillWith(call.result(), 0);

  // Copy the pixel in row i and column j of all blocks at once.
  for (int64_t i = 0; i < height; ++i) {
    const int64_t top = call.attributes.padding.top;
    const auto [firstRow, endRow] = findBlocks(i, top, height, image[kHeight], packed[kHeight]);
    for (int64_t j = 0; j < width; ++j) {
      const int64_t left = call.attributes.padding.left;
      const auto [firstColumn, endColumn] =
          findBlocks(j, left, width, image[kWidth], packed[kWidth]);
      if (firstRow >= endRow || firstColumn >= endColumn) continue;

      // Find the first pixel to copy, and the steps to the next image, row of blocks, column of
      // blocks and channel. At first, `input` stands for the image, and `result` for the packed
      // image. If the operation unpacks, the code below swaps the two.
      const int64_t pixelInBlock = i * width + j;
      CopyDistance begin = {
          (firstRow * height + i - top) * imageStrides[kHeight] +
              (firstColumn * width + j - left) * imageStrides[kWidth],
          firstRow * packedStrides[kHeight] + firstColumn * packedStrides[kWidth] +
              pixelInBlock *
                  (blocking.onChannels ? image[kChannel] : image[kBatch] * packedStrides[kBatch])};
      CopyDistance steps[] = {{imageStrides[kBatch], packedStrides[kBatch]},
                              {imageStrides[kHeight] * height, packedStrides[kHeight]},
                              {imageStrides[kWidth] * width, packedStrides[kWidth]},
                              {1, 1}};
      if (blocking.unpacks) {
        std::swap(begin.input, begin.result);
        for (CopyDistance& step : steps) std::swap(step.input, step.result);
      }

      CopyLoops loops(begin);
      loops.AddLoop(image[kBatch], steps[0]);
      loops.AddLoop(endRow - firstRow, steps[1]);
      loops.AddLoop(endColumn - firstColumn, steps[2]);
      loops.AddLoop(image[kChannel], steps[3]);
      CopyElements(loops, call.input(), call.result());
    }
  }
}

const char* CheckChannelShuffle(const Call& call) {
  const Shape& shape = call.input().shape;
  const int32_t axis = ResolveAxis(call.attributes.axis, shape), groups = call.attributes.groups;
  if (!CanCopy(call.input(), call.result())) return kWrongTypes;
  if (shape != call.result().shape) return kWrongShapes;
  return axis < 0 || groups < 1 || shape[axis] % groups != 0 ? kWrongAttributes : nullptr;
}

// Computes kChannelShuffle: interleaves groups of channels. Of 6 channels in 2 groups, the result
// has 0, 3, 1, 4, 2, 5.
void ChannelShuffle(const Call& call) {
  const Shape& shape = call.input().shape;
  const int32_t axis = ResolveAxis(call.attributes.axis, shape);
  const int32_t groups = call.attributes.groups, groupSize = shape[axis] / groups;
  const int64_t channelSize = shape.Count(axis + 1, shape.rank());  // in elements
  const int64_t allChannels = shape[axis] * channelSize;

  // In the input, the channels of a group lie side by side. In the result, the first channels of
  // all groups come first, then their second channels, and so on.
  const CopyDistance nextInGroup = {.input = channelSize, .result = groups * channelSize};
  const CopyDistance nextGroup = {.input = groupSize * channelSize, .result = channelSize};

  CopyLoops loops;
  loops.AddLoop(shape.Count(0, axis), /*stride=*/{.input = allChannels, .result = allChannels});
  loops.AddLoop(groupSize, /*stride=*/nextInGroup);
  loops.AddLoop(groups, /*stride=*/nextGroup);
  loops.AddLoop(channelSize, /*stride=*/{.input = 1, .result = 1});
  CopyElements(loops, call.input(), call.result());
}

const char* CheckGather(const Call& call) {
  const Shape& x = call.input().shape;
  const Tensor& indexes = *call.inputs[1];
  const int32_t axis = ResolveAxis(call.attributes.axis, x);
  if (!CanCopy(call.input(), call.result()) || indexes.type != Type::kInt32) return kWrongTypes;
  if (axis < 0) return kWrongAttributes;
  return call.result().Count() != x.Count() / x[axis] * indexes.Count() ? kWrongShapes : nullptr;
}

// Computes kGather: the second input is a list of indexes along the axis. Copies the parts of the
// first input that have these indexes, in the order of the list. In a matrix, these are rows if the
// axis is 0, and columns if it is 1.
void Gather(const Call& call) {
  const Shape& x = call.input().shape;
  const Tensor& indexes = *call.inputs[1];
  const int32_t axis = ResolveAxis(call.attributes.axis, x);

  // Regard the input as a tensor of outer * x[axis] * inner elements, and the result as one of
  // outer * indexes.Count() * inner elements.
  const int64_t outer = x.Count(0, axis), inner = x.Count(axis + 1, x.rank());
  const CopyDistance outerStride = {.input = x[axis] * inner, .result = indexes.Count() * inner};
  for (int64_t i = 0; i < indexes.Count(); ++i) {
    // An index outside the input stands for the first or the last one.
    const int32_t index = std::clamp(indexes.As<int32_t>()[i], 0, x[axis] - 1);
    CopyLoops loops(/*begin=*/{.input = index * inner, .result = i * inner});
    loops.AddLoop(outer, outerStride);
    loops.AddLoop(inner, /*stride=*/{.input = 1, .result = 1});
    CopyElements(loops, call.input(), call.result());
  }
}

const char* CheckFill(const Call& call) {
  if (!CanCopy(call.input(), call.result())) return kWrongTypes;
  return call.input().Count() != 1 ? kWrongShapes : nullptr;
}

void Fill(const Call& call) {
  CopyLoops loops;
  loops.AddLoop(call.result().Count(), {.input = 0, .result = 1});
  CopyElements(loops, call.input(), call.result());
}

const char* CheckTile(const Call& call) {
  const Shape& x = call.input().shape;
  const Shape& y = call.result().shape;
  if (!CanCopy(call.input(), call.result())) return kWrongTypes;
  if (x.rank() != y.rank()) return kWrongShapes;
  for (size_t i = 0; i < x.rank(); ++i) {
    if (y[i] % x[i] != 0) return kWrongShapes;
  }
  return nullptr;
}

// Computes kTile: fills the result with copies of the input that lie side by side. For example, a
// result of 4 x 6 elements has room for 2 x 3 copies of an input of 2 x 2 elements.
void Tile(const Call& call) {
  const Shape& x = call.input().shape;
  const Shape& y = call.result().shape;
  const auto inputStrides = Strides(x), outputStrides = Strides(y);

  CopyLoops loops;
  for (size_t i = 0; i < x.rank(); ++i) {
    // Along this dimension, loop over the copies of the input. All copies read the same elements.
    const int64_t copies = y[i] / x[i];
    loops.AddLoop(copies, /*stride=*/{.input = 0, .result = x[i] * outputStrides[i]});
    // Inside each copy of the input, loop over the input's elements.
    loops.AddLoop(x[i], /*stride=*/{.input = inputStrides[i], .result = outputStrides[i]});
  }
  CopyElements(loops, call.input(), call.result());
}

}  // namespace quiren::kernels
