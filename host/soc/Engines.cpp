#include <dlfcn.h>

#include <algorithm>
#include <iterator>
#include <mutex>

#include "host/platform/StandInLog.h"
#include "host/soc/Soc.h"

namespace quiren::host::soc {
namespace {

struct Engines {
  std::mutex mutex;
  std::map<EngineType, Engine*> loaded;  // from their libraries
  std::map<EngineType, Engine*> set;     // by tests; these come first
};

// Never destroyed, because a runtime may still use engines while the process destroys static
// objects.
Engines& GetEngines() {
  static Engines& engines = *new Engines;
  return engines;
}

constexpr std::pair<EngineType, const char*> kFiles[] = {
    {EngineType::kZuna, "libengine_zuna.so"},
    {EngineType::kVpu, "libengine_vpu.so"},
    {EngineType::kEdma, "libengine_edma.so"},
    {EngineType::kKipu, "libengine_kipu.so"},
};

Engine* Load(EngineType type) {
  const auto file = std::ranges::find(kFiles, type, &std::pair<EngineType, const char*>::first);
  if (file == std::end(kFiles)) {
    LogError("soc", "there is no accelerator of type {}", static_cast<uint32_t>(type));
    return nullptr;
  }
  // The engine's library lies beside this one. dlopen finds it there because this library's run
  // path is $ORIGIN.
  void* library = dlopen(file->second, RTLD_NOW | RTLD_LOCAL);
  void* entry = library ? dlsym(library, "quirenEngine") : nullptr;
  if (!entry) {
    LogError("soc", "there is no engine: {}", dlerror());
    return nullptr;
  }
  return reinterpret_cast<decltype(&quirenEngine)>(entry)();
}

}  // namespace

Engine* FindEngine(EngineType type) {
  Engines& engines = GetEngines();
  const std::lock_guard lock(engines.mutex);
  if (const auto set = engines.set.find(type); set != engines.set.end()) return set->second;
  if (const auto loaded = engines.loaded.find(type); loaded != engines.loaded.end()) {
    return loaded->second;
  }
  Engine* engine = Load(type);
  if (engine) engines.loaded.emplace(type, engine);
  return engine;
}

void SetEngine(EngineType type, Engine* engine) {
  Engines& engines = GetEngines();
  const std::lock_guard lock(engines.mutex);
  if (engine) {
    engines.set[type] = engine;
  } else {
    engines.set.erase(type);
  }
}

}  // namespace quiren::host::soc
