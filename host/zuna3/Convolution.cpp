// The convolution of ZUNA 3.0: reads the filter, adds up products, and scales the sums to the
// result.

#include <cmath>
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

// Copies the fields that say how the weights lie in memory if the compiler has packed the filter.
void CopyPackingFields(const Packet& packet, FilterFields& fields) {
  const auto get = [&](auto field) { return GetNumber(packet, field); };
  fields.wt_bank_pitch = get(CBLD_WT::wt_bank_pitch);  // the filter's size, in units of 256 bytes

  // These fields tell in which order the weights lie. The order can depend on how many outputs have
  // their weights side by side, and on how many pixels the accelerator computes at once.
  fields.dde_conv_weight_mode = get(CONV_CFG::dde_conv_weight_mode);  // a code for how many outputs
  fields.dde_ob_c_2XACC = IsSet(packet, CONV_CFG::dde_ob_c_2XACC);    // true: two pixels at once
  fields.dde_blk_0_cfg = get(CONV_CFG::dde_blk_0_cfg);  // kFourPixelBlock: four pixels at once
  fields.dde_front_invalid_c_size = get(CONV_CFG::dde_front_invalid_c_size);  // unused inputs

  // A compressed filter consists of tiles. Where a tile stores no value, the value is
  // dde_sparse_value.
  fields.wt_compress = IsSet(packet, CBLD_CFG::wt_compress);
  fields.dde_sparse_value = static_cast<uint16_t>(get(CONV_CFG::dde_sparse_value));
  fields.wt_psize = get(CBLD_WT::wt_psize);           // size of a tile, in units of 256 bytes
  fields.first_tile_c = get(CFG_FLOW::first_tile_c);  // outputs of the first tile
  fields.tile_c = get(CFG_FLOW::tile_c);              // outputs of each other tile, at most
}

// Copies the fields that describe the filter from the packet's commands. FilterFields has them
// under the same names.
FilterFields GetFilterFields(const Packet& packet) {
  const auto get = [&](auto field) { return GetNumber(packet, field); };
  FilterFields fields;

  // The kind of convolution.
  fields.dde_func = static_cast<ConvolutionFunction>(get(CONV_CFG::dde_func));
  fields.dde_deconv_en = IsSet(packet, CONV_CFG::dde_deconv_en);  // transposed
  fields.dde_dilated_en = IsSet(packet, CONV_CFG::dde_dilated_en);
  fields.conv3d_en = IsSet(packet, CBLD_CFG::conv3d_en);

  // The stride, or the dilation if dde_dilated_en is set.
  fields.dde_stride_h = get(CONV_CFG::dde_stride_h);
  fields.dde_stride_w = get(CONV_CFG::dde_stride_w);

  // The type of the input, and whether it is half precision with 8-bit weights.
  fields.dde_it_mode = static_cast<DataFormat>(get(CONV_CFG::dde_it_mode));
  fields.dde_dynamic_quant_enable = IsSet(packet, CONV_CFG::dde_dynamic_quant_enable);

  // The filter's extents.
  fields.dde_wt_k = get(CONV_CFG::dde_wt_k);    // outputs
  fields.dde_wt_h = get(CONV_CFG::dde_wt_h);    // height
  fields.dde_wt_w = get(CONV_CFG::dde_wt_w);    // width
  fields.wt_c = get(CBLD_WT::wt_c);             // inputs; outputs for depthwise filters
  fields.conv3d_df = get(CBLD_CFG::conv3d_df);  // depth; unused unless conv3d_en is set

  CopyPackingFields(packet, fields);
  return fields;
}

// The values of the field wt_src, which says where a filter comes from. The compiler has packed it,
// or the network computes it. For a computed filter there are two values, which mean the same here.
enum FilterSource : int64_t { kPackedFilter = 1, kComputedFilter = 2, kComputedFilterAlias = 3 };

// How a filter that the network has computed lies in memory: not packed, but as a tensor. The
// weights lie in runs. A depthwise filter has a run for each tap, with the weights for all outputs.
// Other filters have a run for each tap of each output, with the weights for all inputs.
struct ComputedFilter {
  uint64_t runs, weightsOfRun;
  uint64_t runSize;  // in bytes, padded to a multiple of 16

