#include "api/DeviceTable.h"
#include "api/Extensions.h"
#include "api/InterfaceFrame.h"
#include "common/HwConfig.h"

using namespace quiren;

int Quiren_getVersion(QuirenVersion* version) {
  return CallExported(__func__, [&] {
    if (!version) return QUIREN_UNEXPECTED_NULL;
    *version = {.major = 5, .minor = 1, .patch = 2};
    return QUIREN_NO_ERROR;
  });
}

constexpr uint64_t kNsPerSecond = 1'000'000'000;
uint64_t Quiren_getDefaultLoopTimeout() { return 2 * kNsPerSecond; }
uint64_t Quiren_getMaximumLoopTimeout() { return 15 * kNsPerSecond; }

int Quiren_getL1MemorySizeKb(uint32_t* sizeKb) {
  return CallExported(__func__, [&] {
    if (!sizeKb) return QUIREN_UNEXPECTED_NULL;
    static const int32_t size = HwConfig::GetInt({"global", "tcm_size_kb"});
    *sizeKb = static_cast<uint32_t>(size);
    return QUIREN_NO_ERROR;
  });
}

int Quiren_getDeviceCount(uint32_t* count) {
  return CallExported(__func__, [&] {
    if (!count) return RefuseNull("Quiren_getDeviceCount passed a nullptr");
    *count = static_cast<uint32_t>(GetDeviceTable().size());
    return QUIREN_NO_ERROR;
  });
}

int Quiren_getDevice(uint32_t index, QuirenDevice** device) {
  return CallExported(__func__, [&] {
    if (!device) return RefuseNull("Quiren_getDevice passed a nullptr");
    if (index >= GetDeviceTable().size()) {
      LogError("Quiren_getDevice passed an invalid device index");
      return QUIREN_BAD_DATA;
    }
    *device = &GetDeviceTable()[index];
    return QUIREN_NO_ERROR;
  });
}

int QuirenDevice_getName(const QuirenDevice* device, const char** name) {
  return CallExported(__func__, [&] {
    if (!device || !name) return RefuseNull("QuirenDevice_getName passed a nullptr");
    *name = device->name.c_str();
    return QUIREN_NO_ERROR;
  });
}

int QuirenDevice_getDescription(const QuirenDevice* device, const char** description) {
  return CallExported(__func__, [&] {
    if (!device || !description) {
      // The text names another function by mistake, but log texts don't change.
      return RefuseNull("QuirenDevice_getName passed a nullptr");
    }
    *description = device->description.c_str();
    return QUIREN_NO_ERROR;
  });
}

int QuirenDevice_getExtensionSupport(const char* extensionName, bool* supported) {
  return CallExported(__func__, [&] {
    if (!extensionName || !supported) return QUIREN_UNEXPECTED_NULL;
    *supported = FindExtension(extensionName) != nullptr;
    return QUIREN_NO_ERROR;
  });
}
