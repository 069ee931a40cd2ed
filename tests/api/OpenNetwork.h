/*
 * Draws a small random network from a seed, then turns it into models, trims it to what the
 * machine supports, runs it and prints it. The constructor fills `operands_` and `operations_`
 * through AddOperation, which hands each operation to Add or AddAs; these put its output into
 * `tensors_`, where later operations find their input. MakeModel and Infer both get the inputs and
 * outputs from FindEnds, so they agree on their order. KeepSupported changes the operations and
 * with them these ends, so it has to run before the MakeModel whose execution goes to Infer.
 */
#pragma once

#include <fmt/ranges.h>

#include <array>
#include <cmath>
#include <random>

#include "qir/Float16.h"
#include "tests/api/SmallModels.h"
#include "tests/support/ZunaGraph.h"

// Networks that nobody thought of, as callers describe them: tensors have two to four dimensions,
// and the first one, the batch, can stay open until they run.

namespace quiren::test {

class OpenNetwork {
 public:
  using Extents = std::vector<uint32_t>;

  // The same index can come up for two seeds in five, as unsigned bytes stand twice in `kTypes`.
  // The type is that of the first tensor; conversions can change it later on.
  explicit OpenNetwork(uint32_t seed) : draw_{std::mt19937(seed)}, type_(kTypes[seed % 5]) {
    // Convolutions, pooling and resizing need four dimensions, so the other ranks are the rarer
    // draw.
    const uint32_t rank = draw_(0, 3) ? 4 : draw_(2, 3);
    Extents dims = {kOpen};
    while (dims.size() < rank) dims.push_back(draw_(1, draw_(0, 9) ? 6 : 70));
    // Replaces the last extent that the loop drew. With rank 4 the tensor is {open, height, width,
    // channels}, with rank 2 {open, channels}.
    dims.back() = DrawChannels();
    tensors_.push_back(AddTensor(type_, dims));
    // These are attempts: AddOperation may return without adding anything, so a network can have
    // fewer operations, or none.
    for (uint32_t i = draw_(1, 6); i != 0; --i) {
      AddOperation(draw_(0, 11),
                   tensors_[draw_(0, 2) ? tensors_.size() - 1 : draw_(0, tensors_.size() - 1)]);
    }
  }

  // With an open batch when that is 0.
  ModelPtr MakeModel(uint32_t batch) const {
    QuirenModel* model = nullptr;
    QuirenModel_create(&model);
    // Adds every operand, even one that no operation uses any more, because an operand's index in
    // the model must equal its position in `operands_`.
    for (uint32_t i = 0; i < operands_.size(); ++i) {
      const std::vector<uint8_t>& value = operands_[i].value;
      const Type type(operands_[i], batch);
      EXPECT_EQ(QuirenModel_addOperand(model, &type.type), 0);
      if (value.empty()) continue;
      EXPECT_EQ(QuirenModel_setOperandValue(model, i, value.data(), value.size()), 0);
    }
    for (const Operation& operation : operations_) {
      EXPECT_EQ(QuirenModel_addOperation(model, operation.type, operation.inputs.size(),
                                         operation.inputs.data(), 1, &operation.output),
                0);
    }
    const Ends ends = FindEnds();
    EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(model, ends.inputs.size(), ends.inputs.data(),
                                                   ends.outputs.size(), ends.outputs.data()),
              0);
    QuirenModel_relaxComputationFloat32toFloat16(model, true);
    EXPECT_EQ(QuirenModel_finish(model), 0);
    return ModelPtr(model);
  }

