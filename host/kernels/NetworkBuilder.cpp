// Turns a graph into a network: checks it, settles in which types its values are kept, merges
// activations into what comes before them, makes an operator for each node and places the
// temporaries.

#include <fmt/core.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <tuple>

#include "host/kernels/Network.h"

namespace quiren::kernels {

using Role = Graph::Role;

namespace {

// With less work in a network, two or three milliseconds of it, threads take longer to wake up and
// to meet than they save.
constexpr int64_t kWorthThreads = 1 << 27;

// With fewer steps, an operation is done before another thread is awake.
constexpr int64_t kWorthWaking = 1 << 15;

bool HasBounds(Op op) {
  switch (op) {
    case Op::kConv2D:
    case Op::kDepthwiseConv2D:
    case Op::kTransposeConv2D:
    case Op::kFullyConnected:
    case Op::kAveragePool:
    case Op::kL2Pool:
    case Op::kMaxPool:
    case Op::kMinPool:
    case Op::kAdd:
    case Op::kSub:
    case Op::kMul:
    case Op::kDiv:
      return true;
    default:
      return false;
  }
}

// The same values in another type of the same kind: the zero point moves with the eight-bit ones.
Tensor Retyped(Tensor tensor, Type type) {
  if (tensor.type != type && IsEightBit(type)) {
    tensor.zeroPoint += type == Type::kUInt8 ? 128 : -128;
  }
  tensor.type = type;
  return tensor;
}

}  // namespace

class NetworkBuilder {
 public:
  explicit NetworkBuilder(const Graph& graph) : values_(graph.values) {
    for (const Graph::Node& node : graph.nodes) nodes_.push_back({node, nodes_.size(), {}});
  }

  std::string FindProblem() const;

  std::unique_ptr<Network> Build(std::string& problem) {
    problem = FindProblem();
    if (!problem.empty()) return nullptr;
    SettleTypes();
    MergeActivations();
    network_.reset(new Network);
    MakeTensors();
    MakeSteps();
    return std::move(network_);
  }

 private:
  struct Node : Graph::Node {
    size_t origin;                      // Its index in the caller's graph.
    std::optional<Type> eightBit = {};  // In which type it takes and gives eight-bit data.
  };

  static Node Conversion(size_t from, size_t to, size_t origin) {
    Node node;
    node.operation.op = Op::kConvert;
    node.inputs = {from};
    node.outputs = {to};
    node.origin = origin;
    return node;
  }

  void SettleTypes();
  std::optional<Type> WantedEightBit(const Node& node) const;
  size_t As(size_t value, Type type, size_t origin);
  size_t AddOther(size_t value, Type type);

  void MergeActivations();

  void MakeTensors();
  void PlaceTemporaries();
  void MakeSteps();
  void MakeOperator(const Node& node, Network::Step& step);
  std::unique_ptr<XnnOperator> MakeFast(const Network::Step& step);
  const Tensor* MakeConstant(const Tensor& constant, Type type);
  std::byte* Allocate(size_t bytes);

  bool IsConstant(size_t value) const { return values_[value].role == Role::kConstant; }

