/*
 * Builds a random network step by step: it draws dimensions, numbers and scales, and appends
 * operands and operations that refer to each other by index. Inputs and results are also listed in
 * tensors_, from which later operations choose what they read; constants and scalars are not. A
 * result without a scale gets one when its operation is added, since that can depend on the
 * operation's first input. SetOperation has to come before Add, which takes the operation from
 * there. Finish copies the operands in their order, so the indices stay valid in the network.
 */
#include "tests/api/ways/RandomDraft.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace quiren::test {
namespace {

// Returns the type of a scalar parameter for operations on `type`.
int32_t GetScalarType(int32_t type) {
  return type == QUIREN_TENSOR_FLOAT16 ? QUIREN_FLOAT16 : QUIREN_FLOAT32;
}

constexpr uint32_t kVolumeRank = 5;
constexpr size_t kMaxDrawnElements = 100'000;  // of a constant

// The whole range of the operand must lie within that of `needs`; an overlap isn't enough. With 5
// dimensions, its type must be in both sets of types.
bool IsSuitable(const DraftOperand& operand, const Needs& needs) {
  const uint32_t rank = operand.dims.size();
  const Types types = rank == kVolumeRank ? needs.types & needs.volumeTypes : needs.types;
  return types & TypeSet(operand.type) && rank >= needs.minRank && rank <= needs.maxRank &&
         operand.low >= needs.range.low && operand.high <= needs.range.high &&
         (operand.isExact || !needs.isExact);
}

}  // namespace

