// The interface of the GPU vendor's library libIMGDNN.so: its types, and its functions, which
// EntryPoints.def lists.
#pragma once

#include <cstddef>
#include <cstdint>

namespace quiren::img {

// Stands for an object of the library, such as a context or a tensor. 0 is no object.
using Handle = uint32_t;

enum class Error : int32_t {
  kSuccess,
  kFailure,
  kInvalidDevice,
  kInvalidContext,
  kInvalidValue,
  kInvalidOperation,
  kOutOfMemory,
  kUnsupported,
};

enum class ReportSeverity : int32_t { kVerbose, kInfo, kWarning, kError };

using ReportCallback = void (*)(ReportSeverity severity, const char* const* tensorNames,
                                uint32_t tensorCount, Error error, const char* message);

enum class TensorType : uint32_t {
  kInt16 = 2,
  kInt32 = 4,
  kUInt32 = 5,
  kFloat16 = 6,
  kFloat32 = 7,
  kInt8Symmetric = 8,  // with the same scale for all channels
  kUInt8Asymmetric = 9,
  kEightBits = 10,  // all other integers of 8 bits, signed or unsigned
};

struct TensorDescriptor {
  static constexpr uint32_t kMaxRank = 6;

  uint32_t rank = 0;
  TensorType type = {};
  uint32_t extents[kMaxRank] = {};
  float scale = 0;  // this and the zero point are only for quantised types
  int32_t zeroPoint = 0;
};
static_assert(sizeof(TensorDescriptor) == 40);

enum class UnaryOperation : uint32_t { kSigmoid = 1, kTanh = 2, kFloor = 10 };
enum class BinaryOperation : uint32_t {
  kAdd = 0,
  kSub = 1,
  kMul = 2,
  kDiv = 3,
  kMax = 7,
  kMin = 8,
  kMatMul = 9,
  kPRelu = 13,
};
enum class PoolOperation : uint32_t { kMax = 0, kAverage = 1, kL2 = 3 };
enum class ReduceOperation : uint32_t { kMean = 1 };

// A compiled network, which can be stored. It has no initialisers, since a C function returns it.
struct NetworkBinary {
  size_t size;
  const void* data;
};

extern "C" {
#define CALLED(result, name, ...) __attribute__((visibility("default"))) result name(__VA_ARGS__);
#include "quiren/proprietary/img/EntryPoints.def"
}

}  // namespace quiren::img
