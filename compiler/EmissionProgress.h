#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "compiler/BufferTables.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::compiler {

// What a backend and the compiler tell each other while the backend compiles a step. Only backends
// that are coroutines (see Task) use this. They pause up to two times:
//
// 1. When the backend has published its memory objects. The compiler may now change `ioMaps` and
//    `objects`, to add conversions.
// 2. When the backend has published its schedule. The compiler may now place the objects of all
//    steps together, and set `memoryHints`. A backend that places its objects alone doesn't pause
//    here.
struct EmissionProgress {
  enum State : uint8_t {
    kStarted,
    kIOMapsReady,
    kObjectsReady,
    kScheduleReady  // waits for `memoryHints`
  };

  void PublishIOMaps(dla::IOOpndToTensorMap maps) {
    ioMaps = std::move(maps);
    state = kIOMapsReady;
  }
  void PublishObjects(dla::ObjectDeclTable table) {
    objects = std::move(table);
    state = kObjectsReady;
  }
  void PublishSchedule(BufferTables tables) {
    schedule = std::move(tables);
    state = kScheduleReady;
  }

  State state = kStarted;
  dla::IOOpndToTensorMap ioMaps;           // which objects are the step's inputs and outputs
  dla::ObjectDeclTable objects;            // all objects that need memory, except for code
  BufferTables schedule;                   // when the commands use which objects
  std::optional<MemoryHints> memoryHints;  // which objects the compiler has placed, and where
};

}  // namespace quiren::compiler
