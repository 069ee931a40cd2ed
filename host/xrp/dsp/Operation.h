// What the operations of the vision DSP have in common.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <stdexcept>

#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::host::xrp {

// The DSP's answers; the devices have a text for each.
enum class Code : uint32_t {
  kDone = 0,
  kInputAlignment = 1,
  kOutputAlignment = 2,
  kInvalidArgument = 4,
  kOutsideOfBuffer = 8,
  kSingularTransform = 13,
  kMissingOperation = 18,
  kNoVariant = 21,
  kOtherVersion = 22,
};

// Ends an operation, and the run with it.
struct Failure : std::runtime_error {
  Failure(Code answer, const char* reason) : std::runtime_error(reason), code(answer) {}
  Code code;
};

inline void Require(bool holds, const char* reason, Code code = Code::kInvalidArgument) {
  if (!holds) throw Failure(code, reason);
}

// The elements of a tensor or a tile. Extents come out of records: the largest number stands for
// what has no room anywhere, and there is something in every tensor.
template <std::integral... Extents>
uint64_t Count(Extents... extents) {
  uint64_t count = 1;
  for (const uint64_t extent : {uint64_t{extents}...}) {
    Require(extent > 0, "an extent is 0");
    if (__builtin_mul_overflow(count, extent, &count)) return ~uint64_t{0};
  }
  return count;
}
inline uint64_t Count(const vpu::Dims3& dims, uint32_t batch = 1) {
  return Count(dims.d, dims.w, dims.h, batch);
}
inline uint64_t Count(const vpu::Dims4& dims) { return Count(dims.d, dims.w, dims.h, dims.n); }

// One record with the memory of its buffers. A slot without a buffer is one without bytes.
struct Call {
  vpu::CommandRecord& record;  // what an operation changes is stored
  std::array<std::span<uint8_t>, vpu::kSlots> inputs, outputs;

  // The first `count` elements of a buffer, which has them.
  const void* In(size_t slot, uint64_t count, size_t elementSize) const {
    return Get(inputs[slot], count, elementSize, Code::kInputAlignment);
  }
  void* Out(size_t slot, uint64_t count, size_t elementSize) const {
    return Get(outputs[slot], count, elementSize, Code::kOutputAlignment);
  }
  template <class T = uint8_t>
  const T* In(size_t slot, uint64_t count) const {
    return static_cast<const T*>(In(slot, count, sizeof(T)));
  }
  template <class T = uint8_t>
  T* Out(size_t slot, uint64_t count) const {
    return static_cast<T*>(Out(slot, count, sizeof(T)));
  }

 private:
  static void* Get(std::span<uint8_t> buffer, uint64_t count, size_t elementSize, Code misaligned) {
    Require(count <= buffer.size() / elementSize, "a buffer is too small", Code::kOutsideOfBuffer);
    Require(reinterpret_cast<uintptr_t>(buffer.data()) % elementSize == 0, "a buffer is misaligned",
            misaligned);
    return buffer.data();
  }
};

using Function = void (*)(const Call&);

template <class Params>
void RunWith(void (*function)(const Params&, const Call&), const Call& call, const void* params) {
  Params copy;
  std::memcpy(&copy, params, sizeof copy);
  if constexpr (requires { copy.structSize; }) {
    Require(copy.structSize == sizeof copy, "its record has another size");
  }
  // How the work is cut up means nothing here, but the DSP couldn't run without.
#define REQUIRE_TILE(name) \
  if constexpr (requires { Count(copy.name); }) Count(copy.name)
  REQUIRE_TILE(tile);
  REQUIRE_TILE(inTile);
  REQUIRE_TILE(outTile);
  REQUIRE_TILE(outpTile);
  REQUIRE_TILE(tileIn);
  REQUIRE_TILE(tileOut);
#undef REQUIRE_TILE
  function(copy, call);
}

// An operation as tables hold it, from a function that takes the operation's own record.
template <auto function>
void Run(const Call& call) {
  RunWith(function, call, call.record.params);
}

}  // namespace quiren::host::xrp
