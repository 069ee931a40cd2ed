#pragma once

#include <string>

namespace quiren::host {

// System properties on a Linux machine: what tests set here, else the lines "name=value" of the
// file that the environment variable QUIREN_HOST_PROPERTIES names. Both are read again at each
// call.
void SetSystemProperty(const std::string& name, const std::string& value);

// Forgets what was set with SetSystemProperty.
void ResetSystemProperties();

}  // namespace quiren::host
