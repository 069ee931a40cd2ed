// Pools, resizes and transposes of ZUNA 3.0. They read their parameters from a packet.
// zuna/Functions.h pools and resizes.

#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

using zuna::SourcePosition;
using zuna::WindowRange;

// --- Windows ---

// Returns for each row of the result which rows of the image are in its window. There are as many
// windows as fit into the padded image, which has `extent` rows without its padding. The parameters
// from `sizeField` to `afterField` are the fields with the height and the stride of the windows,
// and the padding before and after the image. The same works for columns.
template <class Field>
std::vector<WindowRange> GetWindows(const Packet& packet, Field sizeField, Field stepField,
                                    Field beforeField, Field afterField, uint32_t extent) {
  const int64_t size = packet.Get(sizeField), step = packet.Get(stepField),
                before = packet.Get(beforeField), after = packet.Get(afterField);
  if (size == 0) Refuse(packet, sizeField, "that is no window");
  if (step == 0) Refuse(packet, stepField, "that is no stride");

  // Cut off the parts of the windows that lie in the padding.
  std::vector<WindowRange> windows;
  for (int64_t first = -before; first + size <= extent + after; first += step) {
    windows.push_back({std::max<int64_t>(first, 0), std::min<int64_t>(first + size, extent)});
    if (windows.back().first >= windows.back().end) {
      Refuse(packet, sizeField, "a window lies outside of the picture");
    }
  }
  if (windows.empty()) Refuse(packet, sizeField, "no window fits into the picture");
  return windows;
}

// Makes one pixel of each image, for instance its mean.
Tensor PoolWholeImage(const Packet& packet, const Tensor& input, float zeroPoint) {
  using enum PoolFunction;
  for (const auto field :
       {POOL_CFG::size_w, POOL_CFG::size_h, POOL_CFG::stride_w, POOL_CFG::stride_h,
        POOL_CFG::pad_left, POOL_CFG::pad_right, POOL_CFG::pad_top, POOL_CFG::pad_bottom}) {
    if (packet.Get(field)) Refuse(packet, field, "the window is the whole picture");
  }

  const auto function = static_cast<PoolFunction>(packet.Get(POOL_CFG::func));
  // 1 / number of pixels of the image, by which sums are multiplied to get means. It has 36 bits in
  // two fields, all of them behind the binary point.
  const double reciprocal = (std::ldexp(packet.Get(POOL_CFG::pool_recip_35_32), 32) +
                             packet.Get(POOL_CFG::pool_recip_31_0)) *
                            0x1p-36;
  if (reciprocal == 0 &&
      (function == kAverage || function == kRootMeanSquare || function == kReciprocalRootMean)) {
    Refuse(packet, POOL_CFG::pool_recip_31_0, "a mean can't be computed without it");
  }

  const WindowRange rows = {0, input.extents.rows}, columns = {0, input.extents.columns};
  return zuna::PoolWindows(static_cast<zuna1::PoolFunction>(function), input, zeroPoint, {&rows, 1},
                           {&columns, 1}, reciprocal);
}

// --- Resizes ---

// Returns a parameter of a resize. It is in `field`, or in a register if the network has computed
// it. In that case the field `isRegister` is set, and `field` holds the number of the register.
template <class Field>
uint32_t GetValue(const Packet& packet, const Registers& registers, Field field, Field isRegister) {
  if (!packet.Get(isRegister)) return GetNumber(packet, field);
  const auto found = registers.find(GetNumber(packet, field));
  if (found == registers.end()) Refuse(packet, field, "nothing has filled this register");
  return found->second;
}

// The fields of SBLD_BL that say where the columns (or rows) of a resized image lie in the source.
// Each field whose name ends with IsRegister says whether the one before it holds the number of a
// register.
struct AxisFields {
  SBLD_BL::Field start, startIsRegister, startHigh, startHighIsRegister, scale, scaleIsRegister;
};
constexpr AxisFields kColumns = {SBLD_BL::sfx_layer_start_31_0,
                                 SBLD_BL::sfx_layer_start_31_0_idf,
                                 SBLD_BL::sfx_layer_start_sign_35_32,
                                 SBLD_BL::sfx_layer_start_sign_35_32_idf,
                                 SBLD_BL::sfx_tile_31_0,
                                 SBLD_BL::sfx_tile_31_0_idf};
