#include <cmath>
#include <numeric>
#include <utility>

#include "host/zuna/WindowSums.h"
#include "host/zuna3/PackedFilter.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

template <class Field>
bool Is(const Packet& packet, Field field) {
  return packet.Get(field) != 0;
}

// --- The filter ---

FilterFields GetFilterFields(const Packet& packet) {
  const auto get = [&](auto field) { return GetNumber(packet, field); };
  return {.dde_func = static_cast<ConvolutionFunction>(get(CONV_CFG::dde_func)),
          .dde_it_mode = static_cast<DataFormat>(get(CONV_CFG::dde_it_mode)),
          .dde_dynamic_quant_enable = Is(packet, CONV_CFG::dde_dynamic_quant_enable),
          .dde_conv_weight_mode = get(CONV_CFG::dde_conv_weight_mode),
          .dde_ob_c_2XACC = Is(packet, CONV_CFG::dde_ob_c_2XACC),
          .dde_blk_0_cfg = get(CONV_CFG::dde_blk_0_cfg),
          .dde_wt_k = get(CONV_CFG::dde_wt_k),
          .dde_wt_h = get(CONV_CFG::dde_wt_h),
          .dde_wt_w = get(CONV_CFG::dde_wt_w),
          .wt_c = get(CBLD_WT::wt_c),
          .dde_stride_h = get(CONV_CFG::dde_stride_h),
          .dde_stride_w = get(CONV_CFG::dde_stride_w),
          .dde_deconv_en = Is(packet, CONV_CFG::dde_deconv_en),
          .dde_dilated_en = Is(packet, CONV_CFG::dde_dilated_en),
          .dde_front_invalid_c_size = get(CONV_CFG::dde_front_invalid_c_size),
          .conv3d_en = Is(packet, CBLD_CFG::conv3d_en),
          .conv3d_df = get(CBLD_CFG::conv3d_df),
          .wt_bank_pitch = get(CBLD_WT::wt_bank_pitch),
          .wt_compress = Is(packet, CBLD_CFG::wt_compress),
          .wt_psize = get(CBLD_WT::wt_psize),
          .first_tile_c = get(CFG_FLOW::first_tile_c),
          .tile_c = get(CFG_FLOW::tile_c),
          .dde_sparse_value = static_cast<uint16_t>(get(CONV_CFG::dde_sparse_value))};
}

// As the network computed it: output, row, column, input; depthwise row, column, output. Each pixel
// is filled up to 16 bytes.
std::vector<uint16_t> ReadComputedFilter(const FilterFields& fields, const zuna::Address& address) {
  if (fields.dde_deconv_en || fields.conv3d_en || fields.wt_compress) {
    Refuse(CBLD_CFG::wt_src, 2, "such filters are always packed");
  }
  const bool isDepthwise = fields.IsDepthwise();
  const size_t size = fields.GetWeightSize();
  const uint64_t taps = uint64_t{fields.dde_wt_h} * fields.dde_wt_w;
  const uint64_t pixels = isDepthwise ? taps : fields.dde_wt_k * taps;
  const uint64_t channels = isDepthwise ? fields.dde_wt_k : fields.wt_c;
  const uint64_t pitch = (channels * size + kUnit - 1) / kUnit * kUnit;
  if (pixels == 0 || channels == 0) address.Refuse("the filter is empty");
  const uint8_t* bytes = address.GetBytes(0, pixels * pitch);
  std::vector<uint16_t> weights(pixels * channels);
  for (uint64_t pixel = 0; pixel < pixels; ++pixel, bytes += pitch) {
    for (uint64_t c = 0; c < channels; ++c) {
      uint16_t weight = 0;
      std::memcpy(&weight, bytes + c * size, size);
      weights[isDepthwise ? c * taps + pixel : pixel * channels + c] = weight;
    }
  }
  return weights;
}

std::vector<uint16_t> ReadFilter(const Packet& packet, const FilterFields& fields,
                                 const soc::Memory& memory) {
  const FieldAddress address(memory, CBLD_WT::wt_baddr, packet.Get(CBLD_WT::wt_baddr));
  switch (packet.Get(CBLD_CFG::wt_src)) {
    case 1:
      if (fields.GetSize() == 0) Refuse(packet, CBLD_WT::wt_bank_pitch, "there is no filter");
      return ReadPackedFilter(fields,
                              {address.GetBytes(0, fields.GetSize()), size_t(fields.GetSize())});
    case 2:
    case 3:
      return ReadComputedFilter(fields, address);
    default:
      Refuse(packet, CBLD_CFG::wt_src, "no filter comes from there");
  }
}

