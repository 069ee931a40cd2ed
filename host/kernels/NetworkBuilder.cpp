// Turns a graph into a network, in these steps:
//
// 1. Check the graph.
// 2. Choose the types in which values are kept: floats for halves, and one of the two eight-bit
//    types. Conversions are added where a value is needed in another type.
// 3. Merge activation functions into the operations before them.
// 4. Place temporaries in memory.
// 5. Create an XNNPACK operator for each node that XNNPACK can compute.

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

// The least work, as counted by Work, for which a network uses several threads. That is two or
// three milliseconds. In a smaller network, threads take more time to start and to wait for each
// other than they save.
constexpr int64_t kMinWorkForThreads = 1 << 27;

// The least work for which a single operation uses them. A smaller one is done before another
// thread has woken up.
constexpr int64_t kMinOperationWorkForThreads = 1 << 15;

// Returns whether an activation function that follows the operation can be merged into it, as the
// bounds Attributes::low and high. Some operations that have bounds, such as resizing, aren't used
// for that.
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

// Returns the tensor with another type that holds the same numbers: floats instead of halves, or
// the other eight-bit type. Its data don't change.
Tensor WithType(Tensor tensor, Type type) {
  // UInt8 elements are stored as numbers that are greater by 128, and so is their zero point.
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
    ChooseTypes();
    MergeActivations();
    network_.reset(new Network);
    MakeTensors();
    MakeSteps();
    return std::move(network_);
  }

 private:
  struct Node : Graph::Node {
    size_t origin;  // The index of the node in the caller's graph that it was made for.
    std::optional<Type> eightBitType = {};  // The type of its eight-bit inputs and results.
  };

  static Node MakeConversion(size_t from, size_t to, size_t origin) {
    Node node;
    node.operation.op = Op::kConvert;
    node.inputs = {from};
    node.outputs = {to};
    node.origin = origin;
    return node;
  }

  void ChooseTypes();
  std::optional<Type> GetRequiredEightBitType(const Node& node) const;
  size_t ConvertInput(size_t value, Type type, size_t origin);
  size_t AddTwin(size_t value, Type type);

  void MergeActivations();

  void MakeTensors();
  void PlaceTemporaries();
  void MakeSteps();
  void PrepareStep(const Node& node, Network::Step& step);
  std::unique_ptr<XnnOperator> MakeXnnOperator(const Network::Step& step);
  const Tensor* CopyConstant(const Tensor& constant, Type type);
  std::byte* Allocate(size_t bytes);

  bool IsConstant(size_t value) const { return values_[value].role == Role::kConstant; }

  std::vector<Graph::Value> values_;
  std::vector<Node> nodes_;

  // These are only used by ChooseTypes.
  std::vector<Node> newNodes_;   // The nodes whose types are chosen, with conversions among them.
  std::vector<size_t> twins_;    // For each value: one with the same numbers in another type.
  std::vector<bool> isWritten_;  // For each value: whether it is an input or newNodes_ write it.

  // Fully connected operators by filter, bias, bounds and the size of the result. Recurrent
  // networks repeat the same layer, which can then share one packed filter.
  std::map<std::tuple<size_t, size_t, float, float, int64_t>, const XnnOperator*> packed_;
  std::unique_ptr<Network> network_;
};

std::string NetworkBuilder::FindProblem() const {
  std::vector<bool> isWritten;
  for (const auto& [tensor, role] : values_) {
    isWritten.push_back(role == Role::kInput || role == Role::kConstant);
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
      if (value != Graph::kAbsent && !isWritten[value]) {
        return describe("it reads a value that nothing has written");
      }
      inputs.push_back(value == Graph::kAbsent ? nullptr : &values_[value].tensor);
    }
    for (size_t value : node.outputs) {
      if (value != Graph::kAbsent && isWritten[value]) {
        return describe("it writes a value that something else writes");
      }
      outputs.push_back(value == Graph::kAbsent ? nullptr : &values_[value].tensor);
      if (value != Graph::kAbsent) isWritten[value] = true;
    }
    if (const char* problem = Check(node.operation, inputs, outputs)) return describe(problem);
  }
  return "";
}

