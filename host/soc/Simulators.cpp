#include <dlfcn.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <mutex>

#include "host/platform/StandInLog.h"
#include "host/soc/Soc.h"

namespace quiren::host::soc {
namespace {

struct Simulators {
  std::mutex mutex;
  std::map<AcceleratorType, Simulator*> loaded;  // simulators from their libraries
  std::map<AcceleratorType, Simulator*> set;     // simulators of tests, which replace those
};

// Returns the loaded simulators, and those that tests have set. The object is never destroyed,
// because a runtime may still use simulators while the process destroys static objects.
Simulators& GetSimulators() {
  static Simulators& simulators = *new Simulators;
  return simulators;
}

constexpr std::pair<AcceleratorType, const char*> kFiles[] = {
    {AcceleratorType::kZuna, "libsimulator_zuna.so"},
    {AcceleratorType::kVpu, "libsimulator_vpu.so"},
    {AcceleratorType::kEdma, "libsimulator_edma.so"},
    {AcceleratorType::kKipu, "libsimulator_kipu.so"},
};

// Loads the library with the simulator of this type of accelerator. Returns nullptr and logs an
// error if there is none.
Simulator* Load(AcceleratorType type) {
  const auto file =
      std::ranges::find(kFiles, type, &std::pair<AcceleratorType, const char*>::first);
  if (file == std::end(kFiles)) {
    LogError("soc", "there is no accelerator of type {}", static_cast<uint32_t>(type));
    return nullptr;
  }

  // The simulator's library lies beside this one. dlopen finds it there because this library's run
  // path is $ORIGIN.
  void* library = dlopen(file->second, RTLD_NOW | RTLD_LOCAL);
  void* entry = library ? dlsym(library, "quirenSimulator") : nullptr;
  if (!entry) {
    LogError("soc", "there is no engine: {}", dlerror());
    return nullptr;
  }
  return reinterpret_cast<decltype(&quirenSimulator)>(entry)();
}

}  // namespace

bool OnlyFollowsSchedules() {
  static const bool onlyFollowsSchedules = std::getenv("QUIREN_HOST_ONLY_SCHEDULES");
  return onlyFollowsSchedules;
}

Simulator* FindSimulator(AcceleratorType type) {
  Simulators& simulators = GetSimulators();
  const std::lock_guard lock(simulators.mutex);
  if (const auto set = simulators.set.find(type); set != simulators.set.end()) return set->second;
  if (const auto loaded = simulators.loaded.find(type); loaded != simulators.loaded.end()) {
    return loaded->second;
  }
  Simulator* simulator = Load(type);
  if (simulator) simulators.loaded.emplace(type, simulator);
  return simulator;
}

void SetSimulator(AcceleratorType type, Simulator* simulator) {
  Simulators& simulators = GetSimulators();
  const std::lock_guard lock(simulators.mutex);
  if (simulator) {
    simulators.set[type] = simulator;
  } else {
    simulators.set.erase(type);
  }
}

}  // namespace quiren::host::soc
