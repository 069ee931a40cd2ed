#include "host/imgdnn/NetworkBuilder.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

#include "host/imgdnn/Failure.h"

namespace quiren::img {
namespace {

using kernels::Graph;
using kernels::Op;
using kernels::Shape;
using kernels::Type;
using Order = std::vector<int32_t>;

// The dimensions of an image, in the order that the kernels use. Callers of the library use the
// order N, C, H, W instead: their dimension i is dimension kImageOrder[i] of the kernels. The list
// is never destroyed, since other threads may still use the library while the process ends.
enum Dimension { kN, kH, kW, kC };
const Order& kImageOrder = *new Order{kN, kC, kH, kW};

constexpr char kWrongExtents[] = "the extents of its operands make no sense";

// Returns 0, 1, 2 and so on.
Order PlainOrder(size_t rank) {
  Order order(rank);
  std::iota(order.begin(), order.end(), 0);
  return order;
}

// Returns the kernels::Type that corresponds to `type`. Throws a Failure for types that aren't
// supported here.
Type GetType(TensorType type) {
  switch (type) {
    case TensorType::kFloat32:
      return Type::kFloat32;
    case TensorType::kFloat16:
      return Type::kFloat16;
    case TensorType::kInt32:
      return Type::kInt32;
    default:
      throw Failure(Error::kUnsupported, "tensors of this type");
  }
}

// Converts a number to the extent of a dimension. Throws a Failure unless it is positive and fits
// int32_t.
int32_t ToExtent(int64_t extent) {
  Require(extent > 0 && std::in_range<int32_t>(extent), kWrongExtents);
  return static_cast<int32_t>(extent);
}

Shape GetShape(const TensorDescriptor& descriptor) {
  Require(descriptor.rank <= TensorDescriptor::kMaxRank, "a tensor has too many dimensions");
  Shape shape;
  int64_t count = 1;
  for (uint32_t i = 0; i < descriptor.rank; ++i) {
    shape.Append(ToExtent(descriptor.extents[i]));
    count *= shape[i];
    // Refuse a tensor of 2 GB or more. Each element counts as 4 bytes, even in half precision.
    ToExtent(count * int64_t{sizeof(float)});
  }
  return shape;
}

kernels::Size MakeSize(const uint32_t* pair) { return {ToExtent(pair[1]), ToExtent(pair[0])}; }

kernels::Padding MakePadding(const uint32_t* before, const uint32_t* behind) {
  // ToExtent refuses 0, but a padding may be 0.
  const auto convert = [](uint32_t value) { return ToExtent(int64_t{value} + 1) - 1; };
  return {convert(before[0]), convert(behind[0]), convert(before[1]), convert(behind[1])};
}

// Returns how many windows fit into an image along its height or its width. Throws a Failure if
// none does.
int32_t CountWindows(int64_t extent, int64_t padding, int64_t window, int64_t stride) {
  return ToExtent(extent + padding >= window ? (extent + padding - window) / stride + 1 : 0);
}

// Returns the shape of the result of a convolution or a pool on an image of shape `x`. `height` and
// `width` are how many rows and columns of the image its window covers, and `channels` is the
// number of channels of the result.
Shape GetWindowedShape(const Shape& x, const kernels::Attributes& attributes, int64_t height,
                       int64_t width, int32_t channels) {
  const auto& [top, bottom, left, right] = attributes.padding;
  return {x[kN], CountWindows(x[kH], int64_t{top} + bottom, height, attributes.stride.height),
          CountWindows(x[kW], int64_t{left} + right, width, attributes.stride.width), channels};
}

bool HasFilter(Op op) {
  return op == Op::kConv2D || op == Op::kDepthwiseConv2D || op == Op::kFullyConnected;
}

// Returns how many rows of an image a filter with `taps` rows covers. With a dilation, there are
// gaps between the filter's rows: 3 rows with a dilation of 2 cover 5 rows of the image. Columns
// work in the same way.
int64_t GetFilterExtent(int64_t taps, int64_t dilation) { return (taps - 1) * dilation + 1; }

// Returns the shape of the result of a convolution. `image` and `filter` are the shapes of its
// operands in the graph, and `channels` is the number of channels of the result.
Shape GetConvolvedShape(const Shape& image, const Shape& filter,
                        const kernels::Attributes& attributes, int32_t channels) {
  const int64_t height = GetFilterExtent(filter[kH], attributes.dilation.height);
  const int64_t width = GetFilterExtent(filter[kW], attributes.dilation.width);
  return GetWindowedShape(image, attributes, height, width, channels);
}

// Returns `shape` with one more dimension at `axis`.
Shape InsertDimension(const Shape& shape, size_t axis, int32_t extent) {
  Shape result;
  for (size_t i = 0; i < axis; ++i) result.Append(shape[i]);
  result.Append(extent);
  for (size_t i = axis; i < shape.rank(); ++i) result.Append(shape[i]);
  return result;
}

// Returns the shape of the result of an element-wise operation on tensors of shapes `a` and `b`,
// which must have the same number of dimensions. Where one has an extent of 1, its elements are
// repeated to the other one's extent. Throws a Failure if other extents differ.
Shape GetElementwiseShape(const Shape& a, const Shape& b) {
  Shape shape = a;
  for (size_t i = 0; i < shape.rank(); ++i) {
    Require(a[i] == b[i] || a[i] == 1 || b[i] == 1, kWrongExtents);
    shape[i] = std::max(a[i], b[i]);
  }
  return shape;
}

// Returns whether `tensor` has the type and shape of a bias that can be added to `result`, the
// result of a convolution: one number for each channel. Channels are the last dimension.
bool CanBeBias(const kernels::Tensor& tensor, const kernels::Tensor& result) {
  const auto getLastExtent = [](const Shape& shape) {
    return shape.rank() > 0 ? shape[shape.rank() - 1] : 0;
  };
  const int32_t channels = getLastExtent(result.shape);
  return tensor.type == result.type && tensor.Count() == channels &&
         getLastExtent(tensor.shape) == channels;
}

// Returns whether all bytes of a constant are 0.
bool IsZero(const kernels::Tensor& constant) {
  const std::span<const uint8_t> bytes(constant.As<const uint8_t>(), constant.Bytes());
  return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; });
}

}  // namespace

