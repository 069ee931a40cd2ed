// The commands of the vision DSP. Each command is a CommandRecord of 456 bytes; the records of a
// network lie one behind the other in its command buffer. The compiler, the devices and the
// simulated DSP share these layouts. To learn what a parameter means, see the engine that writes it
// (in proprietary/backends/vpu/engines or cv) or the kernel that reads it (host/xrp/dsp).
//
// The records are packed, so that a field can lie at an unaligned address. Read and write a field
// by its name, never through a pointer or a reference to it: that can crash on 32-bit ARM.
// std::min(a, b) takes references; std::min({a, b}) copies its arguments and is safe.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iterator>

namespace quiren::vpu {

#define VPU_PACKED [[gnu::packed]]
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wattributes"  // VPU_PACKED has no effect on single bytes
#pragma pack(push, 1)

// The extents of a tensor or a tile: channels (d), columns (w) and rows (h).
struct Dims3 {
  uint32_t d VPU_PACKED = 0, w VPU_PACKED = 0, h VPU_PACKED = 0;
  bool operator==(const Dims3&) const = default;
};

// The same extents as in Dims3, and the number of images in a batch (n).
struct Dims4 {
  uint32_t d = 0, w = 0, h = 0, n = 0;
  bool operator==(const Dims4&) const = default;
};

// How the buffers of a tile are spread over the DSP's two banks of local memory. The compiler also
// uses this struct for the sizes of the banks, see LocalMemory::GetCapacity().
struct BanksInfo {
  uint32_t banksMode = 0;        // 1: a buffer may cross from bank 0 into bank 1; 2: it may not
  uint32_t bankAssignments = 0;  // bit i is set when the i-th buffer begins in bank 1
  uint32_t bank0total = 0;       // bytes in use; in mode 1, of both banks together
  uint32_t bank1total = 0;       // bytes in use; 0 in mode 1
};

struct ScaleAndOffset {
  float scale = 0;
  int32_t offset = 0;
};

// The axes that a reduction runs over: 1 for each of them, and 0 for all others.
struct AxisFlags {
  uint8_t d = 0, w = 0, h = 0, n = 0;
};

// The element types in fields such as `inDataType`.
enum DataCode : int32_t {
  kDataUInt8 = 0,  // booleans, too
  kDataFloat16 = 1,
  kDataFloat32 = 2,
  kDataInt32 = 3,
  kDataInt8 = 4,
  kDataOther = 6,
};

// An empty parameter record. Operations.def and CvOperations.def name it for each operation that
// the compiler never emits.
struct NoParams {};

// Defines a packed struct for each parameter record.
#define VPU_RECORD(Type, label, size) struct Type {
#define VPU_FIELD(order, type, name) type name VPU_PACKED = {};
#define VPU_ARRAY(order, type, name, count) type name[count] = {};
#define VPU_END() \
  }               \
  ;
#include "quiren/proprietary/vpu/Parameters.def"

#define VPU_RECORD(Type, label, size) struct Type {
#define VPU_FIELD(order, type, name) type name VPU_PACKED = {};
#define VPU_ARRAY(order, type, name, count) type name[count] = {};
#define VPU_END() \
  }               \
  ;
#include "quiren/proprietary/vpu/CvParameters.def"

// Checks that each struct has the size that the DSP expects.
#define VPU_RECORD(Type, label, size) static_assert(sizeof(Type) == size);
#define VPU_FIELD(order, type, name)
#define VPU_ARRAY(order, type, name, count)
#define VPU_END()
#include "quiren/proprietary/vpu/Parameters.def"

#define VPU_RECORD(Type, label, size) static_assert(sizeof(Type) == size);
#define VPU_FIELD(order, type, name)
#define VPU_ARRAY(order, type, name, count)
#define VPU_END()
#include "quiren/proprietary/vpu/CvParameters.def"

enum class OpType : uint16_t {
#define VPU_OPERATION(number, name, Params) name = number,
#include "quiren/proprietary/vpu/Operations.def"
  // The next four are queries to the DSP, which the compiler never emits.
  GET_ALGO_INFO = 10001,
  LOCAL_MEM_INFO = 10002,
  XTENSA_ANN_VERSION = 10003,
  GET_DETAILED_OP_INFO = 10004,
  CUSTOM_OP = 15001,      // an operation of a plug-in; its parameters are a CustomOperation
  BUILTIN_CV_OP = 15002,  // an operation on images; its parameters are a CvOperation
  kNone = 0xFFFF,
};

// The names of the operations by number, such as "CONV2D".
inline constexpr const char* kOperationNames[] = {
#define VPU_OPERATION(number, name, Params) #name,
#include "quiren/proprietary/vpu/Operations.def"
};
inline constexpr uint32_t kOperationCount = std::size(kOperationNames);

inline constexpr uint32_t kParameterBytes = 256;
inline constexpr uint32_t kSlots = 32;           // for inputs, and as many for outputs
inline constexpr uint16_t kUnsetIndex = 0xFFFF;  // marks a slot that a command doesn't use

// One command. Its slots hold the numbers of the buffers that it reads and writes.
struct CommandRecord {
  OpType opType = OpType::kNone;
  uint16_t opVersion = 0xFFFF;  // major * 256 + minor
  uint32_t recordSize = 456;
  uint32_t paramsAreaSize = kParameterBytes;
  uint32_t numInputSlots = kSlots;
  uint32_t numOutputSlots = kSlots;
  uint8_t reserved[52] = {};
  uint8_t params[kParameterBytes] = {};  // the operation's parameter record, then zeros
  uint16_t inputIndexes[kSlots];         // buffer numbers, or kUnsetIndex
  uint16_t outputIndexes[kSlots];        // buffer numbers, or kUnsetIndex

  CommandRecord() {
    std::fill_n(inputIndexes, kSlots, kUnsetIndex);
    std::fill_n(outputIndexes, kSlots, kUnsetIndex);
  }

  // Returns a copy of the parameter record.
  template <typename Params>
  Params Get() const {
    static_assert(sizeof(Params) <= kParameterBytes);
    Params result;
    std::memcpy(&result, params, sizeof result);
    return result;
  }
  template <typename Params>
  void Set(const Params& values) {
    static_assert(sizeof(Params) <= kParameterBytes);
    std::memcpy(params, &values, sizeof values);
  }
};
static_assert(sizeof(CommandRecord) == 456 && offsetof(CommandRecord, params) == 72 &&
              offsetof(CommandRecord, inputIndexes) == 328 &&
              offsetof(CommandRecord, outputIndexes) == 392);

// The contents of CommandRecord::params for an operation of a plug-in.
struct CustomOperation {
  uint32_t hash = 0;  // tells the DSP which operation it is
  uint8_t params[252] = {};
};
static_assert(sizeof(CustomOperation) == kParameterBytes);

enum class CvOpType : uint32_t {
#define VPU_CV_OPERATION(number, name, Params) name = number,
#include "quiren/proprietary/vpu/CvOperations.def"
};

// The contents of CommandRecord::params for an operation on images.
struct CvOperation {
  uint32_t type = 0;           // a CvOpType
  uint32_t bankSizes[2] = {};  // bytes of the DSP's two memory banks
  uint16_t version = 0;        // major * 256 + minor
  uint8_t reserved[18] = {};
  uint8_t params[224] = {};  // the record that CvOperations.def names for `type`
};
static_assert(sizeof(CvOperation) == kParameterBytes);

#pragma pack(pop)
#pragma GCC diagnostic pop
#undef VPU_PACKED

}  // namespace quiren::vpu
