#pragma once

#include <fmt/ranges.h>

#include <array>
#include <cmath>
#include <random>

#include "qir/Float16.h"
#include "tests/api/SmallModels.h"
#include "tests/support/ZunaGraph.h"

// Random networks, described through the C interface. There are two kinds:
//
// - With depth 0, the batch can be dynamic. The batch is the first dimension of each tensor, the
//   number of images. A dynamic one is only known when the network runs.
// - With another depth, they have branches and loops, which are called decisions here. The models
//   of branches, conditions and loop bodies are called parts. They are random networks, too.
//
//   RandomModel network(seed);
//   if (!network.KeepSupported()) continue;
//   const ModelPtr model = network.MakeModel(/*batch=*/0);
//   const CompilationPtr compilation = Create(model);
//   QuirenCompilation_finish(compilation.get());
//   const auto outputs = network.Infer(Start(compilation), /*batch=*/8);

namespace quiren::test {

class RandomModel {
 public:
  using Extents = std::vector<uint32_t>;

  // `depth` is how deep decisions can be nested. With 0, there are none.
  explicit RandomModel(uint32_t seed, uint32_t depth = 0)
      : draw_{std::mt19937(seed)}, depth_(depth) {
    if (depth != 0) {
      float_ =
          kTypes[seed % 5] == QUIREN_TENSOR_FLOAT16 ? QUIREN_TENSOR_FLOAT16 : QUIREN_TENSOR_FLOAT32;
    }
    // Add the first tensor, which is an input. Most often, it is a batch of images, with 4
    // dimensions, whose height and width are seldom above 6.
    const uint32_t rank = draw_(0, 3) ? 4 : draw_(2, 3);
    Extents dims = {kBatch};
    while (dims.size() < rank) dims.push_back(draw_(1, draw_(0, 9) ? 6 : 70));
    dims.back() = DrawChannels();
    tensors_.push_back(AddTensor(kTypes[seed % 5], dims));

    AddOperations(draw_(1, 6));
  }

  // Returns the network as a model, with a dynamic batch if `batch` is 0. The network must outlive
  // the model, which refers to its constants.
  ModelPtr MakeModel(uint32_t batch, bool isRelaxed = true) const {
    QuirenModel* model = nullptr;
    QuirenModel_create(&model);
    for (uint32_t i = 0; i < operands_.size(); ++i) {
      const std::vector<uint8_t>& value = operands_[i].value;
      const Type type(operands_[i], batch);
      EXPECT_EQ(QuirenModel_addOperand(model, &type.type), 0);
      if (const auto& part = operands_[i].model) {
        auto& partModel = part->models_[batch];
        if (!partModel) partModel = part->MakeModel(batch);
        EXPECT_EQ(QuirenModel_setOperandValueFromModel(model, i, partModel.get()), 0);
      }
      if (value.empty()) continue;
      EXPECT_EQ(QuirenModel_setOperandValue(model, i, value.data(), value.size()), 0);
    }
    for (const Operation& operation : operations_) {
      EXPECT_EQ(QuirenModel_addOperation(model, operation.type, operation.inputs.size(),
                                         operation.inputs.data(), operation.outputs.size(),
                                         operation.outputs.data()),
                0);
    }
    const Ends ends = FindEnds();
    EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(model, ends.inputs.size(), ends.inputs.data(),
                                                   ends.outputs.size(), ends.outputs.data()),
              0);
    QuirenModel_relaxComputationFloat32toFloat16(model, isRelaxed);
    EXPECT_EQ(QuirenModel_finish(model), 0);
    return ModelPtr(model);
  }

  // Leaves out the operations that the machine doesn't support. Their results become inputs, if
  // other operations read them. Returns false if no operation is left.
  bool KeepSupported(uint32_t batch = 0) {
    while (!operations_.empty()) {
      const auto isSupported = std::make_unique<bool[]>(operations_.size());
      EXPECT_EQ(QuirenModel_getSupportedOperations(MakeModel(batch).get(), isSupported.get(),
                                                   operations_.size()),
                0);
      std::vector<Operation> kept;
      for (size_t i = 0; i < operations_.size(); ++i) {
        if (isSupported[i]) kept.push_back(operations_[i]);
      }
      if (kept.size() == operations_.size()) return true;
      operations_ = std::move(kept);
    }
    return false;
  }

  bool HasDecisions() const { return std::ranges::any_of(operations_, IsDecision); }

