// Turns a graph into a network that runs fast:
//
// 1. Check the graph.
// 2. Choose the types in which values are kept: 32-bit floats in place of half precision, and Int8
//    or UInt8 for 8-bit values. Add conversions where a value is needed in another type.
// 3. Merge activation functions into the operations before them.
// 4. Place temporaries in memory.
// 5. Create XNNPACK operators for the nodes that XNNPACK computes faster than the plain kernels.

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

// How large a network must be to use several threads, as EstimateIterations counts. Threads take
// time, too, to start and to wait for each other.
constexpr int64_t kMinNetworkForThreads = 1 << 27;

// How large a single operation of such a network must be to use several threads.
constexpr int64_t kMinOperationForThreads = 1 << 15;

// Returns whether an operation can also compute the activation function that follows it, by
// clamping its results to the bounds Attributes::low and high. Some other operations, such as
// resizing, have these bounds, too, but no activation function is merged into them.
bool CanClampResults(Op op) {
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

struct Range {
  float low, high;
};

// Returns the range to which an activation function clamps its input, or std::nullopt for other
// operations.
std::optional<Range> GetClampRange(Op op) {
  if (op == Op::kRelu) return Range{0, std::numeric_limits<float>::infinity()};
  if (op == Op::kRelu1) return Range{-1, 1};
  if (op == Op::kRelu6) return Range{0, 6};
  return std::nullopt;
}

// Returns the description of a tensor that holds the same numbers in another type: 32-bit floats
// instead of half precision, or the other 8-bit type. Doesn't convert the data.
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
    PrepareOperations();
    return std::move(network_);
  }

 private:
  struct Node : Graph::Node {
    size_t origin;  // the index of the node in the caller's graph that it was made for
    std::optional<Type> eightBitType = {};  // the type of its 8-bit inputs and results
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
  void ChooseInputTypes(Node& node);
  std::vector<Node> ChooseOutputTypes(Node& node);
  static Type ChooseType(Type type, const Node& node);
  std::optional<Type> GetRequiredEightBitType(const Node& node) const;
  size_t ConvertInput(size_t value, Type type, size_t origin);
  size_t AddTwin(size_t value, Type type);

  void MergeActivations();

  void MakeTensors();
  void PlaceTemporaries();
  void PrepareOperations();
  void PrepareOperation(const Node& node, Network::PreparedOperation& prepared);
  std::unique_ptr<XnnOperator> MakeXnnOperator(const Network::PreparedOperation& prepared);
  const Tensor* CopyConstant(const Tensor& constant, Type type);
  std::byte* Allocate(size_t bytes);

  bool IsConstant(size_t value) const { return values_[value].role == Role::kConstant; }

  std::vector<Graph::Value> values_;
  std::vector<Node> nodes_;

  // These are only used by ChooseTypes. `newNodes_` gets each node once its types are chosen, and
  // the conversions between them.
  std::vector<Node> newNodes_;
  std::vector<size_t> twins_;    // for each value: the one with the same numbers in another type
  std::vector<bool> isWritten_;  // for each value: whether it is an input or a new node writes it

  // Operators of kFullyConnected, by filter, bias, bounds and size of the result. Recurrent
  // networks run the same layer again and again. All these runs share the filter that XNNPACK has
  // packed.
  std::map<std::tuple<size_t, size_t, float, float, int64_t>, const XnnOperator*> packed_;
  std::unique_ptr<Network> network_;
};