size_t NetworkBuilder::AddValue(Type type, const Shape& shape, Graph::Role role) {
  graph_.values.push_back({{.type = type, .shape = shape}, role});
  return graph_.values.size() - 1;
}

size_t NetworkBuilder::AddConstant(Type type, const Shape& shape) {
  const size_t value = AddValue(type, shape, Graph::Role::kConstant);
  kernels::Tensor& tensor = graph_.values[value].tensor;
  tensor.data = constants_.emplace_back(tensor.Bytes()).data();
  return value;
}

// Adds an operation and returns its result. If all inputs are constant, the result is computed now,
// so that it isn't computed again in each run.
size_t NetworkBuilder::Add(const kernels::Operation& operation, std::vector<size_t> inputs,
                           Type type, const Shape& shape) {
  std::vector<kernels::Tensor> operands;
  for (size_t input : inputs) operands.push_back(TensorOf(input));
  std::vector<const kernels::Tensor*> pointers;
  for (const kernels::Tensor& operand : operands) pointers.push_back(&operand);

  // Refuse an operation that the kernels can't compute.
  const kernels::Tensor result{.type = type, .shape = shape};
  const kernels::Tensor* const results[] = {&result};
  if (const char* problem = Check(operation, pointers, results)) {
    throw Failure(Error::kInvalidValue, std::string(NameOf(operation.op)) + ": " + problem);
  }

  if (std::ranges::all_of(inputs, [&](size_t input) { return IsConstant(input); })) {
    const size_t value = AddConstant(type, shape);
    const kernels::Tensor* const outputs[] = {&TensorOf(value)};
    Compute(operation, pointers, outputs);
    return value;
  }
  return AddNode(operation, std::move(inputs), type, shape);
}

