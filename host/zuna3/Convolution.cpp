// The convolution of ZUNA 3.0: reads the filter, adds up products, and scales the sums to the
// result.

#include <cmath>
#include <numeric>
#include <utility>

#include "host/zuna/WindowSums.h"
#include "host/zuna3/PackedFilter.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

template <class Field>
bool IsSet(const Packet& packet, Field field) {
  return packet.Get(field) != 0;
}

// --- The filter ---

// Collects the fields that describe the filter from the packet's commands.
FilterFields GetFilterFields(const Packet& packet) {
  const auto get = [&](auto field) { return GetNumber(packet, field); };
  return {.dde_func = static_cast<ConvolutionFunction>(get(CONV_CFG::dde_func)),
          .dde_it_mode = static_cast<DataFormat>(get(CONV_CFG::dde_it_mode)),
          .dde_dynamic_quant_enable = IsSet(packet, CONV_CFG::dde_dynamic_quant_enable),
          .dde_conv_weight_mode = get(CONV_CFG::dde_conv_weight_mode),
          .dde_ob_c_2XACC = IsSet(packet, CONV_CFG::dde_ob_c_2XACC),
          .dde_blk_0_cfg = get(CONV_CFG::dde_blk_0_cfg),
          .dde_wt_k = get(CONV_CFG::dde_wt_k),
          .dde_wt_h = get(CONV_CFG::dde_wt_h),
          .dde_wt_w = get(CONV_CFG::dde_wt_w),
          .wt_c = get(CBLD_WT::wt_c),
          .dde_stride_h = get(CONV_CFG::dde_stride_h),
          .dde_stride_w = get(CONV_CFG::dde_stride_w),
          .dde_deconv_en = IsSet(packet, CONV_CFG::dde_deconv_en),
          .dde_dilated_en = IsSet(packet, CONV_CFG::dde_dilated_en),
          .dde_front_invalid_c_size = get(CONV_CFG::dde_front_invalid_c_size),
          .conv3d_en = IsSet(packet, CBLD_CFG::conv3d_en),
          .conv3d_df = get(CBLD_CFG::conv3d_df),
          .wt_bank_pitch = get(CBLD_WT::wt_bank_pitch),
          .wt_compress = IsSet(packet, CBLD_CFG::wt_compress),
          .wt_psize = get(CBLD_WT::wt_psize),
          .first_tile_c = get(CFG_FLOW::first_tile_c),
          .tile_c = get(CFG_FLOW::tile_c),
          .dde_sparse_value = static_cast<uint16_t>(get(CONV_CFG::dde_sparse_value))};
}

// The values of the field wt_src, which says where a filter comes from. The compiler has packed it,
// or the network computes it. For a computed filter there are two values, which mean the same here.
enum FilterSource : int64_t { kPackedFilter = 1, kComputedFilter = 2, kComputedFilterAlias = 3 };

// Returns the bits of all weights of a filter that the network has computed. It isn't packed, but
// lies in memory as a tensor: in the order output, row, column, input, or for a depthwise filter
// row, column, output. Each pixel is padded to a multiple of 16 bytes.
std::vector<uint16_t> ReadComputedFilter(const FilterFields& fields, const zuna::Address& address) {
  if (fields.dde_deconv_en || fields.conv3d_en || fields.wt_compress) {
    Refuse(CBLD_CFG::wt_src, kComputedFilter, "such filters are always packed");
  }

  const bool isDepthwise = fields.IsDepthwise();
  const size_t size = fields.GetWeightSize();
  const uint64_t taps = uint64_t{fields.dde_wt_h} * fields.dde_wt_w;
  const uint64_t outputs = fields.dde_wt_k;
  const uint64_t pixels = isDepthwise ? taps : outputs * taps;
  const uint64_t channels = isDepthwise ? outputs : fields.wt_c;
  const uint64_t pitch = (channels * size + kUnitBytes - 1) / kUnitBytes * kUnitBytes;
  if (pixels == 0 || channels == 0) address.Refuse("the filter is empty");

  // Read pixel by pixel. A depthwise filter must be transposed, since its outputs are the channels.
  const uint8_t* bytes = address.GetBytes(0, pixels * pitch);
  std::vector<uint16_t> weights(pixels * channels);
  for (uint64_t pixel = 0; pixel < pixels; ++pixel, bytes += pitch) {
    for (uint64_t c = 0; c < channels; ++c) {
      uint16_t weight = 0;
      std::memcpy(&weight, bytes + c * size, size);
      const uint64_t position = isDepthwise ? c * taps + pixel : pixel * channels + c;
      weights[position] = weight;
    }
  }
  return weights;
}

