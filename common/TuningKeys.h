#pragma once

#include <cstdint>
#include <string>
#include <type_traits>

namespace quiren {

// Developers can change how the library behaves on a device by tuning keys, without rebuilding it.
// A key's value is that of its environment variable, even if that is empty. If there is no such
// variable, it is the value of the system property, and if that is missing or empty, the fallback.
//
// These functions look the value up at each call. Some callers keep it, though, as the profiler
// does.
std::string GetStringProperty(const char* property, const char* environment, const char* fallback);
// Returns true for the values "1", "y", "yes", "on" and "true", and false for "0", "n", "no", "off"
// and "false". Any other value gives the fallback.
bool GetBoolProperty(const char* property, const char* environment, bool fallback);
// Returns the key's value as a number. The value can be decimal, or hexadecimal if it begins with
// "0x". Returns 0 for a negative number and for text that doesn't begin with a number. An empty
// text, or a number that doesn't fit into an int64_t, gives the fallback.
int64_t GetIntProperty(const char* property, const char* environment, int64_t fallback);

template <typename T>
struct TuningKey {
  const char* property;
  const char* environment;
  T fallback;

  auto Get() const {
    if constexpr (std::is_same_v<T, bool>) {
      return GetBoolProperty(property, environment, fallback);
    } else if constexpr (std::is_same_v<T, int64_t>) {
      return GetIntProperty(property, environment, fallback);
    } else {
      return GetStringProperty(property, environment, fallback);
    }
  }
};

// One constant for each line of TuningKeys.def, for instance tuning::kEnableProfiler.
namespace tuning {

#define QUIREN_TUNING_KEY(type, group, name, environment, fallback)          \
  inline constexpr TuningKey<type> k##name{"debug.quiren." #group "." #name, \
                                           "VYKNN_" #environment, fallback};
#define BOOL(...) QUIREN_TUNING_KEY(bool, __VA_ARGS__)
#define INT(...) QUIREN_TUNING_KEY(int64_t, __VA_ARGS__)
#define TEXT(...) QUIREN_TUNING_KEY(const char*, __VA_ARGS__)
#include "common/TuningKeys.def"
#undef BOOL
#undef INT
#undef TEXT
#undef QUIREN_TUNING_KEY

}  // namespace tuning
}  // namespace quiren