  // Returns random inputs.
  Buffers MakeInputs(uint32_t batch, uint32_t seed) const {
    Buffers inputs;
    std::minstd_rand random(seed);
    for (const uint32_t i : FindEnds().inputs) {
      inputs.push_back(Store(operands_[i].type, Count(Type(operands_[i], batch).dims),
                             [&] { return float(random() % 2049) / 1024 - 1; }));
    }
    return inputs;
  }

  // Runs the network, and returns its outputs, or std::nullopt if it fails. Without `inputs`, they
  // are random, but always the same for the same batch.
  std::optional<Buffers> Infer(const ExecutionPtr& execution, uint32_t batch) const {
    return Infer(execution, batch, MakeInputs(batch, batch));
  }
  std::optional<Buffers> Infer(const ExecutionPtr& execution, uint32_t batch,
                               const Buffers& inputs) const {
    const Ends ends = FindEnds();
    Buffers outputs;
    for (size_t i = 0; i < inputs.size(); ++i) {
      const Type type(operands_[ends.inputs[i]], batch);
      if (QuirenExecution_setInput(execution.get(), i, &type.type, inputs[i].data(),
                                   inputs[i].size()) != 0) {
        return std::nullopt;
      }
    }
    for (const uint32_t i : ends.outputs) {
      const Type type(operands_[i], batch);
      constexpr uint8_t kUnwritten = 9;
      outputs.emplace_back(Count(type.dims) * GetSize(operands_[i].type), kUnwritten);
      if (QuirenExecution_setOutput(execution.get(), outputs.size() - 1, &type.type,
                                    outputs.back().data(), outputs.back().size()) != 0) {
        return std::nullopt;
      }
    }
    if (QuirenExecution_compute(execution.get()) != 0) return std::nullopt;

    // The interface must know the dimensions now, even if the batch is dynamic.
    for (size_t i = 0; i < outputs.size(); ++i) {
      const Type type(operands_[ends.outputs[i]], batch);
      Extents dims(type.dims.size());
      EXPECT_EQ(QuirenExecution_getOutputOperandDimensions(execution.get(), i, dims.data()), 0);
      EXPECT_EQ(dims, type.dims);
    }
    return outputs;
  }

  // Returns the same outputs as Infer, but takes the decisions itself. The operations between them
  // run as a network without decisions.
  Buffers InferInParts(uint32_t batch, const Buffers& inputs, bool isRelaxed) const {
    const Ends ends = FindEnds();
    // The value of each operand, as far as it is known.
    Buffers values;
    for (const Operand& operand : operands_) {
      values.push_back(operand.value);
      if (operand.value.empty()) {
        values.back().resize(Count(Type(operand, batch).dims) * GetSize(operand.type));
      }
    }
    for (size_t i = 0; i < inputs.size(); ++i) values[ends.inputs[i]] = inputs[i];

    const std::vector<Operation> operations = FindNeeded(ends.outputs);
    auto& rest = rests_[{batch, isRelaxed}];
    if (!rest) rest = std::make_shared<Rest>(LeaveOutDecisions(operations), batch, isRelaxed);

    // Computes all operations but the decisions. Those that depend on a later decision get wrong
    // values now, and the right ones next time.
    const auto computeRest = [&] {
      const Ends& restEnds = rest->network->ends_;
      if (restEnds.outputs.empty()) return;
      const auto outputs =
          rest->network->Infer(rest->execution, batch, Take(values, restEnds.inputs));
      ASSERT_TRUE(outputs) << rest->network->Print();
      Put(*outputs, restEnds.outputs, values);
    };

    for (const Operation& operation : operations) {
      if (!IsDecision(operation)) continue;
      computeRest();
      Put(Decide(operation, batch, values, isRelaxed), operation.outputs, values);
    }
    computeRest();
    return Take(values, ends.outputs);
  }

  // Returns a line for each operation, for messages.
  std::string Print() const {
    std::string text;
    const auto print = [&](uint32_t i) {
      const Operand& operand = operands_[i];
      text += fmt::format(" {}{}:{}[{}]", operand.value.empty() ? "x" : "c", i, operand.type,
                          fmt::join(operand.dims, " "));
      if (operand.dims.empty() && operand.type == QUIREN_INT32) {
        text += fmt::format("={}", reinterpret_cast<const int32_t&>(operand.value[0]));
      }
      if (operand.model) text += " {\n" + operand.model->Print() + "}";
    };
    for (const Operation& operation : operations_) {
      text += fmt::format("{}:", operation.type);
      for (const uint32_t input : operation.inputs) print(input);
      text += " ->";
      for (const uint32_t output : operation.outputs) print(output);
      text += '\n';
    }
    if (!ends_.outputs.empty()) {
      text += fmt::format("inputs {}, outputs {}\n", fmt::join(ends_.inputs, " "),
                          fmt::join(ends_.outputs, " "));
    }
    return text;
  }

