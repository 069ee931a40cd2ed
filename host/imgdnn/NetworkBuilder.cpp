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

// The dimensions of the kernels' images. The interface has the order N, C, H, W instead, in which
// kImageOrder names them.
enum Dimension { kN, kH, kW, kC };
const Order kImageOrder = {kN, kC, kH, kW};

constexpr char kWrongExtents[] = "the extents of its operands make no sense";

// Returns 0, 1, 2 and so on.
Order PlainOrder(size_t rank) {
  Order order(rank);
  std::iota(order.begin(), order.end(), 0);
  return order;
}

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

// Checks that a number can be the extent of a dimension.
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
    ToExtent(count * int64_t{sizeof(float)});  // the size in bytes has the same limit
  }
  return shape;
}

kernels::Size MakeSize(const uint32_t* pair) { return {ToExtent(pair[1]), ToExtent(pair[0])}; }

kernels::Padding MakePadding(const uint32_t* before, const uint32_t* behind) {
  // Unlike an extent, a padding may be 0.
  const auto convert = [](uint32_t value) { return ToExtent(int64_t{value} + 1) - 1; };
  return {convert(before[0]), convert(behind[0]), convert(before[1]), convert(behind[1])};
}

// Returns how many windows fit along an axis.
int32_t CountWindows(int64_t extent, int64_t padding, int64_t window, int64_t stride) {
  return ToExtent(extent + padding >= window ? (extent + padding - window) / stride + 1 : 0);
}

// Returns the shape of what a convolution or pool makes of `x`. `height` and `width` are the
// extents of its window.
Shape GetWindowedShape(const Shape& x, const kernels::Attributes& attributes, int64_t height,
                       int64_t width, int32_t channels) {
  const auto& [top, bottom, left, right] = attributes.padding;
  return {x[kN], CountWindows(x[kH], int64_t{top} + bottom, height, attributes.stride.height),
          CountWindows(x[kW], int64_t{left} + right, width, attributes.stride.width), channels};
}

bool HasFilter(Op op) {
  return op == Op::kConv2D || op == Op::kDepthwiseConv2D || op == Op::kFullyConnected;
}

// Returns how many rows or columns a filter covers.
int64_t GetWindow(int64_t taps, int64_t dilation) { return (taps - 1) * dilation + 1; }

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