// Reads the filter, which the compiler has packed or the network has computed. Returns the bits of
// all weights, in the order slice, output, layer, row, column, input. A slice is a part of the
// filter of a transposed convolution.
std::vector<uint16_t> ReadFilter(const Packet& packet, const FilterFields& fields,
                                 const soc::Memory& memory) {
  const FieldAddress address(memory, CBLD_WT::wt_baddr, packet.Get(CBLD_WT::wt_baddr));
  switch (packet.Get(CBLD_CFG::wt_src)) {
    case kPackedFilter:
      if (fields.GetSize() == 0) Refuse(packet, CBLD_WT::wt_bank_pitch, "there is no filter");
      return ReadPackedFilter(fields,
                              {address.GetBytes(0, fields.GetSize()), size_t(fields.GetSize())});
    case kComputedFilter:
    case kComputedFilterAlias:
      return ReadComputedFilter(fields, address);
    default:
      Refuse(packet, CBLD_CFG::wt_src, "no filter comes from there");
  }
}

// Returns the type of the weights: that of the input, or 8-bit integers for a 16-bit input with
// 8-bit weights.
Type GetFilterType(const FilterFields& fields, Type input) {
  if (fields.GetWeightSize() == input.GetSize()) return input;
  return {zuna1::DataClass::kSymmetric8, true};
}

// Checks that the convolution looks for the tables of CFLD_CONV where they were loaded to.
void CheckTablePlaces(const Packet& packet, const Tables& tables) {
  tables.CheckPlaceOnChip(packet, CONV_CFG::conv_const_sram_startptr_0, CFLD_CONV::sram_startptr_0);
  tables.CheckPlaceOnChip(packet, CONV_CFG::conv_const_sram_startptr_1, CFLD_CONV::sram_startptr_1);
}

// Returns the zero point of the filter for each output. The command has one for all outputs, or
// there is a table.
std::vector<float> ReadZeroPoints(const Packet& packet, const Tables& tables, Type filter,
                                  uint32_t outputs) {
  std::vector<float> zeroPoints(outputs,
                                filter.DecodeZeroPoint(packet.Get(CONV_CFG::conv_quant_mul_const)));
  if (IsSet(packet, CONV_CFG::conv_rqu_const_channelwise_en) &&
      tables.Has(CFLD_CONV::mul_const_addr)) {
    CheckTablePlaces(packet, tables);
    const auto codes = tables.Read<uint8_t>(CFLD_CONV::mul_const_addr, outputs);
    std::ranges::transform(codes, zeroPoints.begin(),
                           [&](uint8_t code) { return filter.DecodeZeroPoint(code); });
  }
  return zeroPoints;
}

// --- From sums to results ---

// Returns for each output the factor that brings its sums to the scale of the result. `from` is the
// type of the input, `to` that of the result.
std::vector<double> ReadFactors(const Packet& packet, const Tables& tables, Type from, Type to,
                                uint32_t outputs) {
  std::vector<int32_t> multipliers(outputs, packet.Get(CONV_CFG::rqu_mul_const));
  std::vector<int8_t> shifts(outputs, packet.Get(CONV_CFG::rqu_shift_const));
  if (IsSet(packet, CONV_CFG::conv_rqu_const_channelwise_en)) {
    multipliers = tables.Read<int32_t>(CFLD_RQU::mul_const_addr, outputs);
    if (tables.Has(CFLD_RQU::shift_const_addr)) {
      shifts = tables.Read<int8_t>(CFLD_RQU::shift_const_addr, outputs);
    }
  }

  // A factor is multiplier * 2^power. The constants belong to the format of the fields for shift
  // and exponent, which depends on the types of input and result.
  const int exponent = packet.Get(CONV_CFG::rqu_fp_exp_bias);
  std::vector<double> factors(outputs);
  for (uint32_t i = 0; i < outputs; ++i) {
    int power = -31 - shifts[i];
    if (to.IsHalf()) {
      power = exponent - shifts[i] - 57;
    } else if (from.IsHalf()) {
      power = 120 - exponent;
    }
    factors[i] = std::ldexp(multipliers[i], power);
  }
  return factors;
}

// Turns the sums that a convolution has computed into its results: adds the output's addend, such
// as a bias, and multiplies by its factor.
struct Scaling {
  std::vector<double> addends, factors;  // by output
  double sumFactor = 1;  // multiplies sums of 16-bit data before the addend is added