 private:
  static constexpr uint32_t kBatch = 0;  // stands for the batch in a list of dimensions
  static constexpr int32_t kTypes[] = {QUIREN_TENSOR_QUANT8_ASYMM, QUIREN_TENSOR_FLOAT32,
                                       QUIREN_TENSOR_FLOAT16, QUIREN_TENSOR_QUANT8_ASYMM_SIGNED,
                                       QUIREN_TENSOR_QUANT8_ASYMM};

  struct Operand {
    int32_t type;
    Extents dims;
    float scale = 0;
    int32_t zeroPoint = 0;
    std::vector<uint8_t> value = {};                // of a constant
    std::shared_ptr<const RandomModel> model = {};  // of a QUIREN_SUBGRAPH: the part it refers to

    bool IsLike(const Operand& other) const {
      return type == other.type && dims == other.dims && scale == other.scale &&
             zeroPoint == other.zeroPoint;
    }
  };
  struct Operation {
    int32_t type;
    std::vector<uint32_t> inputs, outputs;
  };
  // The inputs and outputs of a network.
  struct Ends {
    std::vector<uint32_t> inputs, outputs;
  };

  // The interface's description of an operand, for a given batch.
  struct Type {
    Type(const Operand& operand, uint32_t batch) : dims(operand.dims) {
      if (!dims.empty() && dims[0] == kBatch) dims[0] = batch;
      type = {operand.type, uint32_t(dims.size()), dims.data(), operand.scale, operand.zeroPoint};
    }
    Type(const Type&) = delete;

    Extents dims;
    QuirenOperandType type;
  };

  static size_t Count(const Extents& dims) {
    size_t count = 1;
    for (const uint32_t extent : dims) count *= extent;
    return count;
  }
  // Returns the bytes of an element.
  static size_t GetSize(int32_t type) {
    if (type == QUIREN_TENSOR_FLOAT16) return 2;
    return IsByte(type) || type == QUIREN_TENSOR_BOOL8 ? 1 : 4;
  }
  static bool IsByte(int32_t type) {
    return type == QUIREN_TENSOR_QUANT8_ASYMM || type == QUIREN_TENSOR_QUANT8_ASYMM_SIGNED;
  }
  // Returns `count` numbers from -1 to 1 as elements of this type. `getNumber` returns the next
  // one. Integer types get larger numbers, and 8-bit types their whole range.
  template <typename F>
  static std::vector<uint8_t> Store(int32_t type, size_t count, F getNumber) {
    const size_t size = GetSize(type);
    std::vector<uint8_t> bytes(count * size);
    for (size_t i = 0; i < count; ++i) {
      const float number = getNumber();
      uint32_t stored = std::bit_cast<uint32_t>(number);
      if (type == QUIREN_TENSOR_FLOAT16) stored = Float16::FromFloat(number);
      if (type == QUIREN_TENSOR_INT32) stored = int32_t(number * 1000);
      if (IsByte(type)) stored = int32_t(number * 127);
      if (type == QUIREN_TENSOR_BOOL8) stored = number > 0;
      std::memcpy(&bytes[i * size], &stored, size);
    }
    return bytes;
  }

  // The operations of a network without its decisions, compiled.
  struct Rest {
    Rest(const RandomModel& rest, uint32_t batch, bool isRelaxed)
        : network(std::make_unique<RandomModel>(rest)) {
      if (rest.ends_.outputs.empty()) return;
      model = rest.MakeModel(batch, isRelaxed);
      compilation = Create(model);
      EXPECT_EQ(QuirenCompilation_finish(compilation.get()), 0) << rest.Print();
      execution = Start(compilation);
    }
    std::unique_ptr<RandomModel> network;
    ModelPtr model;
    CompilationPtr compilation;
    ExecutionPtr execution;
  };

  static bool IsDecision(const Operation& operation) {
    return operation.type == QUIREN_IF || operation.type == QUIREN_WHILE;
  }

  // Take returns the values of some operands, and Put sets them.
  static Buffers Take(const Buffers& values, const std::vector<uint32_t>& operands) {
    Buffers taken;
    for (const uint32_t operand : operands) taken.push_back(values[operand]);
    return taken;
  }
  static void Put(const Buffers& newValues, const std::vector<uint32_t>& operands,
                  Buffers& values) {
    for (size_t i = 0; i < operands.size(); ++i) values[operands[i]] = newValues[i];
  }

