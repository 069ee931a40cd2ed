#pragma once

// The few functions of the device's own libraries that our code links against.

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

int __android_log_write(int priority, const char* tag, const char* text);

typedef struct prop_info prop_info;
const prop_info* __system_property_find(const char* name);
void __system_property_read_callback(const prop_info* info,
                                     void (*callback)(void* cookie, const char* name,
                                                      const char* value, uint32_t serial),
                                     void* cookie);

// Turns the device configuration into plain text, in place; 0 when it can't.
int decipherHwConfig(char* data, size_t size);

#ifdef __cplusplus
}
#endif
