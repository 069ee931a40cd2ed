#include "common/Platform.h"

// On a phone the configuration file is encrypted. On a Linux machine it is plain text already.
extern "C" int decipherHwConfig(char*, size_t) { return 1; }
