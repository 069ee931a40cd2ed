#include "tests/api/ways/Workload.h"

#include <algorithm>

namespace quiren::test {
namespace {

using Indexes = std::vector<uint32_t>;  // of operands

// Returns the network with the first extent `newBatch` in all tensors whose first extent is
// `batch`. If `newBatch` is 0, this dimension becomes dynamic.
Network ReplaceBatch(Network network, uint32_t batch, uint32_t newBatch) {
  for (Operand& operand : network.operands) {
    if (operand.model) {
      operand.model = std::make_shared<Network>(ReplaceBatch(*operand.model, batch, newBatch));
    } else if (!operand.IsConstant() && !operand.dims.empty() && operand.dims[0] == batch) {
      operand.dims[0] = newBatch;
    }
  }
  return network;
}

// ---- Operands -----------------------------------------------------------------------------------

Operand WithoutValue(Operand operand) {
  operand.value.clear();
  return operand;
}

// Returns a constant of the operand's type and dimensions, whose bytes are all 0.
Operand MakeZeros(const Operand& operand) {
  Operand zeros = WithoutValue(operand);
  zeros.value.resize(CountBytes(zeros));
  return zeros;
}

// Returns a tensor with a single truth value. It is a constant if there is a `value`.
Operand MakeFlag(std::vector<uint8_t> value = {}) {
  return {.type = QUIREN_TENSOR_BOOL8, .dims = {1}, .value = std::move(value)};
}

// The following functions add operands to a network, and return their indexes.

uint32_t Add(Network& network, Operand operand) {
  network.operands.push_back(std::move(operand));
  return network.operands.size() - 1;
}

// Adds an operand that refers to another network, for an IF or a WHILE.
uint32_t AddModel(Network& network, Network model) {
  return Add(network,
             {.type = QUIREN_SUBGRAPH, .model = std::make_shared<Network>(std::move(model))});
}

// Adds copies of some operands of `source`, without their values.
Indexes AddCopies(Network& network, const Network& source, const Indexes& operands) {
  Indexes copies;
  for (const uint32_t operand : operands) {
    copies.push_back(Add(network, WithoutValue(source.operands[operand])));
  }
  return copies;
}

// Adds constants that have the types and dimensions of some operands of `source`.
Indexes AddZeros(Network& network, const Network& source, const Indexes& operands) {
  Indexes zeros;
  for (const uint32_t operand : operands) {
    zeros.push_back(Add(network, MakeZeros(source.operands[operand])));
  }
  return zeros;
}

// ---- Branches -----------------------------------------------------------------------------------

// Turns asymmetric Int8 operands with the zero point 0 into symmetric ones, which hold the same
// numbers. The tensors that an IF passes to a branch may differ from the branch's inputs in this.
void PreferSymmetricTypes(Network& network) {
  for (Operand& operand : network.operands) {
    if (operand.type == QUIREN_TENSOR_QUANT8_ASYMM_SIGNED && operand.zeroPoint == 0) {
      operand.type = QUIREN_TENSOR_QUANT8_SYMM;
    }
  }
}

// Makes the workload's network the first branch of an IF, which runs if the condition is true.
// `trueValue` is the value that the condition gets, as the first input of the new network.
//
// Both branches get the inputs of the workload, and as many tensors of zeros. The second branch is
// the same network, but reads the zeros, so that the outputs are wrong if it runs.
std::optional<Workload> MoveIntoBranch(const Workload& workload, const Operand& condition,
                                       const std::vector<uint8_t>& trueValue) {
  const Network& original = workload.network;
  // The inputs of an IF are tensors.
  for (const uint32_t input : original.inputs) {
    if (original.operands[input].dims.empty()) return {};
  }

  Network thenBranch = original;
  const Indexes unread = AddCopies(thenBranch, original, original.inputs);
  Network elseBranch = thenBranch;
  thenBranch.inputs = Join({original.inputs, unread});
  elseBranch.inputs = Join({unread, original.inputs});

  Network network;
  network.isRelaxed = original.isRelaxed;
  const uint32_t conditionIndex = Add(network, condition);
  const Indexes inputs = AddCopies(network, original, original.inputs);
  const Indexes zeros = AddZeros(network, original, original.inputs);
  network.inputs = Join({{conditionIndex}, inputs});
  network.outputs = AddCopies(network, original, original.outputs);
  PreferSymmetricTypes(network);
  const uint32_t thenModel = AddModel(network, std::move(thenBranch));
  const uint32_t elseModel = AddModel(network, std::move(elseBranch));
  network.operations = {
      {QUIREN_IF, Join({{conditionIndex, thenModel, elseModel}, inputs, zeros}), network.outputs}};

  Buffers buffers = workload.inputs;
  buffers.insert(buffers.begin(), trueValue);
  return Workload{std::move(network), std::move(buffers), workload.dynamicBatch};
}

// ---- Constants ----------------------------------------------------------------------------------

// Returns whether an operation reads the operand as an input that must always be a constant, such
// as a bias.
bool MustBeConstant(const Network& network, uint32_t operand) {
  constexpr size_t kFilter = 1, kBias = 2, kExponent = 1;
  constexpr struct {
    int32_t operation;
    size_t input;
  } kConstantInputs[] = {
      {QUIREN_CONV_2D, kBias},           {QUIREN_DEPTHWISE_CONV_2D, kBias},
      {QUIREN_GROUPED_CONV_2D, kBias},   {QUIREN_TRANSPOSE_CONV_2D, kFilter},
      {QUIREN_TRANSPOSE_CONV_2D, kBias}, {QUIREN_FULLY_CONNECTED, kBias},
      {QUIREN_POW, kExponent},
  };
  for (const Operation& operation : network.operations) {
    // Operations that are added by name may need any of their constants. The boxes that
    // VYKEXT_CROP_AND_RESIZE cuts out are an exception.
    if (operation.type == Operation::kExtension) {
      constexpr size_t kBoxes = 1;
      const auto input = std::ranges::find(operation.inputs, operand) - operation.inputs.begin();
      const bool areBoxes = operation.name == "VYKEXT_CROP_AND_RESIZE" && input == kBoxes;
      if (input != std::ssize(operation.inputs) && !areBoxes) return true;
    }
    for (const auto& [type, input] : kConstantInputs) {
      if (operation.type == type && input < operation.inputs.size() &&
          operation.inputs[input] == operand) {
        return true;
      }
    }
  }
  return false;
}

// Returns whether the operand is a constant tensor, such as a filter, that the network may also
// compute or get as an input. Integers are left alone: most are parameters, such as axes.
bool IsReplaceableConstant(const Network& network, uint32_t index) {
  const Operand& operand = network.operands[index];
  return !operand.value.empty() && !operand.dims.empty() && operand.type != QUIREN_TENSOR_INT32 &&
         !MustBeConstant(network, index);
}

}  // namespace

Network Workload::DescribeNetwork() const {
  return dynamicBatch ? ReplaceBatch(network, dynamicBatch, /*newBatch=*/0) : network;
}

Workload Workload::WithBatch(uint32_t batch) const {
  Workload other = {ReplaceBatch(network, dynamicBatch, batch), {}, /*dynamicBatch=*/batch};
  other.inputs = MakeInputs(other.network, /*seed=*/99);
  return other;
}

std::optional<Workload> MakeBatchDynamic(const Workload& workload) {
  constexpr uint32_t kLargestBatch = 255;  // that ZUNA can run if it is dynamic
  const Network& network = workload.network;
  // The first input with several dimensions tells the batch.
  for (const uint32_t input : network.inputs) {
    const Extents& dims = network.operands[input].dims;
    if (dims.size() < 2) continue;
    if (dims[0] > kLargestBatch) return {};
    return Workload{network, workload.inputs, /*dynamicBatch=*/dims[0]};
  }
  return {};
}

std::optional<Workload> MoveIntoBranch(const Workload& workload) {
  return MoveIntoBranch(workload, MakeFlag(), /*trueValue=*/{1});
}

std::optional<Workload> MoveIntoBranchOfInteger(const Workload& workload) {
  // The integer is 256, which is true although its lowest byte is 0.
  return MoveIntoBranch(workload, {.type = QUIREN_TENSOR_INT32, .dims = {1}},
                        /*trueValue=*/{0, 1, 0, 0});
}

std::optional<Workload> MoveIntoLoop(const Workload& workload) {
  const Network& original = workload.network;

  // The tensors that the WHILE passes from round to round are a flag that says whether to go on,
  // the outputs of the original network, a flag that is false, and the inputs.
  Network network;
  network.isRelaxed = original.isRelaxed;
  const uint32_t goOn = Add(network, MakeFlag({true}));
  const Indexes firstOutputs = AddZeros(network, original, original.outputs);
  const uint32_t stop = Add(network, MakeFlag({false}));
  network.inputs = AddCopies(network, original, original.inputs);
  const Indexes state = Join({{goOn}, firstOutputs, {stop}, network.inputs});

  // The condition returns the first flag.
  Network condition;
  condition.isRelaxed = original.isRelaxed;
  condition.inputs = AddCopies(condition, network, state);
  condition.outputs = {condition.inputs[0]};

  // The body replaces the first flag by the second one, so that the loop ends after one round.
  Network body = original;
  const uint32_t oldFlag = Add(body, MakeFlag()), newFlag = Add(body, MakeFlag());
  const Indexes oldOutputs = AddCopies(body, original, original.outputs);
  body.inputs = Join({{oldFlag}, oldOutputs, {newFlag}, original.inputs});
  body.outputs = Join({{newFlag}, original.outputs});

  const uint32_t conditionModel = AddModel(network, std::move(condition));
  const uint32_t bodyModel = AddModel(network, std::move(body));
  const uint32_t lastFlag = Add(network, MakeFlag());
  network.outputs = AddCopies(network, original, original.outputs);
  network.operations = {{QUIREN_WHILE, Join({{conditionModel, bodyModel}, state}),
                         Join({{lastFlag}, network.outputs})}};
  return Workload{std::move(network), workload.inputs, workload.dynamicBatch};
}

std::optional<Workload> ComputeConstants(const Workload& workload) {
  Workload rewritten = workload;
  Network& network = rewritten.network;
  std::vector<Operation> casts;
  for (uint32_t i = 0; i < workload.network.operands.size(); ++i) {
    const Operand& constant = workload.network.operands[i];
    if (constant.type != QUIREN_TENSOR_FLOAT32 || !IsReplaceableConstant(workload.network, i)) {
      continue;
    }
    Operand half = WithoutValue(constant);
    half.type = QUIREN_TENSOR_FLOAT16;
    const std::vector<float> numbers = Decode(constant, constant.value);
    half.value = Encode(half, numbers);
    if (Decode(half, half.value) != numbers) continue;
    network.operands[i].value.clear();
    casts.push_back({QUIREN_CAST, /*inputs=*/{Add(network, half)}, /*outputs=*/{i}});
  }
  if (casts.empty()) return {};
  network.operations.insert(network.operations.begin(), casts.begin(), casts.end());
  return rewritten;
}

std::optional<Workload> TurnConstantsIntoInputs(const Workload& workload) {
  Workload rewritten = workload;
  for (uint32_t i = 0; i < workload.network.operands.size(); ++i) {
    if (!IsReplaceableConstant(workload.network, i)) continue;
    rewritten.network.operands[i].value.clear();
    rewritten.network.inputs.push_back(i);
    rewritten.inputs.push_back(workload.network.operands[i].value);
  }
  if (rewritten.inputs.size() == workload.inputs.size()) return {};
  return rewritten;
}

std::optional<Workload> TurnInputIntoConstant(const Workload& workload) {
  if (workload.inputs.empty()) return {};
  const uint32_t input = workload.network.inputs.back();
  // An output can't be a constant.
  if (std::ranges::count(workload.network.outputs, input) != 0) return {};
  Workload rewritten = workload;
  rewritten.network.operands[input].value = workload.inputs.back();
  rewritten.network.inputs.pop_back();
  rewritten.inputs.pop_back();
  return rewritten;
}

}  // namespace quiren::test
