#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "compiler/BufferTables.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::compiler {

// What a backend that compiles as a coroutine (see Task) has published about its step. Such a
// backend doesn't place its memory objects alone: it yields when it has published its objects, and
// mostly again when it has published its schedule, so that the compiler sees what all steps of a
// graph need. The compiler may change the tables, and set `memoryHints`. The backend then finishes
// its code with what it finds here.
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
  dla::ObjectDeclTable objects;            // all objects that need memory
  BufferTables schedule;                   // when the commands use which objects
  std::optional<MemoryHints> memoryHints;  // where the objects go
};

}  // namespace quiren::compiler
