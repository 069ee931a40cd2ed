/*
 * Offers one operation, identified by its name: the absolute difference of two inputs, never cut
 * into tiles.
 */
#include "host/kipu/Kinds.h"

namespace quiren::host::kipu {
namespace {

using quiren::kipu::op::kNamed;

// Makes the kernel take pixels as plain numbers, without scales or zero points.
void Picture(Call& call) { call.ignoresQuantisation = true; }

constexpr Kind kKinds[] = {
    {kNamed, "qcv_Absdiff", kernels::Op::kAbsoluteDifference, Cut::kNever, 2, Picture},
};

}  // namespace

std::span<const Kind> GetKinds() { return kKinds; }

}  // namespace quiren::host::kipu