  // Leaves out the operations that the machine doesn't take: others get what they would have made
  // from the caller. False when nothing is left.
  bool KeepSupported() {
    // Asks again after each removal, since the rest is then another model: what a removed
    // operation made is now an input. Each round drops at least one operation or returns, so the
    // loop ends.
    while (!operations_.empty()) {
      const auto isSupported = std::make_unique<bool[]>(operations_.size());
      EXPECT_EQ(QuirenModel_getSupportedOperations(MakeModel(0).get(), isSupported.get(),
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

  // What an inference answers to the random inputs of such a batch. Nothing when it fails.
  std::optional<Buffers> Infer(const ExecutionPtr& execution, uint32_t batch) const {
    const Ends ends = FindEnds();
    Buffers inputs, outputs;
    // Seeded with the batch, so executions of the same network get equal inputs for equal batches
    // and their answers can be compared.
    std::minstd_rand random(batch);
    for (const uint32_t i : ends.inputs) {
      const Type type(operands_[i], batch);
      // Gives steps of 0.001 from -1 to 1: a remainder of 0 becomes -1, 1000 becomes 0 and 2000
      // becomes 1.
      inputs.push_back(Store(operands_[i].type, Count(type.dims),
                             [&] { return float(random() % 2001) / 1000 - 1; }));
      if (QuirenExecution_setInput(execution.get(), inputs.size() - 1, &type.type,
                                   inputs.back().data(), inputs.back().size()) != 0) {
        return std::nullopt;
      }
    }
    for (const uint32_t i : ends.outputs) {
      const Type type(operands_[i], batch);
      // Filled with 9 rather than 0, so bytes that the inference leaves unwritten don't pass for
      // zeros.
      outputs.emplace_back(Count(type.dims) * GetSize(operands_[i].type), 9);
      if (QuirenExecution_setOutput(execution.get(), outputs.size() - 1, &type.type,
                                    outputs.back().data(), outputs.back().size()) != 0) {
        return std::nullopt;
      }
    }
    if (QuirenExecution_compute(execution.get()) != 0) return std::nullopt;
    for (size_t i = 0; i < outputs.size(); ++i) {
      // The model may have left the batch open, so this checks that the execution worked out the
      // actual one. A mismatch fails the test but still returns the outputs.
      const Type type(operands_[ends.outputs[i]], batch);
      Extents dims(type.dims.size());
      EXPECT_EQ(QuirenExecution_getOutputOperandDimensions(execution.get(), i, dims.data()), 0);
      EXPECT_EQ(dims, type.dims);
    }
    return outputs;
  }

  // Gives one line for each operation: its code, its inputs, an arrow and its output. An operand
  // is x, or c if constant, then its index, type and extents, where 0 is the open batch.
  std::string Print() const {
    std::string text;
    const auto print = [&](uint32_t i) {
      const Operand& operand = operands_[i];
      text += fmt::format(" {}{}:{}[{}]", operand.value.empty() ? "x" : "c", i, operand.type,
                          fmt::join(operand.dims, " "));
      if (operand.dims.empty() && operand.type == QUIREN_INT32) {
        text += fmt::format("={}", reinterpret_cast<const int32_t&>(operand.value[0]));
      }
    };
    for (const Operation& operation : operations_) {
      text += fmt::format("{}:", operation.type);
      for (const uint32_t input : operation.inputs) print(input);
      text += " ->";
      print(operation.output);
      text += '\n';
    }
    return text;
  }

 private:
  // Extents are drawn from 1 upwards, so 0 can't be mistaken for a real one.
  static constexpr uint32_t kOpen = 0;
  static constexpr int32_t kTypes[] = {QUIREN_TENSOR_QUANT8_ASYMM, QUIREN_TENSOR_FLOAT32,
                                       QUIREN_TENSOR_FLOAT16, QUIREN_TENSOR_QUANT8_ASYMM_SIGNED,
                                       QUIREN_TENSOR_QUANT8_ASYMM};

  struct Operand {
    int32_t type;
    Extents dims;
    float scale = 0;
    int32_t zeroPoint = 0;
    // Empty unless the operand is constant. MakeModel, FindEnds and Print tell constants by this.
    std::vector<uint8_t> value = {};
  };
  struct Operation {
    int32_t type;
    // Like `output`, these are indexes into `operands_`.
    std::vector<uint32_t> inputs;
    uint32_t output;
  };
  struct Ends {
    std::vector<uint32_t> inputs, outputs;
  };

  // That of an operand for so many pictures.
  struct Type {
    // Batch 0 leaves the extent open, because that is `kOpen` itself. Scalars have no extents and
    // stay as they are.
    Type(const Operand& operand, uint32_t batch) : dims(operand.dims) {
      if (!dims.empty() && dims[0] == kOpen) dims[0] = batch;
      type = {operand.type, uint32_t(dims.size()), dims.data(), operand.scale, operand.zeroPoint};
    }
    // `type` points into `dims` of the same object, so a copy would point into the original.
    Type(const Type&) = delete;

    Extents dims;
    QuirenOperandType type;
  };

  // Gives 1 for a scalar and 0 while the batch is open, so callers fill in the batch or leave it
  // out first.
  static size_t Count(const Extents& dims) {
    size_t count = 1;
    for (const uint32_t extent : dims) count *= extent;
    return count;
  }
  static size_t GetSize(int32_t type) {
    if (type == QUIREN_TENSOR_FLOAT16) return 2;
    return IsByte(type) ? 1 : 4;
  }
  static bool IsByte(int32_t type) {
    return type == QUIREN_TENSOR_QUANT8_ASYMM || type == QUIREN_TENSOR_QUANT8_ASYMM_SIGNED;
  }
  // Numbers up to 1 as elements of this type; of bytes, they are all that there are.
  template <typename F>
  static std::vector<uint8_t> Store(int32_t type, size_t count, F value) {
    const size_t size = GetSize(type);
    std::vector<uint8_t> bytes(count * size);
    for (size_t i = 0; i < count; ++i) {
      const float number = value();
      uint32_t stored = std::bit_cast<uint32_t>(number);
      if (type == QUIREN_TENSOR_FLOAT16) stored = Float16::FromFloat(number);
      if (type == QUIREN_TENSOR_INT32) stored = int32_t(number * 1000);
      if (IsByte(type)) stored = int32_t(number * 127);
      // Copies the low bytes, which come first on a little-endian machine. For bytes, -1 becomes
      // -127 and is stored as 0x81: 129 if unsigned, -127 if signed.
      std::memcpy(&bytes[i * size], &stored, size);
    }
    return bytes;
  }

  // What operations read and none makes, and what they make and none reads.
  Ends FindEnds() const {
    std::vector<bool> isRead(operands_.size()), isMade(operands_.size());
    for (const Operation& operation : operations_) {
      for (const uint32_t input : operation.inputs) isRead[input] = true;
      isMade[operation.output] = true;
    }
    Ends ends;
    for (uint32_t i = 0; i < operands_.size(); ++i) {
      // An output of an operation that KeepSupported removed becomes an input here if another
      // still reads it. Operands that nothing reads or makes are neither input nor output.
      if (isRead[i] && !isMade[i] && operands_[i].value.empty()) ends.inputs.push_back(i);
      if (isMade[i] && !isRead[i]) ends.outputs.push_back(i);
    }
    return ends;
  }

  uint32_t DrawChannels() {
    constexpr uint32_t kChannels[] = {1, 1, 2, 3, 4, 5, 8, 12, 16, 16, 20, 32, 48};
    return kChannels[draw_(0, std::size(kChannels) - 1)];
  }
  uint32_t AddTensor(int32_t type, const Extents& dims) {
    Operand operand{type, dims};
    if (IsByte(type)) {
      // The scale is 1/64 or 1/128. With 1/128 and zero point 120, bytes stand for -120/128 to
      // 135/128, about -0.94 to 1.05.
      operand.scale = 1.0f / (64 << draw_(0, 1));
      operand.zeroPoint = type == QUIREN_TENSOR_QUANT8_ASYMM ? 120 : -5;
    }
    operands_.push_back(operand);
    return operands_.size() - 1;
  }
  // The extents must not include the open batch: Count would be 0 and the empty value would make
  // this an input. For bytes, `range` can't exceed 1, or Store's product with 127 would no longer
  // fit.
  uint32_t AddConstant(int32_t type, const Extents& dims, float range = 1) {
    const uint32_t constant = AddTensor(type, dims);
    operands_[constant].value =
        Store(type, Count(dims), [&] { return range * (float(draw_(0, 2000)) / 1000 - 1); });
    return constant;
  }
  uint32_t AddNumber(int32_t value) {
    Operand operand{QUIREN_INT32, {}};
    operand.value.resize(sizeof value);
    std::memcpy(operand.value.data(), &value, sizeof value);
    operands_.push_back(operand);
    return operands_.size() - 1;
  }
  uint32_t AddNo() {
    // The single zero byte is a value, so this counts as a constant.
    operands_.push_back({.type = QUIREN_BOOL, .dims = {}, .value = {0}});
    return operands_.size() - 1;
  }
  void Add(int32_t type, std::vector<uint32_t> inputs, const Extents& dims) {
    const int32_t element = operands_[inputs[0]].type;
    AddAs(element, type, std::move(inputs), dims);
  }
  // `element` is the type of the output and `type` the code of the operation. Both are int32_t, so
  // the compiler won't notice if they are swapped.
  void AddAs(int32_t element, int32_t type, std::vector<uint32_t> inputs, const Extents& dims) {
    const uint32_t output = AddTensor(element, dims);
    operations_.push_back({type, std::move(inputs), output});
    tensors_.push_back(output);
  }

  void AddOperation(uint32_t kind, uint32_t x) {
    // Copies, because adding operands can reallocate `operands_` and leave references dangling.
    const Extents dims = operands_[x].dims;
    const int32_t type = operands_[x].type;
    // Each call adds another operand, so it is made just where an operation takes the number.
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
        // The batch stays out of the product, as its 0 would make that 0: {0, 4, 3, 8} gives 96.
        const uint32_t inputs = draw_(0, 3) ? Count({dims.begin() + 1, dims.end()}) : dims.back();
        const uint32_t outputs = DrawChannels();
        return Add(QUIREN_FULLY_CONNECTED, Weigh(x, {outputs, inputs}, outputs, {fuse()}),
                   {kOpen, outputs});
      }
      case 6:
        if (type == QUIREN_TENSOR_FLOAT32 || type == QUIREN_TENSOR_FLOAT16) {
          constexpr int32_t kOthers[] = {QUIREN_TENSOR_FLOAT32, QUIREN_TENSOR_FLOAT16};
          if (draw_(0, 1)) return AddAs(kOthers[draw_(0, 1)], QUIREN_CAST, {x}, dims);
          return AddAs(QUIREN_TENSOR_QUANT8_ASYMM, QUIREN_QUANTIZE, {x}, dims);
        }
        return AddAs(draw_(0, 1) ? QUIREN_TENSOR_FLOAT32 : QUIREN_TENSOR_FLOAT16, QUIREN_DEQUANTIZE,
                     {x}, dims);
      case 7:
        // Otherwise a tensor with four dimensions goes on to the second switch, where this kind is
        // resized like kind 11.
        if (draw_(0, 1)) return AddRareOperation(x);
        break;
      default:
        break;
    }
    if (dims.size() != 4) return;
    // If the method returns early or the kind has no use for them, these stay unread. As constants
    // they don't become inputs.
    const uint32_t one = AddNumber(1), stride = AddNumber(draw_(1, 2));
    const bool isSame = draw_(0, 1);
    const uint32_t window = draw_(0, 1) ? 1 : draw_(1, 3);
    const uint32_t scheme = AddNumber(isSame ? QUIREN_PADDING_SAME : QUIREN_PADDING_VALID);
    Extents result = dims;
    const uint32_t step = reinterpret_cast<const int32_t&>(operands_[stride].value[0]);
    for (const size_t axis : {1, 2}) {
      // Must come before the subtraction below, which would wrap around in unsigned numbers.
      if (!isSame && dims[axis] < window) return;
      // Divides by the stride and rounds up. For extent 5, window 3 and stride 2, SAME gives (5 +
      // 1) / 2 = 3 and VALID gives (5 - 2 + 1) / 2 = 2.
      result[axis] = (dims[axis] - (isSame ? 0 : window - 1) + step - 1) / step;
    }
    switch (kind) {
      case 8: {
        const uint32_t outputs = result[3] = DrawChannels();
        // Two groups need even channels on both sides, and each filter sees half of the input: 12
        // channels to 8 takes a filter of {8, window, window, 6}.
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
        // Replaces the extents computed above. The operation takes the width before the height,
        // hence `result[2]` first.
        result = {kOpen, draw_(1, 2 * dims[1]), draw_(1, 2 * dims[2]), dims[3]};
        return Add(draw_(0, 1) ? QUIREN_RESIZE_BILINEAR : QUIREN_RESIZE_NEAREST_NEIGHBOR,
                   {x, AddNumber(result[2]), AddNumber(result[1]), AddNo()}, result);
    }
  }

  // The input, weights of these extents and a bias, and the rest.
  std::vector<uint32_t> Weigh(uint32_t x, const Extents& dims, uint32_t outputs,
                              const std::vector<uint32_t>& rest) {
    const int32_t type = operands_[x].type;
    // The range shrinks with the number of weights for each output, so that sums don't grow with
    // it. A filter of {16, 3, 3, 16} has 144 for each, which gives 2 / 12.
    const uint32_t filter =
        AddConstant(type, dims, IsByte(type) ? 1 : 2.0f / std::sqrt(float(Count(dims)) / outputs));
    const uint32_t bias = AddConstant(IsByte(type) ? QUIREN_TENSOR_INT32 : type, {outputs});
    if (IsByte(type)) {
      // Replaces the scale that AddTensor drew, and must precede the next line: the bias has to
      // have the scale of the input times that of the filter, such as 1/64 * 1/512.
      operands_[filter].scale = 1.0f / 512;
      operands_[bias].scale = operands_[x].scale * operands_[filter].scale;
    }
    std::vector<uint32_t> inputs = {x, filter, bias};
    inputs.insert(inputs.end(), rest.begin(), rest.end());
    return inputs;
  }

  // With a tensor of the same extents or fewer, in either order.
  void Combine(uint32_t x, uint32_t fuse) {
    const Extents dims = operands_[x].dims;
    const int32_t type = operands_[x].type;
    Extents other = dims;
    // Each choice can be broadcast to `dims`, which remain the extents of the result. From {0, 4,
    // 3, 8} come {4, 3, 8}, {8}, {1}, some axes set to 1, or the same again.
    switch (draw_(0, 5)) {
      case 0:
        other.erase(other.begin());
        break;
      case 1:
        other = {dims.back()};
        break;
      case 2:
        other = {1};
        break;
      case 3:
        for (size_t i = 0; i < other.size(); ++i) {
          if (draw_(0, 1)) other[i] = 1;
        }
        break;
      default:
        break;
    }
    // With an open batch there is no number of elements to store, so the tensor has to come from
    // the caller. It isn't put into `tensors_`, so no later operation reads it.
    uint32_t y =
        other[0] != kOpen && draw_(0, 1) ? AddConstant(type, other) : AddTensor(type, other);
    // May take an existing tensor instead, even `x` itself, which makes branches join. The new one
    // is then unread, and FindEnds passes over it.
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
    // The first three functions take an activation, the last two don't, so this depends on the
    // order of `kFunctions`.
    if (function < 3) inputs.push_back(fuse);
    AddAs(type, kFunctions[function], inputs, dims);
  }

  // Few accelerators take these with an open batch.
  void AddRareOperation(uint32_t x) {
    const Extents dims = operands_[x].dims;
    const int32_t axis = dims.size() - 1;
    Extents result = dims;
    switch (draw_(0, 4)) {
      case 0: {
        // `x` is joined to itself along the last axis, so 16 channels become 32.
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

  Picker draw_;
  const int32_t type_;
  // Grows but never shrinks, even in KeepSupported, since operations and `tensors_` refer to it by
  // index.
  std::vector<Operand> operands_;
  // In an order that can run: an operation reads tensors that existed before its output was added.
  std::vector<Operation> operations_;
  std::vector<uint32_t> tensors_;  // that operations can read
};

}  // namespace quiren::test
