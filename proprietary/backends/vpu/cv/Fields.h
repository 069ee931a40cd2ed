#pragma once

#include "common/Log.h"
#include "proprietary/backends/vpu/cv/Codes.h"
#include "proprietary/backends/vpu/cv/CvLayer.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

// The fields of most records of filters.
template <typename Params>
void SetPicture(const CvLayer& layer, Params& params) {
  params.width = layer["width"];
  params.height = layer["height"];
  params.srcPitch = layer["src_step"];
  params.dstPitch = layer["dst_step"];
}

// Bytes of a pixel. 0, after an error with the depth in place of {}, when there is no such field.
inline uint8_t GetElementSize(int64_t depth, fmt::string_view error) {
  if (depth == kU8) return 1;
  if (depth == kS16) return 2;
  WriteLog(Severity::kError, error, fmt::make_format_args(depth));
  return 0;
}

}  // namespace quiren::vpu
