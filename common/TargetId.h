#pragma once

#include <cstdint>
#include <string_view>

// Name, value and long name of every compile target. Stored networks carry the values.
#define QUIREN_TARGET_KINDS(X)            \
  X(UnknownTarget, 0, "Unknown Target")   \
  X(QVM, 1, "Quiren Virtual Machine")     \
  X(KOLVEX_1_0, 20, "KOLVEX 1.0 Target")  \
  X(KOLVEX_2_0, 21, "KOLVEX 2.0 Target")  \
  X(EDMA_2_0, 40, "eDMA 2.0 Backend")     \
  X(EDMA_3_0, 41, "eDMA 3.0 Backend")     \
  X(NEON, 60, "ARM NEON Backend")         \
  X(TFLITE_CPU, 61, "TFLite CPU Backend") \
  X(GPU, 80, "GPU Backend")               \
  X(IMG, 81, "IMG Backend")               \
  X(VPU, 100, "VPU Backend")              \
  X(VPU_FPU, 101, "VPU FPU Backend")      \
  X(KIPU, 120, "KIPU Backend")            \
  X(ZUNA_1_0, 200, "ZUNA 1.0 Backend")    \
  X(ZUNA_1_5, 201, "ZUNA 1.5 Backend")    \
  X(ZUNA_1_7, 202, "ZUNA 1.7 Backend")    \
  X(ZUNA_2_0, 203, "ZUNA 2.0 Backend")    \
  X(ZUNA_2_1, 204, "ZUNA 2.1 Backend")    \
  X(ZUNA_3_0, 205, "ZUNA 3.0 Backend")

namespace quiren::compiler {

// TargetId::ZUNA_3_0 and so on; a Kind converts to the byte that records carry.
struct TargetId {
  enum Kind : uint8_t {
#define X(name, value, longName) name = value,
    QUIREN_TARGET_KINDS(X)
#undef X
  };

  // Empty for a value that is no kind.
  static constexpr std::string_view KindName(uint8_t kind) {
    switch (kind) {
#define X(name, value, longName) \
  case value:                    \
    return #name;
      QUIREN_TARGET_KINDS(X)
#undef X
    }
    return {};
  }

  // "GPU Backend", for reports.
  static constexpr std::string_view KindLongName(uint8_t kind) {
    switch (kind) {
#define X(name, value, longName) \
  case value:                    \
    return longName;
      QUIREN_TARGET_KINDS(X)
#undef X
    }
    return {};
  }
};

}  // namespace quiren::compiler
