// The entry points of the ArmNN wrapper library, through which the GPU computes operations and
// networks. Here the CPU computes them, with host/kernels.
//
// Each kind of operation has two entry points: armnn_verify_<kind> tells whether it is supported,
// and armnn_add_<kind> adds it to a network. Both turn their arguments into a Request.

#include <dlfcn.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <memory>
#include <optional>
#include <stdexcept>
#include <unordered_map>

#include "host/platform/StandInLog.h"
#include "host/vexl/Recording.h"
#include "qir/Float16.h"
#include "quiren/proprietary/gpu/Armnn.h"

namespace quiren::gpu {
namespace {

using kernels::Attributes;
using kernels::Graph;
using kernels::Op;
using kernels::Tensor;
using kernels::Type;

constexpr char kLibrary[] = "armnn";

// Returns the kernels::Type that corresponds to `type`, or std::nullopt if there is none.
std::optional<Type> GetType(ArmnnDataType type) {
  switch (type) {
    case ArmnnDataType::kFloat16:
      return Type::kFloat16;
    case ArmnnDataType::kFloat32:
      return Type::kFloat32;
    case ArmnnDataType::kQAsymmU8:
      return Type::kUInt8;
    case ArmnnDataType::kSigned32:
      return Type::kInt32;
    case ArmnnDataType::kBoolean:
      return Type::kBool;
    case ArmnnDataType::kQSymmS16:
      return Type::kInt16;
    case ArmnnDataType::kQSymmS8:
    case ArmnnDataType::kQAsymmS8:
      return Type::kInt8;
    case ArmnnDataType::kNone:
      break;
  }
  return std::nullopt;
}

// Translates the caller's description of a tensor for the kernels. Returns std::nullopt if they
// don't support its type or shape.
std::optional<Tensor> ToTensor(const ArmnnTensorInfo& info) {
  const std::optional<Type> type = GetType(info.dataType);
  if (!type || info.rank > info.kMaxRank) return std::nullopt;
  Tensor tensor{*type, {}, const_cast<void*>(info.data)};
  for (uint32_t i = 0; i < info.rank; ++i) {
    if (!std::in_range<int32_t>(info.dims[i])) return std::nullopt;
    tensor.shape.Append(static_cast<int32_t>(info.dims[i]));
  }

  // A filter or a bias can have a scale for each output channel. Then `scaleDimension` is 0,
  // whichever dimension has these channels. Otherwise, one scale holds for all elements.
  const bool hasScalePerChannel = info.scaleDimension == 0;
  if (hasScalePerChannel) {
    tensor.scales = {info.scales, static_cast<size_t>(info.scaleCount)};
  } else if (kernels::IsQuantised(*type) && info.scales) {
    tensor.scale = *info.scales;
    tensor.zeroPoint = info.zeroPoint;
  }
  return tensor;
}

// An operation that the caller asks for, with its operands. An operand is nullptr if it is absent.
struct Request {
  static constexpr uint64_t kNoId = ~uint64_t{0};  // the id of tensors that the caller doesn't know

  // Returns a constant with one floating-point number, which can be used as an operand. The kernels
  // take some parameters as operands, while the caller gives them as numbers.
  ArmnnOperand AddNumber(float value, ArmnnDataType type = ArmnnDataType::kFloat32) {
    Number& number = *numbers.emplace_back(std::make_shared<Number>());
    number.value = value;
    number.half = Float16(value);
    number.info = {.id = kNoId, .rank = 1, .dims = {1}, .dataType = type};
    if (type == ArmnnDataType::kFloat16) {
      number.info.byteSize = sizeof(number.half);
      number.info.data = &number.half;
    } else {
      number.info.byteSize = sizeof(number.value);
      number.info.data = &number.value;
    }
    return &number.info;
  }

  Op op;
  std::vector<ArmnnOperand> inputs, outputs;
  Attributes attributes = {};

