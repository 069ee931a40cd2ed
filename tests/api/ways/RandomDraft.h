#pragma once

#include <deque>
#include <initializer_list>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "tests/api/ways/Network.h"

// The drawing board for random networks. The functions that add an operation, in the files that
// RandomOperations.h lists, take a tensor and look like this:
//
//   void AddTile(Draft& draft, uint32_t x) {
//     Extents dims = draft[x].dims;
//     dims.back() *= 2;
//     ...
//     draft.Add({x, multiples}, {draft.Moved(x, dims)});
//   }
//
// A network must be the same on every machine, so nothing may depend on the order in which a
// compiler evaluates the arguments of a function. Draw each random number in a statement of its
// own, or between braces, which are evaluated from left to right.

namespace quiren::test {

// The numbers that a tensor may hold.
struct Range {
  float low, high;

  float GetLargest() const { return std::max(-low, high); }
};

// Sets of types of tensors.
using Types = uint32_t;
constexpr Types TypeSet(int32_t type) { return 1u << type; }
constexpr Types kFloat32 = TypeSet(QUIREN_TENSOR_FLOAT32);
constexpr Types kFloat16 = TypeSet(QUIREN_TENSOR_FLOAT16);
constexpr Types kFloats = kFloat32 | kFloat16;
constexpr Types kUInt8 = TypeSet(QUIREN_TENSOR_QUANT8_ASYMM);
constexpr Types k8Bit =
    kUInt8 | TypeSet(QUIREN_TENSOR_QUANT8_ASYMM_SIGNED) | TypeSet(QUIREN_TENSOR_QUANT8_SYMM);
constexpr Types kInt16 = TypeSet(QUIREN_TENSOR_QUANT16_SYMM);
constexpr Types kUInt16 = TypeSet(QUIREN_TENSOR_QUANT16_ASYMM);
constexpr Types kQuantized = k8Bit | kInt16;
constexpr Types kNumbers = kFloats | kQuantized;
constexpr Types kInt32 = TypeSet(QUIREN_TENSOR_INT32);
constexpr Types kTruth = TypeSet(QUIREN_TENSOR_BOOL8);
constexpr Types kElements = kNumbers | kInt32 | kTruth;

// What an operation needs the tensor to be like that it reads first.
struct Needs {
  Types types = kNumbers;
  // The types that it can have with 5 dimensions. The default is what the CPU takes, since most
  // accelerators take no more than 4 dimensions.
  Types volumeTypes = kFloats | k8Bit;
  uint32_t minRank = 1, maxRank = 5;
  // Larger numbers would often lead to infinite results in half precision.
  Range range = {-32, 32};
  // Whether its numbers must be the same on each target. The result of a comparison, for instance,
  // can be another one if the target has rounded an input differently.
  bool isExact = false;
};

// An operand of a draft. Its numbers lie between `low` and `high`, also if it is a result.
struct DraftOperand : Operand {
  bool isExact = false;  // whether its numbers are the same on each target

  Range GetRange() const { return {low, high}; }
  float GetLargest() const { return GetRange().GetLargest(); }
};

// A network that is being drawn. Functions that add an operand return its index.
class Draft {
 public:
  // `type` is the type of most tensors. `depth` is how deep IF and WHILE can be nested.
  Draft(std::mt19937& random, int32_t type, bool isRelaxed, int32_t depth)
      : type(type), isRelaxed(isRelaxed), depth(depth), random_(&random) {}

  // Returns an empty draft for a model that an IF or a WHILE of this network runs.
  Draft MakePart() const { return Draft(*random_, type, isRelaxed, depth - 1); }

  // ---- Random choices

  // Returns a number from `low` to `high`.
  int32_t DrawNumber(int32_t low, int32_t high) {
    return low + static_cast<int32_t>((*random_)() % (high - low + 1));
  }
  // Returns true in one of `count` cases.
  bool IsOneIn(int32_t count) { return DrawNumber(1, count) == 1; }
  template <typename T>
  T Choose(std::initializer_list<T> choices) {
    return choices.begin()[DrawNumber(0, choices.size() - 1)];
  }
  template <typename T>
  T Choose(const std::vector<T>& choices) {
    return choices[DrawNumber(0, choices.size() - 1)];
  }
  // Return the extent of a dimension. It is seldom above 8, or above 48 for channels, unless the
  // network is large.
  uint32_t DrawExtent();
  uint32_t DrawChannels();

  // ---- Operands that operations read

  const DraftOperand& operator[](uint32_t operand) const { return operands_[operand]; }

  // Returns an input or a result that has what an operation needs, or std::nullopt.
  std::optional<uint32_t> FindTensor(const Needs& needs);
  // Returns the inputs and results with the type and dimensions of `operand`.
  std::vector<uint32_t> FindSimilar(const Operand& operand) const;
  // Adds an input of the network that has what an operation needs.
  uint32_t AddInputFor(const Needs& needs);

