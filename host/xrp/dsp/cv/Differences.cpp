/*
 * Writes the absolute difference of two images of equal extents, pixel by pixel. The element size
 * in the parameters selects bytes or signed 16-bit integers, and each image has its own pitch.
 */
#include <algorithm>
#include <cstdlib>
#include <limits>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Picture.h"

namespace quiren::host::xrp {
namespace {

template <class T>
void Subtract(const vpu::AbsdiffParams& params, const Call& call) {
  const auto a = InPicture<T>(call, 0, params.width, params.height, params.src0_pitch);
  const auto b = InPicture<T>(call, 1, params.width, params.height, params.src1_pitch);
  const auto y = OutPicture<T>(call, 0, params.width, params.height, params.dstPitch);
  for (int64_t row = 0; row < y.height; ++row) {
    for (int64_t i = 0; i < y.width; ++i) {
      // The difference is computed as int, so it can't wrap. For int16_t, 30000 and -30000 differ
      // by 60000, which becomes 32767.
      y.Row(row)[i] =
          std::min<int>(std::abs(a.Row(row)[i] - b.Row(row)[i]), std::numeric_limits<T>::max());
    }
  }
}

}  // namespace

void AbsoluteDifference(const vpu::AbsdiffParams& params, const Call& call) {
  Require(params.elemSize == 1 || params.elemSize == 2, "there are no such elements");
  params.elemSize == 1 ? Subtract<uint8_t>(params, call) : Subtract<int16_t>(params, call);
}

}  // namespace quiren::host::xrp
