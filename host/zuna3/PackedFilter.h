// Reads the weights of filters that the compiler has packed for ZUNA 3.0, that is, brought into the
// order in which the accelerator reads them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "host/zuna3/CommandError.h"

namespace quiren::host::zuna3 {

// The value of the field dde_blk_0_cfg with which the convolution computes blocks of 2 x 2 pixels
// at once. It only does so if the field dde_conv_weight_mode is 0.
inline constexpr uint32_t kFourPixelBlock = 9;

// The fields of a convolution's commands that describe its filter. The members have the same names
// as the fields in the commands.
struct FilterFields {
  ConvolutionFunction dde_func = ConvolutionFunction::kPlain;
  DataFormat dde_it_mode = DataFormat::kSymmetric8;
  bool dde_dynamic_quant_enable = false;
  uint32_t dde_conv_weight_mode = 0;
  bool dde_ob_c_2XACC = false;
  uint32_t dde_blk_0_cfg = 0;
  uint32_t dde_wt_k = 1;  // outputs
  uint32_t dde_wt_h = 1;
  uint32_t dde_wt_w = 1;
  uint32_t wt_c = 1;  // input channels; unused for depthwise filters
  uint32_t dde_stride_h = 1;
  uint32_t dde_stride_w = 1;
  bool dde_deconv_en = false;
  bool dde_dilated_en = false;
  uint32_t dde_front_invalid_c_size = 0;
  bool conv3d_en = false;
  uint32_t conv3d_df = 0;
  uint32_t wt_bank_pitch = 0;

  // The following fields are only used for compressed filters.
  bool wt_compress = false;
  uint32_t wt_psize = 0;
  uint32_t first_tile_c = 0;
  uint32_t tile_c = 0;
  uint16_t dde_sparse_value = 0;

  bool IsDepthwise() const {
    return dde_func == ConvolutionFunction::kDepthwise ||
           dde_func == ConvolutionFunction::kDepthMultiplied;
  }
  // Return the size of an input element and of a weight, in bytes.
  size_t GetInputSize() const {
    return dde_it_mode == DataFormat::kSymmetric8 || dde_it_mode == DataFormat::kAsymmetric8 ? 1
                                                                                             : 2;
  }
  size_t GetWeightSize() const {
    return dde_it_mode == DataFormat::k16With8BitFilter || dde_dynamic_quant_enable
               ? 1
               : GetInputSize();
  }
  // Returns how many slices the packed filter has. A transposed convolution is computed as several
  // convolutions with a stride of 1, and each of them has its own slice of weights. For instance,
  // with strides of 2 there are 4 slices, one for each pixel in a block of 2 x 2 pixels of the
  // result. Any other filter has one slice.
  uint32_t CountSlices() const { return dde_deconv_en ? dde_stride_w * dde_stride_h : 1; }
  // Returns the depth of a 3D convolution's filter, in layers. Any other filter has one layer.
  uint32_t CountLayers() const { return conv3d_en ? conv3d_df : 1; }
  // Returns the size of the packed filter, in bytes.
  uint64_t GetSize() const { return uint64_t{256} * wt_bank_pitch; }
};

struct ColumnsAndRows {
  uint32_t columns, rows;
};

// Returns how many columns and rows of the image the filter's window moves each time. That is the
// stride, or twice the stride in a direction in which the filter is packed for two pixels at once.
ColumnsAndRows GetWindowStep(const FilterFields& fields);

// Returns the bits of all weights, in the order slice, output, layer, row, column, input. Only
// transposed convolutions have several slices (see CountSlices), and only 3D convolutions several
// layers. `bytes` must begin at the address wt_baddr. Throws CommandError if the accelerator has no
// filter with such fields, or if `bytes` can't be such a filter.
std::vector<uint16_t> ReadPackedFilter(const FilterFields& fields, std::span<const uint8_t> bytes);

}  // namespace quiren::host::zuna3