  std::vector<Graph::Value> values_;
  std::vector<Node> nodes_;
  // While types are settled: the nodes so far, for each value the one that holds the same in
  // another type, and whether the nodes so far write it.
  std::vector<Node> settled_;
  std::vector<size_t> others_;
  std::vector<bool> isWritten_;
  // Layers by filter, bias, bounds and the size of the result: recurrent networks repeat them.
  std::map<std::tuple<size_t, size_t, float, float, int64_t>, const XnnOperator*> packed_;
  std::unique_ptr<Network> network_;
};

std::string NetworkBuilder::FindProblem() const {
  std::vector<bool> written;
  for (const auto& [tensor, role] : values_) {
    written.push_back(role == Role::kInput || role == Role::kConstant);
    if (!tensor.scales.empty() && role != Role::kConstant) {
      return "a value that isn't constant has a scale for each channel";
    }
  }
  for (const Node& node : nodes_) {
    const auto describe = [&](const char* problem) {
      return fmt::format("operation {} ({}): {}", node.origin, NameOf(node.operation.op), problem);
    };
    std::vector<const Tensor*> inputs, outputs;
    for (size_t value : node.inputs) {
      if (value != Graph::kAbsent && !written[value]) {
        return describe("it reads a value that nothing has written");
      }
      inputs.push_back(value == Graph::kAbsent ? nullptr : &values_[value].tensor);
    }
    for (size_t value : node.outputs) {
      if (value != Graph::kAbsent && written[value]) {
        return describe("it writes a value that something else writes");
      }
      outputs.push_back(value == Graph::kAbsent ? nullptr : &values_[value].tensor);
      if (value != Graph::kAbsent) written[value] = true;
    }
    if (const char* problem = Check(node.operation, inputs, outputs)) return describe(problem);
  }
  return "";
}

// Half floats are kept as floats, and eight-bit values as signed or unsigned ones, whichever the
// filters allow. Where a type changes, a conversion is put between.
void NetworkBuilder::SettleTypes() {
  others_.assign(values_.size(), Graph::kAbsent);
  for (const auto& [tensor, role] : values_) isWritten_.push_back(role == Role::kInput);
  for (Node& node : nodes_) {
    std::optional<Type>& eightBit = node.eightBit = WantedEightBit(node);
    const auto settle = [&](Type type) {
      if (type == Type::kFloat16) return Type::kFloat32;
      return IsEightBit(type) && eightBit ? *eightBit : type;
    };
    for (size_t& value : node.inputs) {
      if (value == Graph::kAbsent || IsConstant(value)) continue;
      if (!isWritten_[value]) value = others_[value];
      const Type type = values_[value].tensor.type;
      if (IsEightBit(type) && !eightBit) eightBit = type;
      value = As(value, settle(type), node.origin);
    }
    std::vector<Node> conversions;
    for (size_t& value : node.outputs) {
      const Type type = settle(values_[value].tensor.type);
      const bool isKept = type == values_[value].tensor.type;
      isWritten_[value] = isKept || values_[value].role == Role::kOutput;
      if (isKept) continue;
      const size_t other = AddOther(value, type);
      isWritten_[other] = true;
      if (isWritten_[value]) conversions.push_back(Conversion(other, value, node.origin));
      value = other;
    }
    settled_.push_back(std::move(node));
    std::move(conversions.begin(), conversions.end(), std::back_inserter(settled_));
  }
  nodes_ = std::move(settled_);
}

// The type that the node's filter asks of eight-bit data, if it does.
std::optional<Type> NetworkBuilder::WantedEightBit(const Node& node) const {
  if (node.operation.op == Op::kQuantizedLstm) return Type::kUInt8;
  if (!XnnOperator::Packs(node.operation.op)) return std::nullopt;
  const Tensor& filter = values_[node.inputs[1]].tensor;
  if (!IsEightBit(filter.type)) return std::nullopt;
  if (!filter.scales.empty()) return Type::kInt8;
  const int32_t middle = filter.type == Type::kUInt8 ? 128 : 0;
  return filter.zeroPoint == middle ? std::nullopt : std::optional(Type::kUInt8);
}

// The value itself, or what holds the same in that type.
size_t NetworkBuilder::As(size_t value, Type type, size_t origin) {
  if (values_[value].tensor.type == type) return value;
  if (others_[value] == Graph::kAbsent) AddOther(value, type);
  const size_t other = others_[value];
  if (!isWritten_[other]) settled_.push_back(Conversion(value, other, origin));
  isWritten_[other] = true;
  return other;
}

size_t NetworkBuilder::AddOther(size_t value, Type type) {
  const size_t other = values_.size();
  values_.push_back({Retyped(values_[value].tensor, type), Role::kTemporary});
  others_[value] = other;
  others_.push_back(value);
  isWritten_.push_back(false);
  return other;
}

// An activation whose input nobody else sees becomes the bounds of what computes that input.
void NetworkBuilder::MergeActivations() {
  std::vector<size_t> readers(values_.size()), writers(values_.size(), Graph::kAbsent);
  for (const Node& node : nodes_) {
    for (size_t value : node.inputs) {
      if (value != Graph::kAbsent) ++readers[value];
    }
  }
  const auto bounds = [](Op op) -> std::optional<std::pair<float, float>> {
    if (op == Op::kRelu) return std::pair(0.0f, std::numeric_limits<float>::infinity());
    if (op == Op::kRelu1) return std::pair(-1.0f, 1.0f);
    if (op == Op::kRelu6) return std::pair(0.0f, 6.0f);
    return std::nullopt;
  };
  std::vector<Node> merged;
  for (Node& node : nodes_) {
    const auto range = bounds(node.operation.op);
    const size_t input = range ? node.inputs[0] : Graph::kAbsent;
    if (range && writers[input] != Graph::kAbsent && readers[input] == 1 &&
        values_[input].role == Role::kTemporary &&
        SameQuantisation(values_[input].tensor, values_[node.outputs[0]].tensor)) {
      Node& writer = merged[writers[input]];
      if (HasBounds(writer.operation.op)) {
        Attributes& attributes = writer.operation.attributes;
        attributes.low = std::max(attributes.low, range->first);
        attributes.high = std::min(attributes.high, range->second);
        writer.outputs = node.outputs;
        writers[node.outputs[0]] = writers[input];
        continue;
      }
    }
    for (size_t value : node.outputs) writers[value] = merged.size();
    merged.push_back(std::move(node));
  }
  nodes_ = std::move(merged);
}

std::byte* NetworkBuilder::Allocate(size_t bytes) {
  network_->buffers_.push_back(Network::MakeBuffer(bytes));
  return network_->buffers_.back().get();
}

void NetworkBuilder::MakeTensors() {
  // XNNPACK is set up before the caller has bound anything, and wants an address.
  static std::max_align_t unbound;
  for (size_t i = 0; i < values_.size(); ++i) {
    const auto& [tensor, role] = values_[i];
    network_->tensors_.push_back(tensor);
    if (role == Role::kInput || role == Role::kOutput) {
      network_->tensors_.back().data = &unbound;
      network_->ports_.push_back(
          {i, &network_->tensors_.back(), role == Role::kInput, nullptr, {}});
    }
  }
  PlaceTemporaries();
}

// Temporaries that aren't alive at the same time may share memory. The largest choose first; each
// takes the lowest place where it fits between those that it meets.
void NetworkBuilder::PlaceTemporaries() {
  struct Block {
    size_t value, bytes, first, last, offset;
  };
  std::vector<Block> blocks;
  std::vector<size_t> blockOf(values_.size(), Graph::kAbsent);
  for (size_t i = 0; i < nodes_.size(); ++i) {
    for (size_t value : nodes_[i].outputs) {
      if (values_[value].role != Role::kTemporary) continue;
      constexpr auto kAlignment = static_cast<size_t>(Network::kAlignment);
      const size_t bytes = values_[value].tensor.Bytes() + XNN_EXTRA_BYTES;
      blockOf[value] = blocks.size();
      blocks.push_back({value, (bytes + kAlignment - 1) / kAlignment * kAlignment, i, i, 0});
    }
    for (size_t value : nodes_[i].inputs) {
      if (value != Graph::kAbsent && blockOf[value] != Graph::kAbsent) {
        blocks[blockOf[value]].last = i;
      }
    }
  }
  std::stable_sort(blocks.begin(), blocks.end(),
                   [](const Block& a, const Block& b) { return a.bytes > b.bytes; });
  std::vector<const Block*> placed;  // By rising offset.
  size_t total = 0;
  for (Block& block : blocks) {
    for (const Block* other : placed) {
      if (other->last < block.first || block.last < other->first) continue;
      if (block.offset + block.bytes <= other->offset) break;
      block.offset = std::max(block.offset, other->offset + other->bytes);
    }
    placed.insert(
        std::upper_bound(placed.begin(), placed.end(), &block,
                         [](const Block* a, const Block* b) { return a->offset < b->offset; }),
        &block);
    total = std::max(total, block.offset + block.bytes);
  }
  if (total == 0) return;
  std::byte* arena = Allocate(total);
  for (const Block& block : blocks) network_->tensors_[block.value].data = arena + block.offset;
}

// The constant's values in that type, in memory of the network.
const Tensor* NetworkBuilder::MakeConstant(const Tensor& constant, Type type) {
  Tensor copy = Retyped(constant, type);
  copy.data = Allocate(copy.Bytes());
  if (type == constant.type) {
    std::memcpy(copy.data, constant.data, copy.Bytes());
  } else {
    Compute({Op::kConvert}, {&constant}, {&copy});
  }
  if (!constant.scales.empty()) {
    auto* scales = reinterpret_cast<float*>(Allocate(constant.scales.size_bytes()));
    std::copy(constant.scales.begin(), constant.scales.end(), scales);
    copy.scales = {scales, constant.scales.size()};
  }
  return &network_->tensors_.emplace_back(copy);
}

void NetworkBuilder::MakeSteps() {
  int64_t work = 0;
  for (Node& node : nodes_) {
    // Constants are still the caller's here.
    const auto tensorOf = [&](size_t value) -> const Tensor* {
      if (value == Graph::kAbsent) return nullptr;
      return IsConstant(value) ? &values_[value].tensor : &network_->tensors_[value];
    };
    Network::Step step{std::move(node.operation), node.origin, {}, {}, nullptr};
    for (size_t value : node.inputs) step.inputs.push_back(tensorOf(value));
    for (size_t value : node.outputs) step.outputs.push_back(tensorOf(value));
    work += Work(step.operation, step.inputs, step.outputs);
    network_->steps_.push_back(std::move(step));
  }
  if (work >= kWorthThreads) network_->threads_ = SharedThreads();
  for (size_t i = 0; i < nodes_.size(); ++i) MakeOperator(nodes_[i], network_->steps_[i]);
}

void NetworkBuilder::MakeOperator(const Node& node, Network::Step& step) {
  const bool packs = XnnOperator::Packs(step.operation.op);
  const auto copyConstants = [&](size_t first, size_t last) {
    for (size_t i = first; i < last; ++i) {
      const size_t value = node.inputs[i];
      if (value == Graph::kAbsent || !IsConstant(value)) continue;
      const Tensor& constant = values_[value].tensor;
      Type type = constant.type == Type::kFloat16 ? Type::kFloat32 : constant.type;
      const bool isFilter = packs && i > 0;
      if (IsEightBit(type) && !isFilter) type = node.eightBit.value_or(type);
      step.inputs[i] = MakeConstant(constant, type);
    }
  };
  if (!packs) {
    copyConstants(0, node.inputs.size());
    step.fast = MakeFast(step);
    return;
  }
  copyConstants(0, 1);
  const auto& [op, attributes] = step.operation;
  const bool canShare = op == Op::kFullyConnected && IsFloat(step.inputs[0]->type) &&
                        attributes.low < attributes.high;  // a damaged file's may be no numbers
  const XnnOperator* none = nullptr;
  const XnnOperator*& same = canShare ? packed_[{node.inputs[1], node.inputs[2], attributes.low,
                                                 attributes.high, step.outputs[0]->Count()}]
                                      : none;
  if (same) {
    step.fast = std::make_unique<XnnOperator>(*same, step.inputs[0], step.outputs[0]);
  } else if (IsConstant(node.inputs[1]) && IsConstant(node.inputs[2])) {
    // XNNPACK copies filter and bias when it packs them. Only half floats need another copy first,
    // and those that it can't read.
    const Tensor &filter = values_[node.inputs[1]].tensor, &bias = values_[node.inputs[2]].tensor;
    const size_t buffers = network_->buffers_.size();
    if (filter.type == Type::kFloat16 || !XnnOperator::IsReadable(filter) ||
        !XnnOperator::IsReadable(bias)) {
      copyConstants(1, 3);
    }
    same = (step.fast = MakeFast(step)).get();
    network_->buffers_.resize(buffers);
  }
  if (step.fast) {
    step.inputs.resize(1);
  } else {
    copyConstants(1, 3);
  }
}

std::unique_ptr<XnnOperator> NetworkBuilder::MakeFast(const Network::Step& step) {
  auto fast = XnnOperator::Create(step.operation, step.inputs, step.outputs);
  if (!fast) return nullptr;
  // Work leaves out how large the windows of a pool are. In a damaged file, any number is there.
  const auto [width, height] = step.operation.attributes.window;
  const double work = std::max<double>(Work(step.operation, step.inputs, step.outputs),
                                       1.0 * step.outputs[0]->Count() * width * height);
  return fast->SetUp(work >= kWorthWaking ? network_->threads_.get() : nullptr) ? std::move(fast)
                                                                                : nullptr;
}

std::string FindProblem(const Graph& graph) { return NetworkBuilder(graph).FindProblem(); }

std::unique_ptr<Network> Network::Create(const Graph& graph, std::string& problem) {
  return NetworkBuilder(graph).Build(problem);
}

}  // namespace quiren::kernels
