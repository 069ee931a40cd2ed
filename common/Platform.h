#pragma once

// The few functions of the device's own libraries that our code links against, and the records of
// those that it looks up when they are needed. On a Linux machine the functions are those of
// host/platform/.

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

typedef struct AHardwareBuffer AHardwareBuffer;
enum { AHARDWAREBUFFER_FORMAT_R8G8B8A8_UNORM = 1, AHARDWAREBUFFER_FORMAT_BLOB = 33 };
enum { AHARDWAREBUFFER_USAGE_CPU_READ_OFTEN = 3, AHARDWAREBUFFER_USAGE_CPU_WRITE_OFTEN = 3 << 4 };
typedef struct {
  uint32_t width;  // in pixels; a blob's in bytes
  uint32_t height;
  uint32_t layers;
  uint32_t format;
  uint64_t usage;
  uint32_t stride;  // in pixels
  uint32_t reserved0;
  uint64_t reserved1;
} AHardwareBuffer_Desc;

#ifdef __cplusplus
}
#endif
