#include "host/zuna3/PackedFilter.h"

#include <algorithm>
#include <utility>

namespace quiren::host::zuna3 {
namespace {

// A packed filter consists of 16 lanes, which lie one behind the other. A lane consists of rows of
// 16 bytes.
constexpr uint32_t kLanes = 16, kRowBytes = 16;

constexpr uint64_t DivideUp(uint64_t value, uint64_t unit) { return (value + unit - 1) / unit; }

// How the weights lie in a filter that isn't depthwise. The first three layouts have the weights of
// one, two or four output channels side by side. The others are for convolutions that compute two
// or four pixels at once.
enum class Layout { kSingly, kInPairs, kInFours, kForTwoPixels, kForFourPixels };

// The values of the field dde_conv_weight_mode, which says how many outputs lie side by side, or
// that the filter is depthwise.
enum WeightMode : uint32_t { kSingleOutputs, kPairsOfOutputs, kFoursOfOutputs, kDepthwiseFilter };

// Returns the layout of a filter that isn't depthwise, as the command's fields determine it.
Layout GetLayout(const FilterFields& fields) {
  if (fields.dde_func == ConvolutionFunction::kFullyConnected) return Layout::kInFours;
  switch (fields.dde_conv_weight_mode) {
    case kSingleOutputs:
      // The convolution can compute two or four pixels at once.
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

// Where the weights of an output channel lie. A lane consists of groups. Each group has the weights
// of CountSlots() outputs side by side: each of these outputs has a slot.
struct OutputPosition {
  uint32_t lane, group, slot;
};

// Returns where the weights of output channel `o` lie in a packed filter. The filter consists of 16
// lanes, and a lane of groups. A group has the weights of one, two or four outputs side by side:
// each of these outputs has a slot. The accelerator determines which output lies where.
OutputPosition GetOutputPosition(Layout layout, uint32_t o) {
  switch (layout) {
    case Layout::kSingly:  // outputs 0 to 15 lie in lanes 0 to 15, and output 16 in lane 0 again
      return {.lane = o % 16, .group = o / 16, .slot = 0};
    case Layout::kInPairs:  // lane 0 begins with outputs 0 and 16, lane 1 with outputs 1 and 17
      return {.lane = o % 16, .group = o / 32, .slot = o % 32 / 16};
    case Layout::kInFours:  // lane 0 begins with outputs 0 to 3, lane 4 with 4 to 7, lane 1 with 16
                            // to 19
      return {.lane = o % 64 / 16 + o % 16 / 4 * 4, .group = o / 64, .slot = o % 4};
    // For several pixels at once, further lanes repeat the weights, which isn't needed here.
    case Layout::kForTwoPixels:  // lane 0 begins with outputs 0 and 8, lane 1 with outputs 1 and 9
      return {.lane = o % 8, .group = o / 16, .slot = o % 16 / 8};
    case Layout::kForFourPixels:
      break;
  }
  return {.lane = o, .group = 0, .slot = 0};
}

uint32_t CountSlots(Layout layout) {
  return layout == Layout::kInFours                                      ? 4
         : layout == Layout::kInPairs || layout == Layout::kForTwoPixels ? 2
                                                                         : 1;
}

// Returns how many outputs a group has in all lanes together. Layout::kForFourPixels has fewer than
// that, but also has only one group.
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

// The order of the taps in a packed filter. A tap is a position in the filter's window. If the
// window moves by more than its own size each time, the packed filter also has room for taps that
// don't exist.
struct Window {
  uint32_t count = 0;  // of all taps in the packed filter
  // For each tap of the filter, row by row, its number in the packed filter.
  std::vector<uint32_t> numbers;
};

// Returns how many columns and how many rows of the image the window moves each time.
std::pair<uint32_t, uint32_t> GetWindowSteps(const FilterFields& fields) {
  // Transposed and dilated convolutions are computed without a stride.
  uint32_t stepX = fields.dde_stride_w, stepY = fields.dde_stride_h;
  if (fields.dde_deconv_en || fields.dde_dilated_en ||
      fields.dde_func == ConvolutionFunction::kFullyConnected) {
    stepX = stepY = 1;
  }
  if (fields.IsDepthwise()) return {stepX, stepY};

  // If a convolution computes several pixels at once, the window moves by all of them.
  const Layout layout = GetLayout(fields);
  if (layout == Layout::kForTwoPixels || layout == Layout::kForFourPixels) stepX *= 2;
  if (layout == Layout::kForFourPixels) stepY *= 2;
  return {stepX, stepY};
}

// Returns the order of the taps, which are the positions in the filter's window: those that are a
// multiple of the stride apart follow each other. With a stride of 2, the taps in even rows and
// even columns come first, then those in even rows and odd columns, and then the odd rows in the
// same way.
Window GetWindow(const FilterFields& fields) {
  const auto [stepX, stepY] = GetWindowSteps(fields);

  // If a step is larger than the window, the packed filter also has room for taps that don't exist.
  const uint32_t width = std::max(fields.dde_wt_w, stepX);
  const uint32_t height = std::max(fields.dde_wt_h, stepY);

  // Number all taps in their new order, and write down the numbers of those that exist.
  Window window;
  window.numbers.resize(fields.dde_wt_w * fields.dde_wt_h);
  for (uint32_t firstY = 0; firstY < stepY; ++firstY) {
    for (uint32_t firstX = 0; firstX < stepX; ++firstX) {
      for (uint32_t y = firstY; y < height; y += stepY) {
        for (uint32_t x = firstX; x < width; x += stepX, ++window.count) {
          const bool exists = y < fields.dde_wt_h && x < fields.dde_wt_w;
          if (exists) window.numbers[y * fields.dde_wt_w + x] = window.count;
        }
      }
    }
  }
  return window;
}

// Where the weights lie in the packed filter, in bytes. A pixel of the filter has the weights of
// one output and one tap, for all inputs. The offset of a weight is that of its pixel plus that of
// its input.
struct WeightOffsets {
  std::vector<uint64_t> pixels;  // by slice, output, layer, row, column
  std::vector<uint64_t> inputs;

  // Adds the pixel that lies `offset` bytes behind the start of `slice` in `lane`. Refuses the
  // filter if it reaches beyond its lane. `inputs` must be complete.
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

// Finds the weights of a filter that isn't depthwise. Each lane consists of slices, a slice of
// groups of outputs, and a group of layers. A layer consists of packs: a pack has the weights for
// neighbouring inputs that take 4 bytes together. The packs are in the order input, tap, slot.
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

  // Returns where all weights lie if the filter isn't compressed.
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

  // Returns the uncompressed form of a compressed filter, whose lanes have GetPlainPitch() rows.
  //
  // A lane of a compressed filter consists of tiles of wt_psize rows. The accelerator computes some
  // outputs at a time, and a tile has the groups that these outputs need.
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

  // Returns the number of rows that a lane has without compression.
  uint64_t GetPlainPitch() const { return groups_ * groupRows_; }

 private:
  // Expands `groups` groups of a compressed tile, and appends them to `plain`. A group consists of
  // items, which are bytes or half-precision numbers. Compression leaves out items that have the
  // value dde_sparse_value. A compressed group begins with a bitmap that tells which items are
  // stored, and these items follow. Both parts fill whole rows.
  void ExpandTile(std::span<const uint8_t> tile, uint64_t groups,
                  std::vector<uint8_t>& plain) const {
    const bool hasHalfPrecision =
        fields_.GetWeightSize() == 2 &&
        (fields_.dde_it_mode == DataFormat::kHalf || fields_.dde_it_mode == DataFormat::kHalfAlias);
    const size_t itemSize = hasHalfPrecision ? 2 : 1;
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
      uint64_t storedItems = 0;
      for (uint64_t i = 0; i < items; ++i) storedItems += isStored(i);
      const uint8_t* next = take(storedItems * itemSize).data();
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

// Returns where the weight for channel `c` and a tap lies in its row of a depthwise filter, in
// bytes.
uint32_t GetByteInDepthwiseRow(bool has16BitInput, bool has16BitFilter, uint32_t c, uint32_t tap) {
  // The row has 4 taps of each of 4 channels.
  if (!has16BitInput) return c % 4 * 4 + tap % 4;
  // It has 4 taps of each of 2 channels, with 2 bytes a weight.
  if (has16BitFilter) return c % 2 * 8 + tap % 4 * 2;
  // It has 4 taps of each of 2 channels, and then 4 more taps of each.
  return tap % 8 / 4 * 8 + c % 2 * 4 + tap % 4;
}

// Returns where all weights of a depthwise filter lie. The packed filter consists of 16 lanes, and
// a lane of rows of 16 bytes. A row has some taps, that is, positions in the filter's window, of a
// group of neighbouring channels.
WeightOffsets GetDepthwiseWeightOffsets(const FilterFields& fields) {
  if (fields.dde_conv_weight_mode != kDepthwiseFilter) {
    Refuse(CONV_CFG::dde_conv_weight_mode, fields.dde_conv_weight_mode, "it is depthwise");
  }
  if (fields.conv3d_en) Refuse(CBLD_CFG::conv3d_en, 1, "it is depthwise");
  if (fields.wt_compress) Refuse(CBLD_CFG::wt_compress, 1, "depthwise filters aren't compressed");
  const Window window = GetWindow(fields);
  const bool has16BitInput = fields.GetInputSize() == 2,
             has16BitFilter = fields.GetWeightSize() == 2;
  const uint32_t tapsOfRow = has16BitInput && !has16BitFilter ? 8 : 4;
  const uint64_t rowsOfGroup = DivideUp(window.count, tapsOfRow);

  WeightOffsets offsets;
  offsets.inputs = {0};
  for (uint32_t slice = 0; slice < fields.CountSlices(); ++slice) {
    for (uint32_t c = 0; c < fields.dde_wt_k; ++c) {
      // Of each 16 channels, four lanes together hold channels 0 to 3, the next four lanes channels
      // 4 to 7, and so on. These 4 channels are one group, or two groups if the input has 16 bits.
      const uint32_t firstLane = c % 16 / 4 * 4;
      const uint32_t groupsBefore = has16BitInput ? c / 16 * 2 + c % 4 / 2 : c / 16;
      for (const uint32_t tap : window.numbers) {
        // The rows of all groups are dealt out to the four lanes in turn.
        const uint64_t row = groupsBefore * rowsOfGroup + tap / tapsOfRow;
        const uint32_t lane = firstLane + row % 4;
        const uint64_t rowStart = row / 4 * kRowBytes;
        const uint32_t byte = GetByteInDepthwiseRow(has16BitInput, has16BitFilter, c, tap);
        offsets.AddPixel(lane, rowStart + byte, slice, fields);
      }
    }
  }
  return offsets;
}

// Throws CommandError if no filter can have such fields, or if it is larger than `bytes`.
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

  // Even a compressed filter has at most kMaxWeightsPerByte. Checking this early limits the memory
  // that the functions above allocate for faulty fields.
  constexpr double kMaxWeightsPerByte = 16;
  const double weights = double{1} * fields.CountSlices() * fields.dde_wt_k * fields.CountLayers() *
                         fields.dde_wt_h * fields.dde_wt_w *
                         (fields.IsDepthwise() ? 1 : fields.wt_c);
  if (weights > kMaxWeightsPerByte * fields.GetSize()) {
    Refuse(CBLD_WT::wt_bank_pitch, fields.wt_bank_pitch, "the filter is larger");
  }
}

// Returns the weights that lie at the given offsets of `bytes`. Each of them has `weightSize`
// bytes.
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

// Finds out where the weights lie, and reads them. A compressed filter is expanded first.
std::vector<uint16_t> ReadPackedFilter(const FilterFields& fields, std::span<const uint8_t> bytes) {
  CheckFields(fields, bytes);
  const size_t weightSize = fields.GetWeightSize();
  if (fields.IsDepthwise()) {
    return ReadWeights(GetDepthwiseWeightOffsets(fields), weightSize, bytes);
  }
  if (!fields.wt_compress) {
    return ReadWeights(GroupedFilter(fields).GetWeightOffsets(), weightSize, bytes);
  }

  // The expanded lanes have another length, which the fields must tell.
  const std::vector<uint8_t> plain = GroupedFilter(fields).Expand(bytes);
  FilterFields expanded = fields;
  expanded.wt_bank_pitch = plain.size() / (kLanes * kRowBytes);
  return ReadWeights(GroupedFilter(expanded).GetWeightOffsets(), weightSize, plain);
}

}  // namespace quiren::host::zuna3
