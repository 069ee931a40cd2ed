#pragma once

#include <stdexcept>
#include <string>

#include "quiren/proprietary/img/Imgdnn.h"

namespace quiren::img {

// Thrown inside the library. Its entry points turn it into an error code, and report the message to
// the caller's error handler.
struct Failure : std::runtime_error {
  Failure(Error failureCode, const std::string& message)
      : std::runtime_error(message), code(failureCode) {}
  Error code;
};

// Throws a Failure with this message and code unless the condition is true.
inline void Require(bool condition, const char* message, Error code = Error::kInvalidValue) {
  if (!condition) throw Failure(code, message);
}

}  // namespace quiren::img