constexpr AxisFields kRows = {SBLD_BL::sfy_layer_start_31_0,
                              SBLD_BL::sfy_layer_start_31_0_idf,
                              SBLD_BL::sfy_layer_start_sign_35_32,
                              SBLD_BL::sfy_layer_start_sign_35_32_idf,
                              SBLD_BL::sfy_tile_31_0,
                              SBLD_BL::sfy_tile_31_0_idf};

// Returns where the rows or columns of a resized image lie in the source, for a resize that reads
// its source from memory. The command SBLD_BL tells where the first one lies, and how far apart the
// next ones are. `extent` is the extent of the source, and `results` that of the result.
std::vector<SourcePosition> GetLoadedPositions(const Packet& packet, const Registers& registers,
                                               const AxisFields& axis, uint32_t extent,
                                               uint32_t results) {
  const uint64_t low = GetValue(packet, registers, axis.start, axis.startIsRegister);
  const uint64_t high = GetValue(packet, registers, axis.startHigh, axis.startHighIsRegister);

  // The start is a signed number of 37 bits.
  constexpr int kUnusedBits = 64 - 37;
  const int64_t start = static_cast<int64_t>((high << 32 | low) << kUnusedBits) >> kUnusedBits;
  const uint32_t scale = GetValue(packet, registers, axis.scale, axis.scaleIsRegister);
  return zuna::GetSourcePositions(static_cast<zuna1::PoolFunction>(packet.Get(POOL_CFG::func)),
                                  start, scale, extent, results);
}

// Returns where the rows or columns of a resized image lie in the source, for a resize that is
// fused with the operation before it, and reads its source from the share buffer. The command
// POOL_FUSE_BL tells how far apart they are. `extent` is the extent of the source.
std::vector<SourcePosition> GetFusedPositions(const Packet& packet, const Registers& registers,
                                              POOL_FUSE_BL::Field scaleField,
                                              POOL_FUSE_BL::Field isRegister,
                                              POOL_FUSE_BL::Field furtherResults, uint32_t extent) {
  const uint64_t scale = GetValue(packet, registers, scaleField, isRegister);
  if (scale == 0) Refuse(packet, scaleField, "that is no scale");

  // No field holds the extent of the result. The accelerator computes it from the scale, and adds
  // `furtherResults`. If the scale is 1, `furtherResults` alone is the extent.
  const uint64_t lastPosition = (uint64_t{extent} - 1) << zuna::kPositionFractionBits;
  const uint64_t resultsFromScale = scale == 1 ? 0 : (lastPosition + scale - 1) / scale;
  const uint64_t results = resultsFromScale + GetNumber(packet, furtherResults);
  constexpr uint64_t kMaxExtent = 0xFFFF;
  if (results == 0 || results > kMaxExtent) {
    Refuse(packet, furtherResults, fmt::format("the result has an extent of {}", results));
  }
  return zuna::GetSourcePositions(static_cast<zuna1::PoolFunction>(packet.Get(POOL_CFG::func)), 0,
                                  scale, extent, static_cast<uint32_t>(results));
}

// Resizes an image: finds out where the rows and columns of the result lie in it, and interpolates
// there.
Tensor Resize(const Packet& packet, const Registers& registers, const Tensor& input,
              float zeroPoint) {
  const Extents& from = input.extents;
  std::vector<SourcePosition> rows, columns;
  if (packet.Get(POOL_CFG::fuse_bl_en)) {
    columns = GetFusedPositions(packet, registers, POOL_FUSE_BL::sfx_tile_31_0,
                                POOL_FUSE_BL::sfx_tile_31_0_idf,
                                POOL_FUSE_BL::output_layer_extend_w, from.columns);
    rows = GetFusedPositions(packet, registers, POOL_FUSE_BL::sfy_tile_31_0,
                             POOL_FUSE_BL::sfy_tile_31_0_idf, POOL_FUSE_BL::output_layer_extend_h,
                             from.rows);
  } else {
    if (!packet.Find(CommandId::SBLD_BL)) {
      Refuse(packet, POOL_CFG::fuse_bl_en, "nothing tells the places of the resize");
    }
    columns = GetLoadedPositions(packet, registers, kColumns, from.columns,
                                 GetNumber(packet, CFG_FLOW::act_w));
    rows =
        GetLoadedPositions(packet, registers, kRows, from.rows, GetNumber(packet, CFG_FLOW::act_h));
  }
  return zuna::Interpolate(input, zeroPoint, rows, columns);
}

}  // namespace

