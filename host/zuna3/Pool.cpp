#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

using zuna::Place;
using zuna::Span;

// --- Windows ---

// As many as fit.
template <class Field>
std::vector<Span> GetWindows(const Packet& packet, Field sizeField, Field stepField,
                             Field beforeField, Field afterField, uint32_t extent) {
  const int64_t size = packet.Get(sizeField), step = packet.Get(stepField),
                before = packet.Get(beforeField), after = packet.Get(afterField);
  if (size == 0) Refuse(packet, sizeField, "that is no window");
  if (step == 0) Refuse(packet, stepField, "that is no stride");
  std::vector<Span> windows;
  for (int64_t first = -before; first + size <= extent + after; first += step) {
    windows.push_back({std::max<int64_t>(first, 0), std::min<int64_t>(first + size, extent)});
    if (windows.back().first >= windows.back().end) {
      Refuse(packet, sizeField, "a window lies outside of the picture");
    }
  }
  if (windows.empty()) Refuse(packet, sizeField, "no window fits into the picture");
  return windows;
}

Tensor PoolPicture(const Packet& packet, const Tensor& input, float zeroPoint) {
  using enum PoolFunction;
  for (const auto field :
       {POOL_CFG::size_w, POOL_CFG::size_h, POOL_CFG::stride_w, POOL_CFG::stride_h,
        POOL_CFG::pad_left, POOL_CFG::pad_right, POOL_CFG::pad_top, POOL_CFG::pad_bottom}) {
    if (packet.Get(field)) Refuse(packet, field, "the window is the whole picture");
  }
  const auto function = static_cast<PoolFunction>(packet.Get(POOL_CFG::func));
  const double reciprocal = (std::ldexp(packet.Get(POOL_CFG::pool_recip_35_32), 32) +
                             packet.Get(POOL_CFG::pool_recip_31_0)) *
                            0x1p-36;
  if (reciprocal == 0 &&
      (function == kAverage || function == kRootMeanSquare || function == kReciprocalRootMean)) {
    Refuse(packet, POOL_CFG::pool_recip_31_0, "a mean can't be computed without it");
  }
  const Span rows = {0, input.extents.rows}, columns = {0, input.extents.columns};
  return zuna::PoolWindows(static_cast<zuna1::PoolFunction>(function), input, zeroPoint, {&rows, 1},
                           {&columns, 1}, reciprocal);
}

// --- Resizes ---

// A field, or the register whose number it holds.
template <class Field>
uint32_t GetValue(const Packet& packet, const Registers& registers, Field field, Field isRegister) {
  if (!packet.Get(isRegister)) return GetNumber(packet, field);
  const auto found = registers.find(GetNumber(packet, field));
  if (found == registers.end()) Refuse(packet, field, "nothing has filled this register");
  return found->second;
}

// One axis of SBLD_BL.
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

std::vector<Place> GetLoadedPlaces(const Packet& packet, const Registers& registers,
                                   const AxisFields& axis, uint32_t extent, uint32_t results) {
  const uint64_t low = GetValue(packet, registers, axis.start, axis.startIsRegister);
  const uint64_t high = GetValue(packet, registers, axis.startHigh, axis.startHighIsRegister);
  constexpr int kUnused = 64 - 37;  // bits; the last one that counts is the sign
  const int64_t start = static_cast<int64_t>((high << 32 | low) << kUnused) >> kUnused;
  const uint32_t scale = GetValue(packet, registers, axis.scale, axis.scaleIsRegister);
  return zuna::GetPlaces(static_cast<zuna1::PoolFunction>(packet.Get(POOL_CFG::func)), start, scale,
                         extent, results);
}

std::vector<Place> GetFusedPlaces(const Packet& packet, const Registers& registers,
                                  POOL_FUSE_BL::Field scaleField, POOL_FUSE_BL::Field isRegister,
                                  POOL_FUSE_BL::Field more, uint32_t extent) {
  const uint64_t scale = GetValue(packet, registers, scaleField, isRegister);
  if (scale == 0) Refuse(packet, scaleField, "that is no scale");
  const uint64_t whole = (uint64_t{extent} - 1) << 23;
  const uint64_t results = (scale == 1 ? 0 : (whole + scale - 1) / scale) + GetNumber(packet, more);
  if (results == 0 || results > 0xFFFF) {
    Refuse(packet, more, fmt::format("the result has an extent of {}", results));
  }
  return zuna::GetPlaces(static_cast<zuna1::PoolFunction>(packet.Get(POOL_CFG::func)), 0, scale,
                         extent, static_cast<uint32_t>(results));
}

Tensor Resize(const Packet& packet, const Registers& registers, const Tensor& input,
              float zeroPoint) {
  const Extents& from = input.extents;
  if (packet.Get(POOL_CFG::fuse_bl_en)) {
    return zuna::Interpolate(input, zeroPoint,
                             GetFusedPlaces(packet, registers, POOL_FUSE_BL::sfy_tile_31_0,
                                            POOL_FUSE_BL::sfy_tile_31_0_idf,
                                            POOL_FUSE_BL::output_layer_extend_h, from.rows),
                             GetFusedPlaces(packet, registers, POOL_FUSE_BL::sfx_tile_31_0,
                                            POOL_FUSE_BL::sfx_tile_31_0_idf,
                                            POOL_FUSE_BL::output_layer_extend_w, from.columns));
  }
  if (!packet.Find(CommandId::SBLD_BL)) {
    Refuse(packet, POOL_CFG::fuse_bl_en, "nothing tells the places of the resize");
  }
  return zuna::Interpolate(
      input, zeroPoint,
      GetLoadedPlaces(packet, registers, kRows, from.rows, GetNumber(packet, CFG_FLOW::act_h)),
      GetLoadedPlaces(packet, registers, kColumns, from.columns,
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
      if (packet.Get(POOL_CFG::global)) return PoolPicture(packet, input, zeroPoint);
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
  float p, q;
  std::memcpy(&p, address.GetBytes(0, sizeof p), sizeof p);
  std::memcpy(&q, address.GetBytes(8, sizeof q), sizeof q);
  // In 2^-23, away from 0. What the network computes may be anything.
  const auto convert = [](double number) {
    const double steps = std::copysign(std::ceil(std::abs(std::ldexp(number, 23))), number);
    return std::abs(steps) < 0x1p62 ? static_cast<int64_t>(steps) : 0;
  };
  const double last = packet.Get(CAL_SF::imm1) - 1.0, lastResult = packet.Get(CAL_SF::imm2) - 1.0;
  const int64_t start = convert(p * last);
  registers[GetNumber(packet, CAL_SF::rd0)] =
      lastResult == 0 ? 0 : static_cast<uint32_t>(convert((double{q} - p) * last / lastResult));
  registers[GetNumber(packet, CAL_SF::rd1)] = static_cast<uint32_t>(start);
  registers[GetNumber(packet, CAL_SF::rd2)] = static_cast<uint32_t>(start >> 32);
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