size_t Draft::GetMaxElements() const { return isLarge ? 16'000'000 : 20'000; }

uint32_t Draft::DrawExtent() {
  if (!isLarge) return DrawNumber(1, IsOneIn(16) ? 70 : 8);
  // Many networks halve their images again and again, for instance from 224 pixels to 7.
  if (!IsOneIn(3)) return Choose({5, 7, 13, 15, 19}) << DrawNumber(0, 6);
  // Drawing the power first favours small extents: 2, 4, 8 and so on up to 2,048 are equally
  // likely as the upper limit.
  return DrawNumber(1, 1 << DrawNumber(1, 11));
}

uint32_t Draft::DrawChannels() {
  if (isLarge) {
    return IsOneIn(3) ? DrawNumber(1, 1 << DrawNumber(1, 11))
                      : 8 * DrawNumber(1, 1 << DrawNumber(0, 8));
  }
  return IsOneIn(4) ? DrawNumber(1, 48) : Choose({1, 2, 3, 4, 4, 8, 8, 12, 16, 16, 20, 32, 48});
}

// In two of three cases, this takes the newest suitable tensor, so that operations tend to form
// chains. Otherwise, it can be any of them, which leads to branches in the graph.
std::optional<uint32_t> Draft::FindTensor(const Needs& needs) {
  std::vector<uint32_t> suitable;
  for (const uint32_t tensor : tensors_) {
    if (IsSuitable(operands_[tensor], needs)) suitable.push_back(tensor);
  }
  if (suitable.empty()) return std::nullopt;
  return IsOneIn(3) ? Choose(suitable) : suitable.back();
}

// Fills the dimensions from the front: images of a batch, then extents, then channels. With rank
// 1, there are only channels.
Extents Draft::DrawDims(uint32_t minRank, uint32_t maxRank) {
  // Most tensors are images, with 4 dimensions.
  const uint32_t rank =
      std::clamp<uint32_t>(Choose({1, 2, 2, 3, 4, 4, 4, 4, 4, 4, 5}), minRank, maxRank);
  Extents dims;
  if (rank == kVolumeRank) {
    dims = {IsOneIn(4) ? 2u : 1u};
  } else if (rank > 1) {
    dims = {IsOneIn(20) ? DrawNumber(5, 255) : Choose({1u, 1u, 1u, 1u, 1u, 2u, 2u, 3u, 4u})};
    if (isLarge && !IsOneIn(4)) dims = {1};
  }
  // Leaves one place for the channels. A side copies the previous one only if that is an extent as
  // well, hence the check that there is more than the batch.
  while (dims.size() + 1 < rank) {
    const bool isSquare = dims.size() > 1 && (isLarge ? !IsOneIn(3) : IsOneIn(3));
    dims.push_back(isSquare ? dims.back() : DrawExtent());
  }
  dims.push_back(DrawChannels());
  return dims;
}

// Types and dimensions are drawn again until they fit, so `needs` must allow at least one type
// below QUIREN_SUBGRAPH, and dimensions within GetMaxElements.
uint32_t Draft::AddInputFor(const Needs& needs) {
  // Choose the type of the network's other tensors, if the operation can read that.
  DraftOperand operand = {{type}};
  while (!(needs.types & TypeSet(operand.type))) operand.type = DrawNumber(0, QUIREN_SUBGRAPH - 1);

  const bool canBeVolume = needs.types & needs.volumeTypes & TypeSet(operand.type);
  const uint32_t maxRank = std::min(needs.maxRank, canBeVolume ? kVolumeRank : kVolumeRank - 1);
  do {
    operand.dims = DrawDims(needs.minRank, maxRank);
  } while (CountElements(operand) > GetMaxElements());

  // Choose numbers that the operation can read.
  const Range range =
      Choose({Range{-1, 1}, Range{-1, 1}, Range{0, 1}, Range{-4, 4}, Range{0.5f, 7}, Range{-8, 2}});
  // Keeps low and high at least 1 apart, if the needed range is that wide. For example, {0.5, 7}
  // becomes {0, 1} if the operation can read -1 to 1.
  operand.low = std::clamp(range.low, needs.range.low, needs.range.high - 1);
  operand.high = std::clamp(range.high, operand.low + 1, needs.range.high);
  return AddInput(std::move(operand));
}

// Unlike a constant, an input enters tensors_, so FindTensor and FindSimilar can return it later.
// Where inputs are fixed, the constant that replaces it doesn't.
uint32_t Draft::AddInput(DraftOperand operand) {
  if (areInputsFixed) return AddConstant(std::move(operand));
  // A scale of 0 means that none has been chosen. Quantize sets none for types that aren't
  // quantised.
  if (operand.scale == 0) Quantize(operand);
  operand.isExact = true;
  const uint32_t input = AddOperand(std::move(operand));
  inputs_.push_back(input);
  tensors_.push_back(input);
  return input;
}

uint32_t Draft::AddConstant(DraftOperand operand) {
  if (operand.scale == 0) Quantize(operand);
  operand.isExact = true;
  // Use multiples of a power of two, which half precision can hold.
  const float width = operand.high - operand.low;
  // The step is halved until the range is at least 32 steps wide: for a width of 0.25, it becomes
  // 1/128. A range with a single number skips this, or the step would shrink to 0.
  float step = 1.0f / 64;
  while (width > 0 && step * 32 > width) step /= 2;
  std::vector<float> numbers(CountDrawnElements(operand));
  const int32_t low = std::ceil(operand.low / step);
  // If no multiple of the step lies in the range, high would be below low, and DrawNumber would
  // divide by 0. Both are then the multiple just above the range.
  const int32_t high = std::max<int32_t>(std::floor(operand.high / step), low);
  for (float& number : numbers) number = step * DrawNumber(low, high);
  operand.value = Encode(operand, numbers);
  RepeatValue(operand);
  return AddOperand(std::move(operand));
}

uint32_t Draft::AddTensor(DraftOperand operand) {
  // Networks have hardly any large constants but filters.
  const bool canBeConstant = CountElements(operand) <= kMaxDrawnElements;
  return IsOneIn(2) && canBeConstant ? AddConstant(std::move(operand))
                                     : AddInput(std::move(operand));
}

// Takes the range from the numbers, of which there must be at least one. They are all encoded as
// given, without RepeatValue, so their count must match `dims`.
uint32_t Draft::AddConstant(int32_t type, const Extents& dims, const std::vector<float>& numbers) {
  const auto [low, high] = std::ranges::minmax(numbers);
  DraftOperand operand = Exact(type, dims, {low, high});
  Quantize(operand);
  operand.value = Encode(operand, numbers);
  return AddOperand(std::move(operand));
}

// Compares neither scales nor ranges, so callers that depend on those must filter the result. The
// newest tensor comes last.
std::vector<uint32_t> Draft::FindSimilar(const Operand& operand) const {
  std::vector<uint32_t> similar;
  for (const uint32_t tensor : tensors_) {
    const DraftOperand& other = operands_[tensor];
    if (other.type == operand.type && other.dims == operand.dims) similar.push_back(tensor);
  }
  return similar;
}

uint32_t Draft::PickLike(uint32_t x) {
  std::vector<uint32_t> similar = FindSimilar(operands_[x]);
  std::erase_if(similar, [&](uint32_t tensor) { return !IsSuitable(operands_[tensor], {}); });
  // A single match is usually `x` itself, so an operation seldom reads the same tensor twice.
  // Integers and truth values never get here with a match, as the default needs leave out their
  // types.
  if (similar.size() > 1 || (similar.size() == 1 && IsOneIn(12))) return Choose(similar);
  return AddTensor(Exact(operands_[x].type, operands_[x].dims, {-1, 2}));
}

// Half of the cases keep the dimensions. The others turn {2, 8, 8, 16} into {8, 8, 16}, {16}, {1}
// or, for instance, {2, 1, 8, 1}.
Extents Draft::DrawSecondDims(uint32_t x) {
  Extents dims = operands_[x].dims;
  switch (DrawNumber(0, 7)) {
    case 0:  // the same numbers for each image of a batch
      if (dims.size() > 1) dims.erase(dims.begin());
      break;
    case 1:  // a number for each channel
      dims = {dims.back()};
      break;
    case 2:
      dims = {1};
      break;
    case 3:
      for (uint32_t& extent : dims) {
        if (IsOneIn(2)) extent = 1;
      }
      break;
    default:
      break;
  }
  return dims;
}

uint32_t Draft::PickSecond(uint32_t x, std::optional<Range> range) {
  const Extents dims = DrawSecondDims(x);
  // PickLike doesn't know about `range`, so a tensor that must keep to one is always new.
  if (dims == operands_[x].dims && !range) return PickLike(x);
  return AddTensor(Exact(operands_[x].type, dims, range.value_or(Range{-1, 2})));
}

uint32_t Draft::PickExactSecond(uint32_t x) {
  // The copy brings along the scale, zero point and range of `x`. As its scale is already set, a
  // quantised tensor isn't given another one when it is added.
  DraftOperand operand = operands_[x];
  operand.dims = DrawSecondDims(x);
  operand.value.clear();
  return AddTensor(std::move(operand));
}

// The values pass through floats, which hold all integers only up to 2^24, so keep them within
// that.
uint32_t Draft::AddInts(const std::vector<int32_t>& values, Extents dims) {
  if (dims.empty()) dims = {static_cast<uint32_t>(values.size())};
  return AddConstant(QUIREN_TENSOR_INT32, dims, std::vector<float>(values.begin(), values.end()));
}

uint32_t Draft::AddInt(int32_t value) {
  DraftOperand operand = {{QUIREN_INT32}};
  // Stores the lowest byte first: 258 becomes 2, 1, 0, 0.
  for (int i = 0; i < 4; ++i) operand.value.push_back(static_cast<uint32_t>(value) >> 8 * i);
  return AddOperand(std::move(operand));
}

uint32_t Draft::AddFlag(bool value) {
  return AddOperand({{.type = QUIREN_BOOL, .value = {value}}});
}

uint32_t Draft::AddFloat(float value, uint32_t x) {
  DraftOperand operand = {{GetScalarType(operands_[x].type)}};
  operand.value = Encode(operand, {value});
  return AddOperand(std::move(operand));
}

uint32_t Draft::AddFuseCode(Range& range) {
  // The code is the index, so the rows must stay in the order of the fuse codes.
  constexpr Range kRanges[] = {{-INFINITY, INFINITY}, {0, INFINITY}, {-1, 1}, {0, 6}};
  int32_t code = QUIREN_FUSED_NONE;
  if (IsOneIn(3)) code = DrawNumber(QUIREN_FUSED_RELU, QUIREN_FUSED_RELU6);
  // Clamping both ends also handles a range that lies outside: {-5, -2} becomes {0, 0} with
  // QUIREN_FUSED_RELU.
  range.low = std::clamp(range.low, kRanges[code].low, kRanges[code].high);
  range.high = std::clamp(range.high, kRanges[code].low, kRanges[code].high);
  return AddInt(code);
}

uint32_t Draft::AddOperand(DraftOperand operand) {
  operands_.push_back(std::move(operand));
  return operands_.size() - 1;
}

size_t Draft::CountDrawnElements(const Operand& constant) {
  return std::min(CountElements(constant), kMaxDrawnElements);
}

// Each byte is copied from `drawn` places before, which may be a copy itself: 3 bytes ABC become
// ABCABCAB if 8 are needed. Whole elements must have been drawn, or the copies would be out of
// step with them.
void Draft::RepeatValue(Operand& constant) {
  const size_t drawn = constant.value.size();
  constant.value.resize(CountBytes(constant));
  for (size_t i = drawn; i < constant.value.size(); ++i) {
    constant.value[i] = constant.value[i - drawn];
  }
}

void Draft::Add(std::vector<uint32_t> inputs, std::vector<DraftOperand> results) {
  const auto isTooLarge = [&](const DraftOperand& result) {
    return CountElements(result) > GetMaxElements();
  };
  // The operands that the caller has added stay behind. TryOperation notices that the number of
  // operations is the same, and drops its copy of the draft.
  if (std::ranges::any_of(results, isTooLarge)) return;
  AddOperation(operation_, std::move(inputs), std::move(results));
}

uint32_t Draft::AddOperation(int32_t type, std::vector<uint32_t> inputs,
                             std::vector<DraftOperand> results) {
  return AddOperation({.type = type}, std::move(inputs), std::move(results));
}

uint32_t Draft::AddOperation(Operation operation, std::vector<uint32_t> inputs,
                             std::vector<DraftOperand> results) {
  // The inputs must be set before the loop, which looks up the first one for the scale of a
  // result. There must be at least one result, as its index is returned.
  operation.inputs = std::move(inputs);
  for (DraftOperand& result : results) {
    if (result.scale == 0) QuantizeResult(result, operation.inputs[0]);
    operation.outputs.push_back(AddOperand(std::move(result)));
    tensors_.push_back(operation.outputs.back());
  }
  operations_.push_back(std::move(operation));
  return operations_.back().outputs[0];
}

DraftOperand Draft::Computed(uint32_t x, const Extents& dims, Range range) const {
  DraftOperand result = Exact(operands_[x].type, dims, range);
  // Integers and truth values aren't rounded, so they are as exact as `x`. Other inputs of the
  // operation aren't considered here.
  const bool isRounded = !(TypeSet(result.type) & (kInt32 | kTruth));
  result.isExact = !isRounded && operands_[x].isExact;
  return result;
}

DraftOperand Draft::Moved(uint32_t x, const Extents& dims) const {
  DraftOperand result = operands_[x];
  result.dims = dims;
  // Without this, the result of moving a constant would carry the constant's value.
  result.value.clear();
  return result;
}

DraftOperand Draft::Exact(int32_t type, const Extents& dims, Range range) {
  return {{.type = type, .dims = dims, .low = range.low, .high = range.high}, /*isExact=*/true};
}

void Draft::Quantize(DraftOperand& operand) {
  // Most scales leave some room, and some cut off the largest numbers. ZUNA computes functions of
  // 16-bit numbers by interpolation, which is imprecise where they are cut off.
  const bool cutsOff = IsOneIn(10) && operand.type != QUIREN_TENSOR_QUANT16_SYMM;
  const float factor = (cutsOff ? DrawNumber(40, 99) : DrawNumber(100, 150)) / 100.0f;
  // Zero must be among the numbers that the type can hold.
  const float low = factor * std::min(operand.low, 0.0f);
  // The distance of at least 1/64 keeps the scale above 0, even for the range {0, 0}.
  const float high = std::max(factor * operand.high, low + 1.0f / 64);
  float lowest = 0, highest = 0;  // that are stored
  switch (operand.type) {
    case QUIREN_TENSOR_QUANT8_ASYMM:
      highest = 255;
      break;
    case QUIREN_TENSOR_QUANT8_ASYMM_SIGNED:
      lowest = -128, highest = 127;
      break;
    case QUIREN_TENSOR_QUANT16_ASYMM:
      highest = 65535;
      break;
    case QUIREN_TENSOR_QUANT8_SYMM:
      lowest = -127, highest = 127;
      break;
    case QUIREN_TENSOR_QUANT16_SYMM:
      lowest = -32767, highest = 32767;
      break;
    default:
      return;
  }
  const bool isSymmetric = lowest == -highest;
  // For the range {-1, 2} and a factor of 1, unsigned 8-bit numbers get the scale 3 / 255 and the
  // zero point 85. Symmetric ones get 2 / 127, and their zero point isn't touched.
  operand.scale = isSymmetric ? std::max(-low, high) / highest : (high - low) / (highest - lowest);
  if (IsOneIn(5)) {  // choose the next power of two
    int exponent;
    // The fraction that frexp splits off is at least 0.5 and below 1, so the power is always above
    // the scale: 3 / 255 becomes 1 / 64, and 1 / 4 becomes 1 / 2.
    std::frexp(operand.scale, &exponent);
    operand.scale = std::ldexp(1.0f, exponent);
  }
  if (!isSymmetric) {
    operand.zeroPoint = std::clamp(std::round(lowest - low / operand.scale), lowest, highest);
  }
  // Narrows the range to what can be stored, since later operations rely on it. If {0, 4} is cut
  // off at a factor of 0.5, unsigned numbers end at 2, and so does the range.
  const float least = operand.scale * (lowest - operand.zeroPoint);
  const float most = operand.scale * (highest - operand.zeroPoint);
  operand.low = std::clamp(operand.low, least, most);
  operand.high = std::clamp(operand.high, least, most);
}

void Draft::QuantizeResult(DraftOperand& result, uint32_t input) {
  // In many networks, an operation keeps the scale if that has room for the results.
  const DraftOperand& operand = operands_[input];
  // This compares magnitudes, so the sign of the largest number doesn't matter. An input that
  // isn't quantised has no scale to keep.
  if (operand.type == result.type && operand.scale != 0 &&
      operand.GetLargest() >= result.GetLargest() && IsOneIn(3)) {
    result.scale = operand.scale;
    result.zeroPoint = operand.zeroPoint;
  } else {
    Quantize(result);
  }
}

Network Draft::Finish(std::vector<uint32_t> inputs, std::vector<uint32_t> outputs) const {
  // Only the Operand part of each DraftOperand is copied; isExact matters just while drawing.
  return {.operands = {operands_.begin(), operands_.end()},
          .operations = operations_,
          .inputs = std::move(inputs),
          .outputs = std::move(outputs),
          .isRelaxed = isRelaxed};
}

std::vector<uint32_t> Draft::GetInputs(bool areRead) const {
  const std::vector<bool> isRead = FindReadOperands();
  std::vector<uint32_t> inputs;
  for (const uint32_t input : inputs_) {
    if (isRead[input] == areRead) inputs.push_back(input);
  }
  return inputs;
}

std::vector<uint32_t> Draft::GetResults(bool areRead) const {
  const std::vector<bool> isRead = FindReadOperands();
  std::vector<uint32_t> results;
  for (const Operation& operation : operations_) {
    for (const uint32_t output : operation.outputs) {
      if (isRead[output] == areRead) results.push_back(output);
    }
  }
  return results;
}

// An operand counts as read if any operation of this draft lists it, even if nothing uses that
// operation's results. Being an output of the network doesn't count.
std::vector<bool> Draft::FindReadOperands() const {
  std::vector<bool> isRead(operands_.size());
  for (const Operation& operation : operations_) {
    for (const uint32_t input : operation.inputs) isRead[input] = true;
  }
  return isRead;
}

}  // namespace quiren::test