  // Returns the results of a branch or loop. `values` has the value of each operand.
  Buffers Decide(const Operation& operation, uint32_t batch, const Buffers& values,
                 bool isRelaxed) const {
    const std::vector<uint32_t>& inputs = operation.inputs;
    const auto infer = [&](size_t model, const Buffers& state) {
      return operands_[inputs[model]].model->InferInParts(batch, state, isRelaxed);
    };
    // A loop has a condition and a body before its state, and a branch a flag and two models.
    const bool loops = operation.type == QUIREN_WHILE;
    Buffers state = Take(values, {inputs.begin() + (loops ? 2 : 3), inputs.end()});
    if (!loops) return infer(values[inputs[0]][0] ? 1 : 2, state);
    while (infer(0, state)[0][0]) std::ranges::copy(infer(1, state), state.begin());
    return state;
  }

  // Returns the operations that these results depend on. The others needn't be supported by any
  // target.
  std::vector<Operation> FindNeeded(const std::vector<uint32_t>& results) const {
    std::vector<bool> isNeeded(operands_.size());
    for (const uint32_t result : results) isNeeded[result] = true;
    std::vector<Operation> needed;
    for (size_t i = operations_.size(); i-- > 0;) {
      const Operation& operation = operations_[i];
      if (!std::ranges::any_of(operation.outputs, [&](uint32_t x) { return isNeeded[x]; }))
        continue;
      for (const uint32_t input : operation.inputs) isNeeded[input] = true;
      needed.insert(needed.begin(), operation);
    }
    return needed;
  }

  // Returns a network of these operations without the decisions. The results of decisions become
  // inputs, and their operands become outputs.
  RandomModel LeaveOutDecisions(const std::vector<Operation>& operations) const {
    std::vector<uint32_t> results = FindEnds().outputs;
    RandomModel rest = *this;
    rest.operations_.clear();
    rest.ends_ = {};
    for (const Operation& operation : operations) {
      if (IsDecision(operation)) {
        results.insert(results.end(), operation.inputs.begin(), operation.inputs.end());
      } else {
        rest.operations_.push_back(operation);
      }
    }
    rest.ends_.inputs = rest.FindEnds().inputs;
    for (const Operation& operation : rest.operations_) {
      const uint32_t output = operation.outputs[0];
      if (std::ranges::count(results, output)) rest.ends_.outputs.push_back(output);
    }
    return rest;
  }

  // Returns the inputs of the network, which no operation computes, and its outputs, which none
  // reads. If `ends_` has fixed ones, returns these.
  Ends FindEnds() const {
    if (!ends_.outputs.empty()) return ends_;
    std::vector<bool> isRead(operands_.size()), isComputed(operands_.size());
    for (const Operation& operation : operations_) {
      for (const uint32_t input : operation.inputs) isRead[input] = true;
      for (const uint32_t output : operation.outputs) isComputed[output] = true;
    }
    Ends ends;
    for (uint32_t i = 0; i < operands_.size(); ++i) {
      if (isRead[i] && !isComputed[i] && operands_[i].value.empty() && !operands_[i].model) {
        ends.inputs.push_back(i);
      }
      if (isComputed[i] && !isRead[i]) ends.outputs.push_back(i);
    }
    return ends;
  }

  uint32_t DrawChannels() {
    constexpr uint32_t kChannels[] = {1, 1, 2, 3, 4, 5, 8, 12, 16, 16, 20, 32, 48};
    return kChannels[draw_(0, std::size(kChannels) - 1)];
  }
  // Returns a type of floats.
  int32_t DrawFloat() {
    if (float_ != 0) return float_;
    return draw_(0, 1) ? QUIREN_TENSOR_FLOAT32 : QUIREN_TENSOR_FLOAT16;
  }
  // The functions that add an operand return its index.
  uint32_t AddTensor(int32_t type, const Extents& dims) {
    Operand operand{type, dims};
    if (IsByte(type)) {
      operand.scale = 1.0f / (64 << draw_(0, 1));
      operand.zeroPoint = type == QUIREN_TENSOR_QUANT8_ASYMM ? 120 : -5;
    }
    operands_.push_back(operand);
    return operands_.size() - 1;
  }
  uint32_t AddConstant(int32_t type, const Extents& dims, float range = 1) {
    const uint32_t constant = AddTensor(type, dims);
    operands_[constant].value =
        Store(type, Count(dims), [&] { return range * (float(draw_(0, 2048)) / 1024 - 1); });
    return constant;
  }
  uint32_t AddNumber(int32_t value) {
    Operand operand{QUIREN_INT32, {}};
    operand.value.resize(sizeof value);
    std::memcpy(operand.value.data(), &value, sizeof value);
    operands_.push_back(operand);
    return operands_.size() - 1;
  }
  // Adds a scalar that is false.
  uint32_t AddNo() {
    operands_.push_back({.type = QUIREN_BOOL, .dims = {}, .value = {0}});
    return operands_.size() - 1;
  }
  // Adds an operation, whose output has these dimensions and the type of its first input.
  void Add(int32_t type, std::vector<uint32_t> inputs, const Extents& dims) {
    const int32_t outputType = operands_[inputs[0]].type;
    AddAs(outputType, type, std::move(inputs), dims);
  }
  void AddAs(int32_t outputType, int32_t type, std::vector<uint32_t> inputs, const Extents& dims) {
    const uint32_t output = AddTensor(outputType, dims);
    operations_.push_back({type, std::move(inputs), {output}});
    tensors_.push_back(output);
  }