  struct Number {
    float value;
    Float16 half;  // the same number in half precision
    ArmnnTensorInfo info;
  };
  std::vector<std::shared_ptr<Number>> numbers = {};
};

}  // namespace

struct ArmnnNetwork {
  // Add an operation, an input or an output. Return false if the kernels don't support the type or
  // shape of a tensor, or if `id` isn't the number of inputs or outputs that were added before.
  // Whether the kernels can compute the operation is only checked by armnn_load_network.
  bool Add(const Request& request);
  bool AddInput(const ArmnnTensorInfo& info, uint32_t id);
  bool AddOutput(const ArmnnTensorInfo& info, uint32_t id);
  // Sets the memory of an input or output. `ports` is `inputs` or `outputs`. Returns false if there
  // is none with this id.
  bool SetPort(const std::vector<size_t>& ports, uint32_t id, const std::vector<uint8_t>& data);
  // Returns false if the network can't be computed or recorded.
  bool Run();

  // Returns the index of a tensor in the graph, where it is added if it is new. Returns
  // std::nullopt if the kernels don't support its type or shape.
  std::optional<size_t> FindOrAddTensor(const ArmnnTensorInfo& info);
  // Appends the operands' indexes in the graph to `indexes`, or Graph::kAbsent for an operand that
  // is nullptr. Returns false if the kernels don't support an operand's type or shape.
  bool FindOrAddTensors(const std::vector<ArmnnOperand>& operands, std::vector<size_t>& indexes);
  // Copies `count` elements to memory that lives as long as the recording, and returns the copy.
  template <class T>
  T* KeepCopy(const T* data, size_t count);