  explicit ComputedFilter(const FilterFields& fields) {
    const uint64_t taps = uint64_t{fields.dde_wt_h} * fields.dde_wt_w;
    runs = fields.IsDepthwise() ? taps : fields.dde_wt_k * taps;
    weightsOfRun = fields.IsDepthwise() ? fields.dde_wt_k : fields.wt_c;
    const uint64_t size = weightsOfRun * fields.GetWeightSize();
    runSize = (size + kUnitBytes - 1) / kUnitBytes * kUnitBytes;
  }
};

// Returns the bits of all weights of a filter that the network has computed, in the order output,
// row, column, input.
std::vector<uint16_t> ReadComputedFilter(const FilterFields& fields, const zuna::Address& address) {
  if (fields.dde_deconv_en || fields.conv3d_en || fields.wt_compress) {
    Refuse(CBLD_CFG::wt_src, kComputedFilter, "such filters are always packed");
  }
  const auto [runs, weightsOfRun, runSize] = ComputedFilter(fields);
  if (runs == 0 || weightsOfRun == 0) address.Refuse("the filter is empty");

  const size_t weightSize = fields.GetWeightSize();
  const uint8_t* bytes = address.GetBytes(/*offset=*/0, runs * runSize);
  const auto readWeight = [&](uint64_t run, uint64_t indexInRun) {
    uint16_t weight = 0;
    std::memcpy(&weight, bytes + run * runSize + indexInRun * weightSize, weightSize);
    return weight;
  };

  std::vector<uint16_t> weights(runs * weightsOfRun);
  uint16_t* next = weights.data();
  if (fields.IsDepthwise()) {
    for (uint64_t output = 0; output < weightsOfRun; ++output) {
      for (uint64_t tap = 0; tap < runs; ++tap) *next++ = readWeight(tap, output);
    }
  } else {
    for (uint64_t run = 0; run < runs; ++run) {
      for (uint64_t input = 0; input < weightsOfRun; ++input) *next++ = readWeight(run, input);
    }
  }
  return weights;
}

// Reads the filter, which the compiler has packed or the network has computed. Returns the bits of
// all weights, in the order slice, output, layer, row, column, input. Only transposed convolutions
// have several slices (see CountSlices), and only 3D convolutions several layers.
std::vector<uint16_t> ReadFilter(const Packet& packet, const FilterFields& fields,
                                 const soc::Memory& memory) {
  // The field wt_baddr holds the address of the filter, and wt_src says which kind of filter it is.
  const FieldAddress address(memory, CBLD_WT::wt_baddr, packet.Get(CBLD_WT::wt_baddr));
  switch (packet.Get(CBLD_CFG::wt_src)) {
    case kPackedFilter: {
      const size_t size = fields.GetSize();  // in bytes, computed from wt_bank_pitch
      if (size == 0) Refuse(packet, CBLD_WT::wt_bank_pitch, "there is no filter");
      return ReadPackedFilter(fields, {address.GetBytes(/*offset=*/0, size), size});
    }
    case kComputedFilter:
    case kComputedFilterAlias:
      return ReadComputedFilter(fields, address);
    default:
      Refuse(packet, CBLD_CFG::wt_src, "no filter comes from there");
  }
}

// Returns the type of the weights: that of the input, or 8-bit integers if the weights are smaller
// than the elements of the input.
Type GetFilterType(const FilterFields& fields, Type input) {
  if (fields.GetWeightSize() == input.GetSize()) return input;
  return {zuna1::DataClass::kSymmetric8, true};
}

// Checks that the convolution looks for the tables of CFLD_CONV where they were loaded to.
void CheckTablePlaces(const Packet& packet, const Tables& tables) {
  tables.CheckPlaceOnChip(packet, CONV_CFG::conv_const_sram_startptr_0, CFLD_CONV::sram_startptr_0);
  tables.CheckPlaceOnChip(packet, CONV_CFG::conv_const_sram_startptr_1, CFLD_CONV::sram_startptr_1);
}