size_t NetworkBuilder::AddNode(const kernels::Operation& operation, std::vector<size_t> inputs,
                               Type type, const Shape& shape) {
  const size_t value = AddValue(type, shape, Graph::Role::kTemporary);
  Graph::Node& node = graph_.nodes.emplace_back();
  node.operation = operation;
  node.inputs = std::move(inputs);
  node.outputs = {value};
  return value;
}

// Finds the permutation that brings the dimensions into the wanted order, and transposes by it.
size_t NetworkBuilder::ToOrder(const Tensor& x, const Order& order) {
  if (x.order == order) return x.value;
  const Shape& from = TensorOf(x.value).shape;
  Order permutation(order.size());
  for (size_t i = 0; i < order.size(); ++i) permutation[order[i]] = x.order[i];
  Shape shape;
  for (int32_t dimension : permutation) shape.Append(from[dimension]);
  return Add({Op::kTranspose, {.dimensions = permutation}}, {x.value}, TensorOf(x.value).type,
             shape);
}

size_t NetworkBuilder::ToOrderUnlessBroadcast(const Tensor& x, const Order& order) {
  Require(x.order.size() == order.size(), "an operand has the wrong number of dimensions");
  for (size_t i = 0; i < order.size(); ++i) {
    Require(TensorOf(x.value).shape[x.order[i]] == x.shape[i],
            "a broadcast tensor where only element-wise operations take one", Error::kUnsupported);
  }
  return ToOrder(x, order);
}

size_t NetworkBuilder::TransposeToCallersOrder(const Tensor& x) {
  return ToOrderUnlessBroadcast(x, PlainOrder(x.shape.rank()));
}
size_t NetworkBuilder::ToNHWC(const Tensor& x) { return ToOrderUnlessBroadcast(x, kImageOrder); }

NetworkBuilder::Tensor NetworkBuilder::MakeTensor(size_t value, Order order) const {
  Shape shape;
  for (int32_t dimension : order) shape.Append(TensorOf(value).shape[dimension]);
  return {value, std::move(order), shape};
}
NetworkBuilder::Tensor NetworkBuilder::MakeTensor(size_t value) const {
  return MakeTensor(value, PlainOrder(TensorOf(value).shape.rank()));
}
NetworkBuilder::Tensor NetworkBuilder::FromNHWC(size_t value) const {
  return MakeTensor(value, kImageOrder);
}

NetworkBuilder::Tensor NetworkBuilder::Input(const TensorDescriptor& descriptor) {
  return MakeTensor(AddValue(GetType(descriptor.type), GetShape(descriptor), Graph::Role::kInput));
}

NetworkBuilder::Tensor NetworkBuilder::Constant(const TensorDescriptor& descriptor,
                                                const void* data) {
  Require(data != nullptr, "a constant has no data");
  const size_t value = AddConstant(GetType(descriptor.type), GetShape(descriptor));
  std::memcpy(TensorOf(value).data, data, TensorOf(value).Bytes());
  return MakeTensor(value);
}

std::span<const int32_t> NetworkBuilder::ReadConstant(const Tensor& x, size_t count) const {
  const kernels::Tensor& tensor = TensorOf(x.value);
  Require(IsConstant(x.value) && tensor.type == Type::kInt32 &&
              tensor.Count() == static_cast<int64_t>(count),
          "an operand should be a constant list of numbers");
  return {tensor.As<int32_t>(), count};
}

NetworkBuilder::Tensor NetworkBuilder::Reshape(const Tensor& x,
                                               const TensorDescriptor& descriptor) {
  return MakeTensor(Add({Op::kReshape}, {TransposeToCallersOrder(x)}, GetType(descriptor.type),
                        GetShape(descriptor)));
}

