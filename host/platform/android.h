#pragma once

// The few functions of the device's own libraries that our code links against.

#ifdef __cplusplus
extern "C" {
#endif

int __android_log_write(int priority, const char* tag, const char* text);

#ifdef __cplusplus
}
#endif