  // Add an input of the network, a constant with random numbers, or either of them. A quantised one
  // without a scale gets a random one.
  uint32_t AddInput(DraftOperand operand);
  uint32_t AddConstant(DraftOperand operand);
  uint32_t AddTensor(DraftOperand operand);
  uint32_t AddConstant(int32_t type, const Extents& dims, const std::vector<float>& numbers);
  // Returns a tensor with the type and dimensions of `x`, which can be `x` itself.
  uint32_t PickLike(uint32_t x);
  // Returns a tensor with the type of `x` that can be combined with `x`: dimensions may be 1, or
  // missing at the beginning. With `range`, its numbers are within that.
  uint32_t PickSecond(uint32_t x, std::optional<Range> range = {});
  // Does the same for a comparison. The returned tensor is exact, and has the scale of `x`.
  uint32_t PickExactSecond(uint32_t x);

  // Adds a constant tensor of integers. Without `dims`, it has a single dimension.
  uint32_t AddInts(const std::vector<int32_t>& values, Extents dims = {});
  // Add a constant scalar. A float is in half precision if `x` is.
  uint32_t AddInt(int32_t value);
  uint32_t AddFlag(bool value);
  uint32_t AddFloat(float value, uint32_t x);
  // Adds a QuirenFuseCode, and changes the range of the operation's result accordingly.
  uint32_t AddFuseCode(Range& range);

  // Adds any operand, as it is.
  uint32_t AddOperand(DraftOperand operand);

  // Returns how many elements of a constant to draw. Drawing takes long, so large constants have
  // fewer different ones than they need, and RepeatValue repeats them.
  static size_t CountDrawnElements(const Operand& constant);
  // Repeats the bytes of a constant's value until it has as many as its dimensions need.
  static void RepeatValue(Operand& constant);

  // ---- Operations

  // Adds the operation that SetOperation was given, with these operands. Adds none if a result
  // would be very large.
  void Add(std::vector<uint32_t> inputs, std::vector<DraftOperand> results);
  void SetOperation(Operation operation) { operation_ = std::move(operation); }
  // Adds another operation, however large its results are, and returns the first one.
  uint32_t AddOperation(int32_t type, std::vector<uint32_t> inputs,
                        std::vector<DraftOperand> results);

  // Return descriptions of results. A quantised one without a scale gets a random one when it is
  // added.
  //
  // Returns a result with the type of `x`. Each target may round its numbers differently.
  DraftOperand Computed(uint32_t x, const Extents& dims, Range range) const;
  // Returns a result whose elements are copied from `x`, so that it has the same scale.
  DraftOperand Moved(uint32_t x, const Extents& dims) const;
  // Returns a result, or any other tensor, whose numbers are the same on each target.
  static DraftOperand Exact(int32_t type, const Extents& dims, Range range);

  // ---- The result

  // Returns a network with these inputs and outputs.
  Network Finish(std::vector<uint32_t> inputs, std::vector<uint32_t> outputs) const;

  size_t CountOperations() const { return operations_.size(); }
  // Returns the type of the operation that was added last, or Operation::kExtension if there is
  // none.
  int32_t GetLastOperation() const {
    return operations_.empty() ? Operation::kExtension : operations_.back().type;
  }
  std::vector<uint32_t> GetAllInputs() const { return inputs_; }
  // Returns the inputs of the network that operations read, or the others.
  std::vector<uint32_t> GetInputs(bool areRead) const;
  // Returns the results of operations that no operation reads, or the others.
  std::vector<uint32_t> GetResults(bool areRead) const;

  int32_t type;
  bool isRelaxed;
  int32_t depth;
  // Whether operations get constants where they would get a new input of the network. This is so in
  // the models that an IF or a WHILE runs, whose inputs are added first.
  bool areInputsFixed = false;
  // Whether tensors are as large as in applications, with up to 2,048 pixels a side and as many
  // channels. They are hardly ever computed.
  bool isLarge = false;

 private:
  uint32_t AddOperation(Operation operation, std::vector<uint32_t> inputs,
                        std::vector<DraftOperand> results);
  Extents DrawDims(uint32_t minRank, uint32_t maxRank);
  size_t GetMaxElements() const;  // of a tensor
  // Chooses a scale and a zero point for numbers between operand.low and operand.high.
  void Quantize(DraftOperand& operand);
  // Does the same for the result of an operation on `input`.
  void QuantizeResult(DraftOperand& result, uint32_t input);
  // Returns for each operand whether an operation reads it.
  std::vector<bool> FindReadOperands() const;
  // Returns dimensions for PickSecond.
  Extents DrawSecondDims(uint32_t x);

  std::mt19937* random_;
  // A deque, so that references to operands stay valid while others are added.
  std::deque<DraftOperand> operands_;
  std::vector<Operation> operations_;
  std::vector<uint32_t> inputs_;   // of the network
  std::vector<uint32_t> tensors_;  // that operations may read: inputs and results
  Operation operation_ = {};       // that Add adds, without its operands
};

}  // namespace quiren::test