size_t NetworkBuilder::Add(const kernels::Operation& operation, std::vector<size_t> inputs,
                           Type type, const Shape& shape) {
  std::vector<kernels::Tensor> operands;
  for (size_t input : inputs) operands.push_back(At(input));
  std::vector<const kernels::Tensor*> pointers;
  for (const kernels::Tensor& operand : operands) pointers.push_back(&operand);
  const kernels::Tensor result{.type = type, .shape = shape};
  const kernels::Tensor* const results[] = {&result};
  if (const char* problem = Check(operation, pointers, results)) {
    throw Failure(Error::kInvalidValue, std::string(NameOf(operation.op)) + ": " + problem);
  }
  if (std::ranges::all_of(inputs, [&](size_t input) { return IsConstant(input); })) {
    const size_t value = AddConstant(type, shape);
    const kernels::Tensor* const outputs[] = {&At(value)};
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

size_t NetworkBuilder::Arrange(const Tensor& x, const Order& order) {
  if (x.order == order) return x.value;
  const Shape& from = At(x.value).shape;
  Order permutation(order.size());
  for (size_t i = 0; i < order.size(); ++i) permutation[order[i]] = x.order[i];
  Shape shape;
  for (int32_t dimension : permutation) shape.Append(from[dimension]);
  return Add({Op::kTranspose, {.dimensions = permutation}}, {x.value}, At(x.value).type, shape);
}

size_t NetworkBuilder::ArrangeWhole(const Tensor& x, const Order& order) {
  Require(x.order.size() == order.size(), "an operand has the wrong number of dimensions");
  for (size_t i = 0; i < order.size(); ++i) {
    Require(At(x.value).shape[x.order[i]] == x.shape[i],
            "a broadcast tensor where only element-wise operations take one", Error::kUnsupported);
  }
  return Arrange(x, order);
}

size_t NetworkBuilder::ArrangePlainly(const Tensor& x) {
  return ArrangeWhole(x, PlainOrder(x.shape.rank()));
}
size_t NetworkBuilder::ArrangeImage(const Tensor& x) { return ArrangeWhole(x, kImageOrder); }

NetworkBuilder::Tensor NetworkBuilder::View(size_t value, Order order) const {
  Shape shape;
  for (int32_t dimension : order) shape.Append(At(value).shape[dimension]);
  return {value, std::move(order), shape};
}
NetworkBuilder::Tensor NetworkBuilder::PlainView(size_t value) const {
  return View(value, PlainOrder(At(value).shape.rank()));
}
NetworkBuilder::Tensor NetworkBuilder::ImageView(size_t value) const {
  return View(value, kImageOrder);
}

NetworkBuilder::Tensor NetworkBuilder::Input(const TensorDescriptor& descriptor) {
  return PlainView(AddValue(GetType(descriptor.type), GetShape(descriptor), Graph::Role::kInput));
}

NetworkBuilder::Tensor NetworkBuilder::Constant(const TensorDescriptor& descriptor,
                                                const void* data) {
  Require(data != nullptr, "a constant has no data");
  const size_t value = AddConstant(GetType(descriptor.type), GetShape(descriptor));
  std::memcpy(At(value).data, data, At(value).Bytes());
  return PlainView(value);
}

std::span<const int32_t> NetworkBuilder::ReadConstant(const Tensor& x, size_t count) const {
  const kernels::Tensor& tensor = At(x.value);
  Require(IsConstant(x.value) && tensor.type == Type::kInt32 &&
              tensor.Count() == static_cast<int64_t>(count),
          "an operand should be a constant list of numbers");
  return {tensor.As<int32_t>(), count};
}

NetworkBuilder::Tensor NetworkBuilder::Reshape(const Tensor& x,
                                               const TensorDescriptor& descriptor) {
  return PlainView(
      Add({Op::kReshape}, {ArrangePlainly(x)}, GetType(descriptor.type), GetShape(descriptor)));
}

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

// Inserts a dimension at `axis`, along which the elements repeat. In the value it is the first one.
NetworkBuilder::Tensor NetworkBuilder::Broadcast(const Tensor& x, uint32_t axis, uint32_t size) {
  const size_t rank = x.shape.rank();
  Require(axis <= rank && rank < kernels::kMaxRank, "there can't be a dimension at this axis");
  Shape valueShape = {1}, shape;  // of the value, and for the caller
  for (int32_t extent : At(x.value).shape) valueShape.Append(extent);
  Order order = x.order;
  for (int32_t& dimension : order) ++dimension;
  order.insert(order.begin() + axis, 0);
  for (size_t i = 0; i <= rank; ++i) {
    shape.Append(i == axis ? ToExtent(size) : x.shape[i < axis ? i : i - 1]);
  }
  return {Add({Op::kReshape}, {x.value}, At(x.value).type, valueShape), std::move(order), shape};
}

NetworkBuilder::Tensor NetworkBuilder::Unary(const Tensor& x, Op op) {
  const kernels::Tensor value = At(x.value);
  return {Add({op}, {x.value}, value.type, value.shape), x.order, x.shape};
}

NetworkBuilder::Tensor NetworkBuilder::Cast(const Tensor& x, TensorType type) {
  return {Add({Op::kConvert}, {x.value}, GetType(type), At(x.value).shape), x.order, x.shape};
}

NetworkBuilder::Tensor NetworkBuilder::Binary(const Tensor& a, const Tensor& b, Op op) {
  // Give both operands the same number of dimensions.
  if (a.shape.rank() < b.shape.rank()) {
    return Binary(Broadcast(a, /*axis=*/0, /*size=*/1), b, op);
  }
  if (b.shape.rank() < a.shape.rank()) {
    return Binary(a, Broadcast(b, /*axis=*/0, /*size=*/1), op);
  }

  // Keep the order of an operand that isn't constant, since a constant is
  // rearranged only once, while the network is built.
  Tensor result = IsConstant(a.value) ? b : a;
  const size_t firstValue = Arrange(a, result.order), secondValue = Arrange(b, result.order);
  Shape shape = At(firstValue).shape;
  for (size_t i = 0; i < shape.rank(); ++i) {
    Require(a.shape[i] == b.shape[i] || a.shape[i] == 1 || b.shape[i] == 1, kWrongExtents);
    result.shape[i] = std::max(a.shape[i], b.shape[i]);
    shape[i] = std::max(shape[i], At(secondValue).shape[i]);
  }
  const auto sum = op == Op::kAdd ? AddAsBias(firstValue, secondValue) : std::nullopt;
  result.value = sum ? *sum : Add({op}, {firstValue, secondValue}, At(firstValue).type, shape);
  return result;
}

std::optional<size_t> NetworkBuilder::AddAsBias(size_t x, size_t bias) {
  const kernels::Tensor& tensor = At(bias);
  const int32_t channels = At(x).shape.rank() ? At(x).shape[At(x).shape.rank() - 1] : 0;
  if (!IsConstant(bias) || tensor.Count() != channels || tensor.type != At(x).type ||
      tensor.shape[tensor.shape.rank() - 1] != channels) {
    return std::nullopt;
  }

  // Find the node that computes `x`. Nodes are sorted by their results.
  const auto node = std::ranges::lower_bound(
      graph_.nodes, x, {}, [](const Graph::Node& candidate) { return candidate.outputs[0]; });
  if (node == graph_.nodes.end() || node->outputs[0] != x || !HasFilter(node->operation.op)) {
    return std::nullopt;
  }

  // Such a node is created with a bias of zeros. Anything else is already the sum with another
  // bias.
  constexpr size_t kFilter = 1, kBias = 2;
  const auto* bytes = At(node->inputs[kBias]).As<const uint8_t>();
  if (std::any_of(bytes, bytes + At(node->inputs[kBias]).Bytes(),
                  [](uint8_t b) { return b != 0; })) {
    return std::nullopt;
  }

  // Leave the node itself as it is, since other operations may use its result.
  const size_t row = Add({Op::kReshape}, {bias}, tensor.type, {channels});
  const Graph::Node sum = *node;
  return Add(sum.operation, {sum.inputs[0], sum.inputs[kFilter], row}, At(x).type, At(x).shape);
}

size_t NetworkBuilder::AddFilter(const kernels::Operation& operation, size_t x, size_t filter,
                                 const Shape& shape) {
  const Type type = At(x).type;
  const size_t noBias = AddConstant(type, {shape[shape.rank() - 1]});
  return Add(operation, {x, filter, noBias}, type, shape);
}

NetworkBuilder::Tensor NetworkBuilder::MatMul(const Tensor& a, const Tensor& b) {
  Require(a.shape.rank() == 2 && b.shape.rank() == 2 && a.shape[1] == b.shape[0], kWrongExtents);
  const size_t x = ArrangePlainly(a), filter = ArrangeWhole(b, {1, 0});
  return PlainView(AddFilter({Op::kFullyConnected}, x, filter, {a.shape[0], b.shape[1]}));
}

NetworkBuilder::Tensor NetworkBuilder::Convolution(const Tensor& x, const Tensor& filter,
                                                   Pair strides, Pair before, Pair behind,
                                                   Pair dilations) {
  const size_t image = ArrangeImage(x), taps = ArrangeImage(filter);
  const kernels::Attributes attributes{.padding = MakePadding(before, behind),
                                       .stride = MakeSize(strides),
                                       .dilation = MakeSize(dilations)};
  // The caller's filter has the dimensions [outputs, inputs, height, width].
  const Shape shape = GetWindowedShape(
      At(image).shape, attributes, GetWindow(filter.shape[2], attributes.dilation.height),
      GetWindow(filter.shape[3], attributes.dilation.width), filter.shape[0]);
  return ImageView(AddFilter({Op::kConv2D, attributes}, image, taps, shape));
}

NetworkBuilder::Tensor NetworkBuilder::DepthConvolution(const Tensor& x, const Tensor& filter,
                                                        Pair strides, Pair before, Pair behind,
                                                        Pair dilations) {
  const size_t image = ArrangeImage(x);
  // The caller's filter has the dimensions [multiplier, channel, height, width]. The kernel's has
  // [1, height, width, channel and multiplier], with the multiplier as the inner one.
  size_t taps = ArrangeWhole(filter, {3, 2, 0, 1});
  const int32_t channels = ToExtent(int64_t{filter.shape[0]} * filter.shape[1]);
  taps =
      Add({Op::kReshape}, {taps}, At(taps).type, {1, filter.shape[2], filter.shape[3], channels});
  const kernels::Attributes attributes{.padding = MakePadding(before, behind),
                                       .stride = MakeSize(strides),
                                       .dilation = MakeSize(dilations)};
  const Shape shape = GetWindowedShape(
      At(image).shape, attributes, GetWindow(filter.shape[2], attributes.dilation.height),
      GetWindow(filter.shape[3], attributes.dilation.width), channels);
  return ImageView(AddFilter({Op::kDepthwiseConv2D, attributes}, image, taps, shape));
}

NetworkBuilder::Tensor NetworkBuilder::Pool(const Tensor& x, Op op, Pair window, Pair strides,
                                            Pair before, Pair behind) {
  const size_t image = ArrangeImage(x);
  const kernels::Attributes attributes{.padding = MakePadding(before, behind),
                                       .stride = MakeSize(strides),
                                       .window = MakeSize(window)};
  const Shape shape = GetWindowedShape(At(image).shape, attributes, attributes.window.height,
                                       attributes.window.width, At(image).shape[kC]);
  return ImageView(Add({op, attributes}, {image}, At(image).type, shape));
}

NetworkBuilder::Tensor NetworkBuilder::Resize(const Tensor& x, Op op, uint32_t height,
                                              uint32_t width) {
  const size_t image = ArrangeImage(x);
  const Shape& from = At(image).shape;
  return ImageView(
      Add({op}, {image}, At(image).type, {from[kN], ToExtent(height), ToExtent(width), from[kC]}));
}

NetworkBuilder::Tensor NetworkBuilder::Blocks(const Tensor& x, Op op, uint32_t height,
                                              uint32_t width, const kernels::Padding& padding) {
  const size_t image = ArrangeImage(x);
  const kernels::Size block = {ToExtent(width), ToExtent(height)};
  const int64_t blockSize = ToExtent(int64_t{height} * width);
  Shape shape = At(image).shape;
  // The pixels of a block come from, or go to, as many channels or images of the batch.
  int32_t& stacked = shape[op == Op::kDepthToSpace || op == Op::kSpaceToDepth ? kC : kN];
  if (op == Op::kDepthToSpace || op == Op::kBatchToSpace) {
    stacked = ToExtent(stacked / blockSize);
    shape[kH] = ToExtent(int64_t{shape[kH]} * height);
    shape[kW] = ToExtent(int64_t{shape[kW]} * width);
  } else {
    stacked = ToExtent(stacked * blockSize);
    shape[kH] = ToExtent((int64_t{shape[kH]} + padding.top + padding.bottom) / height);
    shape[kW] = ToExtent((int64_t{shape[kW]} + padding.left + padding.right) / width);
  }
  return ImageView(Add({op, {.padding = padding, .block = block}}, {image}, At(image).type, shape));
}

NetworkBuilder::Tensor NetworkBuilder::Mean(const Tensor& x, std::span<const int32_t> axes) {
  const size_t value = ArrangePlainly(x);
  const auto rank = static_cast<int32_t>(x.shape.rank());
  Require(std::ranges::all_of(axes, [&](int32_t axis) { return axis >= 0 && axis < rank; }),
          "there is no such axis");
  Shape shape;
  for (int32_t i = 0; i < rank; ++i) {
    if (!axes.empty() && std::ranges::find(axes, i) == axes.end()) shape.Append(x.shape[i]);
  }
  return PlainView(
      Add({Op::kMean, {.dimensions = {axes.begin(), axes.end()}}}, {value}, At(value).type, shape));
}

NetworkBuilder::Tensor NetworkBuilder::Softmax(const Tensor& x, float beta, uint32_t axis) {
  const size_t value = ArrangePlainly(x);
  Require(axis < x.shape.rank(), "there is no such axis");
  return PlainView(Add({Op::kSoftmax, {.axis = static_cast<int32_t>(axis), .beta = beta}}, {value},
                       At(value).type, x.shape));
}

NetworkBuilder::Tensor NetworkBuilder::Concat(std::span<const Tensor> inputs, uint32_t axis) {
  Require(!inputs.empty() && axis < inputs[0].shape.rank(), "there is no such axis");
  std::vector<size_t> values;
  Shape shape = inputs[0].shape;
  int64_t length = 0;
  for (const Tensor& input : inputs) {
    Require(axis < input.shape.rank(), "there is no such axis");
    values.push_back(ArrangePlainly(input));
    length += input.shape[axis];
  }
  shape[axis] = ToExtent(length);
  const Type type = At(values[0]).type;
  return PlainView(
      Add({Op::kConcat, {.axis = static_cast<int32_t>(axis)}}, std::move(values), type, shape));
}

NetworkBuilder::Tensor NetworkBuilder::SubTensor(const Tensor& x, const int32_t* start,
                                                 const int32_t* end, const int32_t* stride) {
  const size_t value = ArrangePlainly(x), rank = x.shape.rank();
  Shape shape;
  for (size_t i = 0; i < rank; ++i) {
    Require(stride[i] != 0, "a stride is 0");
    shape.Append(ToExtent((int64_t{end[i]} - start[i]) / stride[i]));
  }
  return PlainView(Add(
      {Op::kStridedSlice, {.dimensions = {start, start + rank}, .steps = {stride, stride + rank}}},
      {value}, At(value).type, shape));
}

NetworkBuilder::Tensor NetworkBuilder::Pad(const Tensor& x, const int32_t* before,
                                           const int32_t* behind) {
  const size_t value = ArrangePlainly(x), rank = x.shape.rank();
  Shape shape;
  for (size_t i = 0; i < rank; ++i) {
    shape.Append(ToExtent(int64_t{x.shape[i]} + before[i] + behind[i]));
  }
  return PlainView(
      Add({Op::kPad, {.dimensions = {before, before + rank}}}, {value}, At(value).type, shape));
}

StoredNetwork NetworkBuilder::Finish(std::span<const Tensor> inputs,
                                     std::span<const Tensor> outputs) {
  std::vector<size_t> outputValues;
  for (const Tensor& output : outputs) {
    size_t value = ArrangePlainly(output);
    // An output must be a value of its own. Copy it if it is also an input, a constant or another
    // output.
    if (graph_.values[value].role != Graph::Role::kTemporary ||
        std::ranges::find(outputValues, value) != outputValues.end()) {
      const kernels::Tensor source = At(value);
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

  // Copy the values that are needed: inputs, outputs, and then all others.
  StoredNetwork network;
  std::vector<size_t> positions(graph_.values.size());  // by old index: the new one
  const auto copyValue = [&](size_t value, Graph::Role role) {
    positions[value] = network.graph.values.size();
    network.graph.values.push_back({At(value), role});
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
