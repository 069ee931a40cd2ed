#pragma once

#include <cstdint>
#include <string_view>

// All kinds of targets. The compiler can compile a part of a network for most of them, such as NEON
// or ZUNA_2_0. TFLITE_CPU and ZUNA_1_0 have no backend, though. KOLVEX_1_0 and KOLVEX_2_0 stand for
// Kolvex, the accelerators' driver system, which can run several compiled parts as one.
//
//   X(name, value, long name, device, version)
//
// Stored networks contain the values, so these must never change. `device` is the target's name in
// the device configuration (see HwConfig.h), or "" if the target can't be listed there. `version`
// is the device's version, e.g. 2'001'000 for 2.1, or 0 if it has none. It only matters for ZUNA
// and EDMA: the target VPU, for instance, also stands for version 3.0 of the VPU.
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

// Has a constant for each target, such as TargetId::ZUNA_3_0. Most code keeps a target as a
// uint8_t, which these constants convert to.
struct TargetId {
  enum Kind : uint8_t {
#define X(name, value, ...) name = value,
    QUIREN_TARGET_KINDS(X)
#undef X
  };

  // Returns the target's name in code, such as "ZUNA_3_0", or "" if there is no target `kind`.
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

  // Returns the target's name in reports, such as "GPU Backend", or "" if there is no target
  // `kind`.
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
