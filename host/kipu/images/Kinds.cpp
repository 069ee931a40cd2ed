#include "host/kipu/Kinds.h"

namespace quiren::host::kipu {
namespace {

using quiren::kipu::op::kNamed;

// Makes the kernel ignore scales and zero points, because the pixels of an image are plain numbers.
void ReadImage(Call& call) { call.ignoresQuantisation = true; }

constexpr Kind kKinds[] = {
    {kNamed, "qcv_Absdiff", kernels::Op::kAbsoluteDifference, Cut::kNever, 2, ReadImage},
};

}  // namespace

std::span<const Kind> GetKinds() { return kKinds; }

}  // namespace quiren::host::kipu
