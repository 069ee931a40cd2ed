// The library libkipu_pattern_pub.vyk.so, which plays patterns.
//
//   pattern ─► its arguments get memory ─► decode ─► play, or a command of the kernel driver
#pragma once

#include <cstdint>

#include "quiren/proprietary/kipu/Engine.h"

namespace quiren::kipu {

struct PlayerInstance;
struct PlayerPattern;

// Lists have 4 bytes a value.
enum PatternInfo : uint32_t {
  kArgumentCount = 0,
  kArgumentNames = 1,  // text, joined by ";"
  kArgumentKinds = 2,  // 0: memory
  kArgumentIndices = 3,
  kArgumentSizes = 4,
  kProfileBufferCount = 5,
  kProfileBufferTypes = 6,  // 0: counters, as a list of CounterRecord
  kProfileBufferIds = 7,
  kCounterSummary = 8,  // a CounterSummary of the last time the pattern was played
};
// What a command of the kernel driver needs to run the pattern.
enum PatternCommandInfo : uint32_t {
  kCommandCount = 0,
  kBufferCounts = 1,      // of each command
  kBufferAddresses = 2,   // of each buffer: where the host has it, a pointer of this machine
  kBufferDirections = 3,  // of each buffer: 1 to the device, 2 from it
  kCommandTypes = 6,      // the driver's number for the accelerator, 6 for the KIPU itself
};
enum PatternProperty : uint32_t {
  kCounterBytes = 0,  // room for counters; 0 switches them off
  kCounterMode = 1,
  kCounterKind = 2,
};

// What two words of a driver's command say when it has run: a further buffer of 8 bytes gets them.
struct CounterSummary {
  uint32_t bytes = 0;
  uint32_t clock = 0;  // ticks a second
};
struct CounterRecord {
  static constexpr uint32_t kValid = 1 << 18;
  static constexpr uint32_t kStart = 0xBBB1, kEnd = 0xBBB2;

  uint32_t kernel = 0;  // its id in the low 16 bits, and kValid
  uint32_t unused = 0;
  uint32_t ticks = 0;
  uint32_t event = 0;
};
inline constexpr uint32_t kCounterBytesPerKernel = 2 * sizeof(CounterRecord);

#pragma GCC visibility push(default)
#define CALLED(result, name, ...) extern "C" result name(__VA_ARGS__);
#include "quiren/proprietary/kipu/PlayerEntryPoints.def"
#pragma GCC visibility pop

}  // namespace quiren::kipu
