// The entry points of the kernel driver's library, libvelnorakolvex_v2.vyk.so, and the types of
// their arguments.
//
// In the second generation of Kolvex, accelerators get their work as commands. A command consists
// of sub-commands; each is work for one accelerator, or for one of its cores. The caller adds the
// sub-commands, says which of them have to wait for others, and builds the command once. It can
// then run any number of times.
#pragma once

#include <cstdint>

namespace quiren::kolvex {

// Identifies a session, a command or a sub-command. 0 stands for none.
using Handle = uint32_t;

enum class DeviceType : uint32_t { kZuna = 2, kVpu = 3, kEdma = 4, kKipu = 6 };

// L1 is memory on the chip for accelerators. The CPU can't reach it.
enum class MemoryType : uint32_t { kPlain, kL1 };
enum MemoryFlag : uint64_t { kCacheable = 1 << 0, kAlwaysSet = 1 << 1 };
enum class MemoryInfo : uint32_t { kSize, kDeviceAddress };
enum class Direction : uint32_t { kNone, kToDevice, kFromDevice };

enum class CommandParameter : uint32_t {
  kPriority = 0,
  kAbortTime = 1,   // milliseconds, 0 for no limit
  kDeadline = 2,    // milliseconds
  kSavesPower = 4,  // 1 if QoSInfo::Preference is kSavePower
  kPowerPolicy = 5,
  kDelayedPowerOffTime = 6,  // milliseconds
  kApplicationType = 7,
};

enum class SubCommandParameter : uint32_t {
  kBoostValue = 0,
  kExecutionTime = 1,
  kSuggestedTime = 2,
  kL1Usage = 3,  // bytes
  // The number of a context. Each context has its own contents in L1, so sub-commands can only
  // exchange data there if they have the same context.
  kL1Context = 5,
  kTopSpeed = 6,  // 1 if QoSInfo::Preference is kTopSpeed
  kMinBoostValue = 7,
  kMaxBoostValue = 8,
  kHseMode = 9,
};

inline constexpr int kTimedOut = -62;  // returned by kolvexCmd_run

enum class CommandInfo : uint32_t { kStatus };
// The value of CommandInfo::kStatus after a run by kolvexCmd_runFence.
enum class RunStatus : uint32_t { kDone, kTimedOut, kFailed };
// kIpTime is how long the accelerator itself took, and kDriverTime how long its driver did, both in
// microseconds.
enum class SubCommandInfo : uint32_t { kIpTime, kDriverTime, kBandwidth = 4 };

extern "C" {
#define CALLED(result, name, ...) __attribute__((visibility("default"))) result name(__VA_ARGS__);
#include "quiren/proprietary/kolvex/EntryPoints.def"
}

}  // namespace quiren::kolvex