// That of the input, unless its numbers have 8 bits less.
Type GetFilterType(const FilterFields& fields, Type input) {
  if (fields.GetWeightSize() == input.GetSize()) return input;
  return {zuna1::DataClass::kSymmetric8, true};
}

// CFLD_CONV's.
void CheckPlace(const Packet& packet, const Tables& tables) {
  tables.CheckPlace(packet, CONV_CFG::conv_const_sram_startptr_0, CFLD_CONV::sram_startptr_0);
  tables.CheckPlace(packet, CONV_CFG::conv_const_sram_startptr_1, CFLD_CONV::sram_startptr_1);
}

// One for each output, of the filter.
std::vector<float> ReadZeroPoints(const Packet& packet, const Tables& tables, Type filter,
                                  uint32_t outputs) {
  std::vector<float> zeroPoints(outputs,
                                filter.DecodeZeroPoint(packet.Get(CONV_CFG::conv_quant_mul_const)));
  if (Is(packet, CONV_CFG::conv_rqu_const_channelwise_en) &&
      tables.Has(CFLD_CONV::mul_const_addr)) {
    CheckPlace(packet, tables);
    const auto codes = tables.Read<uint8_t>(CFLD_CONV::mul_const_addr, outputs);
    std::ranges::transform(codes, zeroPoints.begin(),
                           [&](uint8_t code) { return filter.DecodeZeroPoint(code); });
  }
  return zeroPoints;
}

// --- What becomes of the sums ---

// What the result is multiplied with, for each output.
std::vector<double> ReadFactors(const Packet& packet, const Tables& tables, Type from, Type to,
                                uint32_t outputs) {
  std::vector<int32_t> multipliers(outputs, packet.Get(CONV_CFG::rqu_mul_const));
  std::vector<int8_t> shifts(outputs, packet.Get(CONV_CFG::rqu_shift_const));
  if (Is(packet, CONV_CFG::conv_rqu_const_channelwise_en)) {
    multipliers = tables.Read<int32_t>(CFLD_RQU::mul_const_addr, outputs);
    if (tables.Has(CFLD_RQU::shift_const_addr)) {
      shifts = tables.Read<int8_t>(CFLD_RQU::shift_const_addr, outputs);
    }
  }
  const int exponent = packet.Get(CONV_CFG::rqu_fp_exp_bias);
  std::vector<double> factors(outputs);
  for (uint32_t i = 0; i < outputs; ++i) {
    const int power = to.IsHalf()     ? exponent - shifts[i] - 57
                      : from.IsHalf() ? 120 - exponent
                                      : -31 - shifts[i];
    factors[i] = std::ldexp(multipliers[i], power);
  }
  return factors;
}

struct Scaling {
  std::vector<double> addends, factors;  // by output
  double shift = 1;                      // of the sums, before something is added

  // Sums of 8-bit data wrap at 32 bits.
  double operator()(int32_t sum, size_t output) const {
    const auto addend = static_cast<uint32_t>(static_cast<int64_t>(addends[output]));
    return static_cast<int32_t>(static_cast<uint32_t>(sum) + addend) * factors[output];
  }
  // Those of 16-bit data are limited to as many.
  double operator()(int64_t sum, size_t output) const {
    return std::clamp(sum * shift + addends[output], -0x1p31, 0x1p31 - 1) * factors[output];
  }
  double operator()(float sum, size_t output) const {
    return (sum + addends[output]) * factors[output];
  }
};