  // The operations and tensors that were added, in the form in which the command-list library can
  // record them.
  std::shared_ptr<Recording> recording = std::make_shared<Recording>();
  // The next members hold indexes of the graph's values.
  std::unordered_map<uint64_t, size_t> indexesByTensorId;  // by ArmnnTensorInfo::id
  std::vector<size_t> inputs, outputs;                     // by the id of the input or output
};

template <class T>
T* ArmnnNetwork::KeepCopy(const T* data, size_t count) {
  auto copy = std::make_shared<std::vector<T>>(data, data + count);
  recording->constants.push_back(copy);
  return copy->data();
}

// Returns the index of a tensor in the graph, and adds the tensor if the graph doesn't have it yet.
// Callers describe a tensor again, with the same id, for each operation that uses it.
std::optional<size_t> ArmnnNetwork::FindOrAddTensor(const ArmnnTensorInfo& info) {
  const auto known = indexesByTensorId.find(info.id);
  if (known != indexesByTensorId.end()) return known->second;

  std::optional<Tensor> tensor = ToTensor(info);
  if (!tensor) return std::nullopt;

  // Copy the data of a constant and the scales, since the caller may free them after this call.
  const bool isConstant = info.data != nullptr;
  if (isConstant) tensor->data = KeepCopy(static_cast<const std::byte*>(info.data), info.byteSize);
  if (!tensor->scales.empty()) {
    const size_t count = tensor->scales.size();
    tensor->scales = {KeepCopy(tensor->scales.data(), count), count};
  }

  std::vector<Graph::Value>& graphTensors = recording->graph.values;
  const size_t index = graphTensors.size();
  graphTensors.push_back({*tensor, isConstant ? Graph::Role::kConstant : Graph::Role::kTemporary});
  // Store the index, so that the next operation with this tensor finds it. Constants that AddNumber
  // has made are left out: they all have the same id, kNoId.
  if (info.id != Request::kNoId) indexesByTensorId.emplace(info.id, index);
  return index;
}

bool ArmnnNetwork::FindOrAddTensors(const std::vector<ArmnnOperand>& operands,
                                    std::vector<size_t>& indexes) {
  for (ArmnnOperand operand : operands) {
    if (!operand) {
      indexes.push_back(Graph::kAbsent);
      continue;
    }
    const std::optional<size_t> index = FindOrAddTensor(*operand);
    if (!index) return false;
    indexes.push_back(*index);
  }
  return true;
}

// Adds an operation as a node of the graph, with its operands. Returns false if the kernels don't
// support an operand's type or shape.
bool ArmnnNetwork::Add(const Request& request) {
  Graph::Node node{{request.op, request.attributes}, /*inputs=*/{}, /*outputs=*/{}};
  if (!FindOrAddTensors(request.inputs, node.inputs)) return false;
  if (!FindOrAddTensors(request.outputs, node.outputs)) return false;
  recording->graph.nodes.push_back(std::move(node));
  return true;
}

bool ArmnnNetwork::AddInput(const ArmnnTensorInfo& info, uint32_t id) {
  const std::optional<size_t> value = FindOrAddTensor(info);
  if (!value || id != inputs.size()) return false;
  recording->graph.values[*value].role = Graph::Role::kInput;
  inputs.push_back(*value);
  return true;
}

// Makes a tensor an output of the network.
bool ArmnnNetwork::AddOutput(const ArmnnTensorInfo& info, uint32_t id) {
  const std::optional<size_t> found = FindOrAddTensor(info);
  // Outputs must be added in the order of their ids: 0, 1, 2 and so on.
  if (!found || id != outputs.size()) return false;
  std::vector<Graph::Value>& graphValues = recording->graph.values;
  size_t value = *found;

  // An output must be written by an operation. If the tensor is an input, a constant or already
  // an output, add an operation that copies it.
  if (graphValues[value].role != Graph::Role::kTemporary) {
    Graph::Value copy = graphValues[value];
    copy.tensor.data = nullptr;
    Graph::Node& node = recording->graph.nodes.emplace_back();
    node.operation.op = Op::kReshape;
    node.inputs = {value};
    node.outputs = {graphValues.size()};
    value = graphValues.size();
    graphValues.push_back(copy);
  }
  graphValues[value].role = Graph::Role::kOutput;
  outputs.push_back(value);
  return true;
}

bool ArmnnNetwork::SetPort(const std::vector<size_t>& ports, uint32_t id,
                           const std::vector<uint8_t>& data) {
  if (id >= ports.size()) return false;
  recording->ports.push_back({ports[id], data.data()});
  return true;
}

// Runs the network at once, unless the command-list library is loaded and is recording. In that
// case, only passes the network to that library, which runs it when the caller replays what was
// recorded.
bool ArmnnNetwork::Run() {
  // The command-list library has one of these names. RTLD_NOLOAD finds it only if the process has
  // loaded it already.
  for (const char* library : {"libvexl_ndk.vyk.vndk.so", "libvexl_ndk.vyk.so"}) {
    void* recorder = dlopen(library, RTLD_LAZY | RTLD_NOLOAD);
    if (!recorder) continue;
    auto* record = reinterpret_cast<RecordFunction*>(dlsym(recorder, kRecordEntryPoint));
    const RecordResult result = record ? record(recording) : RecordResult::kNotRecording;
    dlclose(recorder);
    if (result != RecordResult::kNotRecording) return result == RecordResult::kRecorded;
  }

  // The command-list library isn't loaded or isn't recording, so run the network now.
  std::string problem;
  const auto network = kernels::Network::Create(recording->graph, problem);
  if (!network) return false;
  for (const Recording::Port& port : recording->ports) {
    network->Bind(port.value, const_cast<void*>(port.hostPointer));
  }
  return network->Run();
}

namespace {

// Returns whether the kernels can compute an operation on operands like these. Their data aren't
// read.
uint32_t Verify(const Request& request) {
  std::deque<Tensor> tensors;  // a deque, since pointers to its elements stay valid when it grows

  // Translates operands for the kernels. An absent one is nullptr for them, too.
  const auto translate = [&](const std::vector<ArmnnOperand>& operands,
                             std::vector<const Tensor*>& translated) {
    for (ArmnnOperand operand : operands) {
      if (!operand) {
        translated.push_back(nullptr);
        continue;
      }
      const std::optional<Tensor> tensor = ToTensor(*operand);
      if (!tensor) return false;
      translated.push_back(&tensors.emplace_back(*tensor));
    }
    return true;
  };
  std::vector<const Tensor*> inputs, outputs;
  if (!translate(request.inputs, inputs) || !translate(request.outputs, outputs)) return false;
  const char* problem = kernels::Check({request.op, request.attributes}, inputs, outputs);
  return problem == nullptr;
}

kernels::Size SizeOf(uint32_t width, uint32_t height) {
  return {static_cast<int32_t>(width), static_cast<int32_t>(height)};
}

// Returns the attributes of a convolution or a pool. `Params` is the type of the caller's
// parameters. Not every type has a dilation, groups or a window.
template <class Params>
Attributes ReadWindow(const Params& params) {
  Attributes attributes;
  attributes.padding = {static_cast<int32_t>(params.padTop), static_cast<int32_t>(params.padBottom),
                        static_cast<int32_t>(params.padLeft),
                        static_cast<int32_t>(params.padRight)};
  attributes.stride = SizeOf(params.strideX, params.strideY);
  if constexpr (requires { params.dilationX; }) {
    attributes.dilation = SizeOf(params.dilationX, params.dilationY);
  }
  if constexpr (requires { params.groupCount; }) {
    attributes.groups = std::max(params.groupCount, 1);
  }
  if constexpr (requires { params.poolWidth; }) {
    attributes.window = SizeOf(params.poolWidth, params.poolHeight);
  }
  return attributes;
}

// Returns the kernel for an activation function. Throws std::invalid_argument if there is none.
Op GetActivation(const ArmnnActivationParams& params) {
  switch (params.function) {
    case ArmnnActivation::kSigmoid:
      return Op::kSigmoid;
    case ArmnnActivation::kTanH:
      return Op::kTanh;
    case ArmnnActivation::kReLu:
      return Op::kRelu;
    case ArmnnActivation::kBoundedReLu:
      if (params.a == 6 && params.b == 0) return Op::kRelu6;
      if (params.a == 1 && params.b == -1) return Op::kRelu1;
      break;
    case ArmnnActivation::kSqrt:
      return Op::kSqrt;
    case ArmnnActivation::kElu:
      return Op::kElu;
    case ArmnnActivation::kHardSwish:
      return Op::kHardSwish;
  }
  throw std::invalid_argument("there is no such activation");
}

// Returns the kernel for an operation on one tensor. Throws std::invalid_argument if there is none.
Op GetUnary(const ArmnnUnaryParams& params) {
  switch (params.operation) {
    case ArmnnUnary::kAbs:
      return Op::kAbs;
    case ArmnnUnary::kRsqrt:
      return Op::kRsqrt;
    case ArmnnUnary::kNeg:
      return Op::kNeg;
  }
  throw std::invalid_argument("there is no such unary operation");
}

// Returns the kernel for a pool. Throws std::invalid_argument if there is none.
Op GetPooling(const ArmnnPoolingParams& params) {
  switch (params.algorithm) {
    case ArmnnPooling::kMax:
      return Op::kMaxPool;
    case ArmnnPooling::kAverage:
      return Op::kAveragePool;
    case ArmnnPooling::kL2:
      return Op::kL2Pool;
  }
  throw std::invalid_argument("there is no such pool");
}

// Returns pointers to the elements of an array of `count` operands.
std::vector<ArmnnOperand> GetPointers(ArmnnOperand first, uint32_t count) {
  std::vector<ArmnnOperand> operands;
  for (uint32_t i = 0; i < count; ++i) operands.push_back(first + i);
  return operands;
}

Attributes ReadBlocks(const ArmnnBatchSpaceParams& params) {
  const auto edge = [&](int i) { return static_cast<int32_t>(params.edges[i]); };
  return {.padding = {edge(0), edge(1), edge(2), edge(3)},
          .block = SizeOf(params.block[1], params.block[0])};
}

Attributes ReadBlocks(const ArmnnDepthSpaceParams& params) {
  return {.block = SizeOf(params.blockSize, params.blockSize)};
}

Attributes ReadPads(const ArmnnPadParams& params, uint32_t rank) {
  Attributes attributes{.padValue = params.value};
  for (uint32_t i = 0; i < rank; ++i) {
    // There are two pads for each dimension. The kernel only needs the one before the elements.
    attributes.dimensions.push_back(static_cast<int32_t>(params.pads[2 * i]));
  }
  return attributes;
}

Request ReadInstanceNorm(ArmnnOperand in, ArmnnOperand out, const ArmnnInstanceNormParams& params) {
  Request request{Op::kInstanceNorm, {in}, {out}, {.epsilon = params.epsilon}};
  for (const float value : {params.gamma, params.beta}) {
    request.inputs.push_back(request.AddNumber(value, in->dataType));
  }
  return request;
}

// Returns an LSTM with its inputs in the order that the kernel expects. `weights` has the layer's
// weights and biases, some of which can be nullptr.
Request ReadLstm(ArmnnOperand in, ArmnnOperand outputState, ArmnnOperand cellState,
                 ArmnnOperand outputs, uint32_t outputCount, const ArmnnOperand* weights,
                 const ArmnnLstmParams& params) {
  Request request{Op::kLstm, {in}, GetPointers(outputs, outputCount)};
  request.attributes.activation = static_cast<int32_t>(params.activation);

  // The last weights are for layer normalisation: one tensor for each of the four gates. The kernel
  // expects them at the end, behind the states and the clips.
  constexpr uint32_t kGates = 4;
  const ArmnnOperand* weightsEnd = weights + kArmnnLstmExtras;
  const ArmnnOperand* normWeights = weightsEnd - kGates;

  auto& inputs = request.inputs;
  inputs.insert(inputs.end(), weights, normWeights);
  inputs.push_back(outputState);
  inputs.push_back(cellState);
  inputs.push_back(request.AddNumber(params.cellClip));
  inputs.push_back(request.AddNumber(params.projectionClip));
  inputs.insert(inputs.end(), normWeights, weightsEnd);
  return request;
}

// Returns a quantised LSTM with its operands in the order that the kernel expects: the two states
// come last.
Request ReadQLstm(ArmnnOperand in, ArmnnOperand firstState, ArmnnOperand secondState,
                  ArmnnOperand outputs, uint32_t count, const ArmnnOperand* extras) {
  Request request{Op::kQuantizedLstm, {in}, GetPointers(outputs, count)};
  request.inputs.insert(request.inputs.end(), extras, extras + kArmnnQLstmExtras);
  request.inputs.insert(request.inputs.end(), {firstState, secondState});
  return request;
}

// Calls the body of an entry point and returns its result, or 0 if it throws an exception.
template <class F>
uint32_t Guard(F&& body) {
  return host::Guard(kLibrary, uint32_t{0}, [&] { return uint32_t{body()}; });
}

}  // namespace

// FAMILY(name, (parameters), request) defines both entry points for a kind of operation,
// armnn_verify_<name> and armnn_add_<name>. `request` is an expression that makes a Request of the
// parameters. The macros below it are for kinds of operations with similar parameters.
#define UNWRAP(...) __VA_ARGS__
#define FAMILY(name, parameters, ...)                                   \
  uint32_t armnn_verify_##name parameters {                             \
    return Guard([&] { return Verify(__VA_ARGS__); });                  \
  }                                                                     \
  uint32_t armnn_add_##name(ArmnnNetwork* network, UNWRAP parameters) { \
    return Guard([&] { return network->Add(__VA_ARGS__); });            \
  }