  // Returns a tensor for the next operation to read: most often the last one.
  uint32_t PickTensor() {
    return tensors_[draw_(0, 2) ? tensors_.size() - 1 : draw_(0, tensors_.size() - 1)];
  }
  void AddOperations(uint32_t count) {
    for (; count != 0; --count) {
      const uint32_t x = PickTensor();
      if (depth_ != 0 && draw_(0, 2) == 0) {
        AddDecision(x);
      } else {
        AddOperation(draw_(0, 11), x);
      }
    }
  }

  // Makes a part. `places` are indexes of inputs: for each, there is an output of the same type,
  // which can take the input's place in the next round of a loop. Without `places`, the part is a
  // condition, which has a flag as its output.
  RandomModel(uint32_t seed, uint32_t depth, int32_t floatType, std::vector<Operand> inputs,
              const std::vector<uint32_t>& places)
      : draw_{std::mt19937(seed)}, depth_(depth), float_(floatType), operands_(std::move(inputs)) {
    for (uint32_t i = 0; i < operands_.size(); ++i) {
      ends_.inputs.push_back(i);
      if (IsData(operands_[i])) tensors_.push_back(i);
    }
    std::vector<uint32_t> outputs;
    if (places.empty()) outputs = {IsFlag(operands_[0]) ? 0 : AddComparison(0)};
    for (const uint32_t place : places) {
      outputs.push_back(IsFlag(operands_[place])   ? place
                        : IsData(operands_[place]) ? AddLike(place)
                                                   : AddStep(place));
    }
    ends_.outputs = std::move(outputs);
  }

  // A part has three kinds of inputs: data, flags, and single numbers, which loops count with.
  static bool IsFlag(const Operand& operand) { return operand.type == QUIREN_TENSOR_BOOL8; }
  static bool IsData(const Operand& operand) { return operand.dims.size() > 1; }

  // Adds a flag that tells whether a number is below a limit. With AddStep, the number reaches the
  // limit in a few rounds.
  uint32_t AddComparison(uint32_t number) {
    const uint32_t limit = operands_.size();
    operands_.push_back(operands_[number]);
    operands_[limit].value =
        Store(operands_[limit].type, 1, [&] { return float(draw_(0, 1000)) / 1000; });
    const uint32_t flag = AddTensor(QUIREN_TENSOR_BOOL8, {1});
    operations_.push_back({QUIREN_LESS, {number, limit}, {flag}});
    return flag;
  }
  // Adds the number for the next round, which is larger.
  uint32_t AddStep(uint32_t number) {
    const int32_t type = operands_[number].type;
    const uint32_t step = AddTensor(type, {1});
    operands_[step].value = Store(type, 1, [] { return 0.5f; });
    if (IsByte(type)) operands_[step].zeroPoint = 0;
    const uint32_t unfused = AddNumber(QUIREN_FUSED_NONE);
    operands_.push_back(operands_[number]);
    operations_.push_back({QUIREN_ADD, {number, step, unfused}, {uint32_t(operands_.size() - 1)}});
    return operands_.size() - 1;
  }

  // Returns a random tensor with the dimensions, type and scale of `operand`, which can be that
  // one.
  uint32_t PickLike(uint32_t operand) {
    std::vector<uint32_t> like = {operand};
    for (const uint32_t tensor : tensors_) {
      if (operands_[tensor].IsLike(operands_[operand])) like.push_back(tensor);
    }
    return like[draw_(0, like.size() - 1)];
  }

