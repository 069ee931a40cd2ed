// The functions of libvelnorakolvex_v2.vyk.so, the library of Kolvex's kernel driver, except those
// for the MicroP. A caller opens a session, which has memory and commands.

#include <unistd.h>

#include <algorithm>
#include <span>

#include "host/kolvex/Command.h"
#include "host/platform/StandInLog.h"

namespace quiren::kolvex {
namespace {

namespace soc = host::soc;

struct Session {
  // AddMemory makes the session own a block, and returns its host address. ReleaseMemory releases
  // it. The driver has three kinds of memory, with different functions. So ReleaseMemory refuses an
  // address if `kind` isn't the one that AddMemory got.
  void* AddMemory(const soc::Block& block, const char* kind);
  int ReleaseMemory(void* address, const char* kind);

  std::mutex mutex;
  std::map<void*, const char*> memory;  // the kind, by host address
  std::shared_ptr<L1> l1 = std::make_shared<L1>();
  std::shared_ptr<std::mutex> isRunning = std::make_shared<std::mutex>();  // see Command
};

// The kinds of memory, as the log calls them.
constexpr char kData[] = "memory", kCode[] = "command buffer", kImport[] = "import";

void* Session::AddMemory(const soc::Block& block, const char* kind) {
  if (!block.host) return nullptr;
  const std::lock_guard lock(mutex);
  memory.emplace(block.host, kind);
  return block.host;
}

int Session::ReleaseMemory(void* address, const char* kind) {
  const std::lock_guard lock(mutex);
  const auto found = memory.find(address);
  if (found == memory.end() || found->second != kind) {
    host::LogError(kLibrary, "there is no {} at {}", kind, address);
    return -1;
  }
  memory.erase(found);
  soc::Release(address);
  return 0;
}

// All sessions, commands and sub-commands. Callers know them by handles. If a handle is removed
// while a thread still uses its object, the object exists until that thread is done.
class Driver {
 public:
  template <class T>
  Handle Add(std::shared_ptr<T> object) {
    const std::lock_guard lock(mutex_);
    Table<T>()[++last_] = std::move(object);
    return last_;
  }
  template <class T>
  std::shared_ptr<T> Get(Handle handle) {
    const std::lock_guard lock(mutex_);
    const auto found = Table<T>().find(handle);
    if (found != Table<T>().end()) return found->second;
    host::LogError(kLibrary, "there is nothing with handle {}", handle);
    return nullptr;
  }
  template <class T>
  std::vector<std::shared_ptr<T>> GetAll() {
    const std::lock_guard lock(mutex_);
    std::vector<std::shared_ptr<T>> objects;
    for (const auto& [handle, object] : Table<T>()) objects.push_back(object);
    return objects;
  }
  template <class T>
  std::shared_ptr<T> Remove(Handle handle) {
    std::shared_ptr<T> object = Get<T>(handle);
    const std::lock_guard lock(mutex_);
    Table<T>().erase(handle);
    return object;
  }

 private:
  template <class T>
  auto& Table() {
    return std::get<std::map<Handle, std::shared_ptr<T>>>(tables_);
  }

