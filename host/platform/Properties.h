#pragma once

#include <string>

namespace quiren::host {

// A phone has system properties, which are settings with a name. On a Linux machine their values
// come from these functions, which are for tests, or otherwise from a file with lines "name=value".
// The environment variable QUIREN_HOST_PROPERTIES names the file. It is read each time that a
// property is.
void SetSystemProperty(const std::string& name, const std::string& value);

// Removes all properties that SetSystemProperty has set.
void ResetSystemProperties();

}  // namespace quiren::host
