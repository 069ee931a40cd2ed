#include "host/xrp/dsp/cv/CvOperations.h"

#include <algorithm>
#include <cstddef>

#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {
namespace {

struct CvOperation {
  uint32_t type;
  uint16_t version;
  Function function;
};

template <auto function>
void RunCv(const Call& call) {
  RunWith(function, call, call.record.params + offsetof(vpu::CvOperation, params));
}

constexpr CvOperation kOperations[] = {
    {23, 0x100, RunCv<AbsoluteDifference>},
};

}  // namespace

void RunCvOperation(const Call& call) {
  const auto head = call.record.Get<vpu::CvOperation>();
  const auto found = std::ranges::find(kOperations, uint32_t{head.type}, &CvOperation::type);
  Require(found != std::end(kOperations), "there is no such operation on pictures",
          Code::kMissingOperation);
  Require(found->version == head.version, "it is of another version", Code::kOtherVersion);
  found->function(call);
}

}  // namespace quiren::host::xrp