  // Returns an output that fits the input `place`. It is the result of new operations, or sometimes
  // an input that the part only passes on.
  uint32_t AddLike(uint32_t place) {
    AddOperations(draw_(0, 2));
    std::vector<uint32_t> similar;
    for (const uint32_t tensor : tensors_) {
      if (operands_[tensor].type == operands_[place].type &&
          operands_[tensor].dims == operands_[place].dims) {
        similar.push_back(tensor);
      }
    }
    if (draw_(0, 2) == 0) return PickLike(place);
    const uint32_t x = similar[draw_(0, 2) ? similar.size() - 1 : draw_(0, similar.size() - 1)];
    Add(draw_(0, 1) ? QUIREN_RELU : QUIREN_RELU6, {x}, operands_[x].dims);
    operands_.back() = operands_[place];
    return tensors_.back();
  }

  bool IsPart() const { return !ends_.inputs.empty(); }

  // Returns a flag for a decision. It is an input, a constant, or the result of a comparison.
  uint32_t AddFlag() {
    enum { kConstant, kComparison, kOthers = 5 };
    const uint32_t source = draw_(0, kOthers);
    if (IsPart() && source != kConstant) {
      for (const uint32_t input : ends_.inputs) {
        if (IsFlag(operands_[input]) && draw_(0, 2)) return input;
      }
    }
    if (source == kComparison && !IsPart()) {
      return AddComparison(AddTensor(operands_[tensors_[0]].type, {1}));
    }
    const uint32_t flag = AddTensor(QUIREN_TENSOR_BOOL8, {1});
    if (source == kConstant || IsPart()) operands_[flag].value = {uint8_t(draw_(0, 1))};
    return flag;
  }

  // Returns the number that a loop begins to count with.
  uint32_t AddCounter() {
    const int32_t type = operands_[tensors_[0]].type;
    return IsPart() || draw_(0, 1) ? AddConstant(type, {1}) : AddTensor(type, {1});
  }

  // Adds a part with inputs like these operands.
  uint32_t AddModel(const std::vector<uint32_t>& inputs, const std::vector<uint32_t>& places) {
    std::vector<Operand> operands;
    for (const uint32_t i : inputs) {
      operands.push_back(operands_[i]);
      operands.back().value.clear();
    }
    operands_.push_back({.type = QUIREN_SUBGRAPH, .dims = {}});
    operands_.back().model.reset(
        new RandomModel(draw_.random(), depth_ - 1, float_, std::move(operands), places));
    return operands_.size() - 1;
  }

  // Adds an operation with a result for each of `like`, which has the type of that operand.
  void Add(Operation operation, const std::vector<uint32_t>& like) {
    for (const uint32_t operand : like) {
      Operand result = operands_[operand];
      result.value.clear();
      operation.outputs.push_back(operands_.size());
      if (IsData(result)) tensors_.push_back(operands_.size());
      operands_.push_back(std::move(result));
    }
    operations_.push_back(std::move(operation));
  }

  // Adds a branch or a loop that reads `x` and other operands.
  void AddDecision(uint32_t x) {
    std::vector<uint32_t> inputs = {x};
    std::vector<uint32_t> places;  // of the inputs that the parts have outputs for
    std::vector<uint32_t> types;   // the operands whose types the results have
    for (uint32_t i = draw_(0, 2); i != 0; --i) inputs.push_back(PickTensor());

    Operation operation = {draw_(0, 1) ? QUIREN_IF : QUIREN_WHILE, {}, {}};
    if (operation.type == QUIREN_IF) {
      for (uint32_t i = draw_(1, 3); i != 0; --i) {
        places.push_back(draw_(0, inputs.size() - 1));
        types.push_back(inputs[places.back()]);
      }
      if (draw_(0, 1)) inputs.push_back(AddFlag());
      const uint32_t flag = AddFlag();
      operation.inputs = {flag, AddModel(inputs, places), AddModel(inputs, places)};
    } else {
      std::vector<uint32_t> invariant;  // inputs that stay the same in each round
      if (draw_(0, 1)) {
        inputs.insert(inputs.begin(), AddCounter());
        places = {0};
      } else {
        // The loop runs a round for each flag up to the first one that isn't set: each round moves
        // the flags forward by one place. `invariant`, which is never set, follows the second flag,
        // so that the loop ends after two rounds at most.
        inputs.insert(inputs.begin(), {AddFlag(), AddFlag()});
        places = {1, uint32_t(inputs.size())};
        invariant = {AddTensor(QUIREN_TENSOR_BOOL8, {1})};
        operands_.back().value = {0};
      }
      for (uint32_t i = places.size(); i < inputs.size() && draw_(0, 3); ++i) places.push_back(i);
      types.assign(inputs.begin(), inputs.begin() + draw_(1, places.size()));
      inputs.insert(inputs.end(), invariant.begin(), invariant.end());
      operation.inputs = {AddModel(inputs, {}), AddModel(inputs, places)};
    }
    operation.inputs.insert(operation.inputs.end(), inputs.begin(), inputs.end());
    Add(operation, types);

    // Sometimes, a second decision has the same models.
    if (draw_(0, 2) != 0) return;
    for (uint32_t& input : operation.inputs) input = PickLike(input);
    Add(operation, types);
  }

