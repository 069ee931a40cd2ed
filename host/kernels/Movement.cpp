// Operations that only move elements. Each of them describes by nested loops which elements of its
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

  // Adds a loop inside the others, which copies `count` elements that are `stride` apart.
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
    loops.ForEachRow([&](const auto& begin, int64_t count, const auto& step) {
      const auto [inputBegin, resultBegin] = begin;
      const auto [inputStep, resultStep] = step;
      const uint8_t* from = x.As<uint8_t>() + inputBegin;
      uint8_t* to = y.As<uint8_t>() + resultBegin;
      for (int64_t i = 0; i < count; ++i) to[i * resultStep] = table[from[i * inputStep]];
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
    // Quantise the value only once, as the single element of a tensor.
    uint8_t byte;
    Tensor byteTensor = y;
    byteTensor.data = &byte;
    WithElements<uint8_t, int8_t>(byteTensor, [&](auto element) { element.Set(0, value); });
    std::memset(y.data, byte, count);
  } else {
    WithElements<float, Float16, int32_t, int16_t, Truth>(y, [&](auto elements) {
      for (int64_t i = 0; i < count; ++i) elements.Set(i, value);
    });
  }
}

// Returns whether CopyElements can copy elements from x to y. It only converts 8-bit elements.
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

// Returns why kConcat or kSplit can't be computed on these operands, or nullptr if it can. The
// inputs of kConcat are parts of its result, and the results of kSplit are parts of its input.
// These parts must fill that tensor along the axis, and have its extents along all other
// dimensions.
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

// Computes kConcat: joins the inputs along the axis. For each index in the dimensions outside the
// axis, every input has a run of neighbouring elements. The result has a longer run, in which these
// follow one another.
void Concat(const Call& call) {
  const Shape& y = call.result().shape;
  const int32_t axis = ResolveAxis(call.attributes.axis, y);
  const int64_t runs = y.Count(0, axis), resultRunLength = y.Count(axis, y.rank());
  int64_t begin = 0;  // where the input's elements begin in a run of the result
  for (const Tensor* input : call.inputs) {
    const int64_t runLength = input->shape.Count(axis, y.rank());
    CopyLoops loops({.input = 0, .result = begin});
    loops.AddLoop(runs, {.input = runLength, .result = resultRunLength});
    loops.AddLoop(runLength, {.input = 1, .result = 1});
    CopyElements(loops, *input, call.result());
    begin += runLength;
  }
}

