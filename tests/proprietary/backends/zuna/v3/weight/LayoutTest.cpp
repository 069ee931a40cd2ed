// Every weight lies where the convolution engine looks for it, and compression loses none: random
// filters of each layout.

#include <gtest/gtest.h>
#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

namespace quiren::zuna::V3_0 {
namespace {

using enum mlir::zuna::V3_0::ConvMode;
using enum mlir::zuna::V3_0::ConvWeightMode;
using llvm::divideCeil;
using qir::DataType;

struct Weight {
  uint32_t output = 0, y = 0, x = 0, input = 0, slice = 0;
};

// A filter, and the formulas for its weights.
struct Filter {
  bool IsDepthwise() const { return form.weightMode == WgtDW; }
  uint32_t GetPack() const { return GetDataTypeSize(form.activation) == 1 ? 4 : 2; }
  uint32_t GetLaneOutputs() const {
    const bool isFour = form.weightMode == Wgt4OC || form.weightMode == WgtFCBatch1248;
    return isFour ? 4 : form.weightMode == Wgt2OC || form.weightMode == WgtOC8 ? 2 : 1;
  }
  uint32_t GetGroupOutputs() const {
    return form.weightMode == WgtOC8 ? 16 : form.weightMode == WgtOC4 ? 4 : 16 * GetLaneOutputs();
  }

  // The strides for which taps are sorted.
  NNSize GetStep() const {
    NNSize step = form.mode == TnpsConv ? NNSize{1, 1} : form.stride;
    if (form.weightMode == WgtOC8 || form.weightMode == WgtOC4) step.width *= 2;
    if (form.weightMode == WgtOC4) step.height *= 2;
    return step;
  }
  uint32_t CountPlaces() const {
    return std::max(width, GetStep().width) * std::max(height, GetStep().height);
  }
  // How many places come before this one.
  uint32_t GetPlace(const Weight& w) const {
    const auto [stepX, stepY] = GetStep();
    const auto key = [&](uint32_t x, uint32_t y) { return std::tuple(y % stepY, x % stepX, y, x); };
    uint32_t before = 0;
    for (uint32_t y = 0; y < std::max(height, stepY); ++y) {
      for (uint32_t x = 0; x < std::max(width, stepX); ++x) before += key(x, y) < key(w.x, w.y);
    }
    return before;
  }

  uint64_t GetBodyBytes() const {  // of a lane, for a group of outputs
    const uint32_t pack = GetPack(), lead = form.leadingChannels % pack;
    return uint64_t{divideCeil(inputs + lead, pack)} * CountPlaces() * GetLaneOutputs() * pack *
           size;
  }
  uint64_t GetGroupBytes() const {
    return llvm::alignTo(GetBodyBytes() * (form.mode == Conv3D ? form.slices : 1), 16);
  }

  uint64_t GetPosition(const Weight& w, uint64_t laneBytes) const {
    if (IsDepthwise()) return GetDepthwisePosition(w, laneBytes);
    const uint32_t outputs = GetLaneOutputs(), inGroup = w.output % GetGroupOutputs();
    const uint32_t lanes = GetGroupOutputs() / outputs;
    const uint32_t lane = outputs == 4 ? inGroup / 16 + inGroup % 16 / 4 * 4 : inGroup % lanes;
    const uint32_t turn = outputs == 4 ? inGroup % 4 : inGroup / lanes;
    const uint32_t channel = w.input + form.leadingChannels % GetPack();
    const uint64_t unit = (uint64_t{channel / GetPack()} * CountPlaces() + GetPlace(w)) * outputs;
    const uint64_t slice = form.mode == Conv3D ? GetBodyBytes() : laneBytes / form.slices;
    return lane * laneBytes + w.output / GetGroupOutputs() * GetGroupBytes() + w.slice * slice +
           ((unit + turn) * GetPack() + channel % GetPack()) * size;
  }

  uint64_t GetDepthwisePosition(const Weight& w, uint64_t laneBytes) const {
    const uint32_t p = GetPlace(w), c = w.output;
    const bool isWide = GetPack() == 2;
    const uint32_t taps = isWide && size == 1 ? 8 : 4, channels = isWide ? 2 : 4;
    const uint32_t block = isWide ? c / 16 * 2 + c % 4 / 2 : c / 16;
    const uint32_t step = block * divideCeil(CountPlaces(), taps) + p / taps;
    return (c % 16 / 4 * 4 + step % 4) * laneBytes + step / 4 * 16 +
           (p % taps / 4 * channels * 4 + c % channels * 4 + p % 4) * size;
  }

  uint64_t GetIndex(const Weight& w) const {  // in the graph's order
    if (IsDepthwise()) return (uint64_t{w.y} * width + w.x) * outputs + w.output;
    const uint64_t picture = form.mode == Conv3D ? uint64_t{w.output} * form.slices + w.slice
                                                 : uint64_t{w.slice} * outputs + w.output;
    return ((picture * height + w.y) * width + w.x) * inputs + w.input;
  }

