#include "host/xrp/dsp/Operations.h"

#include <algorithm>

namespace quiren::host::xrp {
namespace {

using vpu::OpType;

constexpr Operation kOperations[] = {
    {OpType::RELU, 0x100, Run<Relu>},
    {OpType::BUILTIN_CV_OP, 0x200, RunCvOperation},
};

}  // namespace

const Operation* FindOperation(OpType type) {
  const auto found = std::ranges::find(kOperations, type, &Operation::type);
  return found == std::end(kOperations) ? nullptr : found;
}

}  // namespace quiren::host::xrp
