// Reads filters back that are packed for ZUNA 3.0.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "host/zuna3/CommandError.h"

namespace quiren::host::zuna3 {

// What the commands of a convolution say about its filter, under the names of their fields.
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
  uint32_t wt_c = 1;  // input channels; depthwise filters don't need it
  uint32_t dde_stride_h = 1;
  uint32_t dde_stride_w = 1;
  bool dde_deconv_en = false;
  bool dde_dilated_en = false;
  uint32_t dde_front_invalid_c_size = 0;
  bool conv3d_en = false;
  uint32_t conv3d_df = 0;
  uint32_t wt_bank_pitch = 0;

  // Compressed ones need these, too.
  bool wt_compress = false;
  uint32_t wt_psize = 0;
  uint32_t first_tile_c = 0;
  uint32_t tile_c = 0;
  uint16_t dde_sparse_value = 0;

  bool IsDepthwise() const {
    return dde_func == ConvolutionFunction::kDepthwise ||
           dde_func == ConvolutionFunction::kDepthMultiplied;
  }
  size_t GetInputSize() const {  // in bytes, as the next one
    return dde_it_mode == DataFormat::kSymmetric8 || dde_it_mode == DataFormat::kAsymmetric8 ? 1
                                                                                             : 2;
  }
  size_t GetWeightSize() const {
    return dde_it_mode == DataFormat::k16With8BitFilter || dde_dynamic_quant_enable
               ? 1
               : GetInputSize();
  }
  uint32_t CountSlices() const { return dde_deconv_en ? dde_stride_w * dde_stride_h : 1; }
  uint32_t CountLayers() const { return conv3d_en ? conv3d_df : 1; }
  uint64_t GetSize() const { return uint64_t{256} * wt_bank_pitch; }  // in bytes
};

// The weights as they are stored, in the order slice of a transposed convolution, output, layer,
// row, column, input. `bytes` begins at wt_baddr and has at least GetSize(). Throws CommandError
// when no filter has such fields, or doesn't lie in its bytes.
std::vector<uint16_t> ReadPackedFilter(const FilterFields& fields, std::span<const uint8_t> bytes);

}  // namespace quiren::host::zuna3
