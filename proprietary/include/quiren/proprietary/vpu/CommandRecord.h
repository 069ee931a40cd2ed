// The commands of the vision DSP: one record of fixed size for each, back to back in the command
// buffer. Compiler, devices and the simulated DSP share these layouts; what a field means is said
// by whoever writes it, and by whoever computes from it.
//
// Records are packed: fields lie at any offset. Read and write them by name, never through a
// pointer or a reference, which can end the process on 32-bit ARM: std::min({a, b}) takes copies,
// std::min(a, b) doesn't. g++ makes them by itself for fields that are marked as packed, too.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iterator>

namespace quiren::vpu {

#define VPU_PACKED [[gnu::packed]]
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wattributes"  // bytes are packed anyway
#pragma pack(push, 1)

// Extents of a tensor or a tile: channels, columns, rows, pictures.
struct Dims3 {
  uint32_t d VPU_PACKED = 0, w VPU_PACKED = 0, h VPU_PACKED = 0;
  bool operator==(const Dims3&) const = default;
};
struct Dims4 {
  uint32_t d = 0, w = 0, h = 0, n = 0;
  bool operator==(const Dims4&) const = default;
};

// How the buffers of a tile are spread over the DSP's two banks of local memory.
struct BanksInfo {
  uint32_t banksMode = 0, bankAssignments = 0, bank0total = 0, bank1total = 0;
};

struct ScaleAndOffset {
  float scale = 0;
  int32_t offset = 0;
};

struct AxisFlags {
  uint8_t d = 0, w = 0, h = 0, n = 0;
};

// What the fields of records call the types of elements.
enum DataCode : int32_t {
  kDataUInt8 = 0,  // and truth values
  kDataFloat16 = 1,
  kDataFloat32 = 2,
  kDataInt32 = 3,
  kDataInt8 = 4,
  kDataOther = 6,
};

struct NoParams {};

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
  // Questions that the devices ask the DSP.
  GET_ALGO_INFO = 10001,
  LOCAL_MEM_INFO = 10002,
  XTENSA_ANN_VERSION = 10003,
  GET_DETAILED_OP_INFO = 10004,
  CUSTOM_OP = 15001,      // CustomOperation
  BUILTIN_CV_OP = 15002,  // CvOperation
  kNone = 0xFFFF,
};

inline constexpr const char* kOperationNames[] = {
#define VPU_OPERATION(number, name, Params) #name,
#include "quiren/proprietary/vpu/Operations.def"
};
inline constexpr uint32_t kOperationCount = std::size(kOperationNames);

inline constexpr uint32_t kParameterBytes = 256;
inline constexpr uint32_t kSlots = 32;
inline constexpr uint16_t kUnsetIndex = 0xFFFF;

struct CommandRecord {
  OpType opType = OpType::kNone;
  uint16_t opVersion = 0xFFFF;  // major * 256 + minor
  uint32_t recordSize = 456;
  uint32_t paramsAreaSize = kParameterBytes;
  uint32_t numInputSlots = kSlots;
  uint32_t numOutputSlots = kSlots;
  uint8_t reserved[52] = {};
  uint8_t params[kParameterBytes] = {};  // the operation's parameter record, zeros behind it
  uint16_t inputIndexes[kSlots];         // of the buffers, or kUnsetIndex
  uint16_t outputIndexes[kSlots];

  CommandRecord() {
    std::fill_n(inputIndexes, kSlots, kUnsetIndex);
    std::fill_n(outputIndexes, kSlots, kUnsetIndex);
  }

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

// What `params` holds for an operation of a plug-in. The hash tells the DSP which one it is.
struct CustomOperation {
  uint32_t hash = 0;
  uint8_t params[252] = {};
};
static_assert(sizeof(CustomOperation) == kParameterBytes);

enum class CvOpType : uint32_t {
#define VPU_CV_OPERATION(number, name, Params) name = number,
#include "quiren/proprietary/vpu/CvOperations.def"
};

// And for an operation on pictures.
struct CvOperation {
  uint32_t type = 0;  // CvOpType
  uint32_t bankSizes[2] = {};
  uint16_t version = 0;
  uint8_t reserved[18] = {};
  uint8_t params[224] = {};  // the operation's own record
};
static_assert(sizeof(CvOperation) == kParameterBytes);

#pragma pack(pop)
#pragma GCC diagnostic pop
#undef VPU_PACKED

}  // namespace quiren::vpu
