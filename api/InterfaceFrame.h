#pragma once

#include <cstdint>
#include <exception>
#include <new>
#include <stdexcept>

#include "common/Log.h"
#include "quiren/quiren.h"

// What the exported functions have in common: topics for the log, the platform's trace, and the
// conversion of exceptions into result codes.

namespace quiren {

// The topics that the interface can log more about, at severity INFO. A developer chooses them by
// the tuning key AdapterSetDebugLevel, a sum of these bits.
enum DebugTopic : uint32_t {
  kDebugModel = 1,
  kDebugCompilation = 2,
  kDebugExecution = 4,
  kDebugMemory = 16
};

// Returns the chosen DebugTopic bits. The tuning key is read only once. The bits are 0 on phones
// that are sold to users.
uint32_t& AdapterDebugLevel();
// Returns whether the log should have details on this topic.
inline bool IsDebugging(DebugTopic topic) { return AdapterDebugLevel() & topic; }

// Marks a section in the platform's trace, from its constructor to its destructor. Does nothing
// where the platform has no trace.
class TraceSection {
 public:
  explicit TraceSection(const char* name);
  ~TraceSection();
  TraceSection(const TraceSection&) = delete;
  TraceSection& operator=(const TraceSection&) = delete;
};

// Runs `body`, the code of the exported function `function`, and returns its result. The platform's
// trace shows how long that takes. Exceptions become result codes, since the caller's C code can't
// handle them.
template <typename Body>
QuirenResultCode CallExported(const char* function, Body body) noexcept {
  const TraceSection section(function);
  try {
    return body();
  } catch (const std::bad_alloc&) {
    LogError("{}: out of memory", function);
  } catch (const std::length_error&) {  // a container would need more memory than can exist
    LogError("{}: out of memory", function);
  } catch (const std::exception& error) {
    LogError("{}: {}", function, error.what());
    return QUIREN_OP_FAILED;
  }
  return QUIREN_OUT_OF_MEMORY;
}

// Logs `text`, which says which function was passed a null pointer, and returns
// QUIREN_UNEXPECTED_NULL.
QuirenResultCode RefuseNull(const char* text);

// Returns the result code for an inference that failed. `status` has ExecutionStatus bits.
QuirenResultCode StatusToResultCode(uint32_t status);

}  // namespace quiren
