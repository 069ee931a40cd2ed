#pragma once

#include <cstdint>
#include <string_view>

// Every compile target: its name, value and long name, and the device that it is in the
// configuration of a machine, with its version: 2'001'000 is 2.1, and 0 none. Those without a
// device are in no configuration. Stored networks carry the values.
#define QUIREN_TARGET_KINDS(X)                             \
  X(UnknownTarget, 0, "Unknown Target", "", 0)             \
  X(QVM, 1, "Quiren Virtual Machine", "", 0)               \
  X(KOLVEX_1_0, 20, "KOLVEX 1.0 Target", "", 0)            \
  X(KOLVEX_2_0, 21, "KOLVEX 2.0 Target", "", 0)            \
  X(EDMA_2_0, 40, "eDMA 2.0 Backend", "EDMA", 2'000'000)   \
  X(EDMA_3_0, 41, "eDMA 3.0 Backend", "EDMA", 3'000'000)   \
  X(NEON, 60, "ARM NEON Backend", "NEON", 1'000'000)       \
  X(TFLITE_CPU, 61, "TFLite CPU Backend", "TFLITE_CPU", 0) \
  X(GPU, 80, "GPU Backend", "GPU", 1'000'000)              \
  X(IMG, 81, "IMG Backend", "IMG", 0)                      \
  X(VPU, 100, "VPU Backend", "VPU", 2'000'000)             \
  X(VPU_FPU, 101, "VPU FPU Backend", "VPU", 2'000'000)     \
  X(KIPU, 120, "KIPU Backend", "KIPU", 1'000'000)          \
  X(ZUNA_1_0, 200, "ZUNA 1.0 Backend", "", 0)              \
  X(ZUNA_1_5, 201, "ZUNA 1.5 Backend", "ZUNA", 1'005'000)  \
  X(ZUNA_1_7, 202, "ZUNA 1.7 Backend", "ZUNA", 1'007'000)  \
  X(ZUNA_2_0, 203, "ZUNA 2.0 Backend", "ZUNA", 2'000'000)  \
  X(ZUNA_2_1, 204, "ZUNA 2.1 Backend", "ZUNA", 2'001'000)  \
  X(ZUNA_3_0, 205, "ZUNA 3.0 Backend", "ZUNA", 3'000'000)

namespace quiren::compiler {

// TargetId::ZUNA_3_0 and so on; a Kind converts to the byte that records carry.
struct TargetId {
  enum Kind : uint8_t {
#define X(name, value, ...) name = value,
    QUIREN_TARGET_KINDS(X)
#undef X
  };

  // Empty for a value that is no kind.
  static constexpr std::string_view KindName(uint8_t kind) {
    switch (kind) {
#define X(name, value, ...) \
  case value:               \
    return #name;
      QUIREN_TARGET_KINDS(X)
#undef X
    }
    return {};
  }

  // "GPU Backend", for reports.
  static constexpr std::string_view KindLongName(uint8_t kind) {
    switch (kind) {
#define X(name, value, longName, ...) \
  case value:                         \
    return longName;
      QUIREN_TARGET_KINDS(X)
#undef X
    }
    return {};
  }
};

}  // namespace quiren::compiler
