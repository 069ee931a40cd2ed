#include "host/zuna3/PackedFilter.h"

#include <algorithm>
#include <utility>

namespace quiren::host::zuna3 {
namespace {

// The convolution engine has 16 lanes, each of which reads a row of 16 bytes of the filter at a
// time. A packed filter consists of the rows of lane 0, followed by those of lane 1, and so on.
constexpr uint32_t kLanes = 16, kRowBytes = 16;

constexpr uint64_t DivideUp(uint64_t value, uint64_t unit) { return (value + unit - 1) / unit; }

// How the weights of the outputs lie in a filter that isn't depthwise: those of one, two or four
// outputs side by side, or for a convolution that computes two or four pixels at once.
enum class Layout { kSingly, kInPairs, kInFours, kForTwoPixels, kForFourPixels };

// The values of the field dde_conv_weight_mode.
enum WeightMode : uint32_t { kSingleOutputs, kPairsOfOutputs, kFoursOfOutputs, kDepthwiseFilter };

Layout GetLayout(const FilterFields& fields) {
  if (fields.dde_func == ConvolutionFunction::kFullyConnected) return Layout::kInFours;
  switch (fields.dde_conv_weight_mode) {
    case kSingleOutputs:
      if (fields.dde_ob_c_2XACC) return Layout::kForTwoPixels;
      return fields.dde_blk_0_cfg == kFourPixelBlock ? Layout::kForFourPixels : Layout::kSingly;
    case kPairsOfOutputs:
      return Layout::kInPairs;
    case kFoursOfOutputs:
      return Layout::kInFours;
    default:
      Refuse(CONV_CFG::dde_conv_weight_mode, fields.dde_conv_weight_mode, "it isn't depthwise");
  }
}

// Where the weights of an output lie. A lane consists of groups. In a group, the weights of
// CountSlots() outputs lie side by side, each output in its slot.
struct OutputPosition {
  uint32_t lane, group, slot;
};

// Returns where the weights of output `o` lie. With Layout::kInPairs, for example, lane 0 holds
// those of outputs 0 and 16 side by side, and lane 1 those of outputs 1 and 17.
OutputPosition GetOutputPosition(Layout layout, uint32_t o) {
  switch (layout) {
    case Layout::kSingly:
      return {o % 16, o / 16, 0};
    case Layout::kInPairs:
      return {o % 16, o / 32, o % 32 / 16};
    case Layout::kInFours:
      return {o % 64 / 16 + o % 16 / 4 * 4, o / 64, o % 4};
    case Layout::kForTwoPixels:
      return {o % 8, o / 16, o % 16 / 8};
    case Layout::kForFourPixels:
      break;
  }
  return {o, 0, 0};
}

uint32_t CountSlots(Layout layout) {
  return layout == Layout::kInFours                                      ? 4
         : layout == Layout::kInPairs || layout == Layout::kForTwoPixels ? 2
                                                                         : 1;
}

// Returns how many outputs a group has in all lanes together.
uint32_t CountOutputsOfGroup(Layout layout) {
  switch (layout) {
    case Layout::kInPairs:
      return 32;
    case Layout::kInFours:
      return 64;
    default:
      return 16;
  }
}

// The order in which a packed filter holds the positions of its window, called taps. Where the
// stride is larger than the filter, it also has room for taps that the filter doesn't have.
struct Window {
  uint32_t count = 0;  // of all taps in the packed filter
  // For each tap of the filter, row by row, its number in the packed filter.
  std::vector<uint32_t> numbers;
};

Window GetWindow(const FilterFields& fields) {
  uint32_t stepX = fields.dde_stride_w, stepY = fields.dde_stride_h;
  if (fields.dde_deconv_en || fields.dde_dilated_en ||
      fields.dde_func == ConvolutionFunction::kFullyConnected) {
    stepX = stepY = 1;
  }
  if (!fields.IsDepthwise()) {
    const Layout layout = GetLayout(fields);
    if (layout == Layout::kForTwoPixels) stepX *= 2;
    if (layout == Layout::kForFourPixels) stepX *= 2, stepY *= 2;
  }
  const uint32_t width = std::max(fields.dde_wt_w, stepX);
  const uint32_t height = std::max(fields.dde_wt_h, stepY);

  // Taps that are a multiple of the stride apart follow each other.
  Window window;
  window.numbers.resize(fields.dde_wt_w * fields.dde_wt_h);
  for (uint32_t firstY = 0; firstY < stepY; ++firstY) {
    for (uint32_t firstX = 0; firstX < stepX; ++firstX) {
      for (uint32_t y = firstY; y < height; y += stepY) {
        for (uint32_t x = firstX; x < width; x += stepX, ++window.count) {
          if (y < fields.dde_wt_h && x < fields.dde_wt_w) {
            window.numbers[y * fields.dde_wt_w + x] = window.count;
          }
        }
      }
    }
  }
  return window;
}

// Where the weights lie, in bytes. The offset of a weight is that of its pixel plus that of its
// input, where a pixel has the weights for all inputs of one output and one tap.
struct WeightOffsets {
  std::vector<uint64_t> pixels;  // by slice, output, layer, row, column
  std::vector<uint64_t> inputs;

