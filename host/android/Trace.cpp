#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

// The platform's trace: counts sections, and prints them to the standard error output when the
// environment variable QUIREN_HOST_TRACE is set.

#define EXPORTED extern "C" __attribute__((visibility("default")))

static std::atomic<uint64_t> sectionCount = 0;
static thread_local int depth = 0;

EXPORTED bool ATrace_isEnabled() { return true; }

EXPORTED void ATrace_beginSection(const char* name) {
  static const bool prints = std::getenv("QUIREN_HOST_TRACE") != nullptr;
  if (prints) std::fprintf(stderr, "trace: %*s%s\n", 2 * depth, "", name);
  ++depth;
  sectionCount.fetch_add(1, std::memory_order_relaxed);
}

EXPORTED void ATrace_endSection() {
  if (depth > 0) --depth;
}

// For tests: the sections that were begun so far, and those of this thread that are open.
EXPORTED uint64_t QuirenHost_getTraceSectionCount() { return sectionCount; }
EXPORTED int QuirenHost_getTraceDepth() { return depth; }
