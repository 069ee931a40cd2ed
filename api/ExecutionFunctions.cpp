#include <algorithm>
#include <limits>

#include "api/Compilation.h"
#include "api/Event.h"
#include "api/Executor.h"
#include "api/InterfaceFrame.h"
#include "runtime/FenceEvent.h"
#include "runtime/Runtime.h"

using namespace quiren;

// Creates an execution, by which the caller runs the compiled network on his buffers.
int QuirenExecution_create(QuirenCompilation* compilation, QuirenExecution** execution) {
  return CallExported(__func__, [&] {
    if (execution) *execution = nullptr;
    if (!compilation || !execution) {
      return RefuseNull("QuirenExecution_create passed a nullptr.");
    }
    if (!compilation->IsFinished()) {
      LogError("QuirenExecution_create called with unfinished compilation");
      return QUIREN_BAD_STATE;
    }
    *execution = compilation->CreateExecution().release();
    return *execution ? QUIREN_NO_ERROR : QUIREN_BAD_STATE;
  });
}

void QuirenExecution_free(QuirenExecution* execution) {
  const TraceSection section(__func__);
  delete execution;
}

int QuirenExecution_setInput(QuirenExecution* execution, int32_t index,
                             const QuirenOperandType* type, const void* buffer, size_t length) {
  return CallExported(__func__, [&] {
    if (!execution) return RefuseNull("QuirenExecution_setInput passed a nullptr.");
    return execution->SetInput(index, type, buffer, length);
  });
}

int QuirenExecution_setOutput(QuirenExecution* execution, int32_t index, const QuirenOperandType*,
                              void* buffer, size_t length) {
  return CallExported(__func__, [&] {
    if (!execution || !buffer) return RefuseNull("QuirenExecution_setOutput passed a nullptr.");
    return execution->SetOutput(index, buffer, length);
  });
}

int QuirenExecution_setInputFromMemory(QuirenExecution* execution, uint32_t index,
                                       const QuirenOperandType* type, const QuirenMemory* memory,
                                       size_t offset, size_t length) {
  return CallExported(__func__, [&] {
    if (!execution || !memory) {
      return RefuseNull("QuirenExecution_setInputFromMemory passed a nullptr.");
    }
    return execution->SetInputFromMemory(index, type, *memory, offset, length);
  });
}

int QuirenExecution_setOutputFromMemory(QuirenExecution* execution, uint32_t index,
                                        const QuirenOperandType*, const QuirenMemory* memory,
                                        size_t offset, size_t length) {
  return CallExported(__func__, [&] {
    if (!execution || !memory) {
      return RefuseNull("QuirenExecution_setOutputFromMemory passed a nullptr.");
    }
    return execution->SetOutputFromMemory(index, *memory, offset, length);
  });
}

int QuirenExecution_compute(QuirenExecution* execution) {
  return CallExported(__func__, [&] {
    if (!execution) return RefuseNull("QuirenExecution_startCompute passed a nullptr.");
    return execution->Compute();
  });
}

// Starts an inference that begins when all events in `dependencies` have happened. If possible,
// returns while it is still running. `*event` tells the caller when the outputs are written.
int QuirenExecution_startComputeWithDependencies(QuirenExecution* execution,
                                                 const QuirenEvent* const* dependencies,
                                                 uint32_t count, uint64_t /*duration*/,
                                                 QuirenEvent** event) {
  return CallExported(__func__, [&] {
    constexpr char kNullText[] = "QuirenExecution_startComputeWithDependencies passed a nullptr";
    if (!event) return RefuseNull(kNullText);
    *event = nullptr;
    if (!execution || (!dependencies && count != 0)) return RefuseNull(kNullText);
    if (std::count(dependencies, dependencies + count, nullptr) != 0) return RefuseNull(kNullText);

    // Allocate the caller's event now, and fill it in at the end: once the inference is running,
    // this function must not fail for lack of memory.
    auto newEvent = std::make_unique<QuirenEvent>(util::FileDescriptor(), /*inference=*/nullptr);

    // A fence is a file descriptor that signals when some work is done. The inference begins when
    // `inputFence` signals.
    util::FileDescriptor inputFence = JoinFences({dependencies, count});

    // `outputFence` lets other hardware wait for the end of the inference. `inference` lets the
    // caller wait, and tells whether the inference succeeded. Both stay empty if ComputeFenced has
    // waited for the end itself.
    util::FileDescriptor outputFence;
    std::shared_ptr<FenceEvent> inference;
    const QuirenResultCode result =
        execution->ComputeFenced(std::move(inputFence), outputFence, inference);
    if (result != QUIREN_NO_ERROR) return result;

    *newEvent = QuirenEvent(std::move(outputFence), std::move(inference));
    *event = newEvent.release();
    return QUIREN_NO_ERROR;
  });
}

// Sets how many nanoseconds each While loop of an inference may take. 0 means no limit.
int QuirenExecution_setLoopTimeout(QuirenExecution* execution, uint64_t duration) {
  return CallExported(__func__, [&] {
    if (!execution) return RefuseNull("QuirenExecution_setLoopTimeout passed a nullptr.");
    const uint64_t maximum = Quiren_getMaximumLoopTimeout();
    if (duration > maximum) {
      LogWarning(
          "QuirenExecution_setLoopTimeout input exceeds the maximum allowed duration: {} > {}",
          duration, maximum);
    }
    execution->SetLoopTimeout(std::min(duration, maximum));
    return QUIREN_NO_ERROR;
  });
}

