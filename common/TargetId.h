#pragma once

#include <cstdint>
#include <string_view>

// Name and value of every compile target. Stored networks carry the values.
#define QUIREN_TARGET_KINDS(X) \
  X(UnknownTarget, 0)          \
  X(QVM, 1)                    \
  X(KOLVEX_1_0, 20)            \
  X(KOLVEX_2_0, 21)            \
  X(EDMA_2_0, 40)              \
  X(EDMA_3_0, 41)              \
  X(NEON, 60)                  \
  X(TFLITE_CPU, 61)            \
  X(GPU, 80)                   \
  X(IMG, 81)                   \
  X(VPU, 100)                  \
  X(VPU_FPU, 101)              \
  X(KIPU, 120)                 \
  X(ZUNA_1_0, 200)             \
  X(ZUNA_1_5, 201)             \
  X(ZUNA_1_7, 202)             \
  X(ZUNA_2_0, 203)             \
  X(ZUNA_2_1, 204)             \
  X(ZUNA_3_0, 205)

namespace quiren::compiler {

// TargetId::ZUNA_3_0 and so on; a Kind converts to the byte that records carry.
struct TargetId {
  enum Kind : uint8_t {
#define X(name, value) name = value,
    QUIREN_TARGET_KINDS(X)
#undef X
  };

  // Empty for a value that is no kind.
  static constexpr std::string_view KindName(uint8_t kind) {
    switch (kind) {
#define X(name, value) \
  case value:          \
    return #name;
      QUIREN_TARGET_KINDS(X)
#undef X
    }
    return {};
  }
};

}  // namespace quiren::compiler
