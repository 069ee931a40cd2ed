// Operations that only move elements. Each of them describes which boxes of its input go where in
// its output, and CopyBox copies them.

#include <algorithm>
#include <cstring>

#include "host/kernels/Box.h"
#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

using Copy = Box<2>;  // of each pair of offsets or strides, the first one is for the input

template <class T>
void CopyElements(const Copy& box, const Tensor& x, const Tensor& y) {
  const T* from = x.As<T>();
  T* to = y.As<T>();
  box.ForEachRow([&](const auto& begin, int64_t count, const auto& step) {
    if (step[0] == 1 && step[1] == 1) {
      std::memmove(to + begin[1], from + begin[0], count * sizeof(T));
      return;
    }
    for (int64_t i = 0; i < count; ++i) to[begin[1] + i * step[1]] = from[begin[0] + i * step[0]];
  });
}

// Copies a box of elements from x to y. If y has another scale or zero point, they are converted.
void CopyBox(const Copy& box, const Tensor& x, const Tensor& y) {
  if (IsEightBit(x.type) && !SameQuantisation(x, y)) {
    const ByteTable table = MakeByteTable(Op::kConvert, {}, x, y);
    const uint8_t* from = x.As<uint8_t>();
    uint8_t* to = y.As<uint8_t>();
    box.ForEachRow([&](const auto& begin, int64_t count, const auto& step) {
      for (int64_t i = 0; i < count; ++i) {
        to[begin[1] + i * step[1]] = table[from[begin[0] + i * step[0]]];
      }
    });
    return;
  }
  switch (SizeOf(x.type)) {
    case 1:
      return CopyElements<uint8_t>(box, x, y);
    case 2:
      return CopyElements<uint16_t>(box, x, y);
    default:
      return CopyElements<uint32_t>(box, x, y);
  }
}

