// Types and constants of libkipu_runtime_pub.vyk.so, the runtime that records commands for the
// KIPU.
//
//   batch ─► commands, ordered by batch events ─► clFinalizeBatchVYK ─► pattern
//
// The runtime implements OpenCL 1.2, extended by batches. A batch collects the commands of one
// graph and becomes a pattern, which holds everything that the KIPU needs to run it. The player
// (Player.h) runs patterns, also in another process.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace quiren::kipu {

// The runtime's handles are pointers to these types. A null pointer stands for no object.
struct ClPlatform;
struct ClDevice;
struct ClContext;
struct ClQueue;
struct ClBuffer;
struct ClEvent;
struct ClBatch;
struct ClBatchGroup;
struct ClBatchEvent;

// Handles that are released with their last copy. The deleter knows how to release them, so code
// that only copies them needn't be linked to the runtime.
using Buffer = std::shared_ptr<ClBuffer>;
using BatchEvent = std::shared_ptr<ClBatchEvent>;

using Status = int32_t;  // 0 is success

// The status codes and information codes below are those of OpenCL, as far as callers need them,
// and the runtime's own. Entry points take and return them as plain numbers.
enum StatusCode : Status {
  kSuccess = 0,
  kDeviceNotFound = -1,
  kInvalidValue = -30,
  kInvalidOperation = -59,  // also if the runtime lacks the entry point
};
enum PlatformInfo : uint32_t { kPlatformVersion = 0x0901, kPlatformName = 0x0902 };
enum DeviceInfo : uint32_t {
  kDeviceBaseAddressAlignment = 0x1019,  // alignment of buffers in L2, in bits
  kDeviceName = 0x102B,
  kDevicePlatform = 0x1031,
  kDevicePatternVersion = 0x2081,  // text
  kDeviceL1Size = 0x2230,          // in bytes, as the two below; each is a uint32_t
  kDeviceL1Alignment = 0x2231,
  kDeviceL2Size = 0x2310,
};
enum BufferInfo : uint32_t {
  kBufferFlags = 0x1101,   // a uint64_t
  kBufferSize = 0x1102,    // a size_t
  kBufferParent = 0x1107,  // a ClBuffer*, null for a whole buffer; it isn't retained for the caller
  kBufferOffset = 0x1108,  // a size_t: where the buffer begins in its parent
  kBufferName = 0x2200,    // text: the name that the buffer was created with
};
enum BatchInfo : uint32_t {
  // The sizes of the two parts of L1 that the runtime reserves for itself, and how much of L1 the
  // runtime uses. Each is a uint64_t, in bytes. If the runtime uses more than 1/16 of L1, the
  // compiler can record the commands again, with buffers that leave room in L1 for both parts.
  kBatchReservedFirst = 0x210A,
  kBatchReservedSecond = 0x210B,
  kBatchReservedUse = 0x210C,
  kBatchPattern = 0x210D,  // the finished pattern's bytes
  // Text with an item for each kernel, and ";" in between. An item has the form
  // "0:<operation>_L<layer index>_T<tile>:0:<kernel id>". The compiler ignores the two zeros.
  kBatchKernels = 0x2113,
};
enum RingBuffer : uint32_t { kConstantPool = 0x2280, kArgumentTable = 0x2281, kPrivate = 0x2282 };

inline constexpr uint64_t kAllDevices = 0xFFFFFFFF;
inline constexpr uint64_t kMapReadWrite = 3;
// A batch property: commands may run in any order that their events allow. Without it, they run one
// after the other.
inline constexpr uint64_t kOutOfOrder = 1;

// The flags that buffers are created with.
enum BufferFlags : uint64_t {
  // Values for whole buffers, which aren't a part of another buffer. Each value combines all flags
  // that such a buffer needs.
  kConstantBuffer = 1,      // its content becomes a part of the pattern
  kOperandBuffer = 0x801,   // an input or output of the network
  kScratchBuffer = 0x1001,  // temporary data in DRAM
  kL2Buffer = 0x101001,
  kL1Buffer = 0x200001,
  // Flags that can be added for a buffer that is a part of another one.
  kNamedBuffer = 0x800,        // makes the part an argument of the pattern
  kCarvedBuffer = 0x40000000,  // set for parts that MemoryController::GetMemoryObject makes
};

