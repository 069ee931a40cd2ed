#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>

namespace quiren {

// Which accelerators this device has, in which version. The answers come from a JSON document that
// the vendor's utilities library hands out; it is read on first use. Without it every answer is no.
class HwConfig {
 public:
  static bool HasNeon() { return IsDeviceListed("NEON"); }
  static bool HasTfliteCpu() { return IsDeviceListed("TFLITE_CPU"); }
  static bool HasGpu() { return IsDeviceListed("GPU"); }
  static bool HasImg() { return IsDeviceListed("IMG"); }
  static bool HasKipu() { return IsDeviceListed("KIPU"); }
  // A VPU is one or the other: without or with a floating-point unit.
  static bool HasVpu() { return IsDeviceListed("VPU") && !HasVpuFpu(); }
  static bool HasVpuFpu() { return GetBool({"devices", "VPU", "attributes", "fpu"}); }
  static bool HasCvSupport() { return GetBool({"devices", "VPU", "attributes", "cv-support"}); }
  static bool HasEdma20() { return HasDeviceVersion("EDMA", 2, 0); }
  static bool HasEdma30() { return HasDeviceVersion("EDMA", 3, 0); }
  static bool HasZuna10() { return HasDeviceVersion("ZUNA", 1, 0); }
  static bool HasZuna15() { return HasDeviceVersion("ZUNA", 1, 5); }
  static bool HasZuna17() { return HasDeviceVersion("ZUNA", 1, 7); }
  static bool HasZuna20() { return HasDeviceVersion("ZUNA", 2, 0); }
  static bool HasZuna21() { return HasDeviceVersion("ZUNA", 2, 1); }
  static bool HasZuna30() { return HasDeviceVersion("ZUNA", 3, 0); }
  static bool IsKolvexV1() { return GetKolvexVersion() == 1; }
  static bool IsKolvexV2() { return GetKolvexVersion() == 2; }

  static bool IsDeviceListed(std::string_view device) { return Has({"devices", device}); }
  // A device that reports a version we don't know counts as the lowest known one that its
  // compatibility window admits.
  static bool HasDeviceVersion(std::string_view device, uint32_t major, uint32_t minor);
  // Generation of the accelerator system's driver interface, 0 for none.
  static int32_t GetKolvexVersion();

  // Any other entry, by the names that lead to it, as in {"devices", "ZUNA", "amount"}. What is
  // missing, or of another type, reads as 0 or false.
  using Path = std::initializer_list<std::string_view>;
  static bool Has(Path path);
  static int32_t GetInt(Path path);
  static bool GetBool(Path path);

  static void EnsureDeviceTable();
  // Reads the document again, while no other thread asks: for tests that change it.
  static void LoadDeviceConfiguration();
};

namespace platforms::vpu {

// The only device name they know is "VPU".
bool IsVpuListedInHwConfig(std::string_view device);
// Only its first version counts as a generation.
bool IsVpuVersionInHwConfig(std::string_view device, int32_t major);

}  // namespace platforms::vpu
}  // namespace quiren
