#include "common/Platform.h"

// On a Linux machine the configuration is plain text from the start.
extern "C" int decipherHwConfig(char*, size_t) { return 1; }
