#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

using zuna::SourcePosition;
using zuna::WindowRange;

// --- Windows ---

// Returns the rows (or columns) that each row (or column) of the result sees: as many windows as
// fit into the padded image. The fields hold the size and the stride of the windows, and the
// padding before and after the image, which has `extent` rows.
template <class Field>
std::vector<WindowRange> GetWindows(const Packet& packet, Field sizeField, Field stepField,
                                    Field beforeField, Field afterField, uint32_t extent) {
  const int64_t size = packet.Get(sizeField), step = packet.Get(stepField),
                before = packet.Get(beforeField), after = packet.Get(afterField);
  if (size == 0) Refuse(packet, sizeField, "that is no window");
  if (step == 0) Refuse(packet, stepField, "that is no stride");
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

// Pools each image as a single window.
Tensor PoolWholeImage(const Packet& packet, const Tensor& input, float zeroPoint) {
  using enum PoolFunction;
  for (const auto field :
       {POOL_CFG::size_w, POOL_CFG::size_h, POOL_CFG::stride_w, POOL_CFG::stride_h,
        POOL_CFG::pad_left, POOL_CFG::pad_right, POOL_CFG::pad_top, POOL_CFG::pad_bottom}) {
    if (packet.Get(field)) Refuse(packet, field, "the window is the whole picture");
  }

  const auto function = static_cast<PoolFunction>(packet.Get(POOL_CFG::func));
  // 36 bits in two fields, all of them behind the binary point.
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

// Returns the value of `field`. If the field `isRegister` is set, that is the value of the register
// whose number `field` holds.
template <class Field>
uint32_t GetValue(const Packet& packet, const Registers& registers, Field field, Field isRegister) {
  if (!packet.Get(isRegister)) return GetNumber(packet, field);
  const auto found = registers.find(GetNumber(packet, field));
  if (found == registers.end()) Refuse(packet, field, "nothing has filled this register");
  return found->second;
}

// The fields of SBLD_BL for one axis. Those with IsRegister say that the field before holds the
// number of a register.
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

// Returns the source positions of a resize that reads a tensor from memory. Its start and scale are
// in SBLD_BL.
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

// Returns the source positions of a resize that is fused with the operation before it, and reads a
// tensor from the shared buffer. Its scale is in POOL_FUSE_BL.
std::vector<SourcePosition> GetFusedPositions(const Packet& packet, const Registers& registers,
                                              POOL_FUSE_BL::Field scaleField,
                                              POOL_FUSE_BL::Field isRegister,
                                              POOL_FUSE_BL::Field furtherResults, uint32_t extent) {
  const uint64_t scale = GetValue(packet, registers, scaleField, isRegister);
  if (scale == 0) Refuse(packet, scaleField, "that is no scale");
  // No field holds the extent of the result. The accelerator computes it from the scale, and adds
  // `furtherResults`.
  const uint64_t lastRow = (uint64_t{extent} - 1) << zuna::kPositionFractionBits;
  const uint64_t results =
      (scale == 1 ? 0 : (lastRow + scale - 1) / scale) + GetNumber(packet, furtherResults);
  if (results == 0 || results > 0xFFFF) {
    Refuse(packet, furtherResults, fmt::format("the result has an extent of {}", results));
  }
  return zuna::GetSourcePositions(static_cast<zuna1::PoolFunction>(packet.Get(POOL_CFG::func)), 0,
                                  scale, extent, static_cast<uint32_t>(results));
}

Tensor Resize(const Packet& packet, const Registers& registers, const Tensor& input,
              float zeroPoint) {
  const Extents& from = input.extents;
  if (packet.Get(POOL_CFG::fuse_bl_en)) {
    return zuna::Interpolate(input, zeroPoint,
                             GetFusedPositions(packet, registers, POOL_FUSE_BL::sfy_tile_31_0,
                                               POOL_FUSE_BL::sfy_tile_31_0_idf,
                                               POOL_FUSE_BL::output_layer_extend_h, from.rows),
                             GetFusedPositions(packet, registers, POOL_FUSE_BL::sfx_tile_31_0,
                                               POOL_FUSE_BL::sfx_tile_31_0_idf,
                                               POOL_FUSE_BL::output_layer_extend_w, from.columns));
  }
  if (!packet.Find(CommandId::SBLD_BL)) {
    Refuse(packet, POOL_CFG::fuse_bl_en, "nothing tells the places of the resize");
  }
  return zuna::Interpolate(
      input, zeroPoint,
      GetLoadedPositions(packet, registers, kRows, from.rows, GetNumber(packet, CFG_FLOW::act_h)),
      GetLoadedPositions(packet, registers, kColumns, from.columns,
                         GetNumber(packet, CFG_FLOW::act_w)));
}

}  // namespace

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
          0);
    case kBilinear:
    case kNearest:
    case kNearestBefore:
      return Resize(packet, registers, input, zeroPoint);
    default:
      Refuse(packet, POOL_CFG::func, "there is no such function");
  }
}

void ComputeScale(const Packet& packet, const soc::Memory& memory, Registers& registers) {
  const FieldAddress address(memory, CAL_SF::addr, packet.Get(CAL_SF::addr));
  // The tensor holds the box of the source that is resized, as fractions of the image: the start of
  // both axes, followed by their ends. `address` is that of this axis.
  float start, end;
  std::memcpy(&start, address.GetBytes(0, sizeof start), sizeof start);
  std::memcpy(&end, address.GetBytes(8, sizeof end), sizeof end);
  // Converts a number of rows to fixed point, rounded away from 0. The network can compute any
  // number, also one that doesn't fit.
  const auto toFixedPoint = [](double number) {
    const double steps =
        std::copysign(std::ceil(std::abs(std::ldexp(number, zuna::kPositionFractionBits))), number);
    return std::abs(steps) < 0x1p62 ? static_cast<int64_t>(steps) : 0;
  };
  const double lastRow = packet.Get(CAL_SF::imm1) - 1.0;
  const double lastResultRow = packet.Get(CAL_SF::imm2) - 1.0;
  const int64_t firstPosition = toFixedPoint(start * lastRow);
  registers[GetNumber(packet, CAL_SF::rd0)] =
      lastResultRow == 0
          ? 0
          : static_cast<uint32_t>(toFixedPoint((double{end} - start) * lastRow / lastResultRow));
  registers[GetNumber(packet, CAL_SF::rd1)] = static_cast<uint32_t>(firstPosition);
  registers[GetNumber(packet, CAL_SF::rd2)] = static_cast<uint32_t>(firstPosition >> 32);
}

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