// Returns why the graph can't be computed, or an empty string if it can. Each node must pass Check.
// What it reads must have been written before, and nothing may be written twice.
std::string NetworkBuilder::FindProblem() const {
  std::vector<bool> isWritten;  // for each value: whether a node can read it by now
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

// Chooses the types in which each node reads and writes its data. Values in half precision are kept
// as 32-bit floats, and some nodes need 8-bit data of a certain type. A value that is needed in
// another type than its own gets a twin: a second value with the same numbers in that type. If both
// are needed, one is converted to the other.
void NetworkBuilder::ChooseTypes() {
  twins_.assign(values_.size(), Graph::kAbsent);
  for (const auto& [tensor, role] : values_) isWritten_.push_back(role == Role::kInput);
  for (Node& node : nodes_) {
    node.eightBitType = GetRequiredEightBitType(node);
    ChooseInputTypes(node);  // also adds conversions that must run before the node
    const std::vector<Node> conversionsOfResults = ChooseOutputTypes(node);
    newNodes_.push_back(std::move(node));
    newNodes_.insert(newNodes_.end(), conversionsOfResults.begin(), conversionsOfResults.end());
  }
  nodes_ = std::move(newNodes_);
}

// Returns the type in which the node reads or writes a value of the given type.
Type NetworkBuilder::ChooseType(Type type, const Node& node) {
  if (type == Type::kFloat16) return Type::kFloat32;
  return IsEightBit(type) && node.eightBitType ? *node.eightBitType : type;
}

// Lets the node read each input in the chosen type, and adds the conversions that this takes.
// Constants are converted later, when they are copied.
void NetworkBuilder::ChooseInputTypes(Node& node) {
  for (size_t& value : node.inputs) {
    if (value == Graph::kAbsent || IsConstant(value)) continue;
    if (!isWritten_[value]) value = twins_[value];  // only the twin was computed
    // A node without a required type takes that of its first 8-bit input.
    const Type type = values_[value].tensor.type;
    if (IsEightBit(type) && !node.eightBitType) node.eightBitType = type;
    value = ConvertInput(value, ChooseType(type, node), node.origin);
  }
}

// Lets the node write each result in the chosen type. If that isn't the result's own type, the node
// writes its twin instead, and later nodes use the twin. But an output of the graph must also exist
// in its own type: returns the conversions that compute such outputs from their twins.
std::vector<NetworkBuilder::Node> NetworkBuilder::ChooseOutputTypes(Node& node) {
  std::vector<Node> conversions;
  for (size_t& value : node.outputs) {
    const Type type = ChooseType(values_[value].tensor.type, node);
    const bool keepsType = type == values_[value].tensor.type;
    const bool isOutput = values_[value].role == Role::kOutput;
    isWritten_[value] = keepsType || isOutput;
    if (keepsType) continue;
    const size_t twin = AddTwin(value, type);
    isWritten_[twin] = true;
    if (isOutput) conversions.push_back(MakeConversion(twin, value, node.origin));
    value = twin;
  }
  return conversions;
}

// Returns the type that the node's 8-bit data must have: UInt8 or Int8, or std::nullopt if both are
// possible. For a node with a filter, that depends on the filters that XNNPACK supports.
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

// Returns a value with the same numbers in the given type: `value` itself or its twin. If nothing
// has written the twin yet, adds a conversion that does. `origin` is the node that needs it.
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

// Merges activation functions into the operations before them, which saves a pass over the data.
// That is possible for functions that clamp their input to a range, such as kRelu, if the operation
// that computes the input can do so itself, nothing else reads the input, and the result has the
// input's type, scale and zero point.
void NetworkBuilder::MergeActivations() {
  std::vector<size_t> readerCounts(values_.size());  // for each value: how many nodes read it
  for (const Node& node : nodes_) {
    for (size_t value : node.inputs) {
      if (value != Graph::kAbsent) ++readerCounts[value];
    }
  }

  std::vector<Node> keptNodes;
  // For each value: the index of the node in `keptNodes` that writes it, or Graph::kAbsent.
  std::vector<size_t> writers(values_.size(), Graph::kAbsent);
  // Returns the operation that can apply the activation function `node` to its own results, or
  // nullptr if there is none.
  const auto findMergeTarget = [&](const Node& node) -> Node* {
    const size_t input = node.inputs[0], output = node.outputs[0];
    const bool isOnlyForThisNode =
        readerCounts[input] == 1 && values_[input].role == Role::kTemporary;
    if (writers[input] == Graph::kAbsent || !isOnlyForThisNode ||
        !SameQuantisation(values_[input].tensor, values_[output].tensor)) {
      return nullptr;
    }
    Node& writer = keptNodes[writers[input]];
    return CanClampResults(writer.operation.op) ? &writer : nullptr;
  };

  for (Node& node : nodes_) {
    const std::optional<Range> range = GetClampRange(node.operation.op);
    if (Node* target = range ? findMergeTarget(node) : nullptr) {
      Attributes& attributes = target->operation.attributes;
      attributes.low = std::max(attributes.low, range->low);
      attributes.high = std::min(attributes.high, range->high);
      target->outputs = node.outputs;
      writers[node.outputs[0]] = target - keptNodes.data();
    } else {
      for (size_t value : node.outputs) writers[value] = keptNodes.size();
      keptNodes.push_back(std::move(node));
    }
  }
  nodes_ = std::move(keptNodes);
}

std::byte* NetworkBuilder::Allocate(size_t bytes) {
  network_->buffers_.push_back(Network::MakeBuffer(bytes));
  return network_->buffers_.back().get();
}

// Creates the network's tensors, one for each value, and its list of inputs and outputs.
void NetworkBuilder::MakeTensors() {
  // XNNPACK is set up before the caller binds memory to inputs and outputs, and refuses null
  // pointers. Until then, they all have this address.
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

// Places all temporaries in one piece of memory. A temporary is alive from the node that writes it
// to the last one that reads it. Two of them can share memory if they are never alive at the same
// time. The largest ones are placed first, each at the lowest offset where it fits between those
// that are placed already.
void NetworkBuilder::PlaceTemporaries() {
  struct Block {
    size_t value, bytes;
    size_t first, last;  // the nodes from and up to which it is alive
    size_t offset;
  };

  // Find out how large each temporary is, and when it is alive.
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

  // Choose an offset for each of them.
  std::stable_sort(blocks.begin(), blocks.end(),
                   [](const Block& a, const Block& b) { return a.bytes > b.bytes; });
  std::vector<const Block*> placed;  // by rising offset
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

// Creates the network's operations from the nodes, and decides whether they use several threads.
void NetworkBuilder::PrepareOperations() {
  int64_t iterations = 0;  // of the whole network
  for (Node& node : nodes_) {
    // Constants are still in the caller's memory. PrepareOperation copies those that are needed
    // later.
    const auto getTensor = [&](size_t value) -> const Tensor* {
      if (value == Graph::kAbsent) return nullptr;
      return IsConstant(value) ? &values_[value].tensor : &network_->tensors_[value];
    };
    Network::PreparedOperation prepared{std::move(node.operation), node.origin, {}, {}, nullptr};
    for (size_t value : node.inputs) prepared.inputs.push_back(getTensor(value));
    for (size_t value : node.outputs) prepared.outputs.push_back(getTensor(value));
    iterations += EstimateIterations(prepared.operation, prepared.inputs, prepared.outputs);
    network_->operations_.push_back(std::move(prepared));
  }

  // Only now is it known how much work the network is, and so whether several threads save time.
  if (iterations >= kMinNetworkForThreads) network_->threads_ = SharedThreads();
  for (size_t i = 0; i < nodes_.size(); ++i) PrepareOperation(nodes_[i], network_->operations_[i]);
}

// Creates an operation's XNNPACK operator, if XNNPACK can compute it, and copies the constants that
// are read when it runs.
void NetworkBuilder::PrepareOperation(const Node& node, Network::PreparedOperation& prepared) {
  const bool hasFilter = XnnOperator::PacksFilter(prepared.operation.op);
  // Copies the constants among inputs `first` to `end` - 1.
  const auto copyConstants = [&](size_t first, size_t end) {
    for (size_t i = first; i < end; ++i) {
      const size_t value = node.inputs[i];
      if (value == Graph::kAbsent || !IsConstant(value)) continue;
      const Tensor& constant = values_[value].tensor;
      Type type = constant.type == Type::kFloat16 ? Type::kFloat32 : constant.type;
      // Filters keep their 8-bit type. Other operands get the one that ChooseTypes has chosen.
      const bool isFilterOrBias = hasFilter && i > 0;
      if (IsEightBit(type) && !isFilterOrBias) type = node.eightBitType.value_or(type);
      prepared.inputs[i] = CopyConstant(constant, type);
    }
  };

  if (!hasFilter) {
    copyConstants(0, node.inputs.size());
    prepared.xnnOperator = MakeXnnOperator(prepared);
    return;
  }

  copyConstants(0, 1);  // the image, or whatever else the filter is applied to
  const size_t filterValue = node.inputs[kFilter], biasValue = node.inputs[kBias];

  // Look for an operator that has packed the same filter. If there is none, `packed` is where this
  // operation's operator is entered for later ones. Bounds out of a damaged file may be NaN, which
  // can't be part of a key.
  const auto& [op, attributes] = prepared.operation;
  const bool canShare = op == Op::kFullyConnected && IsFloat(prepared.inputs[0]->type) &&
                        attributes.low < attributes.high;
  const XnnOperator* none = nullptr;
  const XnnOperator*& packed = canShare ? packed_[{filterValue, biasValue, attributes.low,
                                                   attributes.high, prepared.outputs[0]->Count()}]
                                        : none;
  if (packed) {
    prepared.xnnOperator =
        std::make_unique<XnnOperator>(*packed, prepared.inputs[0], prepared.outputs[0]);
  } else if (IsConstant(filterValue) && IsConstant(biasValue)) {
    // XNNPACK reads filter and bias only now, when it packs them, so it can use the caller's
    // memory. They are copied only if they have half precision, or if XNNPACK can't read past their
    // end. These copies are freed again.
    const Tensor &filter = values_[filterValue].tensor, &bias = values_[biasValue].tensor;
    const size_t buffers = network_->buffers_.size();
    if (filter.type == Type::kFloat16 || !XnnOperator::CanReadPastEnd(filter) ||
        !XnnOperator::CanReadPastEnd(bias)) {
      copyConstants(kFilter, kBias + 1);
    }
    packed = (prepared.xnnOperator = MakeXnnOperator(prepared)).get();
    network_->buffers_.resize(buffers);
  }

  // The packed filter and bias belong to the operator. Without one, the plain kernel reads both in
  // each run.
  if (prepared.xnnOperator) {
    prepared.inputs.resize(1);
  } else {
    copyConstants(kFilter, kBias + 1);
  }
}

// Returns an operator that is ready to run, or nullptr if the plain kernel has to compute this
// operation. Large operations use the network's threads.
std::unique_ptr<XnnOperator> NetworkBuilder::MakeXnnOperator(
    const Network::PreparedOperation& prepared) {
  auto xnnOperator = XnnOperator::Create(prepared.operation, prepared.inputs, prepared.outputs);
  if (!xnnOperator) return nullptr;

  // For a pool, EstimateIterations doesn't count how many pixels each window has. So multiply the
  // number of results by the size of a window. The product is a double, since a damaged file can
  // describe windows of any size.
  const auto [width, height] = prepared.operation.attributes.window;
  const double iterations =
      std::max<double>(EstimateIterations(prepared.operation, prepared.inputs, prepared.outputs),
                       1.0 * prepared.outputs[0]->Count() * width * height);
  pthreadpool* threads = iterations >= kMinOperationForThreads ? network_->threads_.get() : nullptr;
  return xnnOperator->SetUp(threads) ? std::move(xnnOperator) : nullptr;
}

std::string FindProblem(const Graph& graph) { return NetworkBuilder(graph).FindProblem(); }

std::unique_ptr<Network> Network::Create(const Graph& graph, std::string& problem) {
  return NetworkBuilder(graph).Build(problem);
}

}  // namespace quiren::kernels