#define ONE_INPUT(name, Params, ...) \
  FAMILY(name, (ArmnnOperand in, ArmnnOperand out, const Params* params), __VA_ARGS__)
#define PLAIN(name, op) FAMILY(name, (ArmnnOperand in, ArmnnOperand out), Request{op, {in}, {out}})
#define TWO_OPERANDS(name, op) \
  FAMILY(name, (ArmnnOperand a, ArmnnOperand b, ArmnnOperand out), Request{op, {a, b}, {out}})
#define WITH_WEIGHTS(name, op, Params)                                                \
  FAMILY(name,                                                                        \
         (ArmnnOperand in, ArmnnOperand out, ArmnnOperand weights, ArmnnOperand bias, \
          const Params* params),                                                      \
         Request{op, {in, weights, bias}, {out}, ReadWindow(*params)})

ONE_INPUT(activation, ArmnnActivationParams,
          Request{GetActivation(*params), {in}, {out}, {.alpha = params->a}})
ONE_INPUT(softmax, ArmnnSoftmaxParams,
          Request{Op::kSoftmax, {in}, {out}, {.axis = params->axis, .beta = params->beta}})
ONE_INPUT(arg_min_max, ArmnnArgMinMaxParams,
          Request{params->function == ArmnnArgMinMax::kMax ? Op::kArgMax : Op::kArgMin,
                  {in},
                  {out},
                  {.axis = params->axis}})
