// libkipu_pattern_pub.vyk.so, the library that runs a pattern: the commands of a compiled result,
// with all constants. A pattern's arguments are the result's inputs and outputs, and buffers for
// data in between.
//
//   create the pattern ─► give each argument memory ─► play
//                                                   └► or decode ─► pass it to the kernel driver
#pragma once

#include <cstdint>

#include "quiren/proprietary/kipu/Engine.h"

namespace quiren::kipu {

struct PlayerInstance;
struct PlayerPattern;

// What kipu_player_getPatternInfo can be asked for. Lists have one uint32_t for each argument or
// profile buffer.
enum PatternInfo : uint32_t {
  kArgumentCount = 0,
  kArgumentNames = 1,  // one text, with ";" between the names
  kArgumentKinds = 2,  // 0: memory. Callers ignore arguments of any other kind
  kArgumentIndices = 3,
  kArgumentSizes = 4,  // in bytes
  kProfileBufferCount = 5,
  kProfileBufferTypes = 6,  // 0: the buffer holds a list of CounterRecord
  kProfileBufferIds = 7,
  kCounterSummary = 8,  // a CounterSummary of the pattern's latest run
};
// What kipu_player_getPatternCmdsInfo can be asked for: all that the kernel driver has to know to
// run the pattern. Lists have one entry for each command, or for each buffer of all commands.
enum PatternCommandInfo : uint32_t {
  kCommandCount = 0,
  kBufferCounts = 1,      // for each command
  kBufferAddresses = 2,   // for each buffer: a pointer in this process
  kBufferDirections = 3,  // for each buffer: 1 if the device reads it, 2 if it writes it
  kCommandTypes = 6,  // for each command: the driver's number for the accelerator, 6 for the KIPU
};
// What kipu_player_setPatternProperty can change: how the pattern measures its kernels.
enum PatternProperty : uint32_t {
  kCounterBytes = 0,  // size of the buffer for CounterRecords; 0 switches measuring off
  kCounterMode = 1,
  kCounterKind = 2,
};

// Describes the CounterRecords of a run. If the kernel driver runs the pattern, the driver writes
// this summary to an additional 8-byte buffer of its command.
struct CounterSummary {
  uint32_t bytes = 0;  // size of all CounterRecords that were written
  uint32_t clock = 0;  // ticks per second
};
// The time at which a kernel started or ended.
struct CounterRecord {
  static constexpr uint32_t kValid = 1 << 18;                // a flag in `kernel`
  static constexpr uint32_t kStart = 0xBBB1, kEnd = 0xBBB2;  // values of `event`

  uint32_t kernel = 0;  // the kernel's id in the low 16 bits, and kValid
  uint32_t unused = 0;
  uint32_t ticks = 0;
  uint32_t event = 0;
};
inline constexpr uint32_t kCounterBytesPerKernel = 2 * sizeof(CounterRecord);  // start and end

#pragma GCC visibility push(default)
#define CALLED(result, name, ...) extern "C" result name(__VA_ARGS__);
#include "quiren/proprietary/kipu/PlayerEntryPoints.def"
#pragma GCC visibility pop

}  // namespace quiren::kipu