  // Returns the result for a sum of 8-bit data. Such sums have 32 bits and wrap around.
  double operator()(int32_t sum, size_t output) const {
    const auto addend = static_cast<uint32_t>(static_cast<int64_t>(addends[output]));
    return static_cast<int32_t>(static_cast<uint32_t>(sum) + addend) * factors[output];
  }
  // Returns the result for a sum of 16-bit data. Such sums saturate at 32 bits.
  double operator()(int64_t sum, size_t output) const {
    return std::clamp(sum * sumFactor + addends[output], -0x1p31, 0x1p31 - 1) * factors[output];
  }
  // Returns the result for a sum in half precision.
  double operator()(float sum, size_t output) const {
    return (sum + addends[output]) * factors[output];
  }
};

// Returns how to turn the sums of `outputs` outputs into results. `from` is the type of the input,
// `to` that of the result. Entry `firstAddend` of the table of addends is for the first output.
Scaling ReadScaling(const Packet& packet, const Tables& tables, Type from, Type to,
                    bool has8BitFilter, uint32_t outputs, uint32_t firstAddend) {
  Scaling scaling = {std::vector<double>(outputs), std::vector<double>(outputs, 1)};
  if (IsSet(packet, CONV_CFG::conv_bias_en)) {
    CheckTablePlaces(packet, tables);
    if (from.IsHalf()) {
      std::ranges::copy(tables.Read<float>(CFLD_CONV::add_const_addr, outputs, firstAddend),
                        scaling.addends.begin());
    } else {
      std::ranges::copy(tables.Read<int32_t>(CFLD_CONV::add_const_addr, outputs, firstAddend),
                        scaling.addends.begin());
    }
  }

  // Sums of 16-bit data can be shifted to the right.
  if (IsSet(packet, CONV_CFG::conv_acc40b_en)) {
    if (!from.IsWide()) Refuse(packet, CONV_CFG::conv_acc40b_en, "the input hasn't 16 bits");
    scaling.sumFactor =
        std::ldexp(1, -1 - static_cast<int>(packet.Get(CONV_CFG::conv_acc40b_shift)));
  }

  // No factor is needed if the input, the filter and the result all have half precision.
  const bool rescales = !(from.IsHalf() && to.IsHalf()) || has8BitFilter;
  if (IsSet(packet, CONV_CFG::rqu_use_scale) != rescales) {
    Refuse(packet, CONV_CFG::rqu_use_scale, "the types say something else");
  }
  if (rescales) scaling.factors = ReadFactors(packet, tables, from, to, outputs);
  return scaling;
}

// --- The sums ---

