// Prints which accelerators this machine has.

#include <cstdio>

#include "common/HwConfig.h"

// Fills a table with the answers of HwConfig, then prints a line for each row.
int main() {
  using quiren::HwConfig;
  // Variants share a row, so either EDMA check is enough for a "yes".
  const struct {
    const char* name;
    bool present;
  } devices[] = {
      {"CPU (NEON)", HwConfig::HasNeon()},
      {"CPU (TFLite)", HwConfig::HasTfliteCpu()},
      {"GPU", HwConfig::HasGpu()},
      {"IMG", HwConfig::HasImg()},
      {"VPU", HwConfig::HasVpu() || HwConfig::HasVpuFpu()},
      {"KIPU", HwConfig::HasKipu()},
      {"EDMA", HwConfig::HasEdma20() || HwConfig::HasEdma30()},
      {"ZUNA", HwConfig::IsDeviceListed("ZUNA")},
  };
  // Names are padded to 14 characters to align the answers; the longest has 12.
  for (const auto& [name, present] : devices)
    std::printf("%-14s%s\n", name, present ? "yes" : "no");
}