  std::mutex mutex_;
  Handle last_ = 0;  // the newest handle
  std::tuple<std::map<Handle, std::shared_ptr<Session>>, std::map<Handle, std::shared_ptr<Command>>,
             std::map<Handle, std::shared_ptr<SubCommand>>>
      tables_;
};

// `driver` is never destroyed, because a runtime may still use it while the process destroys static
// objects.
Driver& driver = *new Driver;

// Returns function(object), where `object` is the one of type T with this handle. Returns `failure`
// if there is no such object, or if `function` throws an exception.
template <class T, class Result, class F>
Result CallFor(Handle handle, Result failure, F&& function) {
  return host::Guard(kLibrary, failure, [&]() -> Result {
    const std::shared_ptr<T> object = driver.Get<T>(handle);
    return object ? function(*object) : failure;
  });
}

void* Allocate(Handle session, uint32_t size, uint32_t alignment, const char* kind,
               bool isCached = false) {
  return CallFor<Session>(session, static_cast<void*>(nullptr), [&](Session& owner) -> void* {
    constexpr uint32_t kPage = 4096;  // each block begins at a multiple of it
    if (alignment > kPage) {
      host::LogError(kLibrary, "memory can't be aligned to {} bytes", alignment);
      return nullptr;
    }
    return owner.AddMemory(soc::Allocate(size, isCached), kind);
  });
}

int Release(Handle session, void* address, const char* kind) {
  return CallFor<Session>(session, -1,
                          [&](Session& owner) { return owner.ReleaseMemory(address, kind); });
}

// Sets parameters of commands or sub-commands: handles[i] gets the value values[i] for the
// parameter ids[i]. Returns 0, or -1 if a handle is unknown.
template <class T, class Id>
int SetParameters(const Handle* handles, uint32_t count, const Id* ids, const uint64_t* values) {
  if (IsLoggingCommands()) {
    std::string line = "parameters";
    for (uint32_t i = 0; i < count; ++i) {
      line += fmt::format(" {}={}", static_cast<uint32_t>(ids[i]), values[i]);
    }
    LogCommand(line);
  }
  for (uint32_t i = 0; i < count; ++i) {
    const int result = CallFor<T>(handles[i], -1, [&](T& object) {
      object.SetParameter(ids[i], values[i]);
      return 0;
    });
    if (result != 0) return result;
  }
  return 0;
}

}  // namespace

soc::Memory GetMemoryOfAllSessions(uint64_t l1Context, uint64_t l1Usage) {
  soc::Memory memory;
  for (const std::shared_ptr<Session>& session : driver.GetAll<Session>()) {
    session->l1->AddTo(memory, l1Context, l1Usage);
  }
  return memory;
}

void ClearContextsOfAllSessions() {
  for (const std::shared_ptr<Session>& session : driver.GetAll<Session>()) {
    session->l1->ClearContexts();
  }
}

Handle kolvexSession_createInstance() {
  return host::Guard(kLibrary, Handle{0}, [] { return driver.Add(std::make_shared<Session>()); });
}

int kolvexSession_deleteInstance(Handle session) {
  return CallFor<Session>(session, -1, [&](Session& owner) {
    driver.Remove<Session>(session);
    const std::lock_guard lock(owner.mutex);
    for (const auto& [address, kind] : owner.memory) {
      host::LogError(kLibrary, "a session ends with its {} at {}", kind, address);
      soc::Release(address);
    }
    return 0;
  });
}

void* kolvexSession_cmdBufAlloc(Handle session, uint32_t size, uint32_t alignment) {
  return Allocate(session, size, alignment, kCode);
}

int kolvexSession_cmdBufFree(Handle session, void* address) {
  return Release(session, address, kCode);
}

void* kolvexSession_memAlloc(Handle session, uint32_t size, uint32_t alignment, MemoryType type,
                             uint64_t flags) {
  if (type == MemoryType::kPlain) {
    return Allocate(session, size, alignment, kData, flags & MemoryFlag::kCacheable);
  }
  return CallFor<Session>(session, static_cast<void*>(nullptr), [](Session& owner) -> void* {
    const std::lock_guard lock(owner.mutex);
    return owner.l1->GetBlock().host;
  });
}

int kolvexSession_memFree(Handle session, void* address) {
  return Release(session, address, kData);
}

void* kolvexSession_memImport(Handle session, int fd, uint32_t length) {
  return CallFor<Session>(session, static_cast<void*>(nullptr), [&](Session& owner) -> void* {
    const soc::Block block = soc::Import(fd);
    if (block.host && block.size < length) {
      host::LogError(kLibrary, "descriptor {} has {} of {} bytes", fd, block.size, length);
      soc::Release(block.host);
      return nullptr;
    }
    return owner.AddMemory(block, kImport);
  });
}

int kolvexSession_memUnImport(Handle session, void* address) {
  return Release(session, address, kImport);
}

// Flushing and invalidating ignore the session, because callers also do that with memory of other
// sessions and libraries.
int kolvexSession_memFlush(Handle, void* address) {
  return soc::Synchronize(address, /*toDevice=*/true) ? 0 : -1;
}
int kolvexSession_memInvalidate(Handle, void* address) {
  return soc::Synchronize(address, /*toDevice=*/false) ? 0 : -1;
}

uint64_t kolvexSession_memGetInfoFromHostPtr(Handle, void* address, MemoryInfo item) {
  const soc::Block block = soc::Find(address);
  if (!block.host) return 0;
  const uint64_t offset = static_cast<uint8_t*>(address) - block.host;
  return item == MemoryInfo::kSize ? block.size - offset : block.address + offset;
}

Handle kolvexSession_createCmd(Handle session) {
  return CallFor<Session>(session, Handle{0}, [](Session& owner) {
    return driver.Add(std::make_shared<Command>(owner.l1, owner.isRunning));
  });
}

int kolvexSession_deleteCmd(Handle, Handle command) {
  return CallFor<Command>(command, -1, [&](Command& removed) {
    for (const auto& [handle, subCommand] : removed.GetSubCommands()) {
      driver.Remove<SubCommand>(handle);
    }
    driver.Remove<Command>(command);
    return 0;
  });
}

uint64_t kolvexCmd_getRunInfo(Handle command, CommandInfo) {
  return CallFor<Command>(command, uint64_t{0}, [](const Command& finished) {
    return static_cast<uint64_t>(finished.GetStatus());
  });
}

int kolvexCmd_setDependencyEdge(Handle command, Handle first, Handle second) {
  return CallFor<Command>(command, -1, [&](Command& owner) {
    owner.AddEdge(first, second);
    return 0;
  });
}

int kolvexCmd_setDependencyPack(Handle command, Handle first, Handle second) {
  return CallFor<Command>(command, -1, [&](Command& owner) {
    owner.AddPack(first, second);
    return 0;
  });
}

int kolvexCmd_build(Handle command) {
  return CallFor<Command>(command, -1, [](Command& owner) { return owner.Build() ? 0 : -1; });
}

int kolvexCmd_run(Handle command) {
  return CallFor<Command>(command, -1, [](Command& owner) { return owner.Run(); });
}

int kolvexCmd_runFence(Handle command, int inputFence, uint32_t, uint32_t) {
  return CallFor<Command>(command, -1, [&](Command& owner) { return owner.RunFenced(inputFence); });
}

Handle kolvexCmd_createSubcmd(Handle command, DeviceType type) {
  return CallFor<Command>(command, Handle{0}, [&](Command& owner) {
    auto subCommand = std::make_shared<SubCommand>(type);
    const Handle handle = driver.Add(subCommand);
    owner.Add(handle, std::move(subCommand));
    return handle;
  });
}

int kolvexSubCmd_setParam(Handle subCommand, SubCommandParameter id, uint64_t value) {
  return CallFor<SubCommand>(subCommand, -1, [&](SubCommand& owner) {
    owner.SetParameter(id, value);
    return 0;
  });
}

int kolvexSubCmd_addCmdBuf(Handle subCommand, void* address, Direction) {
  return CallFor<SubCommand>(subCommand, -1, [&](SubCommand& owner) {
    if (!soc::Find(address).host) return -1;
    owner.buffers.push_back(static_cast<uint8_t*>(address));
    return 0;
  });
}

uint64_t kolvexSubCmd_getRunInfo(Handle subCommand, SubCommandInfo item) {
  return CallFor<SubCommand>(subCommand, uint64_t{0}, [&](const SubCommand& finished) -> uint64_t {
    if (item != SubCommandInfo::kIpTime && item != SubCommandInfo::kDriverTime) return 0;
    return item == SubCommandInfo::kIpTime ? finished.ipTime : finished.driverTime;
  });
}

int kolvexCmd_setParams(const Handle* commands, uint32_t count, const CommandParameter* ids,
                        const uint64_t* values) {
  return SetParameters<Command>(commands, count, ids, values);
}

int kolvexSubCmd_setParams(const Handle* subCommands, uint32_t count,
                           const SubCommandParameter* ids, const uint64_t* values) {
  return SetParameters<SubCommand>(subCommands, count, ids, values);
}

// The library also exports these functions, which Quiren never calls.
extern "C" {
#define UNUSED(name) \
  __attribute__((visibility("default"))) int name() { return -1; }
#include "quiren/proprietary/kolvex/EntryPoints.def"
}

}  // namespace quiren::kolvex
