#pragma once

#include "common/Log.h"
#include "proprietary/backends/vpu/cv/Codes.h"
#include "proprietary/backends/vpu/cv/CvLayer.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

// Writes the extents of the image, and the distances between rows in memory, into the parameter
// record of an operation. Many records have these fields.
template <typename Params>
void SetImageFields(const CvLayer& layer, Params& params) {
  params.width = layer["width"];
  params.height = layer["height"];
  params.srcPitch = layer["src_step"];
  params.dstPitch = layer["dst_step"];
}

// Returns how many bytes an element has whose depth is kU8 or kS16. For any other depth, returns 0
// and logs `error`, in which {} stands for the depth. The callers then return false.
inline uint8_t GetElementSize(int64_t depth, fmt::string_view error) {
  if (depth == kU8) return 1;
  if (depth == kS16) return 2;
  WriteLog(Severity::kError, error, fmt::make_format_args(depth));
  return 0;
}

}  // namespace quiren::vpu