// Moves no elements, but changes the order in which the caller sees the dimensions.
NetworkBuilder::Tensor NetworkBuilder::Transpose(const Tensor& x, const int32_t* permutation) {
  const size_t rank = x.shape.rank();
  Require(std::is_permutation(permutation, permutation + rank, PlainOrder(rank).begin()),
          "this is no permutation");
  Tensor result{x.value, Order(rank), x.shape};
  for (size_t i = 0; i < rank; ++i) {
    result.order[i] = x.order[permutation[i]];
    result.shape[i] = x.shape[permutation[i]];
  }
  return result;
}

// Returns `x` with a new dimension at `axis`, along which its elements are repeated `size` times.
// They aren't repeated in memory: the caller sees an extent of `size`, but in the graph the new
// dimension has an extent of 1.
NetworkBuilder::Tensor NetworkBuilder::Broadcast(const Tensor& x, uint32_t axis, uint32_t size) {
  Require(axis <= x.shape.rank() && x.shape.rank() < kernels::kMaxRank,
          "there can't be a dimension at this axis");
  Tensor result;
  result.shape = InsertDimension(x.shape, axis, ToExtent(size));

  // Insert the new dimension in the graph. There, it is always the first one, whatever `axis` is,
  // and has an extent of 1.
  const kernels::Tensor source = TensorOf(x.value);
  const Shape graphShape = InsertDimension(source.shape, /*axis=*/0, /*extent=*/1);
  result.value = Add({Op::kReshape}, {x.value}, source.type, graphShape);

  // Dimension i that the caller sees is dimension order[i] in the graph. Suppose that `x` has the
  // order {0, 1}, and `axis` is 1. In the graph, the new dimension is number 0, so the old ones get
  // the numbers 1 and 2. The caller sees the new one at `axis`, so the new order is {1, 0, 2}.
  result.order = x.order;
  for (int32_t& dimension : result.order) ++dimension;
  result.order.insert(result.order.begin() + axis, 0);
  return result;
}

NetworkBuilder::Tensor NetworkBuilder::Unary(const Tensor& x, Op op) {
  const kernels::Tensor value = TensorOf(x.value);
  return {Add({op}, {x.value}, value.type, value.shape), x.order, x.shape};
}

NetworkBuilder::Tensor NetworkBuilder::Cast(const Tensor& x, TensorType type) {
  return {Add({Op::kConvert}, {x.value}, GetType(type), TensorOf(x.value).shape), x.order, x.shape};
}

// The graph can have the dimensions of two tensors in different orders, even if the caller sees
// them in the same one. If so, transposes one tensor in the graph to the order of the other.
void NetworkBuilder::MatchOrders(Tensor& a, Tensor& b) {
  // Rather transpose a constant: that is done only once, now, and not in each run.
  const bool transposesA = IsConstant(a.value);
  Tensor& transposed = transposesA ? a : b;
  const Tensor& other = transposesA ? b : a;
  transposed.value = ToOrder(transposed, other.order);
  transposed.order = other.order;
}

// Adds an operation on two tensors, element by element, such as a sum.
NetworkBuilder::Tensor NetworkBuilder::Binary(Tensor a, Tensor b, Op op) {
  // Give both operands the same number of dimensions.
  while (a.shape.rank() < b.shape.rank()) a = Broadcast(a, /*axis=*/0, /*size=*/1);
  while (b.shape.rank() < a.shape.rank()) b = Broadcast(b, /*axis=*/0, /*size=*/1);

  // Bring the dimensions of both operands into the same order in the graph.
  MatchOrders(a, b);

  // Get the result's shape as the caller sees it. In the graph, the result can be smaller, because
  // `Broadcast` repeats elements only in the caller's view: where the caller sees an element 5
  // times, the graph can have it once, with an extent of 1.
  const Shape callersShape = GetElementwiseShape(a.shape, b.shape);

  // If this adds `b` to the result of a convolution or matrix product, try to make `b` its bias.
  std::optional<size_t> result;
  if (op == Op::kAdd) result = AddAsBias(a.value, b.value);
  if (!result) {
    const Shape graphShape = GetElementwiseShape(TensorOf(a.value).shape, TensorOf(b.value).shape);
    result = Add({op}, {a.value, b.value}, TensorOf(a.value).type, graphShape);
  }
  return {.value = *result, .order = a.order, .shape = callersShape};
}

