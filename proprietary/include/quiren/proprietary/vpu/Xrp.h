// The interface of the vision DSP's driver library, libvelnoraxrp_v2.vyk.so. Devices of VPU version
// 3 call the C functions of XrpEntryPoints.def. Devices of version 2 call the methods of a
// v2::Device, which createXrpInstanceInternal() makes.
//
// A "command" of this interface runs a list of CommandRecords, such as those of a compiled network.
// It has an input buffer with the records, an output buffer for the DSP's answer, and the buffers
// that the records name by number. It is prepared once and can then run any number of times.
#pragma once

#include <cstdint>

namespace quiren::vpu::xrp {

using Status = uint32_t;    // 0 for success, else an error code that DescribeStatus() explains
using Instance = uint32_t;  // a handle from XRP_Create, or 0 when there is none

// Tells why a buffer is synchronised: so that the host sees what the DSP has written, or so that
// the DSP sees what the host has written.
enum class Direction : uint32_t { kFromDevice = 1, kToDevice = 2 };

struct CreateConfig {
  uint32_t size = sizeof(CreateConfig);
  uint8_t unused0 = 0;
  uint8_t profilesOperations = 0;
  uint16_t unused1 = 0;
  uint64_t unused2 = 0;
  uint32_t kolvexSession = 0;  // the session with the chip's driver system, or 0 without one
  uint32_t unused3 = 0;
};
static_assert(sizeof(CreateConfig) == 24);

struct BufferDesc {
  uint32_t kind = 0;  // 1 for imported memory, the only kind that XRP_SyncBuffer takes
  uint32_t unused0 = 0;
  uint64_t id = ~uint64_t{0};  // the driver's number, or the caller's own: see XRP_BindBuffer
  uint32_t size = 0;
  uint32_t unused1 = 0;
  uint32_t unused2 = ~0u;
  uint32_t unused3 = 0;
  uint64_t deviceAddress = 0;
  alignas(8) void* hostAddress = nullptr;
};
static_assert(sizeof(BufferDesc) == 48);

// How to run a command. The driver writes `bandwidth` and `nanoseconds` after the run.
struct alignas(8) RunInfo {
  uint32_t multiCore = 0;  // 1 to use two cores; read for VPU version 2 only
  uint32_t boost = 100;
  uint32_t level = 10;
  uint32_t boostHint = 0;
  uint32_t bandwidth = 0;  // out
  uint32_t unused = 0;
  uint64_t nanoseconds = 0;  // out
};
static_assert(sizeof(RunInfo) == 32);

// A prepared command in the form in which it is sent to the DSP. Kolvex, the driver system for
// several accelerators, can also run the command: it gets a copy of these bytes.
struct PreparedRequest {
  uint32_t index = 0;
  uint32_t size = 0;
  const void* data = nullptr;
};

// The DSP writes this to the start of the output buffer when it has run a network. If `hasCycles`
// is 1, the buffer also has the cycles that each operation took, 4 bytes each.
struct Outcome {
  uint32_t result = ~0u;      // 0 for success
  uint32_t cyclesOffset = 0;  // bytes from the start of the buffer
  uint32_t cyclesStride = 0;  // bytes from one operation's cycles to the next's
  uint32_t unused = 0;
  uint8_t hasCycles = 0;
  uint8_t unused2[47] = {};
};
static_assert(sizeof(Outcome) == 64);

// The DSP's answer to GET_ALGO_INFO, in the output buffer: its version and features. A device
// compares them with the VPUCompiledOptions of a network.
struct AlgorithmInfo {
  uint32_t result = 0;  // 0 for success
  uint8_t format = 0;   // corresponds to VPUCompiledOptions::optionsVersion
  uint8_t runsCustomOperations = 0;
  uint8_t unused[2] = {};
  uint32_t hasFpu = 0;
  uint32_t bankCount = 0;
  uint32_t banksAreContiguous = 0;
  uint32_t freeBytes[4] = {};          // in each bank
  uint32_t version = 0;                // of the DSP's operations
  uint32_t lowestCompilerVersion = 0;  // the oldest recommended version of the compiler
  uint32_t operationSize = 0;          // bytes of a CommandRecord
  uint32_t parameterSize = 0;          // bytes of CommandRecord::params
  uint32_t inputCount = 0;             // slots for inputs in a CommandRecord
  uint32_t outputCount = 0;            // slots for outputs
  uint8_t unused2[52] = {};
};
static_assert(sizeof(AlgorithmInfo) == 112);

// The parameters of the command GET_DETAILED_OP_INFO, which asks the DSP for the version of one
// operation. The DSP writes it into `version`. Several such commands can be sent together. They
// share an output buffer, which gets 0 for success, 21 if the DSP lacks any of the operations, or
// another error code.
struct OperationInfo {
  uint16_t type = 0;          // an OpType
  uint16_t version = 0xFFFF;  // out
};

// Declares the functions of XrpEntryPoints.def.
extern "C" {
#define CALLED(name, ...) __attribute__((visibility("default"))) Status name(__VA_ARGS__);
#define UNUSED(name) __attribute__((visibility("default"))) Status name();
#include "quiren/proprietary/vpu/XrpEntryPoints.def"
}

// The interface for VPU version 2.
namespace v2 {

// Where the memory of a buffer comes from.
enum class BufferKind : uint32_t {
  kShared = 0,    // the caller's, given as a file descriptor
  kOwn = 1,       // allocated by the driver
  kRestored = 2,  // allocated by the driver, for a buffer that has used a caller's memory
  kMapped = 3,    // another accelerator's, given by its device address
};
inline constexpr uint32_t kReadWrite = 3;  // a value of `access`

struct BufferDesc {
  uint64_t id = ~uint64_t{0};  // all ones asks for a new buffer
  uint32_t size = 0;
  uint32_t size2 = 0;  // for kShared and kMapped: `size` again
  // In a request for kShared: the file descriptor of the memory. Other requests don't set `region`.
  // In an answer of GetBuffer(): the buffer's address on the device.
  uint32_t region = ~0u;
  uint32_t region2 = 0;  // in a request for kShared: the offset in the file
  // In a request for kShared: the same file descriptor as in `region`. In a request for kMapped,
  // which doesn't set `region`: the address of the memory on the device.
  uint32_t regionAgain = 0;
  void* hostAddress = nullptr;
};

struct BufferAnswer {
  Status status = 0;
  uint32_t unused = 0;
  BufferDesc buffer;
};

struct CommandBuffers {
  BufferDesc parameters;  // takes the CommandRecords
  BufferDesc output;
};

// A connection to the driver. The library implements this class, so the order of its virtual
// methods must stay as it is.
class Device {
 public:
  virtual ~Device() = default;
  virtual Status Open() = 0;
  virtual BufferAnswer AllocateBuffer(BufferKind kind, uint32_t access,
                                      const BufferDesc& buffer) = 0;
  virtual BufferAnswer UpdateBuffer(BufferKind kind, uint32_t access, const BufferDesc& buffer) = 0;
  virtual Status SyncBuffer(Direction direction, const BufferDesc& buffer) = 0;
  virtual Status CreateCommand(uint64_t command) = 0;
  // Lets the command run the CommandRecords in the buffer with the id `buffer`.
  virtual Status AttachCommandBuffer(uint64_t command, uint64_t buffer) = 0;
  // Allocates buffers for a query, such as GET_ALGO_INFO, and for its answer.
  virtual CommandBuffers GetCommandBuffers(uint32_t parameterSize, uint32_t outputSize) = 0;
  virtual Status FinalizeCommand(uint64_t command) = 0;
  virtual Status RunCommand(uint64_t command, RunInfo* info) = 0;
  virtual uint32_t GetPreparedRequestCount(uint64_t command) = 0;
  virtual PreparedRequest GetPreparedRequest(uint64_t command, uint32_t index) = 0;
  // Returns the error code that the DSP left after the last run, or 0 for success.
  virtual uint32_t GetCommandResult(uint64_t command) = 0;
  virtual BufferAnswer GetBuffer(uint64_t buffer) = 0;
};

}  // namespace v2

extern "C" {
// Create and delete the object by which devices of VPU version 2 use the driver. `one` is always 1.
__attribute__((visibility("default"))) v2::Device* createXrpInstanceInternal(uint32_t one);
__attribute__((visibility("default"))) void deleteXrpInstanceInternal(v2::Device* device);
}

}  // namespace quiren::vpu::xrp
