// What comes from the slopes of a picture.

#include <algorithm>
#include <cmath>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Weights.h"

namespace quiren::host::xrp {

void Differentiate(const vpu::SobelParams& params, const Call& call) {
  const Kernel kernel = ToKernel(params.kernelType);
  Require(params.dstElemSize == 2, "slopes have 16 bits");
  const Plane source = Read(call, 0, Source(params, OfSize(params.srcElemSize)), kernel.radius(),
                            {params.borderType});
  const Slopes slopes = GetSlopes(source, kernel);
  const Layout destination = Destination(params, Element::kInt16);
  Draw(call, 0, destination, [&](int64_t x, int64_t y) { return slopes.x.Row(y)[x]; });
  Draw(call, 1, destination, [&](int64_t x, int64_t y) { return slopes.y.Row(y)[x]; });
}

}  // namespace quiren::host::xrp