  // Adds the pixel that lies `offset` bytes behind the start of `slice` in `lane`.
  void AddPixel(uint64_t lane, uint64_t offset, uint64_t slice, const FilterFields& fields) {
    const uint64_t laneBytes = uint64_t{kRowBytes} * fields.wt_bank_pitch;
    const uint64_t sliceStart =
        slice * fields.wt_bank_pitch / fields.CountSlices() * uint64_t{kRowBytes};
    if (sliceStart + offset + inputs.back() + fields.GetWeightSize() > laneBytes) {
      Refuse(CBLD_WT::wt_bank_pitch, fields.wt_bank_pitch, "the filter is larger");
    }
    pixels.push_back(lane * laneBytes + sliceStart + offset);
  }
};

// The layout of a filter that isn't depthwise. Each lane consists of slices, a slice of groups of
// outputs, and a group of layers. A layer consists of packs: the weights for 4 bytes of
// neighbouring inputs. Its packs are in the order input, tap, slot.
class GroupedFilter {
 public:
  explicit GroupedFilter(const FilterFields& fields)
      : fields_(fields), layout_(GetLayout(fields)), window_(GetWindow(fields)) {
    inputsOfPack_ = fields.GetInputSize() == 1 ? 4 : 2;
    unusedInputs_ = fields.dde_front_invalid_c_size % inputsOfPack_;
    packSize_ = inputsOfPack_ * fields.GetWeightSize();
    layerSize_ = DivideUp(fields.wt_c + unusedInputs_, inputsOfPack_) * window_.count *
                 CountSlots(layout_) * packSize_;
    groupRows_ = DivideUp(fields.CountLayers() * layerSize_, kRowBytes);
    groups_ = DivideUp(fields.dde_wt_k, CountOutputsOfGroup(layout_));
    if (layout_ == Layout::kForFourPixels && fields.dde_wt_k > 4) {
      Refuse(CONV_CFG::dde_wt_k, fields.dde_wt_k, "only 4 outputs fit for four pixels at once");
    }
  }

  WeightOffsets GetWeightOffsets() const {
    WeightOffsets offsets;
    for (uint32_t c = 0; c < fields_.wt_c; ++c) {
      const uint64_t pack = (c + unusedInputs_) / inputsOfPack_;
      offsets.inputs.push_back(pack * window_.count * CountSlots(layout_) * packSize_ +
                               (c + unusedInputs_) % inputsOfPack_ * fields_.GetWeightSize());
    }
    for (uint32_t slice = 0; slice < fields_.CountSlices(); ++slice) {
      for (uint32_t o = 0; o < fields_.dde_wt_k; ++o) {
        const auto [lane, group, slot] = GetOutputPosition(layout_, o);
        for (uint32_t layer = 0; layer < fields_.CountLayers(); ++layer) {
          for (const uint32_t tap : window_.numbers) {
            offsets.AddPixel(lane,
                             group * groupRows_ * kRowBytes + layer * layerSize_ +
                                 (uint64_t{tap} * CountSlots(layout_) + slot) * packSize_,
                             slice, fields_);
          }
        }
      }
    }
    return offsets;
  }