// The `kind` argument of clCreateSubBufferVYK. The new buffer is the part of its parent buffer that
// a BufferRegion describes.
inline constexpr uint32_t kCreateByRegion = 0x1220;
struct BufferRegion {
  uint32_t origin = 0, size = 0;  // in bytes
};

// Hardware semaphores order the KIPU's work with that of other accelerators. A batch event can wait
// for semaphores, or send them when its command has finished.
enum BatchEventProperty : uint32_t { kWaitForSemaphores = 0x2200, kSendSemaphores = 0x2201 };
struct SemaphoreList {
  uint32_t count = 0;
  const uint32_t* values = nullptr;  // always 1 for each semaphore
  const uint32_t* ids = nullptr;
};

// The commands of clBatchCopyBufferAdvanceVYK, each with its struct below. The entry point reads
// everything that a struct points to before it returns.
//
// Buffers have up to four dimensions: bytes form rows, rows form slices, and slices form blocks.
// Origins and regions begin with the innermost dimension: [0] counts bytes, [1] rows, [2] slices
// and [3] blocks. The row pitch, the slice pitch and the third pitch are the sizes in bytes of a
// whole row, slice and block of the buffer. A buffer can lack outer dimensions. If it only has
// bytes and rows, its third pitch is 0 in a copy, and the same as its slice pitch in a fill.
enum BatchCommand : uint32_t { kCopyRect = 0x214E, kFill = 0x214F, kCopyArgb = 0x2150 };

struct CopyRectCommand {
  // The unit that copies: DMA or GLSU, the KIPU's own copy unit. The result is the same.
  enum Mode : uint32_t { kByDMA = 1, kByGLSU = 2 };

  uint32_t tag = 0x2172;
  uint32_t mode = kByDMA;
  ClBuffer* source = nullptr;
  ClBuffer* target = nullptr;
  const uint32_t* sourceOrigin = nullptr;  // four values, like targetOrigin and region
  const uint32_t* targetOrigin = nullptr;
  const uint32_t* region = nullptr;
  uint32_t sourceRowPitch = 0, sourceSlicePitch = 0;
  uint32_t targetRowPitch = 0, targetSlicePitch = 0;
  uint32_t sourceThirdPitch = 0, targetThirdPitch = 0;
};

// Copies an image and widens its pixels from three channels to four. The fourth channel becomes 0.
struct CopyArgbCommand {
  struct Side {
    ClBuffer* buffer = nullptr;
    const uint32_t* origin = nullptr;   // four values, the last one 0
    const uint32_t* region = nullptr;   // four values, the last one 1
    const uint32_t* pitches = nullptr;  // row pitch, slice pitch and size of the whole buffer
  };

  uint32_t tag = 0x217C;
  // The runtime expects these values.
  uint32_t constants1[5] = {1, 2, 3, 0, 2};
  uint16_t constant2 = 0;
  uint32_t constant3 = 2;
  // If the command copies W columns and H rows of N images, `source.region` has the values
  // W * 3 * elementBytes, H, N and 1. In `target.region`, the first value is W * 4 * elementBytes.
  Side source;
  uint32_t elementBytes = 0;  // 1, 2 or 4
  uint32_t unused[11] = {};
  Side target;
};

// Fills a part of a buffer by repeating `pattern`, which begins anew with each row.
struct FillCommand {
  // Whether `pattern` has 4 bytes or the size of an element.
  enum Mode : uint32_t { kByWord = 1, kByElement = 2 };

  uint32_t tag = 0x2174;
  uint32_t mode = kByWord;
  ClBuffer* buffer = nullptr;
  const uint32_t* origin = nullptr;  // four values
  const uint32_t* region = nullptr;  // four values
  uint32_t rowPitch = 0, slicePitch = 0, thirdPitch = 0;
  const void* pattern = nullptr;
  uint32_t patternSize = 0;  // in bytes
};

// The layout that the runtime expects where pointers have 4 bytes.
#if UINTPTR_MAX == UINT32_MAX
static_assert(sizeof(CopyRectCommand) == 52 && sizeof(FillCommand) == 40);
static_assert(offsetof(CopyArgbCommand, source) == 32 && offsetof(CopyArgbCommand, target) == 96);
#endif

}  // namespace quiren::kipu
