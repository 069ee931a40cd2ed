#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>

namespace quiren {

// Tells which accelerators the phone's chip has, and in which versions. This comes from a JSON
// document, the device configuration, that the vendor's utilities library provides. It is read on
// first use. Without it, every function returns false or 0.
class HwConfig {
 public:
  static bool HasNeon() { return IsDeviceListed("NEON"); }
  static bool HasTfliteCpu() { return IsDeviceListed("TFLITE_CPU"); }
  static bool HasGpu() { return IsDeviceListed("GPU"); }
  static bool HasImg() { return IsDeviceListed("IMG"); }
  static bool HasKipu() { return IsDeviceListed("KIPU"); }
  // A VPU with a floating-point unit is a compile target of its own, so HasVpu is false for it.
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
  // Returns whether the device has this version. If TargetId.h doesn't have the version that the
  // device configuration states, the device counts as having another one: the lowest version in
  // TargetId.h from the device's "min_version" to its "max_version".
  static bool HasDeviceVersion(std::string_view device, uint32_t major, uint32_t minor);
  // Returns the generation, 1 or 2, of Kolvex, the accelerators' driver system, or 0 if there is
  // none.
  static int32_t GetKolvexVersion();

  // Has, GetInt and GetBool read any entry of the document. A path is the list of names that lead
  // to the entry, for instance {"devices", "ZUNA", "amount"}. GetInt returns 0, and GetBool false,
  // if the entry is missing or has another type. GetInt also returns 0 for a negative number.
  using Path = std::initializer_list<std::string_view>;
  static bool Has(Path path);
  static int32_t GetInt(Path path);
  static bool GetBool(Path path);

  // Reads the device configuration now if that hasn't been tried yet.
  static void EnsureDeviceTable();
  // Reads the device configuration again. This is for tests that change it. No other thread may use
  // HwConfig meanwhile.
  static void LoadDeviceConfiguration();
};

namespace platforms::vpu {

// `device` must be "VPU". For another name, both functions log an error and return false.
bool IsVpuListedInHwConfig(std::string_view device);
// Whether the VPU has exactly the version `major`.0. Version 2.1, for instance, isn't version 2.
bool IsVpuVersionInHwConfig(std::string_view device, int32_t major);

}  // namespace platforms::vpu
}  // namespace quiren
