#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "compiler/BufferTables.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::compiler {

// What a backend has published about its step while it compiles, so that the compiler can place the
// memory objects of all steps of a graph together. Such a backend is a coroutine (see Task). It
// yields when it has published its objects. Unless it places them itself, it yields again when it
// has published its schedule. While the backend waits, the compiler may change `ioMaps` and
// `objects`, and set `memoryHints`. The backend then finishes its code with what it finds here.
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