  // Adds an operation that reads `x`. Adds none if it can't. `kind` is a number from 0 to 11 that
  // chooses the operation. Frequent operations have several numbers.
  void AddOperation(uint32_t kind, uint32_t x) {
    const Extents dims = operands_[x].dims;
    const int32_t type = operands_[x].type;
    // Adds the operand for a fused activation, which is most often QUIREN_FUSED_NONE.
    const auto fuse = [&] { return AddNumber(draw_(0, 2) ? 0 : draw_(1, 3)); };
    switch (kind) {
      case 0:
      case 1: {
        constexpr int32_t kFunctions[] = {QUIREN_RELU, QUIREN_RELU1,      QUIREN_RELU6,
                                          QUIREN_TANH, QUIREN_HARD_SWISH, QUIREN_LOGISTIC};
        return Add(kFunctions[draw_(0, 5)], {x}, dims);
      }
      case 2:
      case 3:
      case 4:
        return Combine(x, fuse());
      case 5: {
        const uint32_t inputs =
            draw_(0, 3) || IsPart() ? Count({dims.begin() + 1, dims.end()}) : dims.back();
        const uint32_t outputs = DrawChannels();
        return Add(QUIREN_FULLY_CONNECTED, Weigh(x, {outputs, inputs}, outputs, {fuse()}),
                   {kBatch, outputs});
      }
      case 6:
        if (type == QUIREN_TENSOR_FLOAT32 || type == QUIREN_TENSOR_FLOAT16) {
          if (draw_(0, 1)) return AddAs(DrawFloat(), QUIREN_CAST, {x}, dims);
          return AddAs(QUIREN_TENSOR_QUANT8_ASYMM, QUIREN_QUANTIZE, {x}, dims);
        }
        return AddAs(DrawFloat(), QUIREN_DEQUANTIZE, {x}, dims);
      case 7:
        if (draw_(0, 1)) return AddRareOperation(x);
        break;
      default:
        break;
    }

    // All others need an image, and most of them slide a window over it.
    if (dims.size() != 4) return;
    const uint32_t one = AddNumber(1), stride = AddNumber(draw_(1, 2));
    const bool isSame = draw_(0, 1);
    const uint32_t window = draw_(0, 1) ? 1 : draw_(1, 3);
    const uint32_t scheme = AddNumber(isSame ? QUIREN_PADDING_SAME : QUIREN_PADDING_VALID);
    Extents result = dims;
    const uint32_t step = reinterpret_cast<const int32_t&>(operands_[stride].value[0]);
    for (const size_t axis : {1, 2}) {
      if (!isSame && dims[axis] < window) return;
      result[axis] = (dims[axis] - (isSame ? 0 : window - 1) + step - 1) / step;
    }
    switch (kind) {
      case 8: {
        const uint32_t outputs = result[3] = DrawChannels();
        if (dims[3] % 2 == 0 && outputs % 2 == 0 && draw_(0, 3) == 0) {
          return Add(QUIREN_GROUPED_CONV_2D,
                     Weigh(x, {outputs, window, window, dims[3] / 2}, outputs,
                           {scheme, stride, stride, AddNumber(2), fuse(), AddNo()}),
                     result);
        }
        return Add(
            QUIREN_CONV_2D,
            Weigh(x, {outputs, window, window, dims[3]}, outputs, {scheme, stride, stride, fuse()}),
            result);
      }
      case 9:
        return Add(
            QUIREN_DEPTHWISE_CONV_2D,
            Weigh(x, {1, window, window, dims[3]}, dims[3], {scheme, stride, stride, one, fuse()}),
            result);
      case 10: {
        const uint32_t size = AddNumber(window);
        constexpr int32_t kPools[] = {QUIREN_MAX_POOL_2D, QUIREN_AVERAGE_POOL_2D,
                                      QUIREN_L2_POOL_2D};
        return Add(kPools[draw_(0, 2)], {x, scheme, stride, stride, size, size, fuse()}, result);
      }
      default:
        result = {kBatch, draw_(1, 2 * dims[1]), draw_(1, 2 * dims[2]), dims[3]};
        return Add(draw_(0, 1) ? QUIREN_RESIZE_BILINEAR : QUIREN_RESIZE_NEAREST_NEIGHBOR,
                   {x, AddNumber(result[2]), AddNumber(result[1]), AddNo()}, result);
    }
  }