// Callers add the bias of a convolution or a matrix product by a separate sum. AddAsBias avoids the
// sum: it adds a copy of the operation that computes `x`, with `bias` as its bias. `Finish` leaves
// out the original operation if nothing else uses `x`. Returns std::nullopt if the operation can't
// have a bias or has one already, or if `bias` can't be one.
std::optional<size_t> NetworkBuilder::AddAsBias(size_t x, size_t bias) {
  if (!IsConstant(bias) || !CanBeBias(TensorOf(bias), TensorOf(x))) return std::nullopt;

  // Find the node that computes `x`. Nodes are sorted by their results.
  const auto node = std::ranges::lower_bound(
      graph_.nodes, x, {}, [](const Graph::Node& candidate) { return candidate.outputs[0]; });
  if (node == graph_.nodes.end() || node->outputs[0] != x || !HasFilter(node->operation.op)) {
    return std::nullopt;
  }

  // The node has a bias of zeros if the caller hasn't added one yet.
  using kernels::kBias, kernels::kFilter;
  if (!IsZero(TensorOf(node->inputs[kBias]))) return std::nullopt;

  // Add a copy of the node with the new bias. The node itself stays as it is, since other
  // operations may use its result.
  const Graph::Node original = *node;  // a copy, since adding nodes can move them in memory
  const Shape biasShape = TensorOf(original.inputs[kBias]).shape;
  const size_t newBias = Add({Op::kReshape}, {bias}, TensorOf(bias).type, biasShape);
  return Add(original.operation, {original.inputs[0], original.inputs[kFilter], newBias},
             TensorOf(x).type, TensorOf(x).shape);
}

size_t NetworkBuilder::AddWithFilter(const kernels::Operation& operation, size_t x, size_t filter,
                                     const Shape& shape) {
  const Type type = TensorOf(x).type;
  const size_t noBias = AddConstant(type, {shape[shape.rank() - 1]});
  return Add(operation, {x, filter, noBias}, type, shape);
}

NetworkBuilder::Tensor NetworkBuilder::MatMul(const Tensor& a, const Tensor& b) {
  Require(a.shape.rank() == 2 && b.shape.rank() == 2 && a.shape[1] == b.shape[0], kWrongExtents);
  const size_t x = TransposeToCallersOrder(a), filter = ToOrderUnlessBroadcast(b, {1, 0});
  return MakeTensor(AddWithFilter({Op::kFullyConnected}, x, filter, {a.shape[0], b.shape[1]}));
}

// Adds a convolution. Its result has a pixel for each window that fits into the padded image.
NetworkBuilder::Tensor NetworkBuilder::Convolution(const Tensor& x, const Tensor& filter,
                                                   Pair strides, Pair before, Pair behind,
                                                   Pair dilations) {
  // The caller's image is [batch, channel, height, width], and the filter is [output, input,
  // height, width]. The kernel needs dimension 1 of both at the end. ToNHWC brings it there, and
  // returns the index of the tensor in the graph.
  const size_t imageIndex = ToNHWC(x), filterIndex = ToNHWC(filter);
  const Shape &imageShape = TensorOf(imageIndex).shape, &filterShape = TensorOf(filterIndex).shape;

  const kernels::Attributes attributes{.padding = MakePadding(before, behind),
                                       .stride = MakeSize(strides),
                                       .dilation = MakeSize(dilations)};
  const int32_t outputChannels = filter.shape[0];
  const Shape resultShape = GetConvolvedShape(imageShape, filterShape, attributes, outputChannels);
  return FromNHWC(AddWithFilter({Op::kConv2D, attributes}, imageIndex, filterIndex, resultShape));
}

