#pragma once

#include <array>
#include <optional>
#include <span>
#include <string_view>

#include "api/mapping/Operation.h"

namespace quiren {

// How one operation becomes layers: a row in the table of its family. For most, the columns say it
// all.
struct Mapping {
  static constexpr int32_t kNoCode = -1;

  int32_t code;                    // a QuirenOperationCode, or kNoCode
  std::string_view extensionName;  // what the general-operation extension calls it, if it does
  std::string_view name;           // begins the messages
  uint32_t inputCounts;            // a bit for each accepted number of inputs
  void (*map)(Operation& op);
  uint32_t outputCounts = 1u << 1;
  // What is tested before `map` is called, for operations that aren't the extension's.
  enum Check : uint8_t { kAllOperands, kFirstOperands, kCountsSilently } check = kAllOperands;
};

// Sets of counts for the table. Several accepted counts are checked without a message.
template <typename... Counts>
constexpr uint32_t In(Counts... counts) {
  return ((1u << counts) | ...);
}
constexpr uint32_t InFrom(uint32_t least) { return ~0u << least; }
constexpr uint32_t Out(uint32_t count = 1) { return 1u << count; }
constexpr uint32_t kAnyCount = ~0u;

// The families, one file each.
std::span<const Mapping> GetArithmeticMappings();
std::span<const Mapping> GetConvolutionMappings();
std::span<const Mapping> GetShapeMappings();
std::span<const Mapping> GetDetectionMappings();
std::span<const Mapping> GetControlFlowMappings();

inline std::array<std::span<const Mapping>, 5> GetMappingFamilies() {
  return {GetArithmeticMappings(), GetConvolutionMappings(), GetShapeMappings(),
          GetDetectionMappings(), GetControlFlowMappings()};
}

// ---- Mappings that several families use

// A layer over the first inputs, as many as the layer has, without parameters.
template <typename Layer>
void MapPlain(Operation& op) {
  op.Emit<Layer>(op.In(0, Layer::kNumInputs));
}

template <void (*kMap)(Operation&)>
void MapUnlessDynamicVolume(Operation& op) {
  op.DeclineDynamicVolume();
  kMap(op);
}

// ---- Padding

struct Padding1D {
  uint32_t head = 0;
  uint32_t tail = 0;
};

// What a QuirenPaddingScheme adds to an axis. Nothing for a stride of 0 or a filter that is too
// large to be real.
std::optional<Padding1D> ComputeImplicitPadding(int64_t input, int64_t stride, int64_t filter,
                                                int32_t scheme);

}  // namespace quiren
