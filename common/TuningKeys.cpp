#include "common/TuningKeys.h"

#include <cerrno>
#include <cstdlib>

#include "common/Platform.h"

namespace quiren {

std::string GetStringProperty(const char* property, const char* environment, const char* fallback) {
  if (const char* value = std::getenv(environment)) return value;
  std::string text;
  if (property && *property) {
    if (const prop_info* info = __system_property_find(property)) {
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

int64_t GetIntProperty(const char* property, const char* environment, int64_t fallback) {
  const std::string text = GetStringProperty(property, environment, "");
  int64_t value = fallback;
  if (!text.empty()) {
    const bool isHexadecimal = text.starts_with("0x") || text.starts_with("0X");
    errno = 0;
    value = std::strtoll(text.c_str(), nullptr, /*base=*/isHexadecimal ? 16 : 10);
    if (errno == ERANGE) value = fallback;  // the number doesn't fit into 64 bits
  }
  return value > 0 ? value : 0;
}

}  // namespace quiren