// Computes kSplit, the reverse of Concat: cuts the input along the axis, and copies each part to a
// result of its own. For each index in the dimensions outside the axis, the input has a run of
// neighbouring elements, of which each result gets a part.
void Split(const Call& call) {
  const Shape& x = call.input().shape;
  const int32_t axis = ResolveAxis(call.attributes.axis, x);
  const int64_t runs = x.Count(0, axis), inputRunLength = x.Count(axis, x.rank());
  int64_t begin = 0;  // where the result's elements begin in a run of the input
  for (const Tensor* result : call.outputs) {
    const int64_t runLength = result->shape.Count(axis, x.rank());
    CopyLoops loops({.input = begin, .result = 0});
    loops.AddLoop(runs, {.input = inputRunLength, .result = runLength});
    loops.AddLoop(runLength, {.input = 1, .result = 1});
    CopyElements(loops, call.input(), *result);
    begin += runLength;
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

  int64_t begin = 0;  // the first element that is taken from the input
  for (size_t i = 0; i < x.rank(); ++i) {
    int64_t firstIndex = call.attributes.dimensions[i];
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

// Returns why an operation that packs or unpacks blocks of pixels, such as kSpaceToDepth, can't be
// computed on these operands, or nullptr if it can. `Blocking` describes these operations.
const char* CheckBlocks(const Call& call) {
  const auto& [width, height] = call.attributes.block;
  const Blocking blocking(call);
  const Shape& image = blocking.image.shape;
  const Shape& packed = blocking.packed.shape;
  if (!CanCopy(call.input(), call.result())) return kWrongTypes;
  if (image.rank() != 4 || packed.rank() != 4) return kWrongShapes;

  if (width < 1 || height < 1) return kWrongAttributes;
  const Padding& padding = call.attributes.padding;
  if (std::min({padding.top, padding.bottom, padding.left, padding.right}) < 0) {
    return kWrongAttributes;
  }

  // Packing multiplies the number of channels, or else the number of images in the batch, by the
  // number of pixels in a block.
  const int64_t blockPixels = int64_t{width} * height;
  const size_t multiplied = blocking.onChannels ? kChannel : kBatch;
  const size_t unchanged = blocking.onChannels ? kBatch : kChannel;
  if (packed[multiplied] % blockPixels != 0 ||
      packed[multiplied] / blockPixels != image[multiplied] ||
      image[unchanged] != packed[unchanged]) {
    return kWrongShapes;
  }

  // An unpacked image may leave out pixels of the outermost blocks, but each of its own pixels must
  // be in a block.
  if (blocking.unpacks &&
      (int64_t{packed[kHeight]} * height < int64_t{image[kHeight]} + padding.top ||
       int64_t{packed[kWidth]} * width < int64_t{image[kWidth]} + padding.left)) {
    return kWrongShapes;
  }
  return nullptr;
}

void RearrangeBlocks(const Call& call) {
  const Blocking blocking(call);
  const Shape& image = blocking.image.shape;
  const Shape& packed = blocking.packed.shape;
  const auto imageStrides = Strides(image), packedStrides = Strides(packed);
  const auto& [width, height] = call.attributes.block;

  // Along one dimension, pixel `inBlock` of block b is pixel b * blockExtent + inBlock - padding of
  // the image. Returns the first block where that lies inside the image, and the one behind the
  // last.
  const auto findBlocks = [](int64_t inBlock, int64_t padding, int64_t blockExtent,
                             int64_t imageExtent, int64_t blocks) {
    const int64_t first =
        inBlock >= padding ? 0 : (padding - inBlock + blockExtent - 1) / blockExtent;
    const int64_t end = (imageExtent + padding - inBlock + blockExtent - 1) / blockExtent;
    return std::pair(first, std::min(end, blocks));
  };

  // The packed image can have blocks that reach beyond the image. Their pixels there are 0.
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

      // Find the first pixel, and the steps to the next images, rows, columns and channels. These
      // are for a copy from the image to the packed image. If that is unpacked, both change places.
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

  // Channel i of group g is channel g * groupSize + i of the input and i * groups + g of the
  // result.
  CopyLoops loops;
  loops.AddLoop(shape.Count(0, axis), {.input = allChannels, .result = allChannels});
  loops.AddLoop(groupSize, {.input = channelSize, .result = groups * channelSize});
  loops.AddLoop(groups, {.input = groupSize * channelSize, .result = channelSize});
  loops.AddLoop(channelSize, {.input = 1, .result = 1});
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

// Computes kGather: the second input is a list of indexes along the axis. For each of them, copies
// the elements of the first input that have this index, which are called a slice here.
void Gather(const Call& call) {
  const Shape& x = call.input().shape;
  const Tensor& indexes = *call.inputs[1];
  const int32_t axis = ResolveAxis(call.attributes.axis, x);

  // For each index in the dimensions outside the axis, a slice has a run of neighbouring elements.
  const int64_t runs = x.Count(0, axis), runLength = x.Count(axis + 1, x.rank());
  for (int64_t i = 0; i < indexes.Count(); ++i) {
    // An index outside the input stands for the first or the last one.
    const int32_t index = std::clamp(indexes.As<int32_t>()[i], 0, x[axis] - 1);
    CopyLoops loops({.input = index * runLength, .result = i * runLength});
    loops.AddLoop(runs, {.input = x[axis] * runLength, .result = indexes.Count() * runLength});
    loops.AddLoop(runLength, {.input = 1, .result = 1});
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

// Computes kTile: fills the result with copies of the input that lie side by side.
void Tile(const Call& call) {
  const Shape& x = call.input().shape;
  const Shape& y = call.result().shape;
  const auto inputStrides = Strides(x), outputStrides = Strides(y);

  // Copies the whole input to the result, where it begins at element `begin`.
  const auto copyInput = [&](int64_t begin) {
    CopyLoops loops({.input = 0, .result = begin});
    for (size_t i = 0; i < x.rank(); ++i) {
      loops.AddLoop(x[i], {.input = inputStrides[i], .result = outputStrides[i]});
    }
    CopyElements(loops, call.input(), call.result());
  };

  // Visit each element of the result where a copy begins.
  LoopNest<1> copies;
  for (size_t i = 0; i < x.rank(); ++i) copies.AddLoop(y[i] / x[i], {x[i] * outputStrides[i]});
  copies.ForEachRow([&](const auto& begin, int64_t count, const auto& step) {
    for (int64_t i = 0; i < count; ++i) copyInput(begin[0] + i * step[0]);
  });
}

}  // namespace quiren::kernels
