// What an operation of the vision DSP gets, and how it reports errors.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <stdexcept>

#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::host::xrp {

// The answers of the DSP. Quiren's device for it logs a text for each of them.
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

// Thrown by an operation that fails. The command ends with the answer `code`.
struct Failure : std::runtime_error {
  Failure(Code answer, const char* reason) : std::runtime_error(reason), code(answer) {}
  Code code;
};

// Throws a Failure unless `holds`. `reason` says what is wrong.
inline void Require(bool holds, const char* reason, Code code = Code::kInvalidArgument) {
  if (!holds) throw Failure(code, reason);
}

// Returns the number of elements of a tensor or a tile. Since the extents come from records, they
// can be anything: fails if one is 0, and returns the largest number, which no buffer has room for,
// if the product overflows.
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

// Fails if a tile is empty. Some operations have an array of tiles, one for each input.
template <class Dims>
void RequireTile(const Dims& tile) {
  Count(tile);
}
template <class Dims, size_t count>
void RequireTile(const Dims (&tiles)[count]) {
  for (const Dims& tile : tiles) Count(tile);
}

// A call of an operation: its record, and the memory of its inputs and outputs by slot. A slot
// without a buffer has an empty span.
struct Call {
  vpu::CommandRecord& record;  // written back after the call, with what the operation changes
  std::array<std::span<uint8_t>, vpu::kSlots> inputs, outputs;

  // Return the memory of an input or output. Fail unless it has room for `count` elements, and is
  // aligned for them.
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

using Function = void (*)(const Call&);  // runs an operation

// Calls function(params, call). `params` are the bytes of the operation's parameters.
template <class Params>
void RunWithParams(void (*function)(const Params&, const Call&), const Call& call,
                   const void* params) {
  Params copy;
  std::memcpy(&copy, params, sizeof copy);
  if constexpr (requires { copy.structSize; }) {
    Require(copy.structSize == sizeof copy, "its record has another size");
  }
  // The simulator doesn't use tiles, but the DSP couldn't run with empty ones. Fail for these,
  // under all names that parameters have for tiles.
#define REQUIRE_TILE(name) \
  if constexpr (requires { copy.name; }) RequireTile(copy.name)
  REQUIRE_TILE(tile);
  REQUIRE_TILE(inTile);
  REQUIRE_TILE(outTile);
  REQUIRE_TILE(outpTile);
  REQUIRE_TILE(tileIn);
  REQUIRE_TILE(tileOut);
#undef REQUIRE_TILE
  function(copy, call);
}

// A Function, for tables of operations, that calls `function` with the operation's own parameters.
template <auto function>
void Run(const Call& call) {
  RunWithParams(function, call, call.record.params);
}

}  // namespace quiren::host::xrp
