#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

// Stands in for the trace of a phone, which shows how long named sections of a program take. This
// one counts the sections, and prints their names to the error stream if the environment variable
// QUIREN_HOST_TRACE is set.

#define EXPORTED extern "C" __attribute__((visibility("default")))

static std::atomic<uint64_t> sectionCount = 0;
static thread_local int depth = 0;  // how many sections are open in this thread

EXPORTED bool ATrace_isEnabled() { return true; }

EXPORTED void ATrace_beginSection(const char* name) {
  static const bool prints = std::getenv("QUIREN_HOST_TRACE") != nullptr;
  constexpr int kIndent = 2;
  if (prints) std::fprintf(stderr, "trace: %*s%s\n", kIndent * depth, "", name);
  ++depth;
  sectionCount.fetch_add(1, std::memory_order_relaxed);
}

EXPORTED void ATrace_endSection() {
  if (depth > 0) --depth;
}

// For tests. Return how many sections all threads have begun so far, and how many are open in this
// thread.
EXPORTED uint64_t QuirenHost_getTraceSectionCount() { return sectionCount; }
EXPORTED int QuirenHost_getTraceDepth() { return depth; }