// The caller's filter is [multiplier, channel, height, width], and the kernel's is
// [1, height, width, output channel]. The multiplier is the number of output channels for each
// channel of the image.
size_t NetworkBuilder::ToDepthwiseFilter(const Tensor& filter) {
  // Bring the dimensions into the order [height, width, channel, multiplier].
  const size_t transposed =
      ToOrderUnlessBroadcast(filter, {/*multiplier=*/3, /*channel=*/2, /*height=*/0, /*width=*/1});

  // Merge channel and multiplier into one dimension: the output channels.
  const int32_t outputChannels = ToExtent(int64_t{filter.shape[0]} * filter.shape[1]);
  const int32_t height = filter.shape[2], width = filter.shape[3];
  return Add({Op::kReshape}, {transposed}, TensorOf(transposed).type,
             {1, height, width, outputChannels});
}

// Adds a depthwise convolution, which computes each channel by itself.
NetworkBuilder::Tensor NetworkBuilder::DepthConvolution(const Tensor& x, const Tensor& filter,
                                                        Pair strides, Pair before, Pair behind,
                                                        Pair dilations) {
  // Bring the image and the filter into the layouts that the kernel needs.
  const size_t imageIndex = ToNHWC(x);  // in the graph
  const size_t filterIndex = ToDepthwiseFilter(filter);

  const kernels::Attributes attributes{.padding = MakePadding(before, behind),
                                       .stride = MakeSize(strides),
                                       .dilation = MakeSize(dilations)};
  const int32_t outputChannels = TensorOf(filterIndex).shape[kC];
  const Shape resultShape = GetConvolvedShape(
      TensorOf(imageIndex).shape, TensorOf(filterIndex).shape, attributes, outputChannels);
  return FromNHWC(
      AddWithFilter({Op::kDepthwiseConv2D, attributes}, imageIndex, filterIndex, resultShape));
}

NetworkBuilder::Tensor NetworkBuilder::Pool(const Tensor& x, Op op, Pair window, Pair strides,
                                            Pair before, Pair behind) {
  const size_t image = ToNHWC(x);
  const kernels::Attributes attributes{.padding = MakePadding(before, behind),
                                       .stride = MakeSize(strides),
                                       .window = MakeSize(window)};
  const Shape shape = GetWindowedShape(TensorOf(image).shape, attributes, attributes.window.height,
                                       attributes.window.width, TensorOf(image).shape[kC]);
  return FromNHWC(Add({op, attributes}, {image}, TensorOf(image).type, shape));
}

NetworkBuilder::Tensor NetworkBuilder::Resize(const Tensor& x, Op op, uint32_t height,
                                              uint32_t width) {
  const size_t image = ToNHWC(x);
  const Shape& from = TensorOf(image).shape;
  return FromNHWC(Add({op}, {image}, TensorOf(image).type,
                      {from[kN], ToExtent(height), ToExtent(width), from[kC]}));
}

// Adds an operation that turns blocks of pixels into channels or images of the batch, or the
// reverse.
NetworkBuilder::Tensor NetworkBuilder::Blocks(const Tensor& x, Op op, uint32_t height,
                                              uint32_t width, const kernels::Padding& padding) {
  const size_t image = ToNHWC(x);
  // ToExtent refuses numbers that can't be extents, such as 0.
  const kernels::Size block = {ToExtent(width), ToExtent(height)};
  const int64_t blockSize = ToExtent(int64_t{height} * width);
  Shape shape = TensorOf(image).shape;

  // kSpaceToDepth turns a block into one pixel with `blockSize` times as many channels, and
  // kSpaceToBatch turns it into one pixel in each of `blockSize` images. The other two operations
  // do the reverse.
  const bool isOnChannels = op == Op::kDepthToSpace || op == Op::kSpaceToDepth;
  const Dimension channelsOrImages = isOnChannels ? kC : kN;
  if (op == Op::kDepthToSpace || op == Op::kBatchToSpace) {
    shape[channelsOrImages] = ToExtent(shape[channelsOrImages] / blockSize);
    shape[kH] = ToExtent(int64_t{shape[kH]} * height);
    shape[kW] = ToExtent(int64_t{shape[kW]} * width);
  } else {
    shape[channelsOrImages] = ToExtent(shape[channelsOrImages] * blockSize);
    shape[kH] = ToExtent((int64_t{shape[kH]} + padding.top + padding.bottom) / height);
    shape[kW] = ToExtent((int64_t{shape[kW]} + padding.left + padding.right) / width);
  }
  return FromNHWC(
      Add({op, {.padding = padding, .block = block}}, {image}, TensorOf(image).type, shape));
}

