#pragma once

#include <array>
#include <optional>
#include <span>
#include <string_view>

#include "api/mapping/Operation.h"

namespace quiren {

// Says how a kind of operation, such as QUIREN_CONV_2D, becomes layers of the compiler's graph.
// Each family of operations has a table of these.
//
// A caller adds an operation to a model either by its code or, through the general-operation
// extension, by a name, such as "VYKEXT_CONV_2D". Many operations can be added in both ways.
struct Mapping {
  static constexpr int32_t kNoCode = -1;

  int32_t code;                     // a QuirenOperationCode, or kNoCode
  std::string_view extensionName;   // the name in the general-operation extension; may be empty
  std::string_view name;            // for log lines
  uint32_t inputCounts;             // the accepted numbers of inputs, see Inputs()
  void (*map)(Operation& op);       // the function that creates the layers for an operation
  uint32_t outputCounts = 1u << 1;  // the accepted numbers of outputs; by default one

  // Which operands are checked before `map` is called. If the caller has added the operation by its
  // name, none of this is checked.
  enum Check : uint8_t {
    kAllOperands,     // the numbers of inputs and outputs, and that none of them is left out
    kFirstOperands,   // the numbers, and that the first input and the first output are there
    kCountsSilently,  // only the numbers, and the check itself logs nothing
  } check = kAllOperands;
};

// These functions return sets of numbers for `inputCounts` and `outputCounts`. Bit n of a set
// stands for the number n, and bit 31 also for all higher ones. So Inputs(2, 3) accepts 2 or 3
// inputs, and InputsFrom(3) accepts 3 or more.
template <typename... Counts>
constexpr uint32_t Inputs(Counts... counts) {
  return ((1u << counts) | ...);
}
constexpr uint32_t InputsFrom(uint32_t least) { return ~0u << least; }
constexpr uint32_t Outputs(uint32_t count = 1) { return 1u << count; }
constexpr uint32_t kAnyCount = ~0u;
constexpr uint32_t kUnchecked = 0;  // for operations that can only be added by name

// Return the tables of mappings, one for each family of operations. Each table is in a file of its
// own.
std::span<const Mapping> GetArithmeticMappings();
std::span<const Mapping> GetConvolutionMappings();
std::span<const Mapping> GetShapeMappings();
std::span<const Mapping> GetDetectionMappings();
std::span<const Mapping> GetControlFlowMappings();

inline std::array<std::span<const Mapping>, 5> GetMappingFamilies() {
  return {GetArithmeticMappings(), GetConvolutionMappings(), GetShapeMappings(),
          GetDetectionMappings(), GetControlFlowMappings()};
}

// ---- Functions for Mapping::map that several families of operations use

// Turns an operation into a layer that has no parameters. The layer reads the first
// Layer::kNumInputs inputs of the operation.
template <typename Layer>
void MapToLayer(Operation& op) {
  op.Emit<Layer>(op.Inputs(0, Layer::kNumInputs));
}

// Calls `kMap` to create the layers for an operation. But if the operation works on volumes (5
// dimensions or more) and has a dynamic dimension, marks it as unsupported first. Then `kMap`
// creates no layers.
template <void (*kMap)(Operation&)>
void MapUnlessDynamicVolume(Operation& op) {
  op.MarkUnsupportedIfDynamicVolume();
  kMap(op);
}

// ---- Padding

// How many elements are added before the first and after the last one of an axis.
struct Padding1D {
  uint32_t head = 0;
  uint32_t tail = 0;
};

// Returns the padding that a QuirenPaddingScheme gives to one axis. `input` and `filter` are
// lengths along this axis. For a dilated filter, `filter` includes the gaps: 3 elements with a
// dilation of 2 have the length 5. Returns std::nullopt if `stride` is below 1 or `filter` is
// larger than an int32_t can be.
std::optional<Padding1D> ComputeImplicitPadding(int64_t input, int64_t stride, int64_t filter,
                                                int32_t scheme);

}  // namespace quiren
