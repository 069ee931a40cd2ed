// Operations that move elements without computing anything from them. Each says which boxes of its
// input lie where in its output; one copy does the rest.

#include <algorithm>
#include <cstring>

#include "host/kernels/Box.h"
#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

using Copy = Box<2>;  // in the input and in the output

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

void Run(const Copy& box, const Tensor& x, const Tensor& y) {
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

void FillWith(const Tensor& y, float value) {
  const int64_t count = y.Count();
  if (IsEightBit(y.type)) {
    Tensor one = y;
    uint8_t byte;
    one.data = &byte;
    WithElements<uint8_t, int8_t>(one, [&](auto element) { element.Set(0, value); });
    std::memset(y.data, byte, count);
  } else {
    WithElements<float, Float16, int32_t, int16_t, Truth>(y, [&](auto elements) {
      for (int64_t i = 0; i < count; ++i) elements.Set(i, value);
    });
  }
}

bool CanMove(const Tensor& x, const Tensor& y) {
  if (x.type == Type::kInt16 && !SameQuantisation(x, y)) return false;
  return x.type == y.type || (IsEightBit(x.type) && IsEightBit(y.type));
}

// kDepthToSpace and its like cut an image into blocks and stack the pixels of a block on one of the
// other two dimensions: of the `packed` tensor each place in a block has a part of its own.
struct Blocking {
  const Tensor& image;
  const Tensor& packed;
  bool unpacks;     // from packed to image
  bool onChannels;  // else on the batch

  explicit Blocking(const Call& call)
      : image(Unpacks(call.op) ? call.y() : call.x()),
        packed(Unpacks(call.op) ? call.x() : call.y()),
        unpacks(Unpacks(call.op)),
        onChannels(call.op == Op::kDepthToSpace || call.op == Op::kSpaceToDepth) {}

  static bool Unpacks(Op op) { return op == Op::kDepthToSpace || op == Op::kBatchToSpace; }
};

}  // namespace

const char* CheckReshape(const Call& call) {
  if (!CanMove(call.x(), call.y())) return kWrongTypes;
  return call.x().Count() != call.y().Count() ? kWrongShapes : nullptr;
}

void Reshape(const Call& call) {
  Copy box;
  box.Add(call.y().Count(), {1, 1});
  Run(box, call.x(), call.y());
}

const char* CheckTranspose(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  const auto& order = call.attributes.dimensions;
  if (!CanMove(call.x(), call.y())) return kWrongTypes;
  if (order.size() != x.rank()) return kWrongAttributes;
  if (y.rank() != x.rank()) return kWrongShapes;
  uint32_t seen = 0;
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
  const auto from = Strides(call.x().shape), to = Strides(call.y().shape);
  Copy box;
  for (size_t i = 0; i < call.y().shape.rank(); ++i) {
    box.Add(call.y().shape[i], {from[call.attributes.dimensions[i]], to[i]});
  }
  Run(box, call.x(), call.y());
}

