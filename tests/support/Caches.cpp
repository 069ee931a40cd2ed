#include <cstdlib>

// Part of every test program: what only works on coherent memory has to fail there.
[[maybe_unused]] static const int kCaches = setenv("QUIREN_HOST_CACHES", "", /*overwrite=*/0);
