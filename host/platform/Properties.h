#pragma once

#include <string>

namespace quiren::host {

// Sets a system property. On a phone, system properties are settings of the whole system. On a
// Linux machine, tests set them by this function. If a property wasn't set by this function, its
// value comes from a file with lines "name=value", which the environment variable
// QUIREN_HOST_PROPERTIES names. The file is read again each time that such a value is needed.
void SetSystemProperty(const std::string& name, const std::string& value);

// Removes all properties that SetSystemProperty has set.
void ResetSystemProperties();

}  // namespace quiren::host
