// The interface of operations of the simulated vision DSP: what they get, and how they report
// errors.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <stdexcept>

#include "host/soc/Soc.h"
#include "host/xrp/Request.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::host::xrp {

// The codes by which the simulated DSP tells how a command has ended. The real DSP has more of
// them. Quiren's device for the VPU logs a text for an error code: see DescribeDeviceError.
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

// The exception that an operation throws if it fails. `code` becomes the answer to the whole
// command.
struct Failure : std::runtime_error {
  Failure(Code answer, const char* reason) : std::runtime_error(reason), code(answer) {}
  Code code;
};

// Throws a Failure if `holds` is false. `reason` says what is wrong then.
inline void Require(bool holds, const char* reason, Code code = Code::kInvalidArgument) {
  if (!holds) throw Failure(code, reason);
}

// Returns the number of elements of a tensor or a tile. The extents come from records, and could be
// wrong. Throws a Failure if one of them is 0. If the product overflows, returns the largest
// number, for which no buffer has room.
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

// The arguments of an operation: its record, and the memory of its inputs and outputs. Each has a
// number, its slot. The span of a slot without a buffer is empty.
struct Call {
  vpu::CommandRecord& record;  // some operations write their answer into it
  std::array<std::span<uint8_t>, vpu::kSlots> inputs, outputs;
  BankSizes bankSizes;  // of the DSP's local memory

  // Return the memory of an input or output. Throw a Failure if it has no room for `count`
  // elements, or isn't aligned for them.
  const void* GetInput(size_t slot, uint64_t count, size_t elementSize) const {
    return Get(inputs[slot], count, elementSize, Code::kInputAlignment);
  }
  void* GetOutput(size_t slot, uint64_t count, size_t elementSize) const {
    return Get(outputs[slot], count, elementSize, Code::kOutputAlignment);
  }
  template <class T = uint8_t>
  const T* GetInput(size_t slot, uint64_t count) const {
    return static_cast<const T*>(GetInput(slot, count, sizeof(T)));
  }
  template <class T = uint8_t>
  T* GetOutput(size_t slot, uint64_t count) const {
    return static_cast<T*>(GetOutput(slot, count, sizeof(T)));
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

// Runs an operation: calls function(parameters, call), where `params` leads to the bytes of the
// parameters in the record. Then checks whether the DSP could compute the operation tile by tile,
// as the parameters say: see Tiles.h. If soc::OnlyFollowsSchedules() is true, only checks that.
template <class Params>
void RunWithParams(void (*function)(const Params&, const Call&), const Call& call,
                   const void* params) {
  Params copy;
  std::memcpy(&copy, params, sizeof copy);
  if constexpr (requires { copy.structSize; }) {
    Require(copy.structSize == sizeof copy, "its record has another size");
  }
  if (!soc::OnlyFollowsSchedules()) function(copy, call);
  if constexpr (requires { CheckTiles(copy, call); }) CheckTiles(copy, call);
}

// Runs an operation: calls function(parameters, call) with the parameters in its record. Each
// Run<function> is a `Function`, so the table of all operations can hold it, whatever type the
// parameters have.
template <auto function>
void Run(const Call& call) {
  RunWithParams(function, call, call.record.params);
}

}  // namespace quiren::host::xrp