// Chooses the type in which each node takes and gives its data. Half floats are kept as floats, and
// some nodes need eight-bit data of a certain type. A value that is needed in another type gets a
// twin: a second value with the same numbers in that type. If both are needed, one is converted to
// the other.
void NetworkBuilder::ChooseTypes() {
  twins_.assign(values_.size(), Graph::kAbsent);
  for (const auto& [tensor, role] : values_) isWritten_.push_back(role == Role::kInput);
  for (Node& node : nodes_) {
    std::optional<Type>& eightBitType = node.eightBitType = GetRequiredEightBitType(node);
    const auto choose = [&](Type type) {
      if (type == Type::kFloat16) return Type::kFloat32;
      return IsEightBit(type) && eightBitType ? *eightBitType : type;
    };

    for (size_t& value : node.inputs) {
      if (value == Graph::kAbsent || IsConstant(value)) continue;
      if (!isWritten_[value]) value = twins_[value];  // Only the twin was computed.
      // A node without a required type takes that of its first eight-bit input.
      const Type type = values_[value].tensor.type;
      if (IsEightBit(type) && !eightBitType) eightBitType = type;
      value = ConvertInput(value, choose(type), node.origin);
    }

    // If a result gets another type, the node writes its twin. Only an output of the graph is
    // needed in its own type, too.
    std::vector<Node> conversions;
    for (size_t& value : node.outputs) {
      const Type type = choose(values_[value].tensor.type);
      const bool keepsType = type == values_[value].tensor.type;
      isWritten_[value] = keepsType || values_[value].role == Role::kOutput;
      if (keepsType) continue;
      const size_t twin = AddTwin(value, type);
      isWritten_[twin] = true;
      if (isWritten_[value]) conversions.push_back(MakeConversion(twin, value, node.origin));
      value = twin;
    }
    newNodes_.push_back(std::move(node));
    std::move(conversions.begin(), conversions.end(), std::back_inserter(newNodes_));
  }
  nodes_ = std::move(newNodes_);
}

// Returns the type that the node's eight-bit data must have, or std::nullopt if both will do.
std::optional<Type> NetworkBuilder::GetRequiredEightBitType(const Node& node) const {
  if (node.operation.op == Op::kQuantizedLstm) return Type::kUInt8;
  if (!XnnOperator::PacksFilter(node.operation.op)) return std::nullopt;
  const Tensor& filter = values_[node.inputs[kFilter]].tensor;
  if (!IsEightBit(filter.type)) return std::nullopt;
  // XNNPACK's signed filters can have a scale for each channel, but no zero point. Its unsigned
  // ones can have a zero point, but only one scale.
  if (!filter.scales.empty()) return Type::kInt8;
  const int32_t symmetricZeroPoint = filter.type == Type::kUInt8 ? 128 : 0;
  return filter.zeroPoint == symmetricZeroPoint ? std::nullopt : std::optional(Type::kUInt8);
}

// Returns the value if it has the type, or otherwise its twin, after adding a conversion if nothing
// has written that yet.
size_t NetworkBuilder::ConvertInput(size_t value, Type type, size_t origin) {
  if (values_[value].tensor.type == type) return value;
  if (twins_[value] == Graph::kAbsent) AddTwin(value, type);
  const size_t twin = twins_[value];
  if (!isWritten_[twin]) newNodes_.push_back(MakeConversion(value, twin, origin));
  isWritten_[twin] = true;
  return twin;
}

// Returns the index of a new value that is to hold the same numbers in another type.
size_t NetworkBuilder::AddTwin(size_t value, Type type) {
  const size_t twin = values_.size();
  values_.push_back({WithType(values_[value].tensor, type), Role::kTemporary});
  twins_[value] = twin;
  twins_.push_back(value);
  isWritten_.push_back(false);
  return twin;
}