// Returns the zero point of the filter for each output. The zero points are in a table, whose
// address is in the field CFLD_CONV::mul_const_addr, or conv_quant_mul_const holds one zero point
// for all outputs. Despite their names, neither field is for multipliers.
std::vector<float> ReadZeroPoints(const Packet& packet, const Tables& tables, Type filter,
                                  uint32_t outputs) {
  const bool hasTable = IsSet(packet, CONV_CFG::conv_rqu_const_channelwise_en) &&
                        tables.Has(CFLD_CONV::mul_const_addr);
  if (!hasTable) {
    const float zeroPoint = filter.DecodeZeroPoint(packet.Get(CONV_CFG::conv_quant_mul_const));
    return std::vector<float>(outputs, zeroPoint);
  }

  CheckTablePlaces(packet, tables);
  std::vector<float> zeroPoints;
  for (const uint8_t code : tables.Read<uint8_t>(CFLD_CONV::mul_const_addr, outputs)) {
    zeroPoints.push_back(filter.DecodeZeroPoint(code));
  }
  return zeroPoints;
}

// --- From sums to results ---

// The types of what a convolution reads and computes.
struct ConvolutionTypes {
  Type input, filter, result;
};

// Returns the shift that all outputs have in common. To scale a sum, the accelerator multiplies it
// by an integer, and shifts the product to the right by this common shift plus the output's own
// shift.
int GetCommonShift(const Packet& packet, const ConvolutionTypes& types) {
  // The multipliers have 30 fractional bits for results in half precision, and otherwise 31. If the
  // input or the result has half precision, the field rqu_fp_exp_bias adds a further shift. It
  // holds 27 - shift for results in half precision, and otherwise 151 + shift.
  const int storedShift = packet.Get(CONV_CFG::rqu_fp_exp_bias);
  if (types.result.IsHalf()) return 30 + (27 - storedShift);
  if (types.input.IsHalf()) return 31 + (storedShift - 151);
  return 31;
}