  // Returns the filter without compression. Its lanes have GetPlainPitch() rows.
  //
  // In a compressed filter, a lane consists of tiles of wt_psize rows, and a tile holds as many
  // groups as the outputs that the accelerator computes at a time need.
  std::vector<uint8_t> Expand(std::span<const uint8_t> bytes) const {
    if (fields_.dde_deconv_en) {
      Refuse(CONV_CFG::dde_deconv_en, 1, "filters of transposed convolutions aren't compressed");
    }
    const uint32_t tileRows = fields_.wt_psize, laneRows = fields_.wt_bank_pitch;
    if (tileRows == 0 || laneRows % tileRows != 0) {
      Refuse(CBLD_WT::wt_psize, tileRows, "lanes aren't a multiple of it");
    }
    const uint32_t tiles = laneRows / tileRows;
    // Each row of 16 bytes has a bitmap of at least one byte, so the compressed filter can't be
    // smaller than this.
    if (groups_ * groupRows_ > uint64_t{kRowBytes} * laneRows) {
      Refuse(CBLD_WT::wt_bank_pitch, laneRows, "the filter is larger");
    }

    std::vector<uint8_t> plain;
    plain.reserve(kLanes * GetPlainPitch() * kRowBytes);
    for (uint32_t lane = 0; lane < kLanes; ++lane) {
      uint64_t groupsLeft = groups_;
      for (uint32_t tile = 0; tile < tiles; ++tile) {
        const uint64_t groupsOfTile =
            tiles == 1 ? groupsLeft
                       : DivideUp(tile == 0 ? fields_.first_tile_c : fields_.tile_c,
                                  CountOutputsOfGroup(layout_));
        const uint64_t count = std::min(groupsLeft, groupsOfTile);
        ExpandTile(
            bytes.subspan((uint64_t{lane} * laneRows + uint64_t{tile} * tileRows) * kRowBytes,
                          uint64_t{tileRows} * kRowBytes),
            count, plain);
        groupsLeft -= count;
      }
      if (groupsLeft > 0) Refuse(CFG_FLOW::tile_c, fields_.tile_c, "tiles leave outputs over");
    }
    return plain;
  }

  // Returns the rows of a lane without compression.
  uint64_t GetPlainPitch() const { return groups_ * groupRows_; }

 private:
  // Appends `groups` groups of a compressed tile to `plain`. Compression leaves out the most
  // frequent item, a byte or a half-precision number. Each group is a bitmap that tells which items
  // are stored, and behind it the stored ones. Both fill whole rows.
  void ExpandTile(std::span<const uint8_t> tile, uint64_t groups,
                  std::vector<uint8_t>& plain) const {
    const bool hasHalves =
        fields_.GetWeightSize() == 2 &&
        (fields_.dde_it_mode == DataFormat::kHalf || fields_.dde_it_mode == DataFormat::kHalfToo);
    const size_t itemSize = hasHalves ? 2 : 1;
    const uint64_t items = groupRows_ * kRowBytes / itemSize;
    const uint8_t commonItem[] = {static_cast<uint8_t>(fields_.dde_sparse_value),
                                  static_cast<uint8_t>(fields_.dde_sparse_value >> 8)};
    // Removes the next bytes from the tile, up to the end of a row, and returns them.
    const auto take = [&](uint64_t bytes) {
      const uint64_t rounded = DivideUp(bytes, kRowBytes) * kRowBytes;
      if (rounded > tile.size()) Refuse(CBLD_WT::wt_psize, fields_.wt_psize, "a tile is larger");
      const auto taken = tile.first(rounded);
      tile = tile.subspan(rounded);
      return taken;
    };
    for (uint64_t group = 0; group < groups; ++group) {
      const auto bitmap = take(DivideUp(items, 8));
      const auto isStored = [&](uint64_t i) { return bitmap[i / 8] >> i % 8 & 1; };
      uint64_t count = 0;
      for (uint64_t i = 0; i < items; ++i) count += isStored(i);
      const uint8_t* next = take(count * itemSize).data();
      for (uint64_t i = 0; i < items; ++i) {
        const uint8_t* const item = isStored(i) ? std::exchange(next, next + itemSize) : commonItem;
        plain.insert(plain.end(), item, item + itemSize);
      }
    }
  }