ONE_INPUT(elementwise_unary, ArmnnUnaryParams, Request{GetUnary(*params), {in}, {out}})
ONE_INPUT(pooling, ArmnnPoolingParams,
          Request{GetPooling(*params), {in}, {out}, ReadWindow(*params)})
ONE_INPUT(resize, ArmnnResizeParams,
          Request{params->method == 0 ? Op::kResizeBilinear : Op::kResizeNearest, {in}, {out}})
ONE_INPUT(batch_to_space, ArmnnBatchSpaceParams,
          Request{Op::kBatchToSpace, {in}, {out}, ReadBlocks(*params)})
ONE_INPUT(space_to_batch, ArmnnBatchSpaceParams,
          Request{Op::kSpaceToBatch, {in}, {out}, ReadBlocks(*params)})
ONE_INPUT(depth_to_space, ArmnnDepthSpaceParams,
          Request{Op::kDepthToSpace, {in}, {out}, ReadBlocks(*params)})
ONE_INPUT(space_to_depth, ArmnnDepthSpaceParams,
          Request{Op::kSpaceToDepth, {in}, {out}, ReadBlocks(*params)})
ONE_INPUT(pad, ArmnnPadParams, Request{Op::kPad, {in}, {out}, ReadPads(*params, in->rank)})
ONE_INPUT(pad_v2, ArmnnPadParams, Request{Op::kPad, {in}, {out}, ReadPads(*params, in->rank)})
ONE_INPUT(mean, ArmnnMeanParams,
          Request{Op::kMean,
                  {in},
                  {out},
                  {.dimensions = {params->axes, params->axes + params->axisCount}}})
