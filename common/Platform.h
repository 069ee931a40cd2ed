#pragma once

// The functions of the phone's own libraries that this library is linked with. On a Linux machine,
// host/platform/ implements them. This file also declares types for the phone's AHardwareBuffer
// functions. This library isn't linked with those: api/Memory.cpp looks them up at run time.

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

// Decrypts the device configuration that HwConfig reads, in place. Returns 0 on failure.
int decipherHwConfig(char* data, size_t size);

typedef struct AHardwareBuffer AHardwareBuffer;
enum { AHARDWAREBUFFER_FORMAT_R8G8B8A8_UNORM = 1, AHARDWAREBUFFER_FORMAT_BLOB = 33 };
enum { AHARDWAREBUFFER_USAGE_CPU_READ_OFTEN = 3, AHARDWAREBUFFER_USAGE_CPU_WRITE_OFTEN = 3 << 4 };
typedef struct {
  uint32_t width;  // in pixels, or in bytes with AHARDWAREBUFFER_FORMAT_BLOB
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
