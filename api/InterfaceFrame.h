#pragma once

#include <cstdint>
#include <exception>
#include <new>
#include <stdexcept>

#include "common/Log.h"
#include "quiren/quiren.h"

// What all exported functions share.

namespace quiren {

// Topics on which the interface explains itself at INFO, when a developer asks for it by the tuning
// key AdapterSetDebugLevel.
enum DebugTopic : uint32_t {
  kDebugModel = 1,
  kDebugCompilation = 2,
  kDebugExecution = 4,
  kDebugMemory = 16
};

// A set of DebugTopic bits. Always 0 on devices that are sold to users.
uint32_t& AdapterDebugLevel();
inline bool Debugs(DebugTopic topic) { return AdapterDebugLevel() & topic; }

// A section in the platform's trace, from construction to destruction. Costs a call where the
// platform doesn't trace, and nothing where it can't.
class TraceSection {
 public:
  explicit TraceSection(const char* name);
  ~TraceSection();
  TraceSection(const TraceSection&) = delete;
  TraceSection& operator=(const TraceSection&) = delete;
};

// Runs the body of an exported function. No exception gets past it into a caller's C code.
template <typename Body>
QuirenResultCode CallExported(const char* function, Body body) noexcept {
  const TraceSection section(function);
  try {
    return body();
  } catch (const std::bad_alloc&) {
    LogError("{}: out of memory", function);
  } catch (const std::length_error&) {
    LogError("{}: out of memory", function);
  } catch (const std::exception& error) {
    LogError("{}: {}", function, error.what());
    return QUIREN_OP_FAILED;
  }
  return QUIREN_OUT_OF_MEMORY;
}

// For a null pointer where one is needed. Each function has its own text.
QuirenResultCode RefuseNull(const char* text);

// The answer to an inference that failed; the status word has bits of ExecutionStatus.
QuirenResultCode StatusToResultCode(uint32_t status);

}  // namespace quiren