// Returns which windows of the image the filter is multiplied with: their padding, stride, dilation
// and size.
zuna::Windows GetWindows(const Packet& packet, const FilterFields& fields) {
  const auto get = [&](auto field) { return GetNumber(packet, field); };
  if (fields.dde_stride_h == 0) Refuse(packet, CONV_CFG::dde_stride_h, "that is no stride");
  if (fields.dde_stride_w == 0) Refuse(packet, CONV_CFG::dde_stride_w, "that is no stride");

  zuna::Windows windows;
  // A fully connected layer has windows of a single pixel.
  if (fields.dde_func == ConvolutionFunction::kFullyConnected) return windows;
  windows.y = {.before = get(CBLD_CFG::pad_top),
               .after = get(CBLD_CFG::pad_bottom),
               .taps = fields.dde_wt_h};
  windows.x = {.before = get(CBLD_CFG::pad_left),
               .after = get(CBLD_CFG::pad_right),
               .taps = fields.dde_wt_w};

  // In a dilated convolution, the fields for the stride hold the dilation. A transposed convolution
  // consists of slices, which have no stride. There the product of these fields is the number of
  // slices.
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

// Returns the result of a transposed convolution. It consists of blocks of `rows` * `columns`
// pixels, and the accelerator computes a convolution for each pixel of a block. The result of this
// convolution is a slice, which has the same pixel of all blocks: slices[i * columns + j] has the
// one in row i and column j.
Tensor Interleave(const std::vector<Tensor>& slices, uint32_t rows, uint32_t columns) {
  const Extents& from = slices.front().extents;
  Tensor result(slices.front().type,
                {from.batches, from.rows * rows, from.columns * columns, from.channels});
  float* pixel = result.values.data();
  for (uint32_t n = 0; n < from.batches; ++n) {
    for (uint32_t r = 0; r < result.extents.rows; ++r) {
      for (uint32_t c = 0; c < result.extents.columns; ++c, pixel += from.channels) {
        // The pixel's place in its block tells the slice, and the block tells the pixel of the
        // slice.
        const Tensor& slice = slices[r % rows * columns + c % columns];
        const uint64_t source = (uint64_t{n} * from.rows + r / rows) * from.columns + c / columns;
        std::copy_n(slice.GetPixel(source), from.channels, pixel);
      }
    }
  }
  return result;
}

// Computes the convolution. `Element` is the type of the numbers that are multiplied, and `Sum`
// that of the sums of their products. `from` is the accelerator's type of the input, and `to` that
// of the result.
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
  // If the input has a zero point, the addends correct the sums for it. They then depend on the
  // weights, so each slice of a transposed convolution has its own, padded to a multiple of 16.
  const bool hasAddendsPerSlice =
      fields.dde_deconv_en && from.dataClass == zuna1::DataClass::kAsymmetric8;

  std::vector<Tensor> results;
  const size_t weightsOfOutput = codes.size() / slices / outputs;
  const uint16_t* code = codes.data();
  for (uint32_t slice = 0; slice < slices; ++slice) {
    const uint32_t firstAddend = hasAddendsPerSlice ? slice * ((outputs + 15) / 16 * 16) : 0;
    Scaling scaling =
        ReadScaling(packet, tables, from, to,
                    /*has8BitFilter=*/fields.GetWeightSize() == 1, outputs, firstAddend);

    // Decode the weights. If the command holds a zero point of the input, the accelerator subtracts
    // it times the sum of the stored weights from the sums of each output.
    std::vector<Element> weights(weightsOfOutput * outputs);
    Element* weight = weights.data();
    for (uint32_t o = 0; o < outputs; ++o, code += weightsOfOutput) {
      std::transform(code, code + weightsOfOutput, weight,
                     [&](uint16_t bits) { return filter.Decode(bits) - zeroPoints[o]; });
      if (inputZero != 0) {
        const double sum = std::accumulate(weight, weight + weightsOfOutput,
                                           double{zeroPoints[o]} * weightsOfOutput);
        scaling.addends[o] -= inputZero * sum * scaling.sumFactor;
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

// The field wt_c holds the number of input channels, except for depthwise convolutions that have
// several outputs for each channel.
uint32_t CountInputChannels(const Packet& packet) {
  const uint32_t channels = GetNumber(packet, CBLD_WT::wt_c);
  if (static_cast<ConvolutionFunction>(packet.Get(CONV_CFG::dde_func)) !=
      ConvolutionFunction::kDepthMultiplied) {
    return channels;
  }

  // If each channel has several outputs, wt_c counts the outputs. The field dde_dw1ton_size says
  // how many each channel has: 0 to 3 stand for 2, 4, 8 and 16.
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

// Checks that the packet's fields agree with each other and with the input, and then convolves in
// the types that suit the input.
Tensor Convolve(const Packet& packet, const Tables& tables, const Tensor& input) {
  const Type from = GetInputType(packet);
  const Type to = GetType(packet, CONV_CFG::rqu_data_out_type, CONV_CFG::rqu_out_tc_en);
  if (!input.type.StoresLike(from)) {
    Refuse(packet, CONV_CFG::dde_it_mode, "the input has another type");
  }
  if (IsSet(packet, CONV_CFG::dde_dynamic_quant_enable) && !from.IsHalf()) {
    Refuse(packet, CONV_CFG::dde_dynamic_quant_enable, "the input has no halves");
  }
  if (input.extents.channels != CountInputChannels(packet)) {
    Refuse(packet, CBLD_WT::wt_c, fmt::format("there are {} channels", input.extents.channels));
  }
  if (GetFilterFields(packet).IsDepthwise() &&
      packet.Get(CBLD_WT::wt_c) != packet.Get(CONV_CFG::dde_wt_k)) {
    Refuse(packet, CBLD_WT::wt_c, "a depthwise filter has as many outputs");
  }
  if (IsSet(packet, CBLD_CFG::conv3d_en) &&
      packet.Get(CBLD_CFG::conv3d_di) != input.extents.batches) {
    Refuse(packet, CBLD_CFG::conv3d_di, fmt::format("there are {} layers", input.extents.batches));
  }
  if (from.IsHalf()) return Convolve<float, float>(packet, tables, input, from, to);
  if (from.IsWide()) return Convolve<int32_t, int64_t>(packet, tables, input, from, to);
  return Convolve<int16_t, int32_t>(packet, tables, input, from, to);
}

}  // namespace quiren::host::zuna3
