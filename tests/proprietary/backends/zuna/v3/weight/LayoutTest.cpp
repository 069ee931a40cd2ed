// Packs random filters in each layout, and reads them back like the simulated accelerator, to which
// the fields of a convolution's commands describe them. No weight may be lost, by compression
// either.

#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "host/zuna3/PackedFilter.h"
#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

namespace quiren::zuna::V3_0 {
namespace {

using enum mlir::zuna::V3_0::ConvMode;
using enum mlir::zuna::V3_0::ConvWeightMode;
using host::zuna3::FilterFields;
using qir::DataType;
using zuna3::ConvolutionFunction;
using zuna3::DataFormat;

struct Layout {
  mlir::zuna::V3_0::ConvMode mode;
  mlir::zuna::V3_0::ConvWeightMode weightMode;
  uint32_t code = 0;  // the number for `weightMode` in the command's field dde_conv_weight_mode
};
constexpr Layout kLayouts[] = {{Conv, Wgt1OC},          {Conv, Wgt2OC, 1},  {Conv, Wgt4OC, 2},
                               {Conv, WgtOC4},          {Conv, WgtOC8},     {Dw, WgtDW, 3},
                               {Fc, WgtFCBatch1248, 2}, {TnpsConv, Wgt1OC}, {TnpsConv, Wgt2OC, 1},
                               {TnpsConv, Wgt4OC, 2},   {TnpsConv, WgtOC4}, {Conv3D, Wgt1OC},
                               {Conv3D, Wgt4OC, 2}};

struct Types {
  DataType weights, activation;
  DataFormat format;  // for the command's field dde_it_mode
};
constexpr Types kTypes[] = {
    {DataType::UInt8Asymmetric, DataType::UInt8Asymmetric, DataFormat::kAsymmetric8},
    {DataType::Int16Symmetric, DataType::Int16Symmetric, DataFormat::k16},
    {DataType::Int8Symmetric, DataType::Int16Symmetric, DataFormat::k16With8BitFilter},
    {DataType::Int8Symmetric, DataType::Float16, DataFormat::kHalf},
    {DataType::Float16, DataType::Float16, DataFormat::kHalf}};

// The number by which commands say that a result lies in blocks of 4 channels.
constexpr uint32_t kBlocksOf4Channels = 9;

// Returns the weights of a filter in the order in which ReadPackedFilter returns them. `bytes` are
// those of the filter in the graph, with `weightSize` bytes for each weight.
//
// Only depthwise filters change their order: from tap by tap to output by output. A tap is a
// position in the window. `depthwiseOutputs` is the number of outputs, or 0 for other filters.
std::vector<uint16_t> ListWeights(const std::vector<uint8_t>& bytes, size_t weightSize,
                                  uint32_t depthwiseOutputs) {
  std::vector<uint16_t> weights(bytes.size() / weightSize);
  const size_t taps = depthwiseOutputs ? weights.size() / depthwiseOutputs : 0;
  for (size_t i = 0; i < weights.size(); ++i) {
    size_t source = i;
    if (depthwiseOutputs) {
      const size_t output = i / taps, tap = i % taps;
      source = tap * depthwiseOutputs + output;
    }
    std::memcpy(&weights[i], &bytes[source * weightSize], weightSize);
  }
  return weights;
}

// Tries 20 random filters for each layout and each pair of types. CreateFilterShaper packs a
// filter, and ReadPackedFilter, a part of the simulated accelerator, must read the same weights
// from it. Where the layout can be compressed, the same must hold for the compressed filter.
TEST(FilterLayouts, TheAcceleratorFindsEveryWeight) {
  std::mt19937 random(1);
  // Returns a random number from `low` to `high`.
  const auto pick = [&](uint32_t low, uint32_t high) -> uint32_t {
    return low + random() % (high - low + 1);
  };
  for (uint32_t i = 0; i < 20 * std::size(kLayouts) * std::size(kTypes); ++i) {
    const auto& [mode, weightMode, code] = kLayouts[i % std::size(kLayouts)];
    const auto& [type, activation, format] = kTypes[i / std::size(kLayouts) % std::size(kTypes)];

    // Choose a random filter. `fields` are the fields of a convolution's commands that tell the
    // accelerator how the filter lies in memory.
    const bool isConnected = mode == Fc, isDepthwise = mode == Dw;
    const NNSize stride = isConnected ? NNSize{1, 1} : NNSize{pick(1, 4), pick(1, 3)};
    FilterFields fields{
        .dde_func = isConnected   ? ConvolutionFunction::kFullyConnected
                    : isDepthwise ? ConvolutionFunction::kDepthwise
                                  : ConvolutionFunction::kPlain,
        .dde_it_mode = format,
        .dde_dynamic_quant_enable = activation == DataType::Float16 && type != activation,
        .dde_conv_weight_mode = code,
        .dde_ob_c_2XACC = weightMode == WgtOC8,
        .dde_blk_0_cfg = weightMode == WgtOC4 ? kBlocksOf4Channels : 0,
        .dde_wt_k = weightMode == WgtOC4 ? pick(1, 4) : pick(1, 150),
        .dde_wt_h = isConnected ? 1 : pick(1, 4),
        .dde_wt_w = isConnected ? 1 : pick(1, 4),
        .wt_c = isDepthwise ? 1 : pick(1, 9),
        .dde_stride_h = stride.height,
        .dde_stride_w = stride.width,
        .dde_deconv_en = mode == TnpsConv,
        .dde_front_invalid_c_size = isDepthwise ? 0 : pick(0, 9),
        .conv3d_en = mode == Conv3D,
        .conv3d_df = mode == Conv3D ? pick(1, 3) : 0};

    // A tensor holds several filters, or slices, for a transposed or a 3-D convolution.
    const uint32_t slices = fields.CountSlices() * fields.CountLayers();
    const qir::Shape shape(
        type, isDepthwise ? qir::Dimensions{1, fields.dde_wt_h, fields.dde_wt_w, fields.dde_wt_k}
                          : qir::Dimensions{fields.dde_wt_k * slices, fields.dde_wt_h,
                                            fields.dde_wt_w, fields.wt_c});
    SCOPED_TRACE(fmt::format("{}: {} {}", i, stringifyConvWeightMode(weightMode), shape.dims()));

    // About two thirds of the bytes are 5, so that compression has a frequent value to leave out.
    std::vector<uint8_t> weights(shape.GetByteSize());
    for (uint8_t& byte : weights) byte = pick(0, 2) ? 5 : random();
    const std::vector<uint16_t> expected =
        ListWeights(weights, GetDataTypeSize(type), isDepthwise ? fields.dde_wt_k : 0);

    // Pack the filter and read it back.
    const auto shaper =
        CreateFilterShaper(shape, {mode, weightMode, activation, stride, slices,
                                   static_cast<uint8_t>(fields.dde_front_invalid_c_size)});
    ASSERT_TRUE(shaper);
    std::vector<uint8_t> packed(shaper->GetSizeInBytes());
    shaper->Write(weights.data(), packed.data());
    fields.wt_bank_pitch = shaper->GetNumRows();
    ASSERT_EQ(ReadPackedFilter(fields, packed), expected);

    // Compress the filter, in tiles of random sizes, and read it back. Only plain and fully
    // connected filters can be compressed.
    const FilterTiles tiles{.tileC = pick(1, 70), .firstTileC = pick(1, 160)};
    const auto compressed = shaper->Compress(weights.data(), tiles);
    ASSERT_EQ(compressed.has_value(), mode == Conv || mode == Fc);
    if (!compressed) continue;
    fields.wt_compress = true;
    fields.wt_bank_pitch = compressed->totalRows;
    fields.wt_psize = compressed->tileRows;
    fields.first_tile_c = tiles.firstTileC;
    fields.tile_c = tiles.tileC;
    fields.dde_sparse_value = compressed->leftOut;
    ASSERT_EQ(ReadPackedFilter(fields, compressed->bytes), expected);
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
