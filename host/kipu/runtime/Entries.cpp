// The functions of the KIPU's runtime library that record a batch of commands, and make a pattern
// of it.

#include <cstdio>
#include <cstring>
#include <limits>

#include "host/kipu/runtime/Batch.h"

namespace quiren::kipu {
namespace {

using host::kipu::Answer;
using host::kipu::Command;
using host::kipu::kInvalidHandle;
using host::kipu::Rows;

// Runs the body of an exported function. Returns kInvalidValue if it throws, and kInvalidHandle if
// `handle` is nullptr.
template <class F>
Status CatchErrors(const void* handle, F&& body) {
  if (!handle) return kInvalidHandle;
  return host::Guard(host::kipu::kRuntime, Status{kInvalidValue}, [&] {
    body();
    return Status{kSuccess};
  });
}

// Returns a copy of a command that a caller has passed. Throws if its tag says that it isn't of the
// type T.
template <class T>
T Read(const void* command) {
  if (!command) throw std::invalid_argument("a command is missing");
  T copy;
  std::memcpy(&copy, command, sizeof copy);
  if (copy.tag != T().tag) throw std::invalid_argument("a command isn't what its code says");
  return copy;
}

// Returns the distance in bytes from row 0 of a buffer to row number `first`. `pitch` is the
// distance from each row to the next one, and `count` is how many rows a command uses, beginning
// with row `first`. Throws if `pitch` is 0 and the command uses other rows than row 0. This
// function also serves for slices and blocks.
uint64_t GetDistance(uint32_t first, uint32_t count, uint32_t pitch) {
  // Without a pitch, the buffer only has row 0.
  const bool usesOnlyRow0 = first == 0 && count == 1;
  if (pitch == 0 && !usesOnlyRow0) {
    throw std::invalid_argument("a command uses a dimension that has no pitch");
  }

  const uint64_t distance = uint64_t{first} * pitch;
  constexpr uint32_t kMaxBufferSize = std::numeric_limits<uint32_t>::max();
  if (distance > kMaxBufferSize) throw std::invalid_argument("an origin lies beyond all buffers");
  return distance;
}

// Returns the part of a buffer that a copy or fill uses. `origin` tells at which byte, row, slice
// and block it begins, and `region` how many of each it has. `pitches` are the distances between
// rows, slices and blocks, in bytes.
Rows GetRowsOfPart(ClBatch& batch, ClBuffer* buffer, const uint32_t* origin, const uint32_t* region,
                   const std::array<uint32_t, 3>& pitches) {
  if (!origin || !region) throw std::invalid_argument("a command has no origin or no region");
  enum Dimension { kByte, kRow, kSlice, kBlock };
  const auto [rowPitch, slicePitch, blockPitch] = pitches;
  uint64_t offset = origin[kByte];  // where the part begins in the buffer
  offset += GetDistance(origin[kRow], region[kRow], rowPitch);
  offset += GetDistance(origin[kSlice], region[kSlice], slicePitch);
  offset += GetDistance(origin[kBlock], region[kBlock], blockPitch);
  return batch.MakeRows(buffer, offset,
                        {region[kByte], region[kRow], region[kSlice], region[kBlock]},
                        {rowPitch, slicePitch, blockPitch});
}

Command ReadCopy(ClBatch& batch, const void* command) {
  const auto copy = Read<CopyRectCommand>(command);
  return {.work = host::kipu::Copy{
              GetRowsOfPart(batch, copy.source, copy.sourceOrigin, copy.region,
                            {copy.sourceRowPitch, copy.sourceSlicePitch, copy.sourceThirdPitch}),
              GetRowsOfPart(batch, copy.target, copy.targetOrigin, copy.region,
                            {copy.targetRowPitch, copy.targetSlicePitch, copy.targetThirdPitch})}};
}

// Reads a command that copies pixels of three elements, and adds a fourth one to each.
Command ReadArgbCopy(ClBatch& batch, const void* command) {
  const auto copy = Read<CopyArgbCommand>(command);
  const auto makeRows = [&](const CopyArgbCommand::Side& side) {
    if (!side.pitches) throw std::invalid_argument("a command has no pitches");
    return GetRowsOfPart(batch, side.buffer, side.origin, side.region,
                         {side.pitches[0], side.pitches[1], 0});
  };
  if (copy.elementBytes != 1 && copy.elementBytes != 2 && copy.elementBytes != 4) {
    throw std::invalid_argument("an element has an impossible size");
  }
  // If `elementBytes` isn't 0, a Copy adds a fourth element of this size to each pixel.
  return {.work = host::kipu::Copy{.source = makeRows(copy.source),
                                   .target = makeRows(copy.target),
                                   .elementBytes = copy.elementBytes}};
}

Command ReadFill(ClBatch& batch, const void* command) {
  const auto fill = Read<FillCommand>(command);
  const auto* bytes = static_cast<const uint8_t*>(fill.pattern);
  if (!bytes) throw std::invalid_argument("a fill has no pattern");
  return {.work = host::kipu::Fill{GetRowsOfPart(batch, fill.buffer, fill.origin, fill.region,
                                                 {fill.rowPitch, fill.slicePitch, fill.thirdPitch}),
                                   {bytes, bytes + fill.patternSize}}};
}

// Returns the ids of the semaphores in a SemaphoreList. The list also has a value for each
// semaphore, which must be 1. Throws if a value isn't 1, or if the list is missing or empty.
std::vector<uint32_t> ReadSemaphores(const void* value) {
  constexpr char kProblem[] = "an event has no semaphores, or counts them";
  SemaphoreList list;
  if (value) std::memcpy(&list, value, sizeof list);
  if (!list.ids || !list.values || list.count == 0) throw std::invalid_argument(kProblem);
  for (uint32_t i = 0; i < list.count; ++i) {
    if (list.values[i] != 1) throw std::invalid_argument(kProblem);
  }
  return {list.ids, list.ids + list.count};
}

// Returns how many bytes of L1, the KIPU's own memory, the runtime reserves or uses for itself.
// `item` is one of the three kBatchReserved items. The answer is 0, unless the environment variable
// QUIREN_HOST_KIPU_RESERVED has three other numbers, for tests of the compiler.
uint64_t GetReserved(uint32_t item) {
  unsigned long long values[3] = {};
  if (const char* text = std::getenv("QUIREN_HOST_KIPU_RESERVED")) {
    std::sscanf(text, "%llu,%llu,%llu", &values[0], &values[1], &values[2]);
  }
  return values[item - kBatchReservedFirst];
}

// Writes the pattern of a batch to `value`, which has room for `size` bytes. `sizeOut` gets the
// size of the pattern. If `value` is nullptr, the caller only wants to know this size.
Status AnswerPattern(ClBatch& batch, size_t size, void* value, size_t* sizeOut) {
  if (!batch.IsFinalised()) return kInvalidOperation;
  const auto write = [&](void* to) { batch.WritePattern(static_cast<std::byte*>(to)); };
  return host::Guard(host::kipu::kRuntime, Status{host::kipu::kOutOfMemory}, [&] {
    return host::kipu::AnswerBy(write, batch.GetPatternSize(), size, value, sizeOut);
  });
}

}  // namespace

ClBatch* clCreateBatchVYK(ClContext* context, ClDevice* device, const char*,
                          const uint64_t* properties, Status* status) {
  return host::kipu::Make<ClBatch>(status, [&](Status& result) -> ClBatch* {
    if (context && device) return new ClBatch(properties && (*properties & kOutOfOrder));
    result = kInvalidHandle;
    return nullptr;
  });
}
Status clRetainBatchVYK(ClBatch* batch) { return host::kipu::Retain(batch); }
Status clReleaseBatchVYK(ClBatch* batch) { return host::kipu::Release(batch); }

Status clFinalizeBatchVYK(ClBatch* batch) {
  return CatchErrors(batch, [&] { batch->Finalise(); });
}

// Answers a question about a batch of commands, such as what its pattern is, or which kernels it
// has. `value` gets the answer, and `sizeOut` the size of the answer.
Status clGetBatchInfoVYK(ClBatch* batch, uint32_t item, size_t size, void* value, size_t* sizeOut) {
  if (!batch) return kInvalidHandle;
  switch (item) {
    // Three questions about how much of L1, the KIPU's own memory, the runtime needs for itself.
    case kBatchReservedFirst:
    case kBatchReservedSecond:
    case kBatchReservedUse:
      return Answer(GetReserved(item), size, value, sizeOut);
    case kBatchPattern:
      return AnswerPattern(*batch, size, value, sizeOut);
    case kBatchKernels:
      return Answer(batch->GetKernels(), size, value, sizeOut);
    default:
      return kInvalidValue;
  }
}

ClBatchGroup* clCreateBatchGroupVYK(ClContext* context, const char*, const uint64_t*,
                                    Status* status) {
  return host::kipu::Make<ClBatchGroup>(status, [&](Status& result) -> ClBatchGroup* {
    if (context) return new ClBatchGroup;
    result = kInvalidHandle;
    return nullptr;
  });
}
Status clAddBatchToBatchGroupVYK(ClBatchGroup* group, ClBatch* batch, uint32_t,
                                 ClBatchEvent* const*, ClBatchEvent**) {
  if (!group || !batch) return kInvalidHandle;
  return batch->IsFinalised() ? kSuccess : kInvalidOperation;
}
Status clFinalizeBatchGroupVYK(ClBatchGroup* group) { return group ? kSuccess : kInvalidHandle; }
Status clReleaseBatchGroupVYK(ClBatchGroup* group) { return host::kipu::Release(group); }

// Adds a command to the batch that copies or fills a part of a buffer. `code` tells which of these
// it does, and so which type `command` has. It runs after the events in `waits`.
Status clBatchCopyBufferAdvanceVYK(ClBatch* batch, uint32_t code, const void* command,
                                   uint32_t waitCount, ClBatchEvent* const* waits,
                                   ClBatchEvent** event, const char*) {
  return CatchErrors(batch, [&] {
    switch (code) {
      case kCopyRect:
        return batch->Add(ReadCopy(*batch, command), waitCount, waits, event);
      case kCopyArgb:
        return batch->Add(ReadArgbCopy(*batch, command), waitCount, waits, event);
      case kFill:
        return batch->Add(ReadFill(*batch, command), waitCount, waits, event);
      default:
        throw std::invalid_argument("there is no such command");
    }
  });
}
Status clRetainBatchEventVYK(ClBatchEvent* event) { return host::kipu::Retain(event); }
Status clReleaseBatchEventVYK(ClBatchEvent* event) { return host::kipu::Release(event); }

// Lets the KIPU wait for other accelerators, or others for the KIPU, by hardware semaphores.
// `value` is a SemaphoreList, and `property` tells which of the two to do.
Status clSetBatchEventPropertyVYK(ClContext* context, ClBatch* batch, ClBatchEvent** event,
                                  uint32_t property, const void* value) {
  if (!context || !event) return kInvalidHandle;
  return CatchErrors(batch, [&] {
    std::vector<uint32_t> semaphores = ReadSemaphores(value);
    if (property == kSendSemaphores) {
      // `event` belongs to an earlier command. When that command is done, it will send a signal to
      // each of the `semaphores`.
      batch->Send(*event, semaphores);
    } else if (property == kWaitForSemaphores && *event == nullptr) {
      // Add a command that only waits for signals. `event` gets its event, so that later commands
      // can wait for it.
      batch->Add({.semaphores = std::move(semaphores)}, /*waitCount=*/0, /*waits=*/nullptr, event);
    } else {
      throw std::invalid_argument("there is no such property, or the event isn't a new one");
    }
  });
}

}  // namespace quiren::kipu

namespace quiren::host::kipu {

// Records a kernel in the batch, which runs after the events in `waits`. Returns an event by which
// later commands can wait for it, or nullptr if that fails. The libraries of operations call this.
quiren::kipu::BatchEvent RecordKernel(quiren::kipu::ClBatch* batch, const KernelCommand& command,
                                      const std::vector<quiren::kipu::BatchEvent>& waits) {
  quiren::kipu::ClBatchEvent* done = nullptr;  // stays nullptr if the kernel can't be recorded
  quiren::kipu::CatchErrors(batch, [&] {
    std::vector<quiren::kipu::ClBatchEvent*> events;
    for (const quiren::kipu::BatchEvent& event : waits) events.push_back(event.get());
    batch->AddKernel(command, events.size(), events.data(), &done);
  });
  return {done, [](quiren::kipu::ClBatchEvent* event) {
            if (event) event->Release();
          }};
}

}  // namespace quiren::host::kipu
