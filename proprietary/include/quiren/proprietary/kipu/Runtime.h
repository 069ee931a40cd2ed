// What the KIPU's runtime libkipu_runtime_pub.vyk.so exchanges with its callers.
//
//   batch ─► commands, ordered by batch events ─► clFinalizeBatchVYK ─► pattern
//
// It is an OpenCL 1.2 with batches. The finished pattern is all that the KIPU needs; the player
// (Player.h) runs it, also in another process.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace quiren::kipu {

// Pointers to these are the runtime's handles, null for none.
struct ClPlatform;
struct ClDevice;
struct ClContext;
struct ClQueue;
struct ClBuffer;
struct ClEvent;
struct ClBatch;
struct ClBatchGroup;
struct ClBatchEvent;

// Owned handles. The deleter releases them, so that they can be copied without the runtime.
using Buffer = std::shared_ptr<ClBuffer>;
using BatchEvent = std::shared_ptr<ClBatchEvent>;

using Status = int32_t;  // 0 is success

// Codes that are the runtime's own, or that its callers need of OpenCL. They are ordinary numbers:
// the entry points take them as such.
enum StatusCode : Status {
  kSuccess = 0,
  kDeviceNotFound = -1,
  kInvalidValue = -30,
  kInvalidOperation = -59,  // also of an entry point that isn't there
};
enum PlatformInfo : uint32_t { kPlatformVersion = 0x0901, kPlatformName = 0x0902 };
enum DeviceInfo : uint32_t {
  kDeviceBaseAddressAlignment = 0x1019,  // of buffers in L2, in bits
  kDeviceName = 0x102B,
  kDevicePlatform = 0x1031,
  kDevicePatternVersion = 0x2081,  // text
  kDeviceL1Size = 0x2230,          // these three have 4 bytes
  kDeviceL1Alignment = 0x2231,
  kDeviceL2Size = 0x2310,
};
enum BufferInfo : uint32_t {
  kBufferFlags = 0x1101,   // 8 bytes
  kBufferSize = 0x1102,    // a size_t
  kBufferParent = 0x1107,  // a ClBuffer*, null without one. The caller retains it
  kBufferOffset = 0x1108,  // a size_t, in the parent
  kBufferName = 0x2200,    // text, as it was created with
};
enum BatchInfo : uint32_t {
  kBatchReservedFirst = 0x210A,  // these three have 8 bytes, and count bytes of L1
  kBatchReservedSecond = 0x210B,
  kBatchReservedUse = 0x210C,
  kBatchPattern = 0x210D,
  kBatchKernels = 0x2113,  // text: "0:<what>_L<layer>_T<tile>:0:<kernel id>", joined by ";"
};
enum RingBuffer : uint32_t { kConstantPool = 0x2280, kArgumentTable = 0x2281, kPrivate = 0x2282 };

inline constexpr uint64_t kAllDevices = 0xFFFFFFFF;
inline constexpr uint64_t kMapReadWrite = 3;
inline constexpr uint64_t kOutOfOrder = 1;  // a batch property: only events order its commands

// Flags of buffers, as they are passed.
enum BufferFlags : uint64_t {
  kConstantBuffer = 1,  // and nothing else; its bytes go into the pattern
  kOperandBuffer = 0x801,
  kScratchBuffer = 0x1001,
  kL2Buffer = 0x101001,
  kL1Buffer = 0x200001,
  kNamedBuffer = 0x800,        // a bit: a carved buffer with it is an argument of its own
  kCarvedBuffer = 0x40000000,  // a bit
};

inline constexpr uint32_t kCreateByRegion = 0x1220;
struct BufferRegion {
  uint32_t origin = 0, size = 0;
};

// Hardware semaphores that a batch event waits for, or that are sent when its command is done.
enum BatchEventProperty : uint32_t { kWaitForSemaphores = 0x2200, kSendSemaphores = 0x2201 };
struct SemaphoreList {
  uint32_t count = 0;
  const uint32_t* values = nullptr;  // 1 each
  const uint32_t* ids = nullptr;
};

// The commands of clBatchCopyBufferAdvanceVYK. It reads everything that they point to before it
// returns. Origins and regions are innermost first: [0] counts bytes, [1] rows, [2] slices, and [3]
// what the third pitch separates. A pitch of 0 belongs to a dimension that isn't there.
enum BatchCommand : uint32_t { kCopyRect = 0x214E, kFill = 0x214F, kCopyArgb = 0x2150 };

struct CopyRectCommand {
  uint32_t tag = 0x2172;
  uint32_t mode = 1;  // 2: by the copy unit of the KIPU itself. The result is the same
  ClBuffer* source = nullptr;
  ClBuffer* target = nullptr;
  const uint32_t* sourceOrigin = nullptr;  // four values, as the two below
  const uint32_t* targetOrigin = nullptr;
  const uint32_t* region = nullptr;
  uint32_t sourceRowPitch = 0, sourceSlicePitch = 0;
  uint32_t targetRowPitch = 0, targetSlicePitch = 0;
  uint32_t sourceThirdPitch = 0, targetThirdPitch = 0;
};

// Pixels of three elements become pixels of four, the last one 0.
struct CopyArgbCommand {
  struct Side {
    ClBuffer* buffer = nullptr;
    const uint32_t* origin = nullptr;   // four values, the last one 0
    const uint32_t* region = nullptr;   // four values, the last one 1
    const uint32_t* pitches = nullptr;  // of rows, of slices, and the size of all
  };

  uint32_t tag = 0x217C;
  uint32_t constants1[5] = {1, 2, 3, 0, 2};
  uint16_t constant2 = 0;
  uint32_t constant3 = 2;
  Side source;                // of [W * 3 * elementBytes, H, N, 1]
  uint32_t elementBytes = 0;  // 1, 2 or 4
  uint32_t unused[11] = {};
  Side target;  // of [W * 4 * elementBytes, H, N, 1]
};

// Each row gets the pattern again and again, from its beginning.
struct FillCommand {
  uint32_t tag = 0x2174;
  uint32_t mode = 1;  // 1: a pattern of 4 bytes, 2: one of an element. `patternSize` says it, too
  ClBuffer* buffer = nullptr;
  const uint32_t* origin = nullptr;  // four values
  const uint32_t* region = nullptr;  // four values
  uint32_t rowPitch = 0, slicePitch = 0, thirdPitch = 0;
  const void* pattern = nullptr;
  uint32_t patternSize = 0;
};

#if UINTPTR_MAX == UINT32_MAX
static_assert(sizeof(CopyRectCommand) == 52 && sizeof(FillCommand) == 40);
static_assert(offsetof(CopyArgbCommand, source) == 32 && offsetof(CopyArgbCommand, target) == 96);
#endif

}  // namespace quiren::kipu
