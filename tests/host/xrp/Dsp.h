// Runs records on the simulated DSP, as the driver's library does.
#pragma once

#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <span>
#include <vector>

#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::host::xrp {

using Bytes = std::vector<uint8_t>;

template <class T>
Bytes ToBytes(const std::vector<T>& values) {
  Bytes bytes(values.size() * sizeof(T));
  if (!bytes.empty()) std::memcpy(bytes.data(), values.data(), bytes.size());
  return bytes;
}
template <class T>
std::vector<T> FromBytes(const Bytes& bytes) {
  std::vector<T> values(bytes.size() / sizeof(T));
  if (!bytes.empty()) std::memcpy(values.data(), bytes.data(), values.size() * sizeof(T));
  return values;
}

struct Outputs {
  uint32_t code = 0;
  std::vector<Bytes> buffers;
  vpu::CommandRecord record = {};  // as the DSP left it

  template <class T>
  std::vector<T> Get(size_t i = 0) const {
    return FromBytes<T>(buffers[i]);
  }
};

// The record's slots are bound to the buffers in order; the operation writes buffers of the sizes
// named. An input without bytes leaves its slot free.
Outputs RunRecord(vpu::CommandRecord record, const std::vector<Bytes>& inputs,
                  const std::vector<size_t>& outputSizes);

template <class Params>
Outputs RunOperation(vpu::OpType type, Params params, const std::vector<Bytes>& inputs,
                     const std::vector<size_t>& outputSizes) {
  vpu::CommandRecord record;
  record.opType = type;
  if constexpr (requires { params.structSize; }) params.structSize = sizeof params;
  record.Set(params);
  return RunRecord(record, inputs, outputSizes);
}

// The parameters of an operation on pictures: for one channel of bytes, row by row without gaps,
// and as large a result.
template <class Params>
Params ForPicture(int32_t width, int32_t height) {
  Params params;
  params.width = width;
  params.height = height;
  params.srcPitch = width;
  if constexpr (requires { params.dstPitch; }) params.dstPitch = width;
  if constexpr (requires { params.elemSize; }) params.elemSize = 1;
  if constexpr (requires { params.srcElemSize; }) params.srcElemSize = params.dstElemSize = 1;
  if constexpr (requires { params.cn; }) params.cn = 1;
  return params;
}

// The record of an operation on pictures.
template <class Params>
vpu::CommandRecord ToRecord(vpu::CvOpType type, Params params) {
  if constexpr (requires { params.structSize; }) params.structSize = sizeof params;
  vpu::CvOperation operation{.type = static_cast<uint32_t>(type), .version = 0x100};
  std::memcpy(operation.params, &params, sizeof params);
  vpu::CommandRecord record;
  record.opType = vpu::OpType::BUILTIN_CV_OP;
  record.Set(operation);
  return record;
}

}  // namespace quiren::host::xrp
