#include <cstdlib>

// Every program with GoogleTest tests contains this file. It makes the simulated accelerators
// behave like those of a chip, which see what the CPU has written only after a driver has flushed
// its caches, and the other way round. Without it, tests wouldn't notice a flush that is missing.
[[maybe_unused]] static const int kCaches = setenv("QUIREN_HOST_CACHES", "", /*overwrite=*/0);
