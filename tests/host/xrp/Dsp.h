// Runs records on the simulated VPU, a DSP for images. A record describes one operation: its
// parameters, and numbers for the buffers that it reads and writes.
#pragma once

#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <span>
#include <vector>

#include "host/xrp/Request.h"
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

// The codes with which the DSP refuses a record. 0 means that the operation is done.
inline constexpr uint32_t kInvalidArgument = 4, kOutsideOfBuffer = 8, kSingularTransform = 13,
                          kMissingOperation = 18, kNoVariant = 21, kOtherVersion = 22;

// The usual size of the DSP's memory banks here. Real ones are smaller.
inline constexpr uint32_t kBankSize = 1 << 20;

// What the DSP answers and writes.
struct Outputs {
  uint32_t code = 0;
  std::vector<Bytes> buffers;
  vpu::CommandRecord record = {};  // as the DSP left it

  // Returns buffer `i` as numbers of type T.
  template <class T>
  std::vector<T> Get(size_t i = 0) const {
    return FromBytes<T>(buffers[i]);
  }
};

// Runs a record. Its input slots get `inputs` in order, apart from empty ones, whose slots stay
// unused. Its output slots get new buffers of the sizes `outputSizes`, in bytes. Before the run,
// all bytes of these buffers are `filling`. `banks` are the sizes of the DSP's memory banks.
Outputs RunRecord(vpu::CommandRecord record, const std::vector<Bytes>& inputs,
                  const std::vector<size_t>& outputSizes, uint8_t filling = 0,
                  const BankSizes& banks = {kBankSize, kBankSize});

// The tile that covers a whole tensor.
struct WholeTile {
  template <class Dims>
  explicit WholeTile(const Dims& tensor) : dims{tensor.d, tensor.w, tensor.h, 1} {
    if constexpr (requires { tensor.n; }) dims.n = tensor.n;
  }
  operator vpu::Dims3() const { return {dims.d, dims.w, dims.h}; }
  operator vpu::Dims4() const { return dims; }
  vpu::Dims4 dims;
};

// Sets the fields that describe tiles, so that the DSP computes an operation as a single tile,
// which may use all of its local memory. Changes only those fields that the record has and that are
// 0.
template <class Params>
void DescribeSingleTile(Params& params) {
#define SET(field, value)                             \
  if constexpr (requires { params.field; }) {         \
    const auto old = params.field;                    \
    if (old == decltype(old)()) params.field = value; \
  }
  // The tile of a convolution is a part of the result. In most other records, `tile` is a part of
  // the input.
  if constexpr (requires { params.kernelW; } || std::is_same_v<Params, vpu::LstmParams>) {
    SET(tile, WholeTile(params.output));
  } else {
    SET(tile, WholeTile(params.input));
  }
  SET(outpTile, WholeTile(params.output));
  SET(inTile, WholeTile(params.input));
  if constexpr (requires { params.output; }) {
    SET(outTile, WholeTile(params.output));
  } else {
    SET(outTile, WholeTile(params.input));
  }

  const vpu::Dims4 one = {1, 1, 1, 1};
  SET(tileNo, WholeTile(one));
  SET(tileOutNo, WholeTile(one));
  SET(TileNo, WholeTile(one));
  SET(totTiles, 1);
  SET(TotTiles, 1);

  SET(memTileSize, kBankSize);
  SET(memSize, kBankSize);
  SET(memInpTile, kBankSize);
  SET(memOutpTile, kBankSize);
#undef SET
  // Places all buffers in bank 0.
  constexpr vpu::BanksInfo kBank0 = {.banksMode = 2, .bank0total = kBankSize};
  if constexpr (requires { params.banks_info; }) params.banks_info = kBank0;
  if constexpr (requires { params.banksInfo; }) params.banksInfo = kBank0;
}

// Runs an operation with these parameters, as RunRecord does. If they have no tiles, the DSP
// computes the operation as a whole.
template <class Params>
Outputs RunOperation(vpu::OpType type, Params params, const std::vector<Bytes>& inputs,
                     const std::vector<size_t>& outputSizes, uint8_t filling = 0) {
  vpu::CommandRecord record;
  record.opType = type;
  if constexpr (requires { params.structSize; }) params.structSize = sizeof params;
  DescribeSingleTile(params);
  record.Set(params);
  return RunRecord(record, inputs, outputSizes, filling);
}

// Values of `borderType`: the pixels outside of an image have a fixed value, that of the nearest
// pixel, or are the image's pixels mirrored at its edge.
inline constexpr uint8_t kFixedBorder = 1, kNearestBorder = 2, kMirroredBorder = 3;

// Returns the parameters of an image operation whose input and output have one 8-bit channel, the
// same extents, and no gaps between rows.
template <class Params>
Params ForImage(int32_t width, int32_t height) {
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

// Returns the record of an image operation in version 1.0 (0x100), the only one that the DSP has.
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
