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
  uint32_t code = 0;  // dde_conv_weight_mode
};
constexpr Layout kLayouts[] = {{Conv, Wgt1OC},          {Conv, Wgt2OC, 1},  {Conv, Wgt4OC, 2},
                               {Conv, WgtOC4},          {Conv, WgtOC8},     {Dw, WgtDW, 3},
                               {Fc, WgtFCBatch1248, 2}, {TnpsConv, Wgt1OC}, {TnpsConv, Wgt2OC, 1},
                               {TnpsConv, Wgt4OC, 2},   {TnpsConv, WgtOC4}, {Conv3D, Wgt1OC},
                               {Conv3D, Wgt4OC, 2}};

struct Types {
  DataType weights, activation;
  DataFormat format;  // dde_it_mode
};
constexpr Types kTypes[] = {
    {DataType::UInt8Asymmetric, DataType::UInt8Asymmetric, DataFormat::kAsymmetric8},
    {DataType::Int16Symmetric, DataType::Int16Symmetric, DataFormat::k16},
    {DataType::Int8Symmetric, DataType::Int16Symmetric, DataFormat::k16With8BitFilter},
    {DataType::Int8Symmetric, DataType::Float16, DataFormat::kHalf},
    {DataType::Float16, DataType::Float16, DataFormat::kHalf}};

// Returns the weights in the order in which ReadPackedFilter gives them. Those of a depthwise
// filter, for which `depthwiseOutputs` isn't 0, are sorted by output.
std::vector<uint16_t> ListWeights(const std::vector<uint8_t>& bytes, size_t size,
                                  uint32_t depthwiseOutputs) {
  std::vector<uint16_t> weights(bytes.size() / size);
  const size_t pixels = depthwiseOutputs ? weights.size() / depthwiseOutputs : 0;
  for (size_t i = 0; i < weights.size(); ++i) {
    const size_t from = depthwiseOutputs ? i % pixels * depthwiseOutputs + i / pixels : i;
    std::memcpy(&weights[i], &bytes[from * size], size);
  }
  return weights;
}

// `fields` are those of the commands for a random filter, which say how it lies in memory.
TEST(FilterLayouts, TheAcceleratorFindsEveryWeight) {
  std::mt19937 random(1);
  const auto pick = [&](uint32_t low, uint32_t high) -> uint32_t {
    return low + random() % (high - low + 1);
  };
  for (uint32_t i = 0; i < 20 * std::size(kLayouts) * std::size(kTypes); ++i) {
    const auto& [mode, weightMode, code] = kLayouts[i % std::size(kLayouts)];
    const auto& [type, activation, format] = kTypes[i / std::size(kLayouts) % std::size(kTypes)];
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
        .dde_blk_0_cfg = weightMode == WgtOC4 ? 9u : 0,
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
    const uint32_t slices = fields.CountSlices() * fields.CountLayers();
    const qir::Shape shape(
        type, isDepthwise ? qir::Dimensions{1, fields.dde_wt_h, fields.dde_wt_w, fields.dde_wt_k}
                          : qir::Dimensions{fields.dde_wt_k * slices, fields.dde_wt_h,
                                            fields.dde_wt_w, fields.wt_c});
    SCOPED_TRACE(fmt::format("{}: {} {}", i, stringifyConvWeightMode(weightMode), shape.dims()));
    std::vector<uint8_t> weights(shape.GetByteSize());
    for (uint8_t& byte : weights) byte = pick(0, 2) ? 5 : random();
    const std::vector<uint16_t> expected =
        ListWeights(weights, GetDataTypeSize(type), isDepthwise ? fields.dde_wt_k : 0);

    const auto shaper =
        CreateFilterShaper(shape, {mode, weightMode, activation, stride, slices,
                                   static_cast<uint8_t>(fields.dde_front_invalid_c_size)});
    ASSERT_TRUE(shaper);
    std::vector<uint8_t> packed(shaper->GetSizeInBytes());
    shaper->Write(weights.data(), packed.data());
    fields.wt_bank_pitch = shaper->GetNumRows();
    ASSERT_EQ(ReadPackedFilter(fields, packed), expected);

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