// Adds a mean over the given axes, or over all elements if there are none. The result lacks these
// dimensions.
NetworkBuilder::Tensor NetworkBuilder::Mean(const Tensor& x, std::span<const int32_t> axes) {
  // `axes` counts the dimensions as the caller sees them. If the graph has them in another order,
  // transpose `x`.
  const size_t value = TransposeToCallersOrder(x);
  const auto rank = static_cast<int32_t>(x.shape.rank());
  Require(std::ranges::all_of(axes, [&](int32_t axis) { return axis >= 0 && axis < rank; }),
          "there is no such axis");

  Shape shape;  // stays empty for a mean over all elements
  if (!axes.empty()) {
    for (int32_t i = 0; i < rank; ++i) {
      const bool isAxis = std::ranges::find(axes, i) != axes.end();
      if (!isAxis) shape.Append(x.shape[i]);
    }
  }
  const kernels::Operation mean = {Op::kMean, {.dimensions = {axes.begin(), axes.end()}}};
  return MakeTensor(Add(mean, {value}, TensorOf(value).type, shape));
}

NetworkBuilder::Tensor NetworkBuilder::Softmax(const Tensor& x, float beta, uint32_t axis) {
  const size_t value = TransposeToCallersOrder(x);
  Require(axis < x.shape.rank(), "there is no such axis");
  return MakeTensor(Add({Op::kSoftmax, {.axis = static_cast<int32_t>(axis), .beta = beta}}, {value},
                        TensorOf(value).type, x.shape));
}

// Adds an operation that joins tensors along an axis.
NetworkBuilder::Tensor NetworkBuilder::Concat(std::span<const Tensor> inputs, uint32_t axis) {
  Require(!inputs.empty() && axis < inputs[0].shape.rank(), "there is no such axis");
  std::vector<size_t> sources;  // the indexes of the inputs in the graph
  int64_t length = 0;           // of the result along the axis
  for (const Tensor& input : inputs) {
    Require(axis < input.shape.rank(), "there is no such axis");
    // `axis` and `input.shape` have the dimensions in the caller's order. The graph can have them
    // in another order, so transpose the input there.
    sources.push_back(TransposeToCallersOrder(input));
    length += input.shape[axis];
  }

  Shape shape = inputs[0].shape;
  shape[axis] = ToExtent(length);
  const kernels::Operation concat{Op::kConcat, {.axis = static_cast<int32_t>(axis)}};
  const size_t result = Add(concat, sources, TensorOf(sources[0]).type, shape);
  return MakeTensor(result);
}

// Adds an operation that takes some elements of a tensor. Along each dimension i, it takes
// (end[i] - start[i]) / stride[i] elements, rounded down: the one at start[i], and then each that
// is stride[i] farther.
NetworkBuilder::Tensor NetworkBuilder::SubTensor(const Tensor& x, const int32_t* start,
                                                 const int32_t* end, const int32_t* stride) {
  // `start`, `end` and `stride` have a number for each dimension, in the order that the caller
  // sees. If the graph has the dimensions in another order, transpose `x`.
  const size_t source = TransposeToCallersOrder(x);  // its index in the graph

  const size_t rank = x.shape.rank();
  Shape shape;
  for (size_t i = 0; i < rank; ++i) {
    Require(stride[i] != 0, "a stride is 0");
    shape.Append(ToExtent((int64_t{end[i]} - start[i]) / stride[i]));
  }

  // The operation needs no `end`: it takes as many elements as the result's shape has.
  kernels::Operation slice{Op::kStridedSlice};
  slice.attributes.dimensions.assign(start, start + rank);  // the first index along each dimension
  slice.attributes.steps.assign(stride, stride + rank);
  const size_t result = Add(slice, {source}, TensorOf(source).type, shape);
  return MakeTensor(result);
}

