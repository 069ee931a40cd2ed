// What the kernel driver's library libvelnorakolvex_v2.vyk.so exchanges with its callers, and its
// entry points.
//
// A command has sub-commands, one for each piece of work that one accelerator does in one go. What
// they wait for is set before the command is built; then it runs any number of times.
#pragma once

#include <cstdint>

namespace quiren::kolvex {

// Of a session, a command or a sub-command; 0 stands for none.
using Handle = uint32_t;

enum class DeviceType : uint32_t { kZuna = 2, kVpu = 3, kEdma = 4, kKipu = 6 };

enum class MemoryType : uint32_t { kPlain, kVlm };  // the VLM is the memory on the chip
enum MemoryFlag : uint64_t { kCacheable = 1 << 0, kAlwaysSet = 1 << 1 };
enum class MemoryInfo : uint32_t { kSize, kDeviceAddress };
enum class Direction : uint32_t { kNone, kToDevice, kFromDevice };

enum class CommandParameter : uint32_t {
  kPriority = 0,
  kAbortTime = 1,     // milliseconds, 0 for no limit
  kDeadline = 2,      // milliseconds
  kSingleAnswer = 4,  // 1 when one fast answer counts
  kPowerPolicy = 5,
  kDelayedPowerOffTime = 6,  // milliseconds
  kApplicationType = 7,
};

enum class SubCommandParameter : uint32_t {
  kBoostValue = 0,
  kExecutionTime = 1,
  kSuggestedTime = 2,
  kVlmUsage = 3,        // bytes
  kVlmContext = 5,      // sub-commands of different contexts don't see each other's VLM
  kSustainedSpeed = 6,  // 1 when inferences follow each other
  kMinBoostValue = 7,
  kMaxBoostValue = 8,
  kHseMode = 9,
};

inline constexpr int kTimedOut = -62;  // of kolvexCmd_run

enum class CommandInfo : uint32_t { kStatus };
// Of a fenced run that is over.
enum class RunStatus : uint32_t { kDone, kTimedOut, kFailed };
// Times are in microseconds.
enum class SubCommandInfo : uint32_t { kIpTime, kDriverTime, kBandwidth = 4 };

extern "C" {
#define CALLED(result, name, ...) __attribute__((visibility("default"))) result name(__VA_ARGS__);
#include "quiren/proprietary/kolvex/EntryPoints.def"
}

}  // namespace quiren::kolvex