ONE_INPUT(strided_slice, ArmnnStridedSliceParams,
          Request{Op::kStridedSlice,
                  {in},
                  {out},
                  {.dimensions = {params->begin, params->begin + params->beginCount},
                   .steps = {params->stride, params->stride + params->strideCount}}})

PLAIN(quantize, Op::kConvert)
PLAIN(dequantize, Op::kConvert)
PLAIN(reshape, Op::kReshape)

TWO_OPERANDS(addition, Op::kAdd)
TWO_OPERANDS(sub, Op::kSub)
TWO_OPERANDS(mul, Op::kMul)
TWO_OPERANDS(division, Op::kDiv)
TWO_OPERANDS(maximum, Op::kMaximum)
TWO_OPERANDS(minimum, Op::kMinimum)

WITH_WEIGHTS(conv2d, Op::kConv2D, ArmnnConv2dParams)
WITH_WEIGHTS(grouped_conv2d, Op::kConv2D, ArmnnConv2dParams)
WITH_WEIGHTS(dw_conv2d, Op::kDepthwiseConv2D, ArmnnDepthwiseConv2dParams)
WITH_WEIGHTS(transpose_conv2d, Op::kTransposeConv2D, ArmnnTransposeConv2dParams)

FAMILY(fully_connected,
       (ArmnnOperand in, ArmnnOperand out, ArmnnOperand weights, ArmnnOperand bias),
       Request{Op::kFullyConnected, {in, weights, bias}, {out}})