NetworkBuilder::Tensor NetworkBuilder::Pad(const Tensor& x, const int32_t* before,
                                           const int32_t* behind) {
  const size_t value = TransposeToCallersOrder(x), rank = x.shape.rank();
  Shape shape;
  for (size_t i = 0; i < rank; ++i) {
    shape.Append(ToExtent(int64_t{x.shape[i]} + before[i] + behind[i]));
  }
  return MakeTensor(Add({Op::kPad, {.dimensions = {before, before + rank}}}, {value},
                        TensorOf(value).type, shape));
}

// Returns the finished network: a new graph with the inputs, the outputs, and everything that the
// outputs are computed from. Operations whose results nobody needs are left out.
StoredNetwork NetworkBuilder::Finish(std::span<const Tensor> inputs,
                                     std::span<const Tensor> outputs) {
  std::vector<size_t> outputValues;
  for (const Tensor& output : outputs) {
    size_t value = TransposeToCallersOrder(output);
    // An output must be a value of its own. Copy it if it is also an input, a constant or another
    // output.
    if (graph_.values[value].role != Graph::Role::kTemporary ||
        std::ranges::find(outputValues, value) != outputValues.end()) {
      const kernels::Tensor source = TensorOf(value);
      value = AddNode({Op::kReshape}, {value}, source.type, source.shape);
    }
    outputValues.push_back(value);
  }

  // Go through the nodes backwards, and keep those that an output depends on.
  std::vector<bool> isNeeded(graph_.values.size());
  for (size_t value : outputValues) isNeeded[value] = true;
  std::vector<const Graph::Node*> nodes;  // the last one first
  for (size_t i = graph_.nodes.size(); i-- > 0;) {
    const Graph::Node& node = graph_.nodes[i];
    if (!isNeeded[node.outputs[0]]) continue;
    nodes.push_back(&node);
    for (size_t input : node.inputs) isNeeded[input] = true;
  }

  // Copy values to the new graph: first all inputs, then all outputs, and then the other values
  // that an output depends on.
  StoredNetwork network;
  std::vector<size_t> positions(graph_.values.size());  // by old index: the new one
  const auto copyValue = [&](size_t value, Graph::Role role) {
    positions[value] = network.graph.values.size();
    network.graph.values.push_back({TensorOf(value), role});
    return positions[value];
  };
  for (const Tensor& input : inputs) {
    Require(graph_.values[input.value].role == Graph::Role::kInput, "this is no input");
    network.inputs.push_back(copyValue(input.value, Graph::Role::kInput));
    isNeeded[input.value] = false;
  }
  for (size_t value : outputValues) {
    network.outputs.push_back(copyValue(value, Graph::Role::kOutput));
    isNeeded[value] = false;
  }
  for (size_t value = 0; value < isNeeded.size(); ++value) {
    if (!isNeeded[value]) continue;
    Require(graph_.values[value].role != Graph::Role::kInput, "an input is missing");
    copyValue(value, graph_.values[value].role);
  }

  // Copy the nodes, with the new indices of their operands.
  for (size_t i = nodes.size(); i-- > 0;) {
    Graph::Node node = *nodes[i];
    for (auto* operands : {&node.inputs, &node.outputs}) {
      for (size_t& value : *operands) value = positions[value];
    }
    network.graph.nodes.push_back(std::move(node));
  }
  return network;
}

}  // namespace quiren::img