// Sets how far accelerators may raise their clocks, in percent, for all executions of the
// compilation. Has no effect with the preferences QUIREN_PREFER_FAST_SINGLE_ANSWER and
// QUIREN_PREFER_TOP_SPEED, which always ask for 100 %.
int QuirenExecution_setBoostHint(QuirenExecution* execution, uint8_t boostValue) {
  return CallExported(__func__, [&] {
    if (!execution) return RefuseNull("QuirenExecution_setBoostHint passed a nullptr.");
    if (boostValue > QoSHints::kFullBoost) {
      LogError("QuirenExecution_setBoostHint passed an invalid boost value.");
      return QUIREN_BAD_DATA;
    }
    execution->SetBoostHint(boostValue);
    return QUIREN_NO_ERROR;
  });
}

// Gets how many dimensions an output has.
int QuirenExecution_getOutputOperandRank(QuirenExecution* execution, int32_t index,
                                         uint32_t* rank) {
  return CallExported(__func__, [&] {
    if (!execution || !rank) {
      return RefuseNull("QuirenExecution_getOutputOperandRank passed a nullptr.");
    }
    qir::Dimensions dims;
    const QuirenResultCode result = execution->GetOutputDimensions(index, dims);
    if (result == QUIREN_NO_ERROR) *rank = dims.GetRank();
    return result;
  });
}

// Gets the dimensions of an output. `dimensions` must have room for as many numbers as
// QuirenExecution_getOutputOperandRank gets.
int QuirenExecution_getOutputOperandDimensions(QuirenExecution* execution, int32_t index,
                                               uint32_t* dimensions) {
  return CallExported(__func__, [&] {
    if (!execution || !dimensions) {
      return RefuseNull("QuirenExecution_getOutputOperandDimensions passed a nullptr.");
    }
    qir::Dimensions dims;
    const QuirenResultCode result = execution->GetOutputDimensions(index, dims);
    if (result == QUIREN_NO_ERROR) std::ranges::copy(dims, dimensions);
    return result;
  });
}

// Creates a memory object for `size` bytes of a file, from `offset` on. Where possible,
// accelerators read and write these bytes directly, without a copy. `protect` has PROT_ bits, as
// for mmap.
int QuirenMemory_createFromFd(size_t size, int32_t protect, int32_t fd, size_t offset,
                              QuirenMemory** memory) {
  return CallExported(__func__, [&] {
    if (!memory) return RefuseNull("QuirenMemory_createFromFd passed a nullptr");
    *memory = nullptr;

    // Devices address the bytes of a file with 32 bits.
    constexpr size_t kEnd = std::numeric_limits<uint32_t>::max();
    if (size == 0 || fd < 0 || size > kEnd || offset > kEnd - size) {
      LogError("Invalid size or fd");
      return QUIREN_BAD_DATA;
    }
    *memory = new QuirenMemory{.size = static_cast<uint32_t>(size),
                               .offset = static_cast<uint32_t>(offset),
                               .protect = protect,
                               .fd = fd};
    return QUIREN_NO_ERROR;
  });
}

// Creates a memory object for one of Android's hardware buffers, which applications share with the
// camera, the GPU and other hardware.
int QuirenMemory_createFromAHardwareBuffer(const AHardwareBuffer* buffer, QuirenMemory** memory) {
  return CallExported(__func__, [&] {
    if (memory) *memory = nullptr;
    if (!memory || !buffer) {
      return RefuseNull("QuirenMemory_createFromAHardwareBuffer passed a nullptr");
    }
    // The platform's function that locks a hardware buffer takes a pointer to a non-constant one.
    *memory = new QuirenMemory{.hardwareBuffer = const_cast<AHardwareBuffer*>(buffer)};
    return QUIREN_NO_ERROR;
  });
}

void QuirenMemory_free(QuirenMemory* memory) {
  const TraceSection section(__func__);
  delete memory;
}

// Creates an event that happens when a fence signals. A fence is a file descriptor of the platform,
// by which other hardware tells that it is done. The caller keeps `fd`.
int QuirenEvent_createFromSyncFenceFd(int32_t fd, QuirenEvent** event) {
  return CallExported(__func__, [&] {
    if (!event) return RefuseNull("QuirenEvent_createFromSyncFenceFd passed a nullptr");
    *event = nullptr;
    util::FileDescriptor fence = util::DuplicateDescriptor(fd);
    if (fd < 1 || !fence) {  // quiren.h says that 0 is refused, too
      LogError("QuirenEvent_createFromSyncFenceFd passed an invalid fd: {}", fd);
      return QUIREN_BAD_DATA;
    }
    *event = new QuirenEvent(std::move(fence), /*inference=*/nullptr);
    return QUIREN_NO_ERROR;
  });
}

// Gets a duplicate of the event's fence, a file descriptor that other hardware can wait for. The
// caller must close it.
int QuirenEvent_getSyncFenceFd(const QuirenEvent* event, int32_t* fd) {
  return CallExported(__func__, [&] {
    constexpr char kNullText[] = "QuirenEvent_getSyncFenceFd passed a nullptr";
    if (!fd) return RefuseNull(kNullText);
    *fd = -1;
    if (!event) return RefuseNull(kNullText);
    *fd = event->DuplicateFence().Release();
    if (*fd >= 0) return QUIREN_NO_ERROR;
    LogError("QuirenEvent_getSyncFenceFd unable to get valid sync_fence fd");
    return QUIREN_OP_FAILED;
  });
}

int QuirenEvent_wait(QuirenEvent* event) {
  return CallExported(__func__, [&] {
    if (!event) return RefuseNull("QuirenEvent_wait passed a nullptr");
    return event->Wait();
  });
}

void QuirenEvent_free(QuirenEvent* event) {
  const TraceSection section(__func__);
  if (event) event->Wait();
  delete event;
}