  FilterForm form;
  DataType type;
  uint32_t size, outputs, height, width, inputs;
};

// The lanes as they were before they were compressed.
std::vector<uint8_t> Expand(const Filter& filter, const FilterTiles& tiles,
                            const CompressedFilter& compressed) {
  const uint32_t item = IsFloat(filter.type) ? 2 : 1, groupOutputs = filter.GetGroupOutputs();
  const uint32_t groups = divideCeil(filter.outputs, groupOutputs);
  const uint64_t items = filter.GetGroupBytes() / item;
  const uint32_t numTiles = compressed.totalRows / compressed.tileRows;
  std::vector<uint8_t> lanes;
  for (uint32_t region = 0; region < 16 * numTiles; ++region) {
    const uint8_t* mask = &compressed.bytes[uint64_t{region} * compressed.tileRows * 16];
    const uint32_t tile = region % numTiles;
    const uint32_t first = divideCeil(std::min(tiles.firstTileC, filter.outputs), groupOutputs);
    const uint32_t others = divideCeil(tiles.tileC, groupOutputs);
    const uint32_t begin = tile == 0 ? 0 : std::min(groups, first + (tile - 1) * others);
    const uint32_t end = std::min(groups, first + tile * others);
    for (uint32_t group = begin; group < end; ++group) {
      const uint8_t* const kept = mask + llvm::alignTo(divideCeil(items, 8), 16);
      const uint8_t* next = kept;
      for (uint64_t i = 0; i < items; ++i) {
        uint16_t value = compressed.leftOut;
        if (mask[i / 8] >> i % 8 & 1) {
          std::memcpy(&value, next, item);
          next += item;
        }
        lanes.push_back(static_cast<uint8_t>(value));
        if (item == 2) lanes.push_back(value >> 8);
      }
      mask = kept + llvm::alignTo(next - kept, 16);
    }
  }
  return lanes;
}

TEST(FilterLayouts, HoldEveryWeight) {
  constexpr std::pair<DataType, DataType> kTypes[] = {
      {DataType::UInt8Asymmetric, DataType::UInt8Asymmetric},
      {DataType::Int16Symmetric, DataType::Int16Symmetric},
      {DataType::Int8Symmetric, DataType::Float16},
      {DataType::Float16, DataType::Float16}};
  constexpr std::pair<mlir::zuna::V3_0::ConvMode, mlir::zuna::V3_0::ConvWeightMode> kModes[] = {
      {Conv, Wgt1OC},     {Conv, Wgt2OC},     {Conv, Wgt4OC},       {Conv, WgtOC4},
      {Conv, WgtOC8},     {Dw, WgtDW},        {Fc, WgtFCBatch1248}, {TnpsConv, Wgt1OC},
      {TnpsConv, Wgt2OC}, {TnpsConv, Wgt4OC}, {TnpsConv, WgtOC4},   {Conv3D, Wgt1OC},
      {Conv3D, Wgt4OC}};
  std::mt19937 random(1);
  const auto pick = [&](uint32_t low, uint32_t high) -> uint32_t {
    return low + random() % (high - low + 1);
  };
  for (uint32_t i = 0; i < 10 * std::size(kModes) * std::size(kTypes); ++i) {
    const auto [mode, weightMode] = kModes[i % std::size(kModes)];
    const auto [type, activation] = kTypes[i / std::size(kModes) % std::size(kTypes)];
    const bool isConnected = mode == Fc;
    const NNSize stride = isConnected ? NNSize{1, 1} : NNSize{pick(1, 4), pick(1, 3)};
    const uint32_t slices = mode == TnpsConv ? stride.width * stride.height
                            : mode == Conv3D ? pick(1, 3)
                                             : 1;
    const Filter filter{{mode, weightMode, activation, stride, slices,
                         static_cast<uint8_t>(mode == Dw ? 0 : pick(0, 9))},
                        type,
                        GetDataTypeSize(type),
                        weightMode == WgtOC4 ? pick(1, 4) : pick(1, 150),
                        isConnected ? 1 : pick(1, 4),
                        isConnected ? 1 : pick(1, 4),
                        mode == Dw ? 1 : pick(1, 9)};
    const qir::Shape shape(
        type, mode == Dw ? qir::Dimensions{1, filter.height, filter.width, filter.outputs}
                         : qir::Dimensions{filter.outputs * slices, filter.height, filter.width,
                                           filter.inputs});
    SCOPED_TRACE(fmt::format("{}: {} {}", i, stringifyConvWeightMode(weightMode), shape.dims()));
    std::vector<uint8_t> weights(shape.GetByteSize());
    for (uint8_t& byte : weights) byte = pick(0, 2) ? 5 : random();

    const auto shaper = CreateFilterShaper(shape, filter.form);
    ASSERT_TRUE(shaper);
    std::vector<uint8_t> packed(shaper->GetSizeInBytes());
    shaper->Write(weights.data(), packed.data());
    const FilterTiles tiles{.tileC = pick(1, 70), .firstTileC = pick(1, 160)};
    const auto compressed = shaper->Compress(weights.data(), tiles);
    ASSERT_EQ(compressed.has_value(), mode == Conv || mode == Fc);
    const std::vector<uint8_t> expanded = compressed ? Expand(filter, tiles, *compressed) : packed;
    ASSERT_EQ(expanded.size(), packed.size());

    Weight w;
    for (w.slice = 0; w.slice < slices; ++w.slice) {
      for (w.output = 0; w.output < filter.outputs; ++w.output) {
        for (w.y = 0; w.y < filter.height; ++w.y) {
          for (w.x = 0; w.x < filter.width; ++w.x) {
            for (w.input = 0; w.input < filter.inputs; ++w.input) {
              const uint64_t from = filter.GetIndex(w) * filter.size;
              const uint64_t to = filter.GetPosition(w, packed.size() / 16);
              ASSERT_EQ(std::memcmp(&packed[to], &weights[from], filter.size), 0);
              ASSERT_EQ(std::memcmp(&expanded[to], &weights[from], filter.size), 0);
            }
          }
        }
      }
    }
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
