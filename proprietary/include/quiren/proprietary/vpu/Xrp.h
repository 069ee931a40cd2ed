// What the vision DSP's driver library libvelnoraxrp_v2.vyk.so exchanges with its callers. The
// third generation calls its functions, the second one an object that it makes.
//
// A command is prepared once, with its records and buffers, and runs any number of times.
#pragma once

#include <cstdint>

namespace quiren::vpu::xrp {

using Status = uint32_t;    // 0 is success; the devices have texts for the others
using Instance = uint32_t;  // 0 stands for none

enum class Direction : uint32_t { kFromDevice = 1, kToDevice = 2 };

struct CreateConfig {
  uint32_t size = sizeof(CreateConfig);
  uint8_t unused0 = 0;
  uint8_t profilesOperations = 0;
  uint16_t unused1 = 0;
  uint64_t unused2 = 0;
  uint32_t kolvexSession = 0;  // 0 without the accelerator system
  uint32_t unused3 = 0;
};
static_assert(sizeof(CreateConfig) == 24);

struct BufferDesc {
  uint32_t kind = 0;  // 1: memory that the host shares, the only one that is synced
  uint32_t unused0 = 0;
  uint64_t id = ~uint64_t{0};
  uint32_t size = 0;
  uint32_t unused1 = 0;
  uint32_t unused2 = ~0u;
  uint32_t unused3 = 0;
  uint64_t deviceAddress = 0;
  alignas(8) void* hostAddress = nullptr;
};
static_assert(sizeof(BufferDesc) == 48);

struct alignas(8) RunInfo {
  uint32_t multiCore = 0;  // of the second generation
  uint32_t boost = 100;
  uint32_t level = 10;
  uint32_t boostHint = 0;
  uint32_t bandwidth = 0;  // out
  uint32_t unused = 0;
  uint64_t nanoseconds = 0;  // out
};
static_assert(sizeof(RunInfo) == 32);

// All that the DSP gets. The bytes may be copied, and started by another driver.
struct PreparedRequest {
  uint32_t index = 0;
  uint32_t size = 0;
  const void* data = nullptr;
};

// What the DSP leaves in a command's output buffer. Behind it stand the cycles of each operation,
// 4 bytes each, when the buffer has room for all of them.
struct Outcome {
  uint32_t result = ~0u;  // 0 for success
  uint32_t cyclesOffset = 0;
  uint32_t cyclesStride = 0;
  uint32_t unused = 0;
  uint8_t hasCycles = 0;
  uint8_t unused2[47] = {};
};
static_assert(sizeof(Outcome) == 64);

// The output buffer of GET_ALGO_INFO.
struct AlgorithmInfo {
  uint32_t result = 0;
  uint8_t format = 0;
  uint8_t runsCustomOperations = 0;
  uint8_t unused[2] = {};
  uint32_t hasFpu = 0;
  uint32_t bankCount = 0;
  uint32_t banksAreContiguous = 0;
  uint32_t freeBytes[4] = {};  // of each bank
  uint32_t version = 0;
  uint32_t lowestCompilerVersion = 0;
  uint32_t operationSize = 0;
  uint32_t parameterSize = 0;
  uint32_t inputCount = 0;
  uint32_t outputCount = 0;
  uint8_t unused2[52] = {};
};
static_assert(sizeof(AlgorithmInfo) == 112);

// The parameters of GET_DETAILED_OP_INFO, one record for each question. The output buffer gets 21
// when the DSP lacks one of the operations.
struct OperationInfo {
  uint16_t type = 0;
  uint16_t version = 0xFFFF;  // out
};

extern "C" {
#define CALLED(name, ...) __attribute__((visibility("default"))) Status name(__VA_ARGS__);
#define UNUSED(name) __attribute__((visibility("default"))) Status name();
#include "quiren/proprietary/vpu/XrpEntryPoints.def"
}

namespace v2 {

enum class BufferKind : uint32_t { kShared = 0, kOwn = 1, kRestored = 2, kMapped = 3 };
inline constexpr uint32_t kReadWrite = 3;

struct BufferDesc {
  uint64_t id = ~uint64_t{0};  // all ones: a new one
  uint32_t size = 0;
  uint32_t size2 = 0;     // of a caller's memory, the size again
  uint32_t region = ~0u;  // of a caller's memory; in answers of GetBuffer the device address
  uint32_t region2 = 0;
  uint32_t regionAgain = 0;
  void* hostAddress = nullptr;
};

struct BufferAnswer {
  Status status = 0;
  uint32_t unused = 0;
  BufferDesc buffer;
};

struct CommandBuffers {
  BufferDesc parameters;
  BufferDesc output;
};

// The destructor takes the first two places of the table of operations.
class Device {
 public:
  virtual ~Device() = default;
  virtual Status Open() = 0;
  virtual BufferAnswer AllocateBuffer(BufferKind kind, uint32_t access,
                                      const BufferDesc& buffer) = 0;
  virtual BufferAnswer UpdateBuffer(BufferKind kind, uint32_t access, const BufferDesc& buffer) = 0;
  virtual Status SyncBuffer(Direction direction, const BufferDesc& buffer) = 0;
  virtual Status CreateCommand(uint64_t command) = 0;
  virtual Status AttachCommandBuffer(uint64_t command, uint64_t buffer) = 0;  // by the library's id
  // Where the caller writes a question, and reads its answer.
  virtual CommandBuffers GetCommandBuffers(uint32_t parameterSize, uint32_t outputSize) = 0;
  virtual Status FinalizeCommand(uint64_t command) = 0;
  virtual Status RunCommand(uint64_t command, RunInfo* info) = 0;
  virtual uint32_t GetPreparedRequestCount(uint64_t command) = 0;
  virtual PreparedRequest GetPreparedRequest(uint64_t command, uint32_t index) = 0;
  virtual uint32_t GetCommandResult(uint64_t command) = 0;  // the DSP's code, 0 for success
  virtual BufferAnswer GetBuffer(uint64_t buffer) = 0;
};

}  // namespace v2

extern "C" {
__attribute__((visibility("default"))) v2::Device* createXrpInstanceInternal(uint32_t one);
__attribute__((visibility("default"))) void deleteXrpInstanceInternal(v2::Device* device);
}

}  // namespace quiren::vpu::xrp