// Returns for each output the factor that brings its sums to the scale of the result. The
// accelerator multiplies a sum by an integer and shifts the product to the right.
std::vector<double> ReadFactors(const Packet& packet, const Tables& tables,
                                const ConvolutionTypes& types, uint32_t outputs) {
  // The packet holds one multiplier and one shift for all outputs. Tables can replace them: one
  // table has a multiplier for each output, and another table has a shift for each output.
  std::vector<int32_t> multipliers(outputs, packet.Get(CONV_CFG::rqu_mul_const));
  std::vector<int8_t> shifts(outputs, packet.Get(CONV_CFG::rqu_shift_const));
  if (IsSet(packet, CONV_CFG::conv_rqu_const_channelwise_en)) {
    multipliers = tables.Read<int32_t>(CFLD_RQU::mul_const_addr, outputs);
    if (tables.Has(CFLD_RQU::shift_const_addr)) {
      shifts = tables.Read<int8_t>(CFLD_RQU::shift_const_addr, outputs);
    }
  }
  // The accelerator ignores `shifts` if the input has half precision and the result has integers.
  if (types.input.IsHalf() && !types.result.IsHalf()) std::ranges::fill(shifts, 0);

  // Each factor is multiplier / 2^shift.
  const int commonShift = GetCommonShift(packet, types);
  std::vector<double> factors(outputs);
  for (uint32_t i = 0; i < outputs; ++i) {
    const int shift = shifts[i] + commonShift;
    factors[i] = std::ldexp(multipliers[i], -shift);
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
  // Returns the result for a sum of half-precision data.
  double operator()(float sum, size_t output) const {
    return (sum + addends[output]) * factors[output];
  }
};

// Returns for each output the number that is added to its sums, such as its bias. A table has these
// numbers. `firstAddend` is the index of the first output's number there.
std::vector<double> ReadAddends(const Packet& packet, const Tables& tables, Type input,
                                uint32_t outputs, uint32_t firstAddend) {
  const bool hasTable = IsSet(packet, CONV_CFG::conv_bias_en);
  if (!hasTable) return std::vector<double>(outputs);  // all are 0

  // Refuse the packet if it expects the table at another place on the chip than where it was
  // loaded.
  CheckTablePlaces(packet, tables);

  // Like the sums, the addends are floats if the input has half precision, and otherwise integers.
  constexpr auto kTable = CFLD_CONV::add_const_addr;  // the field that holds its address
  if (input.IsHalf()) {
    const auto addends = tables.Read<float>(kTable, outputs, /*skipped=*/firstAddend);
    return {addends.begin(), addends.end()};
  }
  const auto addends = tables.Read<int32_t>(kTable, outputs, /*skipped=*/firstAddend);
  return {addends.begin(), addends.end()};
}

// Returns the factor that sums are multiplied by before the addend is added. It is 1, unless the
// packet shifts the sums of 16-bit data to the right.
double ReadSumFactor(const Packet& packet, Type input) {
  const bool shiftsSums = IsSet(packet, CONV_CFG::conv_acc40b_en);
  if (!shiftsSums) return 1;
  if (!input.IsWide()) Refuse(packet, CONV_CFG::conv_acc40b_en, "the input hasn't 16 bits");
  const int shift = static_cast<int>(packet.Get(CONV_CFG::conv_acc40b_shift)) + 1;
  return std::ldexp(1, -shift);
}

// Returns the numbers with which Scaling turns a convolution's sums into results, such as an addend
// and a factor for each of the `outputs` outputs. `firstAddend` is the index of the first output's
// addend in the table of addends.
Scaling ReadScaling(const Packet& packet, const Tables& tables, const ConvolutionTypes& types,
                    uint32_t outputs, uint32_t firstAddend) {
  Scaling scaling;
  scaling.addends = ReadAddends(packet, tables, types.input, outputs, firstAddend);
  scaling.sumFactor = ReadSumFactor(packet, types.input);

  // There are factors unless the input, the filter and the result all have half precision. The
  // field rqu_use_scale must say the same.
  const bool areAllHalf = types.input.IsHalf() && types.filter.IsHalf() && types.result.IsHalf();
  const bool needsFactors = !areAllHalf;
  const bool hasFactors = IsSet(packet, CONV_CFG::rqu_use_scale);
  if (hasFactors != needsFactors) {
    Refuse(packet, CONV_CFG::rqu_use_scale, "the types say something else");
  }
  scaling.factors =
      hasFactors ? ReadFactors(packet, tables, types, outputs) : std::vector<double>(outputs, 1);
  return scaling;
}

// --- The sums ---

// Returns the result of a transposed convolution, which the accelerator computes in slices. With
// strides of 2, slices[0] has the pixels in even rows and even columns, slices[1] those in even
// rows and odd columns, and slices[2] and slices[3] have the odd rows in the same way.
Tensor Interleave(const std::vector<Tensor>& slices, uint32_t strideY, uint32_t strideX) {
  const Extents& from = slices.front().extents;
  Tensor result(slices.front().type,
                {from.batches, from.rows * strideY, from.columns * strideX, from.channels});
  float* pixel = result.values.data();
  for (uint32_t batch = 0; batch < from.batches; ++batch) {
    for (uint32_t row = 0; row < result.extents.rows; ++row) {
      for (uint32_t column = 0; column < result.extents.columns; ++column) {
        const Tensor& slice = slices[row % strideY * strideX + column % strideX];
        const uint32_t sliceRow = row / strideY, sliceColumn = column / strideX;
        const uint64_t source =
            (uint64_t{batch} * from.rows + sliceRow) * from.columns + sliceColumn;
        std::copy_n(slice.GetPixel(source), from.channels, pixel);
        pixel += from.channels;
      }
    }
  }
  return result;
}

// Turns the bits of a filter's weights into numbers, and subtracts the filter's zero points.
// `codes` has the bits, output by output, and `zeroPoints` has the zero point of each output.
template <class Element>
std::vector<Element> DecodeWeights(std::span<const uint16_t> codes, Type filter,
                                   const std::vector<float>& zeroPoints) {
  std::vector<Element> weights(codes.size());
  const size_t weightsOfOutput = codes.size() / zeroPoints.size();
  const uint16_t* code = codes.data();
  Element* weight = weights.data();
  for (const float zeroPoint : zeroPoints) {
    for (size_t i = 0; i < weightsOfOutput; ++i) *weight++ = filter.Decode(*code++) - zeroPoint;
  }
  return weights;
}

// Returns the sum of an output's weights as they are stored. The filter's zero point has been
// subtracted from `weights`, so this adds it again.
template <class Element>
double SumStoredWeights(std::span<const Element> weights, float zeroPoint) {
  double sum = 0;
  for (const Element weight : weights) {
    const double storedWeight = double{zeroPoint} + weight;
    sum += storedWeight;
  }
  return sum;
}

// Corrects the addend of each output for the input's zero point. For a stored input x and a stored
// weight w, a convolution needs (x - inputZero) * (w - zeroPoint), but the sums only have
// x * (w - zeroPoint). The difference has two parts. This function subtracts inputZero * w. The
// other part, inputZero * zeroPoint, doesn't depend on the weights, so the compiler can include it
// in the addends.
//
// This is only needed for a filter that the network computes. The compiler knows the weights of a
// constant filter, and includes both parts in the addends. `inputZero` is then 0, and this function
// does nothing.
template <class Element>
void SubtractInputZero(float inputZero, const std::vector<Element>& weights,
                       const std::vector<float>& zeroPoints, Scaling& scaling) {
  if (inputZero == 0) return;
  const size_t weightsOfOutput = weights.size() / zeroPoints.size();
  for (size_t output = 0; output < zeroPoints.size(); ++output) {
    const auto ownWeights = std::span(weights).subspan(output * weightsOfOutput, weightsOfOutput);
    const double sum = SumStoredWeights(ownWeights, zeroPoints[output]);
    // The addend is added to sums that were already multiplied by `sumFactor`. So the correction,
    // inputZero * sum, must be multiplied by `sumFactor`, too.
    scaling.addends[output] -= inputZero * sum * scaling.sumFactor;
  }
}

// Computes the convolution. `Element` is the type of the numbers that are multiplied, and `Sum`
// that of the sums of their products. `from` is the accelerator's type of the input, and `to` that
// of the result.
template <class Element, class Sum>
Tensor Convolve(const Packet& packet, const Tables& tables, const Tensor& input, Type from,
                Type to) {
  const FilterFields fields = GetFilterFields(packet);
  const std::vector<uint16_t> codes = ReadFilter(packet, fields, tables.GetMemory());
  const zuna::Windows windows = GetWindows(packet);
  const Type filter = GetFilterType(fields, from);
  const uint32_t outputs = fields.dde_wt_k;
  const std::vector<float> zeroPoints = ReadZeroPoints(packet, tables, filter, outputs);
  const float inputZero = from.DecodeZeroPoint(packet.Get(CONV_CFG::conv_quant_mulwt_const));
  const float resultZero = to.DecodeZeroPoint(packet.Get(CONV_CFG::rqu_add_const));
  const auto padding = static_cast<Element>(from.Decode(packet.Get(CBLD_CFG::pad_value)));

  const uint32_t addendsPerSlice = GetAddendsPerSlice(packet);

  // A transposed convolution is computed in several slices, which have their own weights. All other
  // convolutions have a single slice.
  const uint32_t slices = fields.CountSlices();
  const size_t weightsOfSlice = codes.size() / slices / outputs * outputs;
  std::vector<Tensor> results;
  for (uint32_t slice = 0; slice < slices; ++slice) {
    Scaling scaling =
        ReadScaling(packet, tables, {.input = from, .filter = filter, .result = to}, outputs,
                    /*firstAddend=*/slice * addendsPerSlice);
    const std::span sliceCodes(codes.data() + slice * weightsOfSlice, weightsOfSlice);
    std::vector<Element> weights = DecodeWeights<Element>(sliceCodes, filter, zeroPoints);
    SubtractInputZero(inputZero, weights, zeroPoints, scaling);

    const bool isDepthwise = fields.IsDepthwise();
    zuna::WindowSums<Element, Sum> sums(
        windows,
        {.outputs = outputs,
         .isDepthwise = isDepthwise,
         .outputsPerChannel = isDepthwise ? outputs / input.extents.channels : 1,
         .weights = std::move(weights)},
        padding);
    results.push_back(sums(input, to, resultZero, scaling));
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

uint32_t GetAddendsPerSlice(const Packet& packet) {
  // In a transposed convolution of asymmetric data, the addends include a correction for the
  // input's zero point. This correction depends on the weights, and each slice has its own weights.
  const bool hasOwnAddends = IsSet(packet, CONV_CFG::dde_deconv_en) &&
                             IsSet(packet, CONV_CFG::conv_bias_en) &&
                             GetInputType(packet).dataClass == zuna1::DataClass::kAsymmetric8;
  if (!hasOwnAddends) return 0;

  // The field is in units of 16 addends.
  const uint32_t distance = 16 * GetNumber(packet, CONV_CFG::conv_const_sram_shift);
  const uint32_t outputs = GetNumber(packet, CONV_CFG::dde_wt_k);
  if (distance < outputs) {
    Refuse(packet, CONV_CFG::conv_const_sram_shift,
           fmt::format("each slice has {} addends", outputs));
  }
  return distance;
}

uint64_t GetFilterSize(const Packet& packet) {
  const FilterFields fields = GetFilterFields(packet);
  if (packet.Get(CBLD_CFG::wt_src) == kPackedFilter) return fields.GetSize();
  const ComputedFilter filter(fields);
  return filter.runs * filter.runSize;
}

void CheckLoader(const Packet& packet) {
  CheckAreSame(packet, CBLD_CFG::tile_ic, packet, CONV_CFG::dde_tile_ic);
  CheckAreSame(packet, CBLD_WT::it_mode, packet, CONV_CFG::dde_it_mode);
  CheckAreSame(packet, CBLD_WT::conv_weight_mode, packet, CONV_CFG::dde_conv_weight_mode);

  const FilterFields fields = GetFilterFields(packet);
  if (packet.Get(CBLD_WT::wt_f_size) != fields.dde_wt_h * fields.dde_wt_w) {
    Refuse(packet, CBLD_WT::wt_f_size,
           fmt::format("the window has {} x {} pixels", fields.dde_wt_h, fields.dde_wt_w));
  }

  // CBLD loads dilated windows with the dilation as their stride. The fields have 4 bits, so 0
  // stands for 16.
  const ColumnsAndRows step = fields.dde_dilated_en ? ColumnsAndRows{.columns = fields.dde_stride_w,
                                                                     .rows = fields.dde_stride_h}
                                                    : GetWindowStep(fields);
  const auto checkStride = [&](CBLD_CFG::Field field, uint32_t stride) {
    if (packet.Get(field) != stride % 16) {
      Refuse(packet, field, fmt::format("the windows lie {} pixels apart", stride));
    }
  };
  checkStride(CBLD_CFG::stride_x, step.columns);
  checkStride(CBLD_CFG::stride_y, step.rows);
}

zuna::Windows GetWindows(const Packet& packet) {
  const auto get = [&](auto field) { return GetNumber(packet, field); };
  const uint32_t strideY = get(CONV_CFG::dde_stride_h), strideX = get(CONV_CFG::dde_stride_w);
  if (strideY == 0) Refuse(packet, CONV_CFG::dde_stride_h, "that is no stride");
  if (strideX == 0) Refuse(packet, CONV_CFG::dde_stride_w, "that is no stride");

  zuna::Windows windows;
  // A fully connected layer has windows of a single pixel.
  const auto function = static_cast<ConvolutionFunction>(packet.Get(CONV_CFG::dde_func));
  if (function == ConvolutionFunction::kFullyConnected) return windows;
  windows.y = {.before = get(CBLD_CFG::pad_top),
               .after = get(CBLD_CFG::pad_bottom),
               .taps = get(CONV_CFG::dde_wt_h)};
  windows.x = {.before = get(CBLD_CFG::pad_left),
               .after = get(CBLD_CFG::pad_right),
               .taps = get(CONV_CFG::dde_wt_w)};

  if (IsSet(packet, CONV_CFG::dde_dilated_en)) {
    // A dilated convolution has its dilation in the fields for the stride.
    windows.y.dilation = strideY;
    windows.x.dilation = strideX;
  } else if (IsSet(packet, CONV_CFG::dde_deconv_en)) {
    // A transposed convolution is computed as several convolutions with a stride of 1.
    windows.y.step = windows.x.step = 1;
  } else {
    windows.y.step = strideY;
    windows.x.step = strideX;
  }

  if (IsSet(packet, CBLD_CFG::conv3d_en)) {
    windows.layer = {.before = get(CBLD_CFG::conv3d_d_pad_f),
                     .after = get(CBLD_CFG::conv3d_d_pad_b),
                     .taps = get(CBLD_CFG::conv3d_df)};
  }
  return windows;
}

Type GetInputType(const Packet& packet) {
  if (static_cast<DataFormat>(packet.Get(CONV_CFG::dde_it_mode)) == DataFormat::k16With8BitFilter) {
    return {zuna1::DataClass::k16, packet.Get(CONV_CFG::conv_gcu_tc_en) != 0};
  }
  return GetType(packet, CONV_CFG::dde_it_mode, CONV_CFG::conv_gcu_tc_en);
}

namespace {

// Refuses the packet unless the field wt_c agrees with the channels of `input` and with the filter.
void CheckChannels(const Packet& packet, const Tensor& input) {
  if (input.extents.channels != CountInputChannels(packet)) {
    Refuse(packet, CBLD_WT::wt_c, fmt::format("there are {} channels", input.extents.channels));
  }

  // For a depthwise filter, wt_c holds the number of outputs, as dde_wt_k does.
  const bool isDepthwise = GetFilterFields(packet).IsDepthwise();
  if (isDepthwise && packet.Get(CBLD_WT::wt_c) != packet.Get(CONV_CFG::dde_wt_k)) {
    // The log then says, for instance, "CBLD_WT wt_c is 0x10: a depthwise filter has as many
    // outputs". That means: if wt_c is 16, a depthwise filter must have 16 outputs, but dde_wt_k
    // holds another number.
    Refuse(packet, CBLD_WT::wt_c, "a depthwise filter has as many outputs");
  }
}

// Refuses the packet if `input` has another type, or another number of channels or layers, than the
// packet says. `typeInPacket` is the type that the input has according to the packet. Refuse puts
// the field and its value before the text, for instance "CBLD_CFG conv3d_di is 0x3: there are 2
// layers".
void CheckInput(const Packet& packet, const Tensor& input, Type typeInPacket) {
  if (!input.type.StoresLike(typeInPacket)) {
    Refuse(packet, CONV_CFG::dde_it_mode, "the input has another type");
  }

  // With dynamic quantisation, the input has half precision, and the filter has 8-bit weights.
  const bool isDynamicallyQuantised = IsSet(packet, CONV_CFG::dde_dynamic_quant_enable);
  if (isDynamicallyQuantised && !typeInPacket.IsHalf()) {
    Refuse(packet, CONV_CFG::dde_dynamic_quant_enable, "the input has no halves");
  }

  CheckChannels(packet, input);

  // In a 3D convolution, the images of the batch are the layers of a volume. The field conv3d_di
  // holds their number.
  const bool is3D = IsSet(packet, CBLD_CFG::conv3d_en);
  const uint32_t layers = input.extents.batches;
  if (is3D && packet.Get(CBLD_CFG::conv3d_di) != layers) {
    Refuse(packet, CBLD_CFG::conv3d_di, fmt::format("there are {} layers", layers));
  }
}

}  // namespace

// Checks the packet, and then convolves with numbers that can hold the elements of the input:
// floats for half precision, and otherwise integers.
Tensor Convolve(const Packet& packet, const Tables& tables, const Tensor& input) {
  const Type from = GetInputType(packet);
  const Type to = GetType(packet, CONV_CFG::rqu_data_out_type, CONV_CFG::rqu_out_tc_en);
  CheckInput(packet, input, from);
  if (from.IsHalf()) return Convolve<float, float>(packet, tables, input, from, to);
  if (from.IsWide()) return Convolve<int32_t, int64_t>(packet, tables, input, from, to);
  return Convolve<int16_t, int32_t>(packet, tables, input, from, to);
}

}  // namespace quiren::host::zuna3