// `firstAddend` skips those of other slices.
Scaling ReadScaling(const Packet& packet, const Tables& tables, Type from, Type to,
                    bool hasByteFilter, uint32_t outputs, uint32_t firstAddend) {
  Scaling scaling = {std::vector<double>(outputs), std::vector<double>(outputs, 1)};
  if (Is(packet, CONV_CFG::conv_bias_en)) {
    CheckPlace(packet, tables);
    if (from.IsHalf()) {
      std::ranges::copy(tables.Read<float>(CFLD_CONV::add_const_addr, outputs, firstAddend),
                        scaling.addends.begin());
    } else {
      std::ranges::copy(tables.Read<int32_t>(CFLD_CONV::add_const_addr, outputs, firstAddend),
                        scaling.addends.begin());
    }
  }
  if (Is(packet, CONV_CFG::conv_acc40b_en)) {
    if (!from.IsWide()) Refuse(packet, CONV_CFG::conv_acc40b_en, "the input hasn't 16 bits");
    scaling.shift = std::ldexp(1, -1 - static_cast<int>(packet.Get(CONV_CFG::conv_acc40b_shift)));
  }
  const bool rescales = !(from.IsHalf() && to.IsHalf()) || hasByteFilter;
  if (Is(packet, CONV_CFG::rqu_use_scale) != rescales) {
    Refuse(packet, CONV_CFG::rqu_use_scale, "the types say something else");
  }
  if (rescales) scaling.factors = ReadFactors(packet, tables, from, to, outputs);
  return scaling;
}

// --- The sums ---

zuna::Windows GetWindows(const Packet& packet, const FilterFields& fields) {
  const auto get = [&](auto field) { return GetNumber(packet, field); };
  if (fields.dde_stride_h == 0) Refuse(packet, CONV_CFG::dde_stride_h, "that is no stride");
  if (fields.dde_stride_w == 0) Refuse(packet, CONV_CFG::dde_stride_w, "that is no stride");
  zuna::Windows windows;
  if (fields.dde_func == ConvolutionFunction::kFullyConnected) return windows;  // pixel by pixel
  windows.y = {.before = get(CBLD_CFG::pad_top),
               .after = get(CBLD_CFG::pad_bottom),
               .taps = fields.dde_wt_h};
  windows.x = {.before = get(CBLD_CFG::pad_left),
               .after = get(CBLD_CFG::pad_right),
               .taps = fields.dde_wt_w};
  if (fields.dde_dilated_en) {
    windows.y.dilation = fields.dde_stride_h;
    windows.x.dilation = fields.dde_stride_w;
  } else if (!fields.dde_deconv_en) {
    windows.y.step = fields.dde_stride_h;
    windows.x.step = fields.dde_stride_w;
  }
  if (fields.conv3d_en) {
    windows.layer = {.before = get(CBLD_CFG::conv3d_d_pad_f),
                     .after = get(CBLD_CFG::conv3d_d_pad_b),
                     .taps = fields.conv3d_df};
  }
  return windows;
}

// Slice q of a transposed convolution gives the pixels (r * rows + q / columns,
// c * columns + q % columns) of the result.
Tensor Interleave(const std::vector<Tensor>& slices, uint32_t rows, uint32_t columns) {
  const Extents& from = slices.front().extents;
  Tensor result(slices.front().type,
                {from.batches, from.rows * rows, from.columns * columns, from.channels});
  float* pixel = result.values.data();
  for (uint32_t n = 0; n < from.batches; ++n) {
    for (uint32_t r = 0; r < result.extents.rows; ++r) {
      for (uint32_t c = 0; c < result.extents.columns; ++c, pixel += from.channels) {
        const Tensor& slice = slices[r % rows * columns + c % columns];
        const uint64_t source = (uint64_t{n} * from.rows + r / rows) * from.columns + c / columns;
        std::copy_n(slice.GetPixel(source), from.channels, pixel);
      }
    }
  }
  return result;
}