  const FilterFields& fields_;
  Layout layout_;
  Window window_;
  uint32_t inputsOfPack_;
  uint32_t unusedInputs_;          // before the first input, in its pack
  uint64_t packSize_, layerSize_;  // in bytes
  uint64_t groupRows_;             // rows of a group in each lane
  uint64_t groups_;
};

WeightOffsets GetDepthwiseWeightOffsets(const FilterFields& fields) {
  if (fields.dde_conv_weight_mode != kDepthwiseFilter) {
    Refuse(CONV_CFG::dde_conv_weight_mode, fields.dde_conv_weight_mode, "it is depthwise");
  }
  if (fields.conv3d_en) Refuse(CBLD_CFG::conv3d_en, 1, "it is depthwise");
  if (fields.wt_compress) Refuse(CBLD_CFG::wt_compress, 1, "depthwise filters aren't compressed");
  const Window window = GetWindow(fields);
  const bool isWide = fields.GetInputSize() == 2, isWideFilter = fields.GetWeightSize() == 2;

  // A row holds 4 or 8 taps of neighbouring channels: of 4 channels with 8-bit inputs, or of 2 with
  // 16-bit inputs. The rows of each 4 channels are spread over 4 lanes.
  const uint32_t tapsOfRow = isWide && !isWideFilter ? 8 : 4;
  const uint64_t rowsOfWindow = DivideUp(window.count, tapsOfRow);
  WeightOffsets offsets;
  offsets.inputs = {0};
  for (uint32_t slice = 0; slice < fields.CountSlices(); ++slice) {
    for (uint32_t c = 0; c < fields.dde_wt_k; ++c) {
      for (const uint32_t tap : window.numbers) {
        const uint64_t row =
            (isWide ? c / 16 * 2 + c % 4 / 2 : c / 16) * rowsOfWindow + tap / tapsOfRow;
        const uint32_t byte = !isWide        ? c % 4 * 4 + tap % 4
                              : isWideFilter ? c % 2 * 8 + tap % 4 * 2
                                             : tap % 8 / 4 * 8 + c % 2 * 4 + tap % 4;
        offsets.AddPixel(/*lane=*/c % 16 / 4 * 4 + row % 4, row / 4 * kRowBytes + byte, slice,
                         fields);
      }
    }
  }
  return offsets;
}

// Refuses fields that no filter has, and filters that are larger than `bytes`.
void CheckFields(const FilterFields& fields, std::span<const uint8_t> bytes) {
  const auto checkIsSet = [](auto field, uint32_t value) {
    if (value == 0) Refuse(field, value, "there is no such filter");
  };
  switch (fields.dde_func) {
    case ConvolutionFunction::kPlain:
    case ConvolutionFunction::kDepthwise:
    case ConvolutionFunction::kFullyConnected:
    case ConvolutionFunction::kDepthMultiplied:
      break;
    default:
      Refuse(CONV_CFG::dde_func, static_cast<int64_t>(fields.dde_func), "there is no such filter");
  }
  checkIsSet(CONV_CFG::dde_wt_k, fields.dde_wt_k);
  checkIsSet(CONV_CFG::dde_wt_h, fields.dde_wt_h);
  checkIsSet(CONV_CFG::dde_wt_w, fields.dde_wt_w);
  checkIsSet(CONV_CFG::dde_stride_h, fields.dde_stride_h);
  checkIsSet(CONV_CFG::dde_stride_w, fields.dde_stride_w);
  if (!fields.IsDepthwise()) checkIsSet(CBLD_WT::wt_c, fields.wt_c);
  if (fields.conv3d_en) checkIsSet(CBLD_CFG::conv3d_df, fields.conv3d_df);
  if (fields.GetSize() > bytes.size()) {
    Refuse(CBLD_WT::wt_bank_pitch, fields.wt_bank_pitch,
           fmt::format("there are {} bytes", bytes.size()));
  }

  // Even a compressed filter can't have so many weights. Checking this early limits the memory that
  // faulty fields can make the functions above allocate.
  const double weights = double{1} * fields.CountSlices() * fields.dde_wt_k * fields.CountLayers() *
                         fields.dde_wt_h * fields.dde_wt_w *
                         (fields.IsDepthwise() ? 1 : fields.wt_c);
  if (weights > 16.0 * fields.GetSize()) {
    Refuse(CBLD_WT::wt_bank_pitch, fields.wt_bank_pitch, "the filter is larger");
  }
}

// Reads weights of `weightSize` bytes from their offsets in `bytes`.
std::vector<uint16_t> ReadWeights(const WeightOffsets& offsets, size_t weightSize,
                                  std::span<const uint8_t> bytes) {
  std::vector<uint16_t> weights(offsets.pixels.size() * offsets.inputs.size());
  uint16_t* weight = weights.data();
  for (const uint64_t pixel : offsets.pixels) {
    const uint8_t* const start = &bytes[pixel];
    if (weightSize == 1) {
      for (const uint64_t input : offsets.inputs) *weight++ = start[input];
    } else {
      for (const uint64_t input : offsets.inputs) {
        *weight++ = start[input] | start[input + 1] << 8;
      }
    }
  }
  return weights;
}

}  // namespace

std::vector<uint16_t> ReadPackedFilter(const FilterFields& fields, std::span<const uint8_t> bytes) {
  CheckFields(fields, bytes);
  const size_t weightSize = fields.GetWeightSize();
  if (fields.IsDepthwise()) {
    return ReadWeights(GetDepthwiseWeightOffsets(fields), weightSize, bytes);
  }
  if (!fields.wt_compress) {
    return ReadWeights(GroupedFilter(fields).GetWeightOffsets(), weightSize, bytes);
  }
  const std::vector<uint8_t> plain = GroupedFilter(fields).Expand(bytes);
  FilterFields expanded = fields;
  expanded.wt_bank_pitch = plain.size() / (kLanes * kRowBytes);
  return ReadWeights(GroupedFilter(expanded).GetWeightOffsets(), weightSize, plain);
}

}  // namespace quiren::host::zuna3
