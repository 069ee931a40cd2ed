#pragma once

#include <string>

namespace quiren::host {

// Sets a system property. On a phone, these are settings of the whole system. On a Linux machine,
// tests set them by this function. All others come from a file with lines "name=value", which the
// environment variable QUIREN_HOST_PROPERTIES names. The file is read again whenever one of these
// is needed.
void SetSystemProperty(const std::string& name, const std::string& value);

// Removes all properties that SetSystemProperty has set.
void ResetSystemProperties();

}  // namespace quiren::host
