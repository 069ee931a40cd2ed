// Turns a graph into a network that runs fast:
//
// 1. Check the graph.
// 2. Choose the types in which values are kept: 32-bit floats in place of half precision, and Int8
//    or UInt8 for 8-bit values. Add conversions where a value is needed in another type.
// 3. Merge activation functions that clamp, such as kRelu, into the operations before them.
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

// A network only uses several threads if it takes at least this many iterations, as
// EstimateIterations counts them. Threads take time, too, to start and to wait for each other.
constexpr int64_t kMinNetworkForThreads = 1 << 27;

// In a network that uses several threads, an operation still runs on a single one if it takes fewer
// iterations than this.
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
  // UInt8 stores each number as an integer that is greater by 128 than in Int8. So the zero point
  // also moves by 128: up for UInt8, and down for Int8.
  if (tensor.type != type && IsEightBit(type)) {
    tensor.zeroPoint += type == Type::kUInt8 ? 128 : -128;
  }
  tensor.type = type;
  return tensor;
}

}  // namespace

class NetworkBuilder {
 public:
  explicit NetworkBuilder(const Graph& graph)
      : values_(graph.values), twins_(graph.values.size(), Graph::kAbsent) {
    for (const Graph::Node& node : graph.nodes) nodes_.push_back({node, nodes_.size(), {}});
    for (const auto& [tensor, role] : values_) isWritten_.push_back(role == Role::kInput);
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
    // The type in which the node reads and writes all 8-bit tensors, or std::nullopt if each tensor
    // keeps its own type. A constant filter always keeps its 8-bit type.
    std::optional<Type> eightBitType = {};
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
  std::optional<Type> ChooseEightBitType(const Node& node) const;
  std::vector<Node> ChooseInputTypes(Node& node);
  std::vector<Node> ChooseOutputTypes(Node& node);
  static Type ChooseType(Type type, const Node& node);
  std::optional<Type> GetRequiredEightBitType(const Node& node) const;
  size_t FindWritten(size_t value) const;
  size_t ConvertInput(size_t value, Type type, const Node& reader, std::vector<Node>& conversions);
  size_t AddTwin(size_t value, Type type);

  void MergeActivations();
  std::vector<size_t> CountReaders() const;
  bool CanMerge(const Node& activation, const Node& writer, size_t readerCount) const;

  void MakeTensors();
  void PlaceTemporaries();
  void PrepareOperations();
  Network::PreparedOperation MakeOperation(Node& node) const;
  void FinishOperation(const Node& node, Network::PreparedOperation& prepared);
  std::unique_ptr<XnnOperator> MakeXnnOperator(const Network::PreparedOperation& prepared);
  const Tensor* CopyConstant(const Tensor& constant, Type type);
  std::byte* Allocate(size_t bytes);

  bool IsConstant(size_t value) const { return values_[value].role == Role::kConstant; }

  std::vector<Graph::Value> values_;
  std::vector<Node> nodes_;

  // A value that is needed in another type gets a twin: a second value with the same numbers in
  // that type. Only ChooseTypes and the functions that it calls use these lists. For each value:
  std::vector<size_t> twins_;    // its twin, or kAbsent
  std::vector<bool> isWritten_;  // whether it is an input or a node has written it by now

  // Operators of kFullyConnected on floats, by filter, bias, bounds and size of the result.
  // Recurrent networks run the same layer again and again. All these runs share the filter that
  // XNNPACK has packed.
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

// Chooses the types in which each node reads and writes its data, and adds conversions between
// them. For example, nodes compute with 32-bit floats in place of half precision.
void NetworkBuilder::ChooseTypes() {
  std::vector<Node> newNodes;
  for (Node& node : nodes_) {
    // Choose between UInt8 and Int8 for the node's 8-bit data.
    node.eightBitType = ChooseEightBitType(node);

    // Conversions before the node are for inputs that it needs in another type. Those behind it are
    // for results that the caller needs in another type.
    const std::vector<Node> conversionsBefore = ChooseInputTypes(node);
    const std::vector<Node> conversionsAfter = ChooseOutputTypes(node);
    newNodes.insert(newNodes.end(), conversionsBefore.begin(), conversionsBefore.end());
    newNodes.push_back(std::move(node));
    newNodes.insert(newNodes.end(), conversionsAfter.begin(), conversionsAfter.end());
  }
  nodes_ = std::move(newNodes);
}

// Returns the type in which the node reads and writes 8-bit tensors other than constant filters:
// UInt8 or Int8. Returns std::nullopt if each tensor keeps its own type, as in a cast.
std::optional<Type> NetworkBuilder::ChooseEightBitType(const Node& node) const {
  // A cast works on the integers that are stored. For the same number, Int8 and UInt8 store
  // different integers. So each 8-bit tensor of a cast must keep its own type.
  if (node.operation.op == Op::kCast) return std::nullopt;

  const std::optional<Type> requiredType = GetRequiredEightBitType(node);
  if (requiredType) return requiredType;

  // Choose the type of the first 8-bit input, so that this input needs no conversion. Constants
  // don't matter: they are converted in advance.
  for (const size_t input : node.inputs) {
    if (input == Graph::kAbsent || IsConstant(input)) continue;
    const Type type = values_[FindWritten(input)].tensor.type;
    if (IsEightBit(type)) return type;
  }
  return std::nullopt;
}

// Returns the type in which the node reads or writes a value of the given type.
Type NetworkBuilder::ChooseType(Type type, const Node& node) {
  if (type == Type::kFloat16) return Type::kFloat32;
  return IsEightBit(type) && node.eightBitType ? *node.eightBitType : type;
}

// Lets the node read each input in the type that it needs, such as 32-bit floats in place of half
// precision. Returns the conversions that must run before the node.
std::vector<NetworkBuilder::Node> NetworkBuilder::ChooseInputTypes(Node& node) {
  std::vector<Node> conversions;
  for (size_t& input : node.inputs) {
    if (input == Graph::kAbsent) continue;
    if (IsConstant(input)) continue;  // converted later, when it is copied

    // An earlier node may have written the input's numbers only in another type, for example as
    // 32-bit floats in place of half precision. They are then in a second value, the input's twin.
    // `written` is the input itself if that has been written, and otherwise its twin.
    const size_t written = FindWritten(input);
    const Type type = values_[written].tensor.type;
    const Type neededType = ChooseType(values_[input].tensor.type, node);
    input = neededType == type ? written : ConvertInput(written, neededType, node, conversions);
  }
  return conversions;
}

// Lets the node write each result in the type that ChooseType returns. Returns the conversions that
// must run after the node.
std::vector<NetworkBuilder::Node> NetworkBuilder::ChooseOutputTypes(Node& node) {
  std::vector<Node> conversions;
  for (size_t& output : node.outputs) {
    const size_t original = output;
    const Type originalType = values_[original].tensor.type;
    const Type chosenType = ChooseType(originalType, node);
    if (chosenType == originalType) {
      isWritten_[original] = true;
      continue;
    }

    // Let the node write a twin instead: a new value with the same numbers in the chosen type.
    // Later nodes find it by `twins_`, where AddTwin enters it.
    const size_t twin = AddTwin(original, chosenType);
    output = twin;
    isWritten_[twin] = true;

    // The caller needs an output of the graph in its original type.
    if (values_[original].role == Role::kOutput) {
      conversions.push_back(MakeConversion(/*from=*/twin, /*to=*/original, node.origin));
      isWritten_[original] = true;
    }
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
  // XNNPACK's signed filters have no zero point, but some can have a scale for each channel. Its
  // unsigned ones can have a zero point, but only one scale.
  if (!filter.scales.empty()) return Type::kInt8;
  const int32_t symmetricZeroPoint = filter.type == Type::kUInt8 ? 128 : 0;
  return filter.zeroPoint == symmetricZeroPoint ? std::nullopt : std::optional(Type::kUInt8);
}

// Returns the value itself if it has been written, and otherwise its twin, which has the same
// numbers in another type.
size_t NetworkBuilder::FindWritten(size_t value) const {
  return isWritten_[value] ? value : twins_[value];
}

// Returns the twin of a value: the same numbers in the given type, which `reader` needs. If no node
// writes the twin yet, `conversions` gets a node that converts the value to it.
size_t NetworkBuilder::ConvertInput(size_t value, Type type, const Node& reader,
                                    std::vector<Node>& conversions) {
  if (twins_[value] == Graph::kAbsent) AddTwin(value, type);
  const size_t twin = twins_[value];
  if (!isWritten_[twin]) {
    conversions.push_back(MakeConversion(/*from=*/value, /*to=*/twin, reader.origin));
  }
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

// Returns for each value how often it is the input of a node.
std::vector<size_t> NetworkBuilder::CountReaders() const {
  std::vector<size_t> counts(values_.size());
  for (const Node& node : nodes_) {
    for (size_t value : node.inputs) {
      if (value != Graph::kAbsent) ++counts[value];
    }
  }
  return counts;
}

// Returns whether `writer`, which computes the input of an activation function, can apply this
// function to its own results. `readerCount` tells how often the input is read.
bool NetworkBuilder::CanMerge(const Node& activation, const Node& writer,
                              size_t readerCount) const {
  const Graph::Value& input = values_[activation.inputs[0]];
  const Graph::Value& output = values_[activation.outputs[0]];
  // After the merge, `writer` writes `output`, and nothing writes `input` any more. So only
  // `activation` may need `input`.
  const bool isNeededElsewhere = readerCount != 1 || input.role != Role::kTemporary;
  return CanClampResults(writer.operation.op) && !isNeededElsewhere &&
         SameQuantisation(input.tensor, output.tensor);
}

// Merges activation functions such as kRelu into the operations that compute their inputs. That
// saves a pass over the data: the operation clamps its results before it writes them.
void NetworkBuilder::MergeActivations() {
  const std::vector<size_t> readerCounts = CountReaders();
  std::vector<Node> keptNodes;
  // For each value: the index of the node in `keptNodes` that writes it, or Graph::kAbsent.
  std::vector<size_t> writers(values_.size(), Graph::kAbsent);

  for (Node& node : nodes_) {
    // Only activation functions that clamp their input to a range can be merged.
    const std::optional<Range> range = GetClampRange(node.operation.op);
    const size_t writer = range ? writers[node.inputs[0]] : Graph::kAbsent;
    const bool canMerge =
        writer != Graph::kAbsent && CanMerge(node, keptNodes[writer], readerCounts[node.inputs[0]]);
    if (!canMerge) {
      // Keep the node, and remember that it writes these values.
      for (size_t value : node.outputs) writers[value] = keptNodes.size();
      keptNodes.push_back(std::move(node));
      continue;
    }

    // Drop the activation function. The node that computes its input, keptNodes[writer], clamps its
    // results itself from now on, and writes them to the output of the activation function.
    Attributes& attributes = keptNodes[writer].operation.attributes;
    attributes.low = std::max(attributes.low, range->low);
    attributes.high = std::min(attributes.high, range->high);
    keptNodes[writer].outputs = node.outputs;
    writers[node.outputs[0]] = writer;
  }
  nodes_ = std::move(keptNodes);
}

std::byte* NetworkBuilder::Allocate(size_t bytes) {
  network_->buffers_.push_back(Network::MakeBuffer(bytes));
  return network_->buffers_.back().get();
}

// Creates the network's tensors, one for each value, and its list of inputs and outputs.
void NetworkBuilder::MakeTensors() {
  // XNNPACK is set up before the caller binds memory to inputs and outputs. Until then, they all
  // have this address, so that XNNPACK gets no null pointers.
  static std::max_align_t unbound;
  for (size_t i = 0; i < values_.size(); ++i) {
    const auto& [tensor, role] = values_[i];
    // Pointers to a tensor stay valid when others are added, since `tensors_` is a deque.
    Tensor& added = network_->tensors_.emplace_back(tensor);
    if (role == Role::kInput || role == Role::kOutput) {
      added.data = &unbound;
      network_->ports_.push_back({.value = i,
                                  .tensor = &added,
                                  .isInput = role == Role::kInput,
                                  .data = nullptr,
                                  .staging = {}});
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

  // Choose an offset for each temporary.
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
  // Find out how much work the whole network is. Several threads only save time if it is large.
  double iterations = 0;  // a double, since the sum can exceed 64 bits if a file is damaged
  for (Node& node : nodes_) {
    const Network::PreparedOperation& made =
        network_->operations_.emplace_back(MakeOperation(node));
    iterations += EstimateIterations(made.operation, made.inputs, made.outputs);
  }
  if (iterations >= kMinNetworkForThreads) network_->threads_ = SharedThreads();

  // Finish the operations only now: FinishOperation sets up their XNNPACK operators, which must
  // know the network's threads.
  for (size_t i = 0; i < nodes_.size(); ++i) FinishOperation(nodes_[i], network_->operations_[i]);
}

// Moves the operation out of a node, and returns it with its operands. Constant operands still
// refer to the caller's memory, which may be freed before the network runs. FinishOperation later
// replaces or removes these operands.
Network::PreparedOperation NetworkBuilder::MakeOperation(Node& node) const {
  const auto getTensor = [&](size_t value) -> const Tensor* {
    if (value == Graph::kAbsent) return nullptr;
    return IsConstant(value) ? &values_[value].tensor : &network_->tensors_[value];
  };
  Network::PreparedOperation made{std::move(node.operation), node.origin, {}, {}, nullptr};
  for (size_t value : node.inputs) made.inputs.push_back(getTensor(value));
  for (size_t value : node.outputs) made.outputs.push_back(getTensor(value));
  return made;
}

// Creates an operation's XNNPACK operator, if XNNPACK is to compute it, and copies the constants
// that are read when it runs.
void NetworkBuilder::FinishOperation(const Node& node, Network::PreparedOperation& prepared) {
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

  // `canShare` tells whether later operations can use the filter that this operation packs. It is
  // also false if the bounds `low` and `high` are NaN, as they can be in a damaged file: NaN can't
  // be part of the key of the map `packed_`.
  const auto& [op, attributes] = prepared.operation;
  const bool canShare = op == Op::kFullyConnected && IsFloat(prepared.inputs[0]->type) &&
                        attributes.low < attributes.high;
  // `packed` is the operator that has already packed this filter, or nullptr. If `canShare` is
  // true, `packed` refers to an entry of the map `packed_`. So when a new operator is assigned to
  // `packed` below, later operations find this operator in the map.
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

  // An XNNPACK operator has packed copies of the filter and the bias, so it needs only the first
  // input. Without an operator, the plain kernel reads the filter and the bias in each run.
  if (prepared.xnnOperator) {
    prepared.inputs.resize(1);
  } else {
    copyConstants(kFilter, kBias + 1);
  }
}

namespace {

// Returns about how many iterations an operation takes. Unlike EstimateIterations, also counts the
// pixels in the windows of a pool.
double EstimateWork(const Operation& operation, Operands inputs, Operands outputs) {
  // Count the pixels in all windows of a pool. Operations without windows normally have the default
  // window of 1 x 1, which gives the number of elements in their result. `pixelsInWindows` is a
  // double, as damaged files can describe windows of any size.
  const auto [width, height] = operation.attributes.window;
  const double pixelsInWindows = 1.0 * outputs[0]->Count() * width * height;
  return std::max<double>(EstimateIterations(operation, inputs, outputs), pixelsInWindows);
}

}  // namespace

// Returns an operator that is ready to run, or nullptr if the plain kernel has to compute this
// operation. Large operations use the network's threads.
std::unique_ptr<XnnOperator> NetworkBuilder::MakeXnnOperator(
    const Network::PreparedOperation& prepared) {
  auto xnnOperator = XnnOperator::Create(prepared.operation, prepared.inputs, prepared.outputs);
  if (!xnnOperator) return nullptr;

  const double iterations = EstimateWork(prepared.operation, prepared.inputs, prepared.outputs);
  pthreadpool* threads = iterations >= kMinOperationForThreads ? network_->threads_.get() : nullptr;
  return xnnOperator->SetUp(threads) ? std::move(xnnOperator) : nullptr;
}

std::string FindProblem(const Graph& graph) { return NetworkBuilder(graph).FindProblem(); }

std::unique_ptr<Network> Network::Create(const Graph& graph, std::string& problem) {
  return NetworkBuilder(graph).Build(problem);
}

}  // namespace quiren::kernels