// Concat and Split tell the same story from two ends: parts, which follow one another along the
// axis of a whole.
const char* CheckConcat(const Call& call) {
  const bool splits = call.op == Op::kSplit;
  const Tensor& whole = splits ? call.x() : call.y();
  const int32_t axis = Resolve(call.attributes.axis, whole.shape);
  if (axis < 0) return kWrongAttributes;
  int64_t total = 0;
  for (const Tensor* part : splits ? call.outputs : call.inputs) {
    if (!CanMove(*part, whole)) return kWrongTypes;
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
  const int32_t axis = Resolve(call.attributes.axis, y);
  int64_t begin = 0;
  for (const Tensor* input : call.inputs) {
    const int64_t length = input->shape.Count(axis, y.rank());
    Copy box({0, begin});
    box.Add(y.Count(0, axis), {length, y.Count(axis, y.rank())});
    box.Add(length, {1, 1});
    Run(box, *input, call.y());
    begin += length;
  }
}

void Split(const Call& call) {
  const Shape& x = call.x().shape;
  const int32_t axis = Resolve(call.attributes.axis, x);
  int64_t begin = 0;
  for (const Tensor* output : call.outputs) {
    const int64_t length = output->shape.Count(axis, x.rank());
    Copy box({begin, 0});
    box.Add(x.Count(0, axis), {x.Count(axis, x.rank()), length});
    box.Add(length, {1, 1});
    Run(box, call.x(), *output);
    begin += length;
  }
}

const char* CheckPad(const Call& call) {
  if (!CanMove(call.x(), call.y())) return kWrongTypes;
  if (call.x().shape.rank() != call.y().shape.rank()) return kWrongShapes;
  return call.attributes.dimensions.size() != call.x().shape.rank() ? kWrongAttributes : nullptr;
}

void Pad(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  const auto from = Strides(x), to = Strides(y);
  FillWith(call.y(), call.attributes.padValue);
  // What of the input lies inside the output; a negative padding cuts.
  Copy::Offsets begin = {};
  std::array<int64_t, kMaxRank> extents = {};
  for (size_t i = 0; i < x.rank(); ++i) {
    const int64_t before = call.attributes.dimensions[i];
    const int64_t first = std::max<int64_t>(-before, 0);
    extents[i] = std::min<int64_t>(x[i], y[i] - before) - first;
    if (extents[i] <= 0) return;
    begin[0] += first * from[i];
    begin[1] += (first + before) * to[i];
  }
  Copy box(begin);
  for (size_t i = 0; i < x.rank(); ++i) box.Add(extents[i], {from[i], to[i]});
  Run(box, call.x(), call.y());
}

const char* CheckStridedSlice(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  const std::vector<int32_t>& begin = call.attributes.dimensions;
  const std::vector<int32_t>& steps = call.attributes.steps;
  if (!CanMove(call.x(), call.y())) return kWrongTypes;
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
  const auto from = Strides(x), to = Strides(y);
  Copy::Offsets begin = {};
  for (size_t i = 0; i < x.rank(); ++i) {
    const int64_t first = call.attributes.dimensions[i];
    begin[0] += (first < 0 ? first + x[i] : first) * from[i];
  }
  Copy box(begin);
  for (size_t i = 0; i < x.rank(); ++i) {
    box.Add(y[i], {call.attributes.steps[i] * from[i], to[i]});
  }
  Run(box, call.x(), call.y());
}

const char* CheckBlocks(const Call& call) {
  const auto& [width, height] = call.attributes.block;
  const Blocking blocking(call);
  const Shape& image = blocking.image.shape;
  const Shape& packed = blocking.packed.shape;
  if (!CanMove(call.x(), call.y())) return kWrongTypes;
  if (image.rank() != 4 || packed.rank() != 4) return kWrongShapes;
  if (width < 1 || height < 1) return kWrongAttributes;
  const Padding& padding = call.attributes.padding;
  if (std::min({padding.top, padding.bottom, padding.left, padding.right}) < 0) {
    return kWrongAttributes;
  }
  const int64_t places = int64_t{width} * height;
  const size_t stacked = blocking.onChannels ? 3 : 0, kept = 3 - stacked;
  if (packed[stacked] % places != 0 || packed[stacked] / places != image[stacked] ||
      image[kept] != packed[kept]) {
    return kWrongShapes;
  }
  // Every pixel of an unpacked image comes from somewhere.
  if (blocking.unpacks && (int64_t{packed[1]} * height < int64_t{image[1]} + padding.top ||
                           int64_t{packed[2]} * width < int64_t{image[2]} + padding.left)) {
    return kWrongShapes;
  }
  return nullptr;
}

void Blocks(const Call& call) {
  const Blocking blocking(call);
  const Shape& image = blocking.image.shape;
  const Shape& packed = blocking.packed.shape;
  const auto imageStrides = Strides(image), packedStrides = Strides(packed);
  const auto& [width, height] = call.attributes.block;
  // Pixel i * block + place - before of the image, for each i that gives one.
  const auto inside = [](int64_t place, int64_t before, int64_t block, int64_t extent,
                         int64_t blocks) {
    const int64_t first = place >= before ? 0 : (before - place + block - 1) / block;
    const int64_t end = (extent + before - place + block - 1) / block;
    return std::pair(first, std::min(end, blocks));
  };
  if (!blocking.unpacks) FillWith(call.y(), 0);
  for (int64_t i = 0; i < height; ++i) {
    const int64_t top = call.attributes.padding.top;
    const auto [firstRow, endRow] = inside(i, top, height, image[1], packed[1]);
    for (int64_t j = 0; j < width; ++j) {
      const int64_t left = call.attributes.padding.left;
      const auto [firstColumn, endColumn] = inside(j, left, width, image[2], packed[2]);
      if (firstRow >= endRow || firstColumn >= endColumn) continue;
      const int64_t place = i * width + j;
      Copy::Offsets begin = {
          (firstRow * height + i - top) * imageStrides[1] +
              (firstColumn * width + j - left) * imageStrides[2],
          firstRow * packedStrides[1] + firstColumn * packedStrides[2] +
              place * (blocking.onChannels ? image[3] : image[0] * packedStrides[0])};
      Copy::Offsets steps[] = {{imageStrides[0], packedStrides[0]},
                               {imageStrides[1] * height, packedStrides[1]},
                               {imageStrides[2] * width, packedStrides[2]},
                               {1, 1}};
      if (blocking.unpacks) {
        std::swap(begin[0], begin[1]);
        for (Copy::Offsets& step : steps) std::swap(step[0], step[1]);
      }
      Copy box(begin);
      box.Add(image[0], steps[0]);
      box.Add(endRow - firstRow, steps[1]);
      box.Add(endColumn - firstColumn, steps[2]);
      box.Add(image[3], steps[3]);
      Run(box, call.x(), call.y());
    }
  }
}

const char* CheckChannelShuffle(const Call& call) {
  const Shape& shape = call.x().shape;
  const int32_t axis = Resolve(call.attributes.axis, shape), groups = call.attributes.groups;
  if (!CanMove(call.x(), call.y())) return kWrongTypes;
  if (shape != call.y().shape) return kWrongShapes;
  return axis < 0 || groups < 1 || shape[axis] % groups != 0 ? kWrongAttributes : nullptr;
}

void ChannelShuffle(const Call& call) {
  const Shape& shape = call.x().shape;
  const int32_t axis = Resolve(call.attributes.axis, shape);
  const int32_t groups = call.attributes.groups, size = shape[axis] / groups;
  const int64_t stride = shape.Count(axis + 1, shape.rank());
  Copy box;
  box.Add(shape.Count(0, axis), {shape[axis] * stride, shape[axis] * stride});
  box.Add(size, {stride, groups * stride});
  box.Add(groups, {size * stride, stride});
  box.Add(stride, {1, 1});
  Run(box, call.x(), call.y());
}

const char* CheckGather(const Call& call) {
  const Shape& x = call.x().shape;
  const Tensor& indexes = *call.inputs[1];
  const int32_t axis = Resolve(call.attributes.axis, x);
  if (!CanMove(call.x(), call.y()) || indexes.type != Type::kInt32) return kWrongTypes;
  if (axis < 0) return kWrongAttributes;
  return call.y().Count() != x.Count() / x[axis] * indexes.Count() ? kWrongShapes : nullptr;
}

void Gather(const Call& call) {
  const Shape& x = call.x().shape;
  const Tensor& indexes = *call.inputs[1];
  const int32_t axis = Resolve(call.attributes.axis, x);
  const int64_t stride = x.Count(axis + 1, x.rank());
  for (int64_t i = 0; i < indexes.Count(); ++i) {
    const int32_t index = std::clamp(indexes.As<int32_t>()[i], 0, x[axis] - 1);
    Copy box({index * stride, i * stride});
    box.Add(x.Count(0, axis), {x[axis] * stride, indexes.Count() * stride});
    box.Add(stride, {1, 1});
    Run(box, call.x(), call.y());
  }
}

const char* CheckFill(const Call& call) {
  if (!CanMove(call.x(), call.y())) return kWrongTypes;
  return call.x().Count() != 1 ? kWrongShapes : nullptr;
}

void Fill(const Call& call) {
  Copy box;
  box.Add(call.y().Count(), {0, 1});
  Run(box, call.x(), call.y());
}

const char* CheckTile(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  if (!CanMove(call.x(), call.y())) return kWrongTypes;
  if (x.rank() != y.rank()) return kWrongShapes;
  for (size_t i = 0; i < x.rank(); ++i) {
    if (y[i] % x[i] != 0) return kWrongShapes;
  }
  return nullptr;
}

void Tile(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  const auto from = Strides(x), to = Strides(y);
  Box<1> tiles;
  for (size_t i = 0; i < x.rank(); ++i) tiles.Add(y[i] / x[i], {x[i] * to[i]});
  tiles.ForEachRow([&](const auto& begin, int64_t count, const auto& step) {
    for (int64_t tile = 0; tile < count; ++tile) {
      Copy box({0, begin[0] + tile * step[0]});
      for (size_t i = 0; i < x.rank(); ++i) box.Add(x[i], {from[i], to[i]});
      Run(box, call.x(), call.y());
    }
  });
}

}  // namespace quiren::kernels
