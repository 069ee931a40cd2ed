// The functions that the driver library exports for version 3 of the VPU.

#include <utility>

#include "host/platform/StandInLog.h"
#include "host/xrp/Driver.h"

namespace quiren::vpu::xrp {
namespace {

using host::xrp::Buffer;
using host::xrp::Command;
using host::xrp::Driver;
// The driver's enumeration of status codes. It is called Answer here, because this namespace
// already has a type `Status`: the plain number that callers get.
using Answer = host::xrp::Status;

struct Instances {
  std::mutex mutex;
  std::map<Instance, std::shared_ptr<Driver>> drivers;
  Instance last = 0;
};

// `instances` is never destroyed, because a caller may still release its instances while the
// process ends.
Instances& instances = *new Instances;

// Returns the status that function(driver) returns, where `driver` is the one of this instance.
// Returns kInvalidArguments if there is no such instance, and kMemoryError for an exception.
template <class F>
Status CallDriver(Instance instance, F&& function) {
  const Answer answer = host::Guard(host::xrp::kLibrary, Answer::kMemoryError, [&] {
    std::shared_ptr<Driver> driver;
    {
      const std::lock_guard lock(instances.mutex);
      const auto found = instances.drivers.find(instance);
      if (found != instances.drivers.end()) driver = found->second;
    }
    return driver ? function(*driver) : Answer::kInvalidArguments;
  });
  return static_cast<Status>(answer);  // callers get the status as a plain number
}

// Adds a buffer to the driver, and describes it to the caller. Fails if the buffer doesn't have
// `size` bytes, for example because there wasn't enough memory or the imported file is too small.
Answer AddBuffer(Driver& driver, const Buffer& buffer, uint32_t size, BufferDesc* description) {
  if (buffer.size != size) return Answer::kMemoryError;
  description->kind = buffer.isShared;
  description->id = driver.AddBuffer(buffer);
  description->size = size;
  description->deviceAddress = buffer.address;
  description->hostAddress = buffer.host;
  return Answer::kSuccess;
}

// The two buffers of a command: one with its records, and one where the DSP writes its answer.
enum class CommandBuffer { kRecords, kOutput };

// Makes a command use the buffer that `description` names. Fails if there is no such buffer, if it
// is too small, or if there is no such command.
Answer SetCommandBuffer(Driver& driver, uint64_t commandId, CommandBuffer which,
                        const BufferDesc& description) {
  Buffer buffer = driver.FindBuffer(description.id);
  const bool exists = buffer.size > 0;
  if (!exists || buffer.size < description.size) return Answer::kInvalidArguments;
  buffer.size = description.size;

  return driver.WithCommand(commandId, [&](Command& command) {
    Buffer& target = which == CommandBuffer::kRecords ? command.records : command.output;
    target = buffer;
    return Answer::kSuccess;
  });
}

}  // namespace

Status XRP_QueryConfigs() { return static_cast<Status>(Answer::kNotSupported); }

Status XRP_Create(const CreateConfig* config, Instance* instance) {
  return static_cast<Status>(host::Guard(host::xrp::kLibrary, Answer::kMemoryError, [&] {
    *instance = 0;
    if (config->size != sizeof *config) return Answer::kInvalidArguments;
    auto driver = std::make_shared<Driver>();
    const std::lock_guard lock(instances.mutex);
    instances.drivers.emplace(++instances.last, std::move(driver));
    *instance = instances.last;
    return Answer::kSuccess;
  }));
}

Status XRP_Release(Instance* instance) {
  const std::lock_guard lock(instances.mutex);
  const bool wasThere = instances.drivers.erase(std::exchange(*instance, 0)) > 0;
  return static_cast<Status>(wasThere ? Answer::kSuccess : Answer::kInvalidArguments);
}

Status XRP_AllocateBuffer(Instance instance, uint32_t size, BufferDesc* buffer) {
  return CallDriver(instance, [&](Driver& driver) {
    return AddBuffer(driver, host::xrp::Allocate(size), size, buffer);
  });
}

Status XRP_ImportBuffer(Instance instance, uint32_t fd, uint32_t offset, uint32_t size,
                        BufferDesc* buffer) {
  return CallDriver(instance, [&](Driver& driver) {
    return AddBuffer(driver, host::xrp::Import(static_cast<int>(fd), offset, size), size, buffer);
  });
}

Status XRP_FreeBuffer(Instance instance, const BufferDesc* buffer) {
  return CallDriver(instance, [&](Driver& driver) { return driver.RemoveBuffer(buffer->id); });
}

Status XRP_BindBuffer(Instance instance, const BufferDesc* buffer) {
  return CallDriver(instance, [&](Driver& driver) {
    return driver.Bind(buffer->id, buffer->deviceAddress, buffer->size);
  });
}

Status XRP_SyncBuffer(Instance instance, Direction direction, const BufferDesc* buffer) {
  return CallDriver(instance, [&](Driver& driver) {
    return buffer->kind == 1 ? driver.Synchronize(buffer->id, direction)
                             : Answer::kInvalidArguments;
  });
}

Status XRP_CreateCommand(Instance instance, uint64_t command) {
  return CallDriver(instance, [&](Driver& driver) {
    driver.CreateCommand(command);
    return Answer::kSuccess;
  });
}

Status XRP_UseInputBuffer(Instance instance, uint64_t command, const BufferDesc* buffer) {
  return CallDriver(instance, [&](Driver& driver) {
    return SetCommandBuffer(driver, command, CommandBuffer::kRecords, *buffer);
  });
}

Status XRP_UseOutputBuffer(Instance instance, uint64_t command, const BufferDesc* buffer) {
  return CallDriver(instance, [&](Driver& driver) {
    return SetCommandBuffer(driver, command, CommandBuffer::kOutput, *buffer);
  });
}

// Prepares a command so that it can run. Its records name buffers by numbers: buffers[i] describes
// the memory of buffer number i.
Status XRP_FinalizeCommand(Instance instance, uint64_t command, const BufferDesc* buffers,
                           uint32_t count) {
  return CallDriver(instance, [&](Driver& driver) {
    constexpr uint64_t kUnsetId = BufferDesc().id;
    for (uint32_t number = 0; number < count; ++number) {
      const BufferDesc& buffer = buffers[number];
      if (buffer.id == kUnsetId) continue;  // no record of this command names this number
      // The field `id` of buffers[number] must hold the same number.
      if (buffer.id != number) return Answer::kInvalidArguments;
      const Answer answer = driver.Bind(number, buffer.deviceAddress, buffer.size);
      if (answer != Answer::kSuccess) return answer;
    }
    return driver.PrepareCommand(command);
  });
}

Status XRP_RunCommand(Instance instance, uint64_t command, RunInfo* info) {
  return CallDriver(instance, [&](Driver& driver) { return driver.RunCommand(command, *info); });
}

Status XRP_GetPreparedRequests(Instance instance, uint64_t command, PreparedRequest* requests,
                               uint32_t count) {
  return CallDriver(instance, [&](Driver& driver) {
    return driver.GetPreparedRequests(command, {requests, count});
  });
}

Status XRP_GetDeviceStatus(Instance instance, uint64_t command, uint32_t* status) {
  return CallDriver(instance, [&](Driver& driver) {
    return driver.WithCommand(command, [&](const Command& finished) {
      *status = finished.result;
      return Answer::kSuccess;
    });
  });
}

Status XRP_HintMultiCoreInference(Instance instance, uint64_t command, uint32_t cores) {
  return CallDriver(instance, [&](Driver& driver) {
    return driver.WithCommand(command, [&](Command& hinted) {
      constexpr uint32_t kMostCores = 2;
      if (cores == 0 || cores > kMostCores) return Answer::kInvalidArguments;
      hinted.cores = cores;
      return Answer::kSuccess;
    });
  });
}

}  // namespace quiren::vpu::xrp