// Sets all elements of y to `value`.
void FillWith(const Tensor& y, float value) {
  const int64_t count = y.Count();
  if (IsEightBit(y.type)) {
    // Quantise the value only once.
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

// Returns whether CopyBox can copy elements from x to y.
bool CanCopy(const Tensor& x, const Tensor& y) {
  if (x.type == Type::kInt16 && !SameQuantisation(x, y)) return false;
  return x.type == y.type || (IsEightBit(x.type) && IsEightBit(y.type));
}

// kSpaceToDepth and kSpaceToBatch cut an image into blocks and turn each block into one pixel of a
// smaller, packed image. The pixels of a block go into different channels, or into different images
// of the batch: all first pixels into the first part of these, all second ones into the next, and
// so on. kDepthToSpace and kBatchToSpace do the reverse.
struct Blocking {
  const Tensor& image;
  const Tensor& packed;
  bool unpacks;     // whether `packed` is the input and `image` the result
  bool onChannels;  // whether pixels of a block are in different channels, not different images

  explicit Blocking(const Call& call)
      : image(Unpacks(call.op) ? call.y() : call.x()),
        packed(Unpacks(call.op) ? call.x() : call.y()),
        unpacks(Unpacks(call.op)),
        onChannels(call.op == Op::kDepthToSpace || call.op == Op::kSpaceToDepth) {}

  static bool Unpacks(Op op) { return op == Op::kDepthToSpace || op == Op::kBatchToSpace; }
};

}  // namespace

const char* CheckReshape(const Call& call) {
  if (!CanCopy(call.x(), call.y())) return kWrongTypes;
  return call.x().Count() != call.y().Count() ? kWrongShapes : nullptr;
}

void Reshape(const Call& call) {
  Copy box;
  box.Add(call.y().Count(), {1, 1});
  CopyBox(box, call.x(), call.y());
}

const char* CheckTranspose(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  const auto& order = call.attributes.dimensions;
  if (!CanCopy(call.x(), call.y())) return kWrongTypes;
  if (order.size() != x.rank()) return kWrongAttributes;
  if (y.rank() != x.rank()) return kWrongShapes;
  uint32_t seen = 0;  // bit i tells whether the order has dimension i already
  for (size_t i = 0; i < order.size(); ++i) {
    if (order[i] < 0 || order[i] >= static_cast<int32_t>(order.size()) || seen >> order[i] & 1) {
      return kWrongAttributes;
    }
    seen |= 1u << order[i];
    if (y[i] != x[order[i]]) return kWrongShapes;
  }
  return nullptr;
}

void Transpose(const Call& call) {
  const auto inputStrides = Strides(call.x().shape), outputStrides = Strides(call.y().shape);
  Copy box;
  for (size_t i = 0; i < call.y().shape.rank(); ++i) {
    box.Add(call.y().shape[i], {inputStrides[call.attributes.dimensions[i]], outputStrides[i]});
  }
  CopyBox(box, call.x(), call.y());
}

// Checks kConcat and kSplit. Both have parts that follow one another along the axis of a whole: the
// result of kConcat, or the input of kSplit.
const char* CheckConcat(const Call& call) {
  const bool splits = call.op == Op::kSplit;
  const Tensor& whole = splits ? call.x() : call.y();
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

void Concat(const Call& call) {
  const Shape& y = call.y().shape;
  const int32_t axis = ResolveAxis(call.attributes.axis, y);
  int64_t begin = 0;
  for (const Tensor* input : call.inputs) {
    const int64_t length = input->shape.Count(axis, y.rank());
    Copy box({0, begin});
    box.Add(y.Count(0, axis), {length, y.Count(axis, y.rank())});
    box.Add(length, {1, 1});
    CopyBox(box, *input, call.y());
    begin += length;
  }
}

void Split(const Call& call) {
  const Shape& x = call.x().shape;
  const int32_t axis = ResolveAxis(call.attributes.axis, x);
  int64_t begin = 0;
  for (const Tensor* output : call.outputs) {
    const int64_t length = output->shape.Count(axis, x.rank());
    Copy box({begin, 0});
    box.Add(x.Count(0, axis), {x.Count(axis, x.rank()), length});
    box.Add(length, {1, 1});
    CopyBox(box, call.x(), *output);
    begin += length;
  }
}

const char* CheckPad(const Call& call) {
  if (!CanCopy(call.x(), call.y())) return kWrongTypes;
  if (call.x().shape.rank() != call.y().shape.rank()) return kWrongShapes;
  return call.attributes.dimensions.size() != call.x().shape.rank() ? kWrongAttributes : nullptr;
}

void Pad(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  const auto inputStrides = Strides(x), outputStrides = Strides(y);
  FillWith(call.y(), call.attributes.padValue);

  // Find the part of the input that lies inside the output: a negative padding cuts off elements.
  Copy::Offsets begin = {};
  std::array<int64_t, kMaxRank> extents = {};
  for (size_t i = 0; i < x.rank(); ++i) {
    const int64_t before = call.attributes.dimensions[i];
    const int64_t first = std::max<int64_t>(-before, 0);
    extents[i] = std::min<int64_t>(x[i], y[i] - before) - first;
    if (extents[i] <= 0) return;
    begin[0] += first * inputStrides[i];
    begin[1] += (first + before) * outputStrides[i];
  }

  Copy box(begin);
  for (size_t i = 0; i < x.rank(); ++i) box.Add(extents[i], {inputStrides[i], outputStrides[i]});
  CopyBox(box, call.x(), call.y());
}

const char* CheckStridedSlice(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  const std::vector<int32_t>& begin = call.attributes.dimensions;
  const std::vector<int32_t>& steps = call.attributes.steps;
  if (!CanCopy(call.x(), call.y())) return kWrongTypes;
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

void StridedSlice(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  const auto inputStrides = Strides(x), outputStrides = Strides(y);
  Copy::Offsets begin = {};
  for (size_t i = 0; i < x.rank(); ++i) {
    const int64_t first = call.attributes.dimensions[i];
    // A negative index counts from the end.
    begin[0] += (first < 0 ? first + x[i] : first) * inputStrides[i];
  }
  Copy box(begin);
  for (size_t i = 0; i < x.rank(); ++i) {
    box.Add(y[i], {call.attributes.steps[i] * inputStrides[i], outputStrides[i]});
  }
  CopyBox(box, call.x(), call.y());
}

const char* CheckBlocks(const Call& call) {
  const auto& [width, height] = call.attributes.block;
  const Blocking blocking(call);
  const Shape& image = blocking.image.shape;
  const Shape& packed = blocking.packed.shape;
  if (!CanCopy(call.x(), call.y())) return kWrongTypes;
  if (image.rank() != 4 || packed.rank() != 4) return kWrongShapes;
  if (width < 1 || height < 1) return kWrongAttributes;
  const Padding& padding = call.attributes.padding;
  if (std::min({padding.top, padding.bottom, padding.left, padding.right}) < 0) {
    return kWrongAttributes;
  }
  // The pixels of a block multiply either the channels or the batch. The other one stays as it is.
  const int64_t blockPixels = int64_t{width} * height;
  const size_t multiplied = blocking.onChannels ? kChannel : kBatch;
  const size_t unchanged = blocking.onChannels ? kBatch : kChannel;
  if (packed[multiplied] % blockPixels != 0 ||
      packed[multiplied] / blockPixels != image[multiplied] ||
      image[unchanged] != packed[unchanged]) {
    return kWrongShapes;
  }
  // There must be a pixel of the packed image for every pixel of the result.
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

  // What lies outside the image becomes 0 in the packed one.
  if (!blocking.unpacks) FillWith(call.y(), 0);

  // Copy pixel (i, j) of all blocks at once.
  for (int64_t i = 0; i < height; ++i) {
    const int64_t top = call.attributes.padding.top;
    const auto [firstRow, endRow] = findBlocks(i, top, height, image[kHeight], packed[kHeight]);
    for (int64_t j = 0; j < width; ++j) {
      const int64_t left = call.attributes.padding.left;
      const auto [firstColumn, endColumn] =
          findBlocks(j, left, width, image[kWidth], packed[kWidth]);
      if (firstRow >= endRow || firstColumn >= endColumn) continue;

      // These are for the image and the packed one. If the image is the result, they are swapped.
      const int64_t pixelInBlock = i * width + j;
      Copy::Offsets begin = {
          (firstRow * height + i - top) * imageStrides[kHeight] +
              (firstColumn * width + j - left) * imageStrides[kWidth],
          firstRow * packedStrides[kHeight] + firstColumn * packedStrides[kWidth] +
              pixelInBlock *
                  (blocking.onChannels ? image[kChannel] : image[kBatch] * packedStrides[kBatch])};
      Copy::Offsets steps[] = {{imageStrides[kBatch], packedStrides[kBatch]},
                               {imageStrides[kHeight] * height, packedStrides[kHeight]},
                               {imageStrides[kWidth] * width, packedStrides[kWidth]},
                               {1, 1}};
      if (blocking.unpacks) {
        std::swap(begin[0], begin[1]);
        for (Copy::Offsets& step : steps) std::swap(step[0], step[1]);
      }

      Copy box(begin);
      box.Add(image[kBatch], steps[0]);
      box.Add(endRow - firstRow, steps[1]);
      box.Add(endColumn - firstColumn, steps[2]);
      box.Add(image[kChannel], steps[3]);
      CopyBox(box, call.x(), call.y());
    }
  }
}

const char* CheckChannelShuffle(const Call& call) {
  const Shape& shape = call.x().shape;
  const int32_t axis = ResolveAxis(call.attributes.axis, shape), groups = call.attributes.groups;
  if (!CanCopy(call.x(), call.y())) return kWrongTypes;
  if (shape != call.y().shape) return kWrongShapes;
  return axis < 0 || groups < 1 || shape[axis] % groups != 0 ? kWrongAttributes : nullptr;
}

void ChannelShuffle(const Call& call) {
  const Shape& shape = call.x().shape;
  const int32_t axis = ResolveAxis(call.attributes.axis, shape);
  const int32_t groups = call.attributes.groups, groupSize = shape[axis] / groups;
  const int64_t stride = shape.Count(axis + 1, shape.rank());
  // Channel i of group g is channel g * groupSize + i of the input and i * groups + g of the
  // output.
  Copy box;
  box.Add(shape.Count(0, axis), {shape[axis] * stride, shape[axis] * stride});
  box.Add(groupSize, {stride, groups * stride});
  box.Add(groups, {groupSize * stride, stride});
  box.Add(stride, {1, 1});
  CopyBox(box, call.x(), call.y());
}

const char* CheckGather(const Call& call) {
  const Shape& x = call.x().shape;
  const Tensor& indexes = *call.inputs[1];
  const int32_t axis = ResolveAxis(call.attributes.axis, x);
  if (!CanCopy(call.x(), call.y()) || indexes.type != Type::kInt32) return kWrongTypes;
  if (axis < 0) return kWrongAttributes;
  return call.y().Count() != x.Count() / x[axis] * indexes.Count() ? kWrongShapes : nullptr;
}

void Gather(const Call& call) {
  const Shape& x = call.x().shape;
  const Tensor& indexes = *call.inputs[1];
  const int32_t axis = ResolveAxis(call.attributes.axis, x);
  const int64_t stride = x.Count(axis + 1, x.rank());
  for (int64_t i = 0; i < indexes.Count(); ++i) {
    const int32_t index = std::clamp(indexes.As<int32_t>()[i], 0, x[axis] - 1);
    Copy box({index * stride, i * stride});
    box.Add(x.Count(0, axis), {x[axis] * stride, indexes.Count() * stride});
    box.Add(stride, {1, 1});
    CopyBox(box, call.x(), call.y());
  }
}

const char* CheckFill(const Call& call) {
  if (!CanCopy(call.x(), call.y())) return kWrongTypes;
  return call.x().Count() != 1 ? kWrongShapes : nullptr;
}

void Fill(const Call& call) {
  Copy box;
  box.Add(call.y().Count(), {0, 1});
  CopyBox(box, call.x(), call.y());
}

const char* CheckTile(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  if (!CanCopy(call.x(), call.y())) return kWrongTypes;
  if (x.rank() != y.rank()) return kWrongShapes;
  for (size_t i = 0; i < x.rank(); ++i) {
    if (y[i] % x[i] != 0) return kWrongShapes;
  }
  return nullptr;
}

void Tile(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  const auto inputStrides = Strides(x), outputStrides = Strides(y);
  Box<1> tiles;  // the places in the result where a copy of the input begins
  for (size_t i = 0; i < x.rank(); ++i) tiles.Add(y[i] / x[i], {x[i] * outputStrides[i]});
  tiles.ForEachRow([&](const auto& begin, int64_t count, const auto& step) {
    for (int64_t tile = 0; tile < count; ++tile) {
      Copy box({0, begin[0] + tile * step[0]});
      for (size_t i = 0; i < x.rank(); ++i) box.Add(x[i], {inputStrides[i], outputStrides[i]});
      CopyBox(box, call.x(), call.y());
    }
  });
}

}  // namespace quiren::kernels
