#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "compiler/BufferTables.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::compiler {

// How far a backend has come with one step of the plan. It doesn't place its memory alone: it
// publishes what it needs, state by state, and suspends, so that the driver sees the needs of all
// steps of a graph at once. When it is resumed it takes everything back, as the driver has left it,
// with the hints that tell where its objects go, and finishes its code.
struct EmissionProgress {
  enum State : uint8_t {
    kStarted,
    kIOMapsReady,
    kObjectsReady,
    kScheduleReady  // waits for memory hints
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
  dla::IOOpndToTensorMap ioMaps;
  dla::ObjectDeclTable objects;
  BufferTables schedule;
  std::optional<MemoryHints> memoryHints;
};

}  // namespace quiren::compiler