FAMILY(prelu, (ArmnnOperand in, ArmnnOperand out, ArmnnOperand alpha),
       Request{Op::kPRelu, {in, alpha}, {out}})
FAMILY(transpose, (ArmnnOperand in, ArmnnOperand out, const uint32_t* order, uint32_t count),
       Request{Op::kTranspose, {in}, {out}, {.dimensions = {order, order + count}}})
FAMILY(concat, (ArmnnOperand inputs, uint32_t count, ArmnnOperand out, const uint32_t* axis),
       Request{
           Op::kConcat, GetPointers(inputs, count), {out}, {.axis = static_cast<int32_t>(*axis)}})
FAMILY(split, (ArmnnOperand in, ArmnnOperand outputs, uint32_t count, const uint32_t* axis),
       Request{
           Op::kSplit, {in}, GetPointers(outputs, count), {.axis = static_cast<int32_t>(*axis)}})
ONE_INPUT(instance_norm, ArmnnInstanceNormParams, ReadInstanceNorm(in, out, *params))
FAMILY(lstm,
       (ArmnnOperand in, ArmnnOperand outputState, ArmnnOperand cellState, ArmnnOperand outputs,
        uint32_t outputCount, const ArmnnOperand* weights, const ArmnnLstmParams* params),
       ReadLstm(in, outputState, cellState, outputs, outputCount, weights, *params))
FAMILY(qlstm,
       (ArmnnOperand in, ArmnnOperand firstState, ArmnnOperand secondState, ArmnnOperand outputs,
        uint32_t count, const ArmnnOperand* extras),
       ReadQLstm(in, firstState, secondState, outputs, count, extras))

ArmnnNetwork* armnn_create(bool, const char*, uint32_t, bool) {
  return host::Guard<ArmnnNetwork*>(kLibrary, nullptr, [] { return new ArmnnNetwork; });
}
void armnn_destroy(ArmnnNetwork* network) { delete network; }

uint32_t armnn_add_input(ArmnnNetwork* network, ArmnnOperand tensor, const uint32_t* id) {
  return Guard([&] { return network->AddInput(*tensor, *id); });
}
uint32_t armnn_add_output(ArmnnNetwork* network, ArmnnOperand tensor, const uint32_t* id) {
  return Guard([&] { return network->AddOutput(*tensor, *id); });
}

// Ignores the flag, which allows the library to compute 32-bit floats in half precision: the
// kernels never do that.
uint32_t armnn_optimize(ArmnnNetwork* network, bool) { return network != nullptr; }

uint32_t armnn_load_network(ArmnnNetwork* network) {
  return Guard([&] {
    const std::string problem = kernels::FindProblem(network->recording->graph);
    if (!problem.empty()) host::LogError(kLibrary, "{}", problem);
    return problem.empty();
  });
}
uint32_t armnn_set_input(ArmnnNetwork* network, uint32_t id, std::vector<uint8_t>* data) {
  return Guard([&] { return network->SetPort(network->inputs, id, *data); });
}
uint32_t armnn_set_output(ArmnnNetwork* network, uint32_t id, std::vector<uint8_t>* data) {
  return Guard([&] { return network->SetPort(network->outputs, id, *data); });
}
uint32_t armnn_enqueue_workload(ArmnnNetwork* network) {
  return Guard([&] { return network->Run(); });
}
uint32_t armnn_unload_network(ArmnnNetwork* network) { return network != nullptr; }

}  // namespace quiren::gpu
