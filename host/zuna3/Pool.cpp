// Pools, resizes and transposes of ZUNA 3.0. For a pool or a resize, this file reads the parameters
// from a packet, and lets zuna/Functions.h compute. It computes transposes by itself.

#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

using zuna::SourcePosition;
using zuna::WindowRange;

// Returns which kind of pooling or resize the packet asks for, as zuna/Functions.h needs it. The
// enumerations PoolFunction and zuna1::PoolFunction have the same numbers for the same functions,
// but some names differ: PoolFunction::kNearest is zuna1::PoolFunction::kNearestAligned.
zuna1::PoolFunction GetPoolFunction(const Packet& packet) {
  return static_cast<zuna1::PoolFunction>(packet.Get(POOL_CFG::func));
}

// --- Windows ---

// Returns for each row of the result which rows of the image are in its window. The image has
// `extent` rows. Four fields hold the height and the stride of the windows, and the padding before
// and after the image. The same works for columns.
template <class Field>
std::vector<WindowRange> GetWindows(const Packet& packet, Field sizeField, Field stepField,
                                    Field beforeField, Field afterField, uint32_t extent) {
  const int64_t size = packet.Get(sizeField), step = packet.Get(stepField),
                before = packet.Get(beforeField), after = packet.Get(afterField);
  if (size == 0) Refuse(packet, sizeField, "that is no window");
  if (step == 0) Refuse(packet, stepField, "that is no stride");

  // Add windows as long as they fit into the padded image. Cut off their parts in the padding.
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

// Returns 1 / number of pixels of the image, by which sums are multiplied to get means, or 0 if the
// packet doesn't have it. Two fields hold its 36 bits, which all lie behind the binary point.
double GetReciprocalOfPixelCount(const Packet& packet) {
  const double high = std::ldexp(packet.Get(POOL_CFG::pool_recip_35_32), 32);
  return (high + packet.Get(POOL_CFG::pool_recip_31_0)) * 0x1p-36;
}

// Pools each image as a whole: computes a single pixel from it, for instance its mean.
Tensor PoolWholeImage(const Packet& packet, const Tensor& input, float zeroPoint) {
  // The window is always the whole image, so the fields that describe windows must be 0.
  for (const auto field :
       {POOL_CFG::size_w, POOL_CFG::size_h, POOL_CFG::stride_w, POOL_CFG::stride_h,
        POOL_CFG::pad_left, POOL_CFG::pad_right, POOL_CFG::pad_top, POOL_CFG::pad_bottom}) {
    if (packet.Get(field)) Refuse(packet, field, "the window is the whole picture");
  }

  using enum zuna1::PoolFunction;
  const zuna1::PoolFunction function = GetPoolFunction(packet);
  const bool computesMean =
      function == kAverage || function == kRootMeanSquare || function == kReciprocalRootMean;

  // A mean is computed as the sum times 1 / number of pixels. The packet holds this factor.
  const double reciprocalOfPixelCount = GetReciprocalOfPixelCount(packet);
  if (computesMean && reciprocalOfPixelCount == 0) {
    Refuse(packet, POOL_CFG::pool_recip_31_0, "a mean can't be computed without it");
  }

  const WindowRange allRows[] = {{.first = 0, .end = input.extents.rows}};
  const WindowRange allColumns[] = {{.first = 0, .end = input.extents.columns}};
  return zuna::PoolWindows(function, input, zeroPoint, allRows, allColumns, reciprocalOfPixelCount);
}

// Computes one pixel of the result from each window of the image.
Tensor PoolEachWindow(const Packet& packet, const Tensor& input, float zeroPoint) {
  const std::vector<WindowRange> columns =
      GetWindows(packet, POOL_CFG::size_w, POOL_CFG::stride_w, POOL_CFG::pad_left,
                 POOL_CFG::pad_right, input.extents.columns);
  const std::vector<WindowRange> rows =
      GetWindows(packet, POOL_CFG::size_h, POOL_CFG::stride_h, POOL_CFG::pad_top,
                 POOL_CFG::pad_bottom, input.extents.rows);

  // If `reciprocal` is 0, PoolWindows computes a mean as the sum divided by the number of pixels in
  // the window. Padding doesn't count.
  return zuna::PoolWindows(GetPoolFunction(packet), input, zeroPoint, rows, columns,
                           /*reciprocal=*/0);
}

// --- Resizes ---

// Returns a parameter of a resize. It is in `field`, or in a register if the network has computed
// it. In that case the field `isRegister` is set, and `field` holds the number of the register.
template <class Field>
uint32_t GetFieldOrRegister(const Packet& packet, const Registers& registers, Field field,
                            Field isRegister) {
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
constexpr AxisFields kLoadedColumns = {SBLD_BL::sfx_layer_start_31_0,
                                       SBLD_BL::sfx_layer_start_31_0_idf,
                                       SBLD_BL::sfx_layer_start_sign_35_32,
                                       SBLD_BL::sfx_layer_start_sign_35_32_idf,
                                       SBLD_BL::sfx_tile_31_0,
                                       SBLD_BL::sfx_tile_31_0_idf};
constexpr AxisFields kLoadedRows = {SBLD_BL::sfy_layer_start_31_0,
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
  // Each parameter is in a field, or in a register whose number the field holds.
  const uint64_t low = GetFieldOrRegister(packet, registers, axis.start, axis.startIsRegister);
  const uint64_t high =
      GetFieldOrRegister(packet, registers, axis.startHigh, axis.startHighIsRegister);
  const uint32_t scale = GetFieldOrRegister(packet, registers, axis.scale, axis.scaleIsRegister);

  // The start is a signed number of 37 bits.
  constexpr int kUnusedBits = 64 - 37;
  const int64_t start = static_cast<int64_t>((high << 32 | low) << kUnusedBits) >> kUnusedBits;

  // The field for the pool's function also says how to resize, for instance kBilinear.
  const zuna1::PoolFunction resizeFunction = GetPoolFunction(packet);
  return zuna::GetSourcePositions(resizeFunction, start, scale, extent, results);
}

// The fields of POOL_FUSE_BL that say where the columns (or rows) of a resized image lie in the
// source. `scaleIsRegister` says whether `scale` holds the number of a register.
struct FusedAxisFields {
  POOL_FUSE_BL::Field scale, scaleIsRegister, endRows;
};
constexpr FusedAxisFields kFusedColumns = {POOL_FUSE_BL::sfx_tile_31_0,
                                           POOL_FUSE_BL::sfx_tile_31_0_idf,
                                           POOL_FUSE_BL::output_layer_extend_w};
constexpr FusedAxisFields kFusedRows = {POOL_FUSE_BL::sfy_tile_31_0,
                                        POOL_FUSE_BL::sfy_tile_31_0_idf,
                                        POOL_FUSE_BL::output_layer_extend_h};

// Returns where the rows of a resized image lie in the source, for a resize that is fused with the
// operation before it. The source has `sourceRows` rows. The same works for columns.
std::vector<SourcePosition> GetFusedPositions(const Packet& packet, const Registers& registers,
                                              const FusedAxisFields& axis, uint32_t sourceRows) {
  // The scale tells how far apart neighbouring rows of the result lie in the source, for instance
  // half a row. It is a fixed-point number with kPositionFractionBits.
  const uint64_t scale = GetFieldOrRegister(packet, registers, axis.scale, axis.scaleIsRegister);
  if (scale == 0) Refuse(packet, axis.scale, "that is no scale");

  // The field `endRows` says how many rows of the result lie at the last row of the source or
  // behind it.
  const uint64_t rowsBeforeLast = CountResizedRowsBefore(scale, sourceRows - 1);
  const uint64_t endRows = GetNumber(packet, axis.endRows);
  const uint64_t resultRows = rowsBeforeLast + endRows;
  constexpr uint64_t kMaxRows = 0xFFFF;
  if (resultRows == 0 || resultRows > kMaxRows) {
    Refuse(packet, axis.endRows, fmt::format("the result has an extent of {}", resultRows));
  }

  return zuna::GetSourcePositions(GetPoolFunction(packet), /*start=*/0, scale, sourceRows,
                                  static_cast<uint32_t>(resultRows));
}

// Resizes an image: finds out where each row and column of the result lies in it, and interpolates
// there.
Tensor Resize(const Packet& packet, const Registers& registers, const Tensor& input,
              float zeroPoint) {
  const Extents& source = input.extents;
  std::vector<SourcePosition> rows, columns;
  const bool isFusedWithOperationBefore = packet.Get(POOL_CFG::fuse_bl_en) != 0;
  if (isFusedWithOperationBefore) {
    // The command POOL_FUSE_BL describes the resize.
    columns = GetFusedPositions(packet, registers, kFusedColumns, source.columns);
    rows = GetFusedPositions(packet, registers, kFusedRows, source.rows);
  } else {
    // The image was loaded from memory. The command SBLD_BL describes the resize, and CFG_FLOW has
    // the extents of the result.
    const bool isDescribed = packet.Find(CommandId::SBLD_BL) != nullptr;
    if (!isDescribed) {
      Refuse(packet, POOL_CFG::fuse_bl_en, "nothing tells the places of the resize");
    }
    const uint32_t resultColumns = GetNumber(packet, CFG_FLOW::act_w);
    const uint32_t resultRows = GetNumber(packet, CFG_FLOW::act_h);
    columns = GetLoadedPositions(packet, registers, kLoadedColumns, source.columns, resultColumns);
    rows = GetLoadedPositions(packet, registers, kLoadedRows, source.rows, resultRows);
  }
  return zuna::Interpolate(input, zeroPoint, rows, columns);
}

// Returns the float that lies `offset` bytes behind an address.
float ReadFloat(const zuna::Address& address, int64_t offset) {
  float number;
  std::memcpy(&number, address.GetBytes(offset, sizeof number), sizeof number);
  return number;
}

// Converts a number of pixels to fixed point with kPositionFractionBits, and rounds it away from 0.
// `pixels` depends on what the network has computed. Returns 0 if it is NaN or huge.
int64_t ToFixedPoint(double pixels) {
  const double exact = std::ldexp(pixels, zuna::kPositionFractionBits);
  const double rounded = std::copysign(std::ceil(std::abs(exact)), pixels);
  return std::abs(rounded) < 0x1p62 ? static_cast<int64_t>(rounded) : 0;
}

// Where the pixels of a resized image lie in the source along one axis: pixel i lies at
// start + i * scale. `start` and `scale` are fixed-point numbers with kPositionFractionBits
// fractional bits.
struct AxisScale {
  int64_t start, scale;
};

// Returns where the pixels of the result lie if a part of an axis is resized to `resultLength`
// pixels. The part reaches from `partStart` to `partEnd`, where 0 stands for the first pixel of the
// source, and 1 for its last one.
AxisScale ComputeAxisScale(float partStart, float partEnd, int64_t sourceLength,
                           int64_t resultLength) {
  const double lastSourcePixel = sourceLength - 1.0;
  const double lastResultPixel = resultLength - 1.0;

  // The first pixel of the result lies at `partStart` in the source, and the last one at `partEnd`.
  // If the result has only one pixel, it lies at `partStart`.
  const double firstToLast = (double{partEnd} - partStart) * lastSourcePixel;
  return {.start = ToFixedPoint(partStart * lastSourcePixel),
          .scale = lastResultPixel == 0 ? 0 : ToFixedPoint(firstToLast / lastResultPixel)};
}

}  // namespace

// A `scale` of 1 stands for 2^-kPositionFractionBits, and is an exception: the result then has
// exactly as many rows as a field of POOL_FUSE_BL says. The callers add this field, so return 0.
uint64_t CountResizedRowsBefore(uint64_t scale, uint32_t row) {
  if (scale == 1) return 0;
  const uint64_t position = uint64_t{row} << zuna::kPositionFractionBits;
  return (position + scale - 1) / scale;
}

// Pools or resizes, whichever the field `func` asks for.
Tensor Pool(const Packet& packet, const Registers& registers, const Tensor& input) {
  using enum PoolFunction;
  const float zeroPoint = input.type.DecodeZeroPoint(packet.Get(POOL_CFG::pool_zero_point));
  switch (static_cast<PoolFunction>(packet.Get(POOL_CFG::func))) {
    case kAverage:
    case kRootMeanSquare:
    case kLargest:
    case kSmallest:
    case kReciprocalSum:
    case kReciprocalRootMean:
      return packet.Get(POOL_CFG::global) ? PoolWholeImage(packet, input, zeroPoint)
                                          : PoolEachWindow(packet, input, zeroPoint);
    case kBilinear:
    case kNearest:
    case kNearestBefore:
      return Resize(packet, registers, input, zeroPoint);
    default:
      Refuse(packet, POOL_CFG::func, "there is no such function");
  }
}

// Executes the command CAL_SF, for a network that computes which part of an image is resized. A
// command handles one axis: the rows or the columns. It writes to registers where the first row (or
// column) of the result lies in the image, and how far apart the next ones are.
void ComputeScale(const Packet& packet, const soc::Memory& memory, Registers& registers) {
  // Memory holds the edges of the part as four floats: top, left, bottom, right. The field addr
  // points to the top for rows, and to the left for columns. Two floats later comes the other edge.
  const FieldAddress edges(memory, CAL_SF::addr, packet.Get(CAL_SF::addr));
  const float partStart = ReadFloat(edges, /*offset=*/0);
  const float partEnd = ReadFloat(edges, /*offset=*/2 * sizeof(float));

  // The lengths are numbers of rows or of columns.
  const int64_t imageLength = packet.Get(CAL_SF::imm1);
  const int64_t resultLength = packet.Get(CAL_SF::imm2);
  const AxisScale axis = ComputeAxisScale(partStart, partEnd, imageLength, resultLength);

  // The command holds the numbers of the registers to write. A register has 32 bits. `axis.start`
  // can need more bits, so it takes two registers.
  const uint32_t scaleRegister = GetNumber(packet, CAL_SF::rd0);
  const uint32_t lowStartRegister = GetNumber(packet, CAL_SF::rd1);
  const uint32_t highStartRegister = GetNumber(packet, CAL_SF::rd2);
  registers[scaleRegister] = static_cast<uint32_t>(axis.scale);
  registers[lowStartRegister] = static_cast<uint32_t>(axis.start);
  registers[highStartRegister] = static_cast<uint32_t>(axis.start >> 32);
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