  // Returns the operands of an operation with weights: the input, a filter with the dimensions
  // `dims`, a bias, and then `rest`.
  std::vector<uint32_t> Weigh(uint32_t x, const Extents& dims, uint32_t outputs,
                              const std::vector<uint32_t>& rest) {
    const int32_t type = operands_[x].type;
    const uint32_t filter =
        AddConstant(type, dims, IsByte(type) ? 1 : 2.0f / std::sqrt(float(Count(dims)) / outputs));
    const uint32_t bias = AddConstant(IsByte(type) ? QUIREN_TENSOR_INT32 : type, {outputs});
    if (IsByte(type)) {
      operands_[filter].scale = 1.0f / 512;
      operands_[bias].scale = operands_[x].scale * operands_[filter].scale;
    }
    std::vector<uint32_t> inputs = {x, filter, bias};
    inputs.insert(inputs.end(), rest.begin(), rest.end());
    return inputs;
  }

  // Combines `x` with a second operand, in either order. Its elements can be repeated along some
  // axes.
  void Combine(uint32_t x, uint32_t fuse) {
    const Extents dims = operands_[x].dims;
    const int32_t type = operands_[x].type;
    Extents other = dims;
    switch (draw_(0, 5)) {
      case 0:  // the same for each image of the batch
        other.erase(other.begin());
        break;
      case 1:  // a number for each channel
        other = {dims.back()};
        break;
      case 2:  // a single number
        other = {1};
        break;
      case 3:  // repeated along random axes
        for (size_t i = 0; i < other.size(); ++i) {
          if (draw_(0, 1)) other[i] = 1;
        }
        break;
      default:
        break;
    }
    if (IsPart() && other != dims && other[0] == kBatch) other[0] = 1;
    uint32_t y = x;
    if (other[0] != kBatch && (IsPart() || draw_(0, 1))) {
      y = AddConstant(type, other);
    } else if (!IsPart()) {
      y = AddTensor(type, other);
    }
    for (const uint32_t tensor : tensors_) {
      if (other == dims && operands_[tensor].dims == dims && operands_[tensor].type == type &&
          draw_(0, 1)) {
        y = tensor;
      }
    }
    constexpr int32_t kFunctions[] = {QUIREN_ADD, QUIREN_SUB, QUIREN_MUL, QUIREN_MAXIMUM,
                                      QUIREN_MINIMUM};
    const uint32_t function = draw_(0, 4);
    std::vector<uint32_t> inputs = {x, y};
    if (draw_(0, 1)) std::swap(inputs[0], inputs[1]);
    const bool canFuse = function < 3;  // QUIREN_MAXIMUM and QUIREN_MINIMUM have no such input
    if (canFuse) inputs.push_back(fuse);
    AddAs(type, kFunctions[function], inputs, dims);
  }

  // Adds an operation that few accelerators support with a dynamic batch.
  void AddRareOperation(uint32_t x) {
    const Extents dims = operands_[x].dims;
    const int32_t axis = dims.size() - 1;
    Extents result = dims;
    switch (draw_(0, 4)) {
      case 0: {
        result.back() *= 2;
        return Add(QUIREN_CONCATENATION, {x, x, AddNumber(axis)}, result);
      }
      case 1:
        return Add(QUIREN_ABS, {x}, dims);
      case 2:
        return Add(QUIREN_L2_NORMALIZATION, {x}, dims);
      case 3:
        return Add(QUIREN_PRELU, {x, AddConstant(operands_[x].type, {dims.back()})}, dims);
      default:
        return Add(QUIREN_EXP, {x}, dims);
    }
  }

  Picker draw_;  // draw_(low, high) returns a random number from `low` to `high`
  uint32_t depth_;
  // The only type of floats in the network, or 0 if it can have both. Networks with decisions have
  // one, since parts with inputs or outputs in half precision aren't relaxed.
  int32_t float_ = 0;
  std::vector<Operand> operands_;
  std::vector<Operation> operations_;
  std::vector<uint32_t> tensors_;  // that operations can read
  Ends ends_;                      // of a part or a Rest; empty for others
  // The models of a part, by their batch. They must exist as long as the models that refer to them.
  mutable std::map<uint32_t, std::shared_ptr<QuirenModel>> models_;
  // What InferInParts has compiled, by the batch and `isRelaxed`.
  mutable std::map<std::pair<uint32_t, bool>, std::shared_ptr<Rest>> rests_;
};

}  // namespace quiren::test