// Removes each activation function that limits its input to a range, if the operation that computes
// this input can do so itself, and nothing else reads the input.
void NetworkBuilder::MergeActivations() {
  std::vector<Node> merged;
  // For each value: how many nodes read it, and which one of `merged` writes it.
  std::vector<size_t> readerCounts(values_.size()), writers(values_.size(), Graph::kAbsent);
  for (const Node& node : nodes_) {
    for (size_t value : node.inputs) {
      if (value != Graph::kAbsent) ++readerCounts[value];
    }
  }

  const auto getRange = [](Op op) -> std::optional<std::pair<float, float>> {
    if (op == Op::kRelu) return std::pair(0.0f, std::numeric_limits<float>::infinity());
    if (op == Op::kRelu1) return std::pair(-1.0f, 1.0f);
    if (op == Op::kRelu6) return std::pair(0.0f, 6.0f);
    return std::nullopt;
  };
  for (Node& node : nodes_) {
    const auto range = getRange(node.operation.op);
    const size_t input = range ? node.inputs[0] : Graph::kAbsent;
    if (range && writers[input] != Graph::kAbsent && readerCounts[input] == 1 &&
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
  // XNNPACK is set up before the caller binds inputs and outputs, and refuses null pointers. Until
  // then, they all have this address.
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

// Places all temporaries in one piece of memory. Two of them may share a place unless both are
// alive at the same time: from the node that writes them to the last one that reads them. The
// largest are placed first. Each gets the lowest offset where it fits between those that are placed
// already.
void NetworkBuilder::PlaceTemporaries() {
  struct Block {
    size_t value, bytes;
    size_t first, last;  // The nodes between which it is alive.
    size_t offset;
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
      if (other->last < block.first || block.last < other->first) continue;  // may share memory
      if (block.offset + block.bytes <= other->offset) break;                // fits before it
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

// Returns a copy of a constant, converted to `type`, in memory that belongs to the network.
const Tensor* NetworkBuilder::CopyConstant(const Tensor& constant, Type type) {
  Tensor copy = WithType(constant, type);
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
    // Constants are still the caller's here. PrepareStep copies them if it needs to.
    const auto getTensor = [&](size_t value) -> const Tensor* {
      if (value == Graph::kAbsent) return nullptr;
      return IsConstant(value) ? &values_[value].tensor : &network_->tensors_[value];
    };
    Network::Step step{std::move(node.operation), node.origin, {}, {}, nullptr};
    for (size_t value : node.inputs) step.inputs.push_back(getTensor(value));
    for (size_t value : node.outputs) step.outputs.push_back(getTensor(value));
    work += Work(step.operation, step.inputs, step.outputs);
    network_->steps_.push_back(std::move(step));
  }
  if (work >= kMinWorkForThreads) network_->threads_ = SharedThreads();
  for (size_t i = 0; i < nodes_.size(); ++i) PrepareStep(nodes_[i], network_->steps_[i]);
}

// Creates the step's XNNPACK operator, if there is one, and copies the constants that the step
// reads when it runs.
void NetworkBuilder::PrepareStep(const Node& node, Network::Step& step) {
  const bool hasFilter = XnnOperator::PacksFilter(step.operation.op);
  // Copies the constants among inputs `first` to `end` - 1.
  const auto copyConstants = [&](size_t first, size_t end) {
    for (size_t i = first; i < end; ++i) {
      const size_t value = node.inputs[i];
      if (value == Graph::kAbsent || !IsConstant(value)) continue;
      const Tensor& constant = values_[value].tensor;
      Type type = constant.type == Type::kFloat16 ? Type::kFloat32 : constant.type;
      const bool isFilterOrBias = hasFilter && i > 0;
      if (IsEightBit(type) && !isFilterOrBias) type = node.eightBitType.value_or(type);
      step.inputs[i] = CopyConstant(constant, type);
    }
  };

  if (!hasFilter) {
    copyConstants(0, node.inputs.size());
    step.xnnOperator = MakeXnnOperator(step);
    return;
  }

  copyConstants(0, 1);
  const size_t filterValue = node.inputs[kFilter], biasValue = node.inputs[kBias];

  // Look for an operator that has packed the same filter. Bounds out of a damaged file may be NaN,
  // which can't be part of a key.
  const auto& [op, attributes] = step.operation;
  const bool canShare = op == Op::kFullyConnected && IsFloat(step.inputs[0]->type) &&
                        attributes.low < attributes.high;
  const XnnOperator* none = nullptr;
  const XnnOperator*& packed = canShare ? packed_[{filterValue, biasValue, attributes.low,
                                                   attributes.high, step.outputs[0]->Count()}]
                                        : none;
  if (packed) {
    step.xnnOperator = std::make_unique<XnnOperator>(*packed, step.inputs[0], step.outputs[0]);
  } else if (IsConstant(filterValue) && IsConstant(biasValue)) {
    // XNNPACK reads filter and bias only now, when it packs them, so it can use the caller's
    // memory. They are copied if they are half floats or XNNPACK can't read past their end, and
    // these copies are freed again.
    const Tensor &filter = values_[filterValue].tensor, &bias = values_[biasValue].tensor;
    const size_t buffers = network_->buffers_.size();
    if (filter.type == Type::kFloat16 || !XnnOperator::CanReadPastEnd(filter) ||
        !XnnOperator::CanReadPastEnd(bias)) {
      copyConstants(kFilter, kBias + 1);
    }
    packed = (step.xnnOperator = MakeXnnOperator(step)).get();
    network_->buffers_.resize(buffers);
  }

  // The plain kernel reads filter and bias in each run.
  if (step.xnnOperator) {
    step.inputs.resize(1);
  } else {
    copyConstants(kFilter, kBias + 1);
  }
}

// Returns an operator that is ready to run, or nullptr if XNNPACK can't compute the step.
std::unique_ptr<XnnOperator> NetworkBuilder::MakeXnnOperator(const Network::Step& step) {
  auto xnnOperator = XnnOperator::Create(step.operation, step.inputs, step.outputs);
  if (!xnnOperator) return nullptr;

  // Work doesn't count the pixels in the windows of a pool. Their product is a double, since the
  // window of a damaged file can have any size.
  const auto [width, height] = step.operation.attributes.window;
  const double work = std::max<double>(Work(step.operation, step.inputs, step.outputs),
                                       1.0 * step.outputs[0]->Count() * width * height);
  pthreadpool* threads = work >= kMinOperationWorkForThreads ? network_->threads_.get() : nullptr;
  return xnnOperator->SetUp(threads) ? std::move(xnnOperator) : nullptr;
}

std::string FindProblem(const Graph& graph) { return NetworkBuilder(graph).FindProblem(); }

std::unique_ptr<Network> Network::Create(const Graph& graph, std::string& problem) {
  return NetworkBuilder(graph).Build(problem);
}

}  // namespace quiren::kernels