// Pools or resizes, whichever the field `func` asks for.
Tensor Pool(const Packet& packet, const Registers& registers, const Tensor& input) {
  using enum PoolFunction;
  const auto function = static_cast<PoolFunction>(packet.Get(POOL_CFG::func));
  const float zeroPoint = input.type.DecodeZeroPoint(packet.Get(POOL_CFG::pool_zero_point));
  switch (function) {
    case kAverage:
    case kRootMeanSquare:
    case kLargest:
    case kSmallest:
    case kReciprocalSum:
    case kReciprocalRootMean:
      if (packet.Get(POOL_CFG::global)) return PoolWholeImage(packet, input, zeroPoint);
      return zuna::PoolWindows(
          static_cast<zuna1::PoolFunction>(function), input, zeroPoint,
          GetWindows(packet, POOL_CFG::size_h, POOL_CFG::stride_h, POOL_CFG::pad_top,
                     POOL_CFG::pad_bottom, input.extents.rows),
          GetWindows(packet, POOL_CFG::size_w, POOL_CFG::stride_w, POOL_CFG::pad_left,
                     POOL_CFG::pad_right, input.extents.columns),
          /*reciprocal=*/0);
    case kBilinear:
    case kNearest:
    case kNearestBefore:
      return Resize(packet, registers, input, zeroPoint);
    default:
      Refuse(packet, POOL_CFG::func, "there is no such function");
  }
}

// Computes for rows (or columns) where the first row of a resized image lies in the source, and how
// far apart the next ones are. Writes both to registers.
void ComputeScale(const Packet& packet, const soc::Memory& memory, Registers& registers) {
  // The network has computed which part of the source is resized. Memory holds four floats, as
  // fractions of the image: the start of this part along both dimensions, and then its ends. The
  // command's address is that of the start along this dimension.
  const FieldAddress address(memory, CAL_SF::addr, packet.Get(CAL_SF::addr));
  float start, end;
  constexpr int64_t kEndOffset = 2 * sizeof(float);
  std::memcpy(&start, address.GetBytes(0, sizeof start), sizeof start);
  std::memcpy(&end, address.GetBytes(kEndOffset, sizeof end), sizeof end);

  // Converts a number of rows to fixed point, rounded away from 0. The network can compute any
  // number. One that doesn't fit becomes 0.
  const auto toFixedPoint = [](double number) {
    const double steps =
        std::copysign(std::ceil(std::abs(std::ldexp(number, zuna::kPositionFractionBits))), number);
    return std::abs(steps) < 0x1p62 ? static_cast<int64_t>(steps) : 0;
  };

  // The command holds the extents of the source and of the result.
  const double lastRow = packet.Get(CAL_SF::imm1) - 1.0;
  const double lastResultRow = packet.Get(CAL_SF::imm2) - 1.0;
  const int64_t firstPosition = toFixedPoint(start * lastRow);
  const int64_t scale =
      lastResultRow == 0 ? 0 : toFixedPoint((double{end} - start) * lastRow / lastResultRow);
  registers[GetNumber(packet, CAL_SF::rd0)] = static_cast<uint32_t>(scale);
  registers[GetNumber(packet, CAL_SF::rd1)] = static_cast<uint32_t>(firstPosition);
  registers[GetNumber(packet, CAL_SF::rd2)] = static_cast<uint32_t>(firstPosition >> 32);
}

// Exchanges columns and channels in each row.
Tensor Transpose(const Tensor& input) {
  const Extents& from = input.extents;
  Tensor result(input.type, {from.batches, from.rows, from.channels, from.columns});
  const uint64_t size = uint64_t{from.columns} * from.channels;
  for (uint64_t row = 0; row < uint64_t{from.batches} * from.rows; ++row) {
    const float* source = &input.values[row * size];
    float* to = &result.values[row * size];
    for (uint32_t k = 0; k < from.channels; ++k) {
      for (uint32_t c = 0; c < from.columns; ++c) *to++ = source[c * from.channels + k];
    }
  }
  return result;
}

}  // namespace quiren::host::zuna3
