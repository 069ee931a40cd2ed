#pragma once

#include <cstdint>
#include <string>
#include <type_traits>

namespace quiren {

// A developer tunes the library by named keys. The environment variable wins, even when it is set
// to nothing; then comes the system property, then the fallback. Nothing is cached: code that wants
// one value throughout reads it once.
std::string GetStringProperty(const char* property, const char* environment, const char* fallback);
// 1, y, yes, on, true or 0, n, no, off, false; any other text gives the fallback.
bool GetBoolProperty(const char* property, const char* environment, bool fallback);
// Decimal, or hexadecimal after 0x. Never negative.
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
