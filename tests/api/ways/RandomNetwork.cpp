#include "tests/api/ways/RandomNetwork.h"

#include <algorithm>
#include <sstream>

#include "api/ModelTypes.h"
#include "tests/api/ways/RandomDraft.h"
#include "tests/api/ways/RandomOperations.h"

namespace quiren::test {
namespace {

void AddOperation(Draft& draft);

// ---- Branches and loops. The models that they run are called parts, and are random networks, too.

// Returns the tensors of a part that have the type, dimensions, scale and range of `wanted`.
std::vector<uint32_t> FindEqual(const Draft& part, const DraftOperand& wanted) {
  std::vector<uint32_t> equal = part.FindSimilar(wanted);
  std::erase_if(equal, [&](uint32_t tensor) {
    return part[tensor].scale != wanted.scale || part[tensor].zeroPoint != wanted.zeroPoint ||
           part[tensor].low < wanted.low || part[tensor].high > wanted.high;
  });
  return equal;
}

// Returns an output for a part that is described by `wanted`, as one of the part's inputs is. It is
// such an input, or the result of new operations.
uint32_t AddOutputLike(Draft& part, const DraftOperand& wanted) {
  const bool hasActivations = TypeSet(wanted.type) & kNumbers;
  if (!hasActivations || part.IsOneIn(4)) return part.Choose(FindEqual(part, wanted));

  for (int32_t i = part.DrawNumber(0, 2); i > 0; --i) AddOperation(part);
  // An activation keeps the numbers in the range of `wanted`, also after many rounds of a loop.
  const std::vector<uint32_t> similar = part.FindSimilar(wanted);
  const uint32_t x = part.IsOneIn(3) ? part.Choose(similar) : similar.back();
  const int32_t activation = part.Choose({QUIREN_RELU1, QUIREN_RELU6, QUIREN_RELU6, QUIREN_TANH});
  return part.AddOperation(activation, {x}, {wanted});
}

// Returns the draft of a part that gets these operands as its inputs.
Draft BeginPart(const Draft& draft, const std::vector<DraftOperand>& inputs) {
  Draft part = draft.MakePart();
  for (const DraftOperand& input : inputs) part.AddInput(input);
  part.areInputsFixed = true;
  return part;
}

// Adds an operand that refers to the model of a part.
uint32_t AddModel(Draft& draft, const Draft& part, std::vector<uint32_t> outputs) {
  DraftOperand operand = {{QUIREN_SUBGRAPH}};
  operand.model = std::make_shared<Network>(part.Finish(part.GetAllInputs(), std::move(outputs)));
  return draft.AddOperand(std::move(operand));
}

// Describes operand `x` as the input of a part. In a loop, an output of the part takes its place,
// so the range is also that of AddOutputLike.
DraftOperand DescribeInput(const Draft& draft, uint32_t x) {
  DraftOperand input = draft[x];
  input.value.clear();
  if (TypeSet(input.type) & kNumbers) {
    input.low = std::min(input.low, -1.0f);
    input.high = std::max(input.high, 6.0f);
    input.isExact = false;
  }
  return input;
}

// Returns tensors of the network that a branch or a loop reads.
std::vector<uint32_t> PickTensors(Draft& draft) {
  std::vector<uint32_t> tensors;
  for (int32_t i = draft.DrawNumber(1, 3); i > 0; --i) {
    const std::optional<uint32_t> x = draft.FindTensor({});
    tensors.push_back(x ? *x : draft.AddInputFor({}));
  }
  return tensors;
}

// Returns a flag: an input, a constant, or the result of a comparison.
uint32_t PickFlag(Draft& draft) {
  const DraftOperand flag = Draft::Exact(QUIREN_TENSOR_BOOL8, {1}, {-1, 1});
  const std::vector<uint32_t> similar = draft.FindSimilar(flag);
  if (!similar.empty()) return draft.Choose(similar);
  if (draft.IsOneIn(2)) return draft.IsOneIn(8) ? draft.AddConstant(flag) : draft.AddInput(flag);
  const DraftOperand number = Draft::Exact(QUIREN_TENSOR_FLOAT32, {1}, {-1, 1});
  const uint32_t x = draft.AddInput(number), limit = draft.AddConstant(number);
  return draft.AddOperation(QUIREN_LESS, {x, limit}, {flag});
}

void AddBranch(Draft& draft) {
  std::vector<uint32_t> operands = PickTensors(draft);
  std::vector<DraftOperand> inputs, results;
  for (const uint32_t x : operands) inputs.push_back(DescribeInput(draft, x));
  for (int32_t i = draft.DrawNumber(1, 2); i > 0; --i) results.push_back(draft.Choose(inputs));

  const uint32_t condition = PickFlag(draft);
  std::vector<uint32_t> models;
  for (int branch = 0; branch < 2; ++branch) {
    Draft part = BeginPart(draft, inputs);
    std::vector<uint32_t> outputs;
    for (const DraftOperand& result : results) outputs.push_back(AddOutputLike(part, result));
    models.push_back(AddModel(draft, part, outputs));
  }
  operands.insert(operands.begin(), {condition, models[0], models[1]});
  draft.AddOperation(QUIREN_IF, operands, results);
}

// Returns a description of the number that a loop counts with, from -1 to 1 at first. Its type can
// hold all multiples of the loop's step from -1 to 2 without an error.
DraftOperand DescribeCounter(Draft& draft) {
  const bool isInteger = TypeSet(draft.type) & (kInt16 | kTruth) || draft.IsOneIn(4);
  DraftOperand counter = Draft::Exact(isInteger ? QUIREN_TENSOR_INT32 : draft.type, {1}, {-1, 1});
  if (TypeSet(counter.type) & k8Bit) {
    counter.scale = 1.0f / 32;
    counter.zeroPoint = counter.type == QUIREN_TENSOR_QUANT8_ASYMM ? 100 : 0;
  }
  return counter;
}

// Adds a loop that counts up to a limit, for five rounds at most.
void AddLoop(Draft& draft) {
  const DraftOperand counter = DescribeCounter(draft);
  std::vector<uint32_t> operands = {draft.AddTensor(counter)};
  std::vector<DraftOperand> inputs = {counter};
  for (const uint32_t x : PickTensors(draft)) {
    operands.push_back(x);
    inputs.push_back(DescribeInput(draft, x));
  }

  Draft condition = BeginPart(draft, inputs);
  DraftOperand limit = counter;
  limit.low = 0;
  const uint32_t limitOperand = condition.AddConstant(limit);
  const uint32_t flag = condition.AddOperation(QUIREN_LESS, {0, limitOperand},
                                               {Draft::Exact(QUIREN_TENSOR_BOOL8, {1}, {-1, 1})});
  const uint32_t conditionModel = AddModel(draft, condition, {flag});

  // The outputs of the body replace the first inputs. The others stay the same.
  Draft body = BeginPart(draft, inputs);
  DraftOperand step = counter;
  step.low = step.high = counter.type == QUIREN_TENSOR_INT32 ? 1 : 0.5f;
  const uint32_t stepOperand = body.AddConstant(step), unfused = body.AddInt(QUIREN_FUSED_NONE);
  std::vector<uint32_t> outputs = {
      body.AddOperation(QUIREN_ADD, {0, stepOperand, unfused}, {counter})};
  const size_t outputCount = draft.DrawNumber(1, inputs.size());
  while (outputs.size() < outputCount) {
    outputs.push_back(AddOutputLike(body, inputs[outputs.size()]));
  }
  const uint32_t bodyModel = AddModel(draft, body, outputs);

  operands.insert(operands.begin(), {conditionModel, bodyModel});
  draft.AddOperation(QUIREN_WHILE, operands, {inputs.begin(), inputs.begin() + outputCount});
}

// ---- Ordinary operations

// The operations that most networks consist of.
constexpr int32_t kFrequentOperations[] = {QUIREN_CONV_2D,
                                           QUIREN_DEPTHWISE_CONV_2D,
                                           QUIREN_FULLY_CONNECTED,
                                           QUIREN_AVERAGE_POOL_2D,
                                           QUIREN_MAX_POOL_2D,
                                           QUIREN_ADD,
                                           QUIREN_SUB,
                                           QUIREN_MUL,
                                           QUIREN_RELU,
                                           QUIREN_RELU6,
                                           QUIREN_LOGISTIC,
                                           QUIREN_TANH,
                                           QUIREN_HARD_SWISH,
                                           QUIREN_PRELU,
                                           QUIREN_CONCATENATION,
                                           QUIREN_SPLIT,
                                           QUIREN_RESHAPE,
                                           QUIREN_TRANSPOSE,
                                           QUIREN_PAD,
                                           QUIREN_STRIDED_SLICE,
                                           QUIREN_SOFTMAX,
                                           QUIREN_RESIZE_BILINEAR,
                                           QUIREN_MEAN,
                                           QUIREN_QUANTIZE,
                                           QUIREN_DEQUANTIZE};

// Operations that the compiler can merge if the second one reads the result of the first one. Drawn
// by themselves, they would rarely follow each other.
constexpr struct {
  int32_t first, second;
} kMergedOperations[] = {
    {QUIREN_PAD, QUIREN_CONV_2D},         {QUIREN_PAD, QUIREN_DEPTHWISE_CONV_2D},
    {QUIREN_PAD, QUIREN_MAX_POOL_2D},     {QUIREN_CONV_2D, QUIREN_ADD},
    {QUIREN_CONV_2D, QUIREN_SUB},         {QUIREN_CONV_2D, QUIREN_QUANTIZE},
    {QUIREN_RELU, QUIREN_QUANTIZE},       {QUIREN_MAXIMUM, QUIREN_QUANTIZE},
    {QUIREN_TRANSPOSE, QUIREN_TRANSPOSE}, {QUIREN_TRANSPOSE, QUIREN_RESHAPE},
    {QUIREN_QUANTIZE, QUIREN_QUANTIZE},   {QUIREN_DEQUANTIZE, QUIREN_QUANTIZE}};

// Returns all operations but IF and WHILE.
const std::vector<RandomOperation>& GetOperations() {
  static const std::vector<RandomOperation> all = [] {
    std::vector<RandomOperation> operations;
    for (const auto family : {GetRandomArithmetic(), GetRandomConvolutions(), GetRandomDetections(),
                              GetRandomImages(), GetRandomShapes()}) {
      operations.insert(operations.end(), family.begin(), family.end());
    }
    return operations;
  }();
  return all;
}

// Returns any operation but IF and WHILE.
const RandomOperation& DrawOperation(Draft& draft) {
  const std::vector<RandomOperation>& all = GetOperations();
  std::vector<int32_t> merged;  // with the last operation
  for (const auto& [first, second] : kMergedOperations) {
    if (first == draft.GetLastOperation()) merged.push_back(second);
  }
  if (!merged.empty() && draft.IsOneIn(3)) {
    return *std::ranges::find(all, draft.Choose(merged), &RandomOperation::type);
  }
  if (!draft.IsOneIn(3)) return all[draft.DrawNumber(0, all.size() - 1)];
  const int32_t type = kFrequentOperations[draft.DrawNumber(0, std::size(kFrequentOperations) - 1)];
  return *std::ranges::find(all, type, &RandomOperation::type);
}

// Adds this operation. Returns false, and changes nothing, if it doesn't suit the tensors that
// there are, or a new input of the network.
bool TryOperation(Draft& draft, const RandomOperation& operation, bool canAddInput) {
  // An operation that doesn't suit a tensor may leave operands behind, so try it on a copy.
  Draft attempt = draft;
  std::optional<uint32_t> x = attempt.FindTensor(operation.needs);
  if (!x && canAddInput) x = attempt.AddInputFor(operation.needs);
  if (!x) return false;
  attempt.SetOperation({.type = operation.type, .name = operation.name});
  operation.add(attempt, *x);
  if (attempt.CountOperations() == draft.CountOperations()) return false;
  draft = std::move(attempt);
  return true;
}

// Adds an operation that reads a tensor of the network, or sometimes a new one.
void AddOperation(Draft& draft) {
  constexpr int32_t kOperationsPerDecision = 16;
  if (draft.depth > 0 && draft.IsOneIn(kOperationsPerDecision)) {
    return draft.IsOneIn(2) ? AddBranch(draft) : AddLoop(draft);
  }
  const bool isFirst = draft.CountOperations() == 0;
  for (;;) {
    const RandomOperation& operation = DrawOperation(draft);
    // The first operation can try several new tensors until one suits it.
    constexpr int kMaxAttempts = 10;
    for (int attempts = isFirst ? kMaxAttempts : 1; attempts > 0; --attempts) {
      if (TryOperation(draft, operation, /*canAddInput=*/isFirst || draft.IsOneIn(20))) return;
    }
  }
}

// ---- Chains of operations

// What published networks consist of. Each operation normally reads the result of the one before.
constexpr std::string_view kChains[] = {
    // Image classification.
    "CONV_2D DEPTHWISE_CONV_2D CONV_2D ADD",
    "CONV_2D CONV_2D ADD MAX_POOL_2D",
    "CONV_2D MEAN CONV_2D RELU CONV_2D LOGISTIC MUL",
    "GROUPED_CONV_2D CHANNEL_SHUFFLE DEPTHWISE_CONV_2D CONCATENATION",
    "AVERAGE_POOL_2D RESHAPE FULLY_CONNECTED SOFTMAX",
    // Vision transformers.
    "CONV_2D RESHAPE TRANSPOSE FULLY_CONNECTED TRANSPOSE ADD",
    "FULLY_CONNECTED SPLIT RESHAPE TRANSPOSE SOFTMAX MUL",
    // Segmentation, and other decoders.
    "CONV_2D DEPTHWISE_CONV_2D SPACE_TO_BATCH_ND CONV_2D BATCH_TO_SPACE_ND",
    "CONV_2D RESIZE_BILINEAR DEPTHWISE_CONV_2D CONV_2D RESIZE_BILINEAR CONCATENATION",
    "DEPTHWISE_CONV_2D CONV_2D RESIZE_BILINEAR CONV_2D RESIZE_BILINEAR TRANSPOSE_CONV_2D",
    "CONV_2D RESIZE_NEAREST_NEIGHBOR CONCATENATION CONV_2D",
    "CONV_2D TRANSPOSE_CONV_2D CONCATENATION CONV_2D",
    "CONV_2D RESIZE_BILINEAR TRANSPOSE_CONV_2D AVERAGE_POOL_2D",
    "CONV_2D DEPTH_TO_SPACE ADD",
    // Detection.
    "CONV_2D RESHAPE CONCATENATION STRIDED_SLICE TRANSPOSE LOGISTIC",
    "CONV_2D RESHAPE SLICE SOFTMAX",
    // Videos.
    "VYKEXT_CONV_3D VYKEXT_CONV_3D ADD VYKEXT_MAX_POOL_3D",
};

// Returns the operation with this name, which must be one of kChains.
const RandomOperation& FindOperation(std::string_view name) {
  return *std::ranges::find_if(GetOperations(), [&](const RandomOperation& operation) {
    return name == (*operation.name ? operation.name : GetOperationName(operation.type));
  });
}

// Adds the operations of a chain, but leaves out those that suit no tensor.
void AddChain(Draft& draft) {
  const size_t chain = draft.DrawNumber(0, std::size(kChains) - 1);
  std::istringstream names{std::string(kChains[chain])};
  for (std::string name; names >> name;) {
    constexpr int kMaxAttempts = 4;
    for (int attempts = 0; attempts < kMaxAttempts; ++attempts) {
      const bool isFirst = draft.CountOperations() == 0;
      if (TryOperation(draft, FindOperation(name), /*canAddInput=*/isFirst)) break;
    }
  }
}

// Returns the outputs of the network: normally all results that no operation reads.
std::vector<uint32_t> DrawOutputs(Draft& draft) {
  std::vector<uint32_t> outputs = draft.GetResults(/*areRead=*/false);
  if (outputs.size() > 1 && draft.IsOneIn(8)) outputs.pop_back();
  for (const uint32_t result : draft.GetResults(/*areRead=*/true)) {
    if (draft.IsOneIn(6)) outputs.push_back(result);
  }
  if (draft.IsOneIn(20)) outputs.push_back(draft.Choose(outputs));
  if (draft.IsOneIn(20)) outputs.push_back(draft.Choose(draft.GetAllInputs()));
  for (size_t i = 1; i < outputs.size(); ++i) {
    if (draft.IsOneIn(3)) std::swap(outputs[i], outputs[draft.DrawNumber(0, i)]);
  }
  return outputs;
}

// Chooses the inputs and outputs of the network.
Network Finish(Draft& draft) {
  // Sometimes, there are inputs that no operation reads.
  std::vector<uint32_t> inputs = draft.GetInputs(/*areRead=*/true);
  const std::vector<uint32_t> outputs = DrawOutputs(draft);
  for (const uint32_t input : draft.GetInputs(/*areRead=*/false)) {
    if (inputs.empty() || std::ranges::count(outputs, input) || draft.IsOneIn(8)) {
      inputs.push_back(input);
    }
  }
  return draft.Finish(inputs, outputs);
}

}  // namespace

Network DrawNetwork(uint32_t seed) {
  std::mt19937 random(seed);
  // The type of most tensors. Frequent types are listed several times.
  constexpr int32_t kFloat = QUIREN_TENSOR_FLOAT32, kHalf = QUIREN_TENSOR_FLOAT16,
                    kUnsigned = QUIREN_TENSOR_QUANT8_ASYMM,
                    kSigned = QUIREN_TENSOR_QUANT8_ASYMM_SIGNED,
                    kSymmetric = QUIREN_TENSOR_QUANT8_SYMM, k16Bit = QUIREN_TENSOR_QUANT16_SYMM;
  constexpr int32_t kTypes[] = {kFloat,
                                kFloat,
                                kFloat,
                                kFloat,
                                kFloat,
                                kHalf,
                                kHalf,
                                kUnsigned,
                                kUnsigned,
                                kUnsigned,
                                kUnsigned,
                                kSigned,
                                kSigned,
                                k16Bit,
                                k16Bit,
                                kSymmetric,
                                QUIREN_TENSOR_INT32,
                                QUIREN_TENSOR_BOOL8};
  const int32_t type = kTypes[random() % std::size(kTypes)];
  const bool isRelaxed = random() % 8 != 0;
  constexpr int32_t kDepth = 2;  // a branch within a loop, for instance
  Draft draft(random, type, isRelaxed, kDepth);
  for (int32_t i = draft.Choose({1, 1, 2, 2, 3, 3, 4, 6}); i > 0; --i) AddOperation(draft);

  return Finish(draft);
}

Network DrawLargeNetwork(uint32_t seed) {
  std::mt19937 random(seed);
  constexpr int32_t kTypes[] = {
      QUIREN_TENSOR_QUANT8_ASYMM, QUIREN_TENSOR_QUANT8_ASYMM, QUIREN_TENSOR_QUANT8_ASYMM_SIGNED,
      QUIREN_TENSOR_FLOAT16,      QUIREN_TENSOR_FLOAT16,      QUIREN_TENSOR_QUANT16_SYMM};
  Draft draft(random, kTypes[random() % std::size(kTypes)], /*isRelaxed=*/true, /*depth=*/0);
  draft.isLarge = true;
  for (int32_t i = draft.DrawNumber(1, 3); i > 0 || draft.CountOperations() == 0; --i) {
    draft.IsOneIn(3) ? AddOperation(draft) : AddChain(draft);
  }
  return Finish(draft);
}

}  // namespace quiren::test
