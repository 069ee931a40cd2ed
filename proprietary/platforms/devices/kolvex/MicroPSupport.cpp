#include "proprietary/platforms/devices/kolvex/MicroPSupport.h"

#include "common/HwConfig.h"
#include "common/TargetId.h"
#include "common/TuningKeys.h"
#include "qir/serialization/CompiledResult.h"

namespace quiren::platforms::kolvex {

// Returns whether Kolvex runs the VPU on this machine.
static bool IsVpuSupported() {
  return HwConfig::GetBool({"devices", "VPU", "attributes", "microp-support"}) &&
         tuning::kEnableVpuInMicroP.Get();
}

// Returns whether Kolvex, the driver system for accelerators, can run compiled results of this
// target kind on this machine, which must have Kolvex. The function is named after the MicroP, the
// processor that executes commands in Kolvex's first generation, but it is for both generations.
bool IsMicroPSupported(uint8_t kind) {
  using compiler::TargetId;
  switch (kind) {
    case TargetId::ZUNA_1_5:
    case TargetId::ZUNA_1_7:
    case TargetId::ZUNA_2_0:
    case TargetId::ZUNA_2_1:
    case TargetId::EDMA_2_0:
    case TargetId::EDMA_3_0:
      return true;
    case TargetId::ZUNA_3_0:
    case TargetId::KIPU:
      return !HwConfig::IsKolvexV1();
    case TargetId::VPU:
    case TargetId::VPU_FPU:
      return IsVpuSupported();
    default:
      return false;
  }
}

bool IsMicroPSupported(const dla::CompiledResult& result) {
  return IsMicroPSupported(result.GetTargetKind()) &&
         !(result.mHeader & dla::CompiledResult::kDataDependentShape);
}

}  // namespace quiren::platforms::kolvex