template <class Element, class Sum>
Tensor Convolve(const Packet& packet, const Tables& tables, const Tensor& input, Type from,
                Type to) {
  const FilterFields fields = GetFilterFields(packet);
  const std::vector<uint16_t> codes = ReadFilter(packet, fields, tables.GetMemory());
  const zuna::Windows windows = GetWindows(packet, fields);
  const Type filter = GetFilterType(fields, from);
  const uint32_t outputs = fields.dde_wt_k, slices = fields.CountSlices();
  const std::vector<float> zeroPoints = ReadZeroPoints(packet, tables, filter, outputs);
  const float inputZero = from.DecodeZeroPoint(packet.Get(CONV_CFG::conv_quant_mulwt_const));
  // With a zero point in the input each slice has addends of its own.
  const bool hasRows = fields.dde_deconv_en && from.dataClass == zuna1::DataClass::kAsymmetric8;

  std::vector<Tensor> results;
  const size_t weightsOfOutput = codes.size() / slices / outputs;
  const uint16_t* code = codes.data();
  for (uint32_t slice = 0; slice < slices; ++slice) {
    const uint32_t firstAddend = hasRows ? slice * ((outputs + 15) / 16 * 16) : 0;
    Scaling scaling =
        ReadScaling(packet, tables, from, to, fields.GetWeightSize() == 1, outputs, firstAddend);
    std::vector<Element> weights(weightsOfOutput * outputs);
    Element* weight = weights.data();
    for (uint32_t o = 0; o < outputs; ++o, code += weightsOfOutput) {
      std::transform(code, code + weightsOfOutput, weight,
                     [&](uint16_t bits) { return filter.Decode(bits) - zeroPoints[o]; });
      if (inputZero != 0) {
        const double sum = std::accumulate(weight, weight + weightsOfOutput,
                                           double{zeroPoints[o]} * weightsOfOutput);
        scaling.addends[o] -= inputZero * sum * scaling.shift;
      }
      weight += weightsOfOutput;
    }
    zuna::WindowSums<Element, Sum> sums(
        windows,
        {outputs, fields.IsDepthwise(), fields.IsDepthwise() ? outputs / input.extents.channels : 1,
         std::move(weights)},
        from.Decode(packet.Get(CBLD_CFG::pad_value)));
    results.push_back(
        sums(input, to, to.DecodeZeroPoint(packet.Get(CONV_CFG::rqu_add_const)), scaling));
    if (results.back().values.empty()) {
      Refuse(packet, CONV_CFG::dde_wt_h, "no window fits into the picture");
    }
  }
  return slices == 1 ? std::move(results.front())
                     : Interleave(results, fields.dde_stride_h, fields.dde_stride_w);
}

}  // namespace

uint32_t CountInputChannels(const Packet& packet) {
  const uint32_t channels = GetNumber(packet, CBLD_WT::wt_c);
  if (static_cast<ConvolutionFunction>(packet.Get(CONV_CFG::dde_func)) !=
      ConvolutionFunction::kDepthMultiplied) {
    return channels;
  }
  const uint32_t outputsOfChannel = 2u << packet.Get(CONV_CFG::dde_dw1ton_size);
  if (channels % outputsOfChannel != 0) {
    Refuse(packet, CBLD_WT::wt_c, fmt::format("each channel has {} outputs", outputsOfChannel));
  }
  return channels / outputsOfChannel;
}

Type GetInputType(const Packet& packet) {
  if (static_cast<DataFormat>(packet.Get(CONV_CFG::dde_it_mode)) == DataFormat::k16With8BitFilter) {
    return {zuna1::DataClass::k16, packet.Get(CONV_CFG::conv_gcu_tc_en) != 0};
  }
  return GetType(packet, CONV_CFG::dde_it_mode, CONV_CFG::conv_gcu_tc_en);
}

Tensor Convolve(const Packet& packet, const Tables& tables, const Tensor& input) {
  const Type from = GetInputType(packet);
  const Type to = GetType(packet, CONV_CFG::rqu_data_out_type, CONV_CFG::rqu_out_tc_en);
  if (!input.type.StoresLike(from)) {
    Refuse(packet, CONV_CFG::dde_it_mode, "the input has another type");
  }
  if (Is(packet, CONV_CFG::dde_dynamic_quant_enable) && !from.IsHalf()) {
    Refuse(packet, CONV_CFG::dde_dynamic_quant_enable, "the input has no halves");
  }
  if (input.extents.channels != CountInputChannels(packet)) {
    Refuse(packet, CBLD_WT::wt_c, fmt::format("there are {} channels", input.extents.channels));
  }
  if (GetFilterFields(packet).IsDepthwise() &&
      packet.Get(CBLD_WT::wt_c) != packet.Get(CONV_CFG::dde_wt_k)) {
    Refuse(packet, CBLD_WT::wt_c, "a depthwise filter has as many outputs");
  }
  if (Is(packet, CBLD_CFG::conv3d_en) && packet.Get(CBLD_CFG::conv3d_di) != input.extents.batches) {
    Refuse(packet, CBLD_CFG::conv3d_di, fmt::format("there are {} layers", input.extents.batches));
  }
  if (from.IsHalf()) return Convolve<float, float>(packet, tables, input, from, to);
  if (from.IsWide()) return Convolve<int32_t, int64_t>(packet, tables, input, from, to);
  return Convolve<int16_t, int32_t>(packet, tables, input, from, to);
}

}  // namespace quiren::host::zuna3
