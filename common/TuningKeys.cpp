#include "common/TuningKeys.h"

#include <cerrno>
#include <cstdlib>

#include "common/Platform.h"

namespace quiren {

// Returns the value of a tuning key, by which developers change how the library behaves on a
// device: that of the environment variable, even if it is empty, else that of Android's system
// property, else `fallback`.
std::string GetStringProperty(const char* property, const char* environment, const char* fallback) {
  if (const char* value = std::getenv(environment)) return value;
  std::string text;
  if (property && *property) {
    if (const prop_info* info = __system_property_find(property)) {
      // The system doesn't return the value, but calls this function with it.
      const auto assign = [](void* text, const char*, const char* value, uint32_t) {
        *static_cast<std::string*>(text) = value;
      };
      __system_property_read_callback(info, assign, &text);
    }
  }
  return text.empty() ? fallback : text;
}

bool GetBoolProperty(const char* property, const char* environment, bool fallback) {
  const std::string text = GetStringProperty(property, environment, "");
  for (const char* word : {"1", "y", "yes", "on", "true"}) {
    if (text == word) return true;
  }
  for (const char* word : {"0", "n", "no", "off", "false"}) {
    if (text == word) return false;
  }
  return fallback;
}

// Returns the value of a tuning key as a number, which is decimal, or hexadecimal if it begins with
// 0x. Returns `fallback` if the value is empty or doesn't fit into an int64_t, and 0 if the value
// doesn't begin with a number. Never returns a negative number, but 0 instead, even if `fallback`
// is negative.
int64_t GetIntProperty(const char* property, const char* environment, int64_t fallback) {
  const std::string text = GetStringProperty(property, environment, "");
  int64_t value = fallback;
  if (!text.empty()) {
    const bool isHexadecimal = text.starts_with("0x") || text.starts_with("0X");
    errno = 0;
    value = std::strtoll(text.c_str(), nullptr, /*base=*/isHexadecimal ? 16 : 10);
    if (errno == ERANGE) value = fallback;  // the number doesn't fit into an int64_t
  }
  return value > 0 ? value : 0;
}

}  // namespace quiren
