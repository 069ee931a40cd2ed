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
enum class Layout {
  kSingleOutputs,
  kPairsOfOutputs,
  kFoursOfOutputs,
  kForTwoPixels,
  kForFourPixels
};

// The values of the field dde_conv_weight_mode, which says how many outputs lie side by side, or
// that the filter is depthwise.
enum WeightMode : uint32_t { kSingleOutputs, kPairsOfOutputs, kFoursOfOutputs, kDepthwiseFilter };

// Returns how the weights lie in a filter that isn't depthwise: how many output channels have their
// weights side by side, or how many pixels the filter is packed for.
Layout GetLayout(const FilterFields& fields) {
  if (fields.dde_func == ConvolutionFunction::kFullyConnected) return Layout::kFoursOfOutputs;
  const bool computesTwoPixelsAtOnce = fields.dde_ob_c_2XACC;
  const bool computesFourPixelsAtOnce = fields.dde_blk_0_cfg == kFourPixelBlock;
  switch (fields.dde_conv_weight_mode) {
    case kSingleOutputs:
      if (computesTwoPixelsAtOnce) return Layout::kForTwoPixels;
      if (computesFourPixelsAtOnce) return Layout::kForFourPixels;
      return Layout::kSingleOutputs;
    case kPairsOfOutputs:
      return Layout::kPairsOfOutputs;
    case kFoursOfOutputs:
      return Layout::kFoursOfOutputs;
    default:
      // The mode is kDepthwiseFilter or unknown. Neither fits this filter, which isn't depthwise.
      Refuse(CONV_CFG::dde_conv_weight_mode, fields.dde_conv_weight_mode, "it isn't depthwise");
  }
}

// Where the weights of an output channel lie. A lane consists of groups. Each group has the weights
// of CountSlots() outputs side by side: each of these outputs has a slot.
struct OutputPosition {
  uint32_t lane, group, slot;
};

// Returns how many outputs a group has in all lanes together. For Layout::kForFourPixels, that is
// only an upper limit: a filter with this layout has a single group of at most 4 outputs.
uint32_t CountOutputsOfGroup(Layout layout) {
  switch (layout) {
    case Layout::kPairsOfOutputs:
      return 32;
    case Layout::kFoursOfOutputs:
      return 64;
    default:
      return 16;
  }
}

// Returns in which lane, group and slot the weights of an output channel lie. Each of the 16 lanes
// consists of groups, and a group has a slot for each output whose weights lie side by side there.
// The examples below are for the first group.
OutputPosition GetOutputPosition(Layout layout, uint32_t output) {
  const uint32_t group = output / CountOutputsOfGroup(layout);
  const uint32_t i = output % CountOutputsOfGroup(layout);  // index in the group, through all lanes
  switch (layout) {
    case Layout::kPairsOfOutputs:
      // Lane 0 has outputs 0 and 16, lane 1 has outputs 1 and 17, and so on.
      return {.lane = i % 16, .group = group, .slot = i / 16};
    case Layout::kForTwoPixels:
      // Lane 0 has outputs 0 and 8, lane 1 has outputs 1 and 9, and so on. Further lanes repeat
      // these weights, which isn't needed here.
      return {.lane = i % 8, .group = group, .slot = i / 8};
    case Layout::kFoursOfOutputs: {
      // Lane 0 has outputs 0 to 3, lane 4 has outputs 4 to 7, and so on, in the order of this
      // table.
      constexpr uint32_t kLanesOfFours[] = {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15};
      return {.lane = kLanesOfFours[i / 4], .group = group, .slot = i % 4};
    }
    case Layout::kSingleOutputs:
    case Layout::kForFourPixels:
      break;
  }
  // Output 0 is in lane 0, output 1 in lane 1, and so on.
  return {.lane = i, .group = group, .slot = 0};
}

uint32_t CountSlots(Layout layout) {
  return layout == Layout::kFoursOfOutputs                                      ? 4
         : layout == Layout::kPairsOfOutputs || layout == Layout::kForTwoPixels ? 2
                                                                                : 1;
}

// The taps of a filter, numbered in the order in which they are packed. A tap is a position in the
// filter's window. If the window moves by more than its own size each time, the packed filter also
// has room for taps that don't exist.
struct TapNumbers {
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
  // A depthwise filter is packed in the same way however many pixels are computed at once.
  if (fields.IsDepthwise()) return {stepX, stepY};

  // If another convolution computes several pixels at once, the window moves by all of them.
  const Layout layout = GetLayout(fields);
  if (layout == Layout::kForTwoPixels || layout == Layout::kForFourPixels) stepX *= 2;
  if (layout == Layout::kForFourPixels) stepY *= 2;
  return {stepX, stepY};
}

// Numbers the taps of a filter, that is, the positions in its window, in the order in which they
// are packed. If the window moves by 2 pixels each time, the taps in even rows and columns come
// first. Then those of a 3 x 3 window have these numbers:
//
//   0 4 1
//   6 8 7
//   2 5 3
TapNumbers NumberTaps(const FilterFields& fields) {
  const std::pair<uint32_t, uint32_t> steps = GetWindowSteps(fields);
  const uint32_t stepX = steps.first, stepY = steps.second;
  const uint32_t width = fields.dde_wt_w, height = fields.dde_wt_h;  // of the window

  // If a step is larger than the window, the packed filter also has room for taps that don't exist.
  // These get numbers, too.
  const uint32_t paddedWidth = std::max(width, stepX);
  const uint32_t paddedHeight = std::max(height, stepY);

  TapNumbers taps;
  taps.numbers.resize(width * height);

  // Numbers the tap at `firstX` and `firstY`, and all taps that are whole steps to the right of it
  // or below.
  const auto numberTapsFrom = [&](uint32_t firstX, uint32_t firstY) {
    for (uint32_t y = firstY; y < paddedHeight; y += stepY) {
      for (uint32_t x = firstX; x < paddedWidth; x += stepX) {
        const uint32_t number = taps.count++;
        const bool exists = y < height && x < width;
        if (exists) taps.numbers[y * width + x] = number;
      }
    }
  };
  for (uint32_t firstY = 0; firstY < stepY; ++firstY) {
    for (uint32_t firstX = 0; firstX < stepX; ++firstX) numberTapsFrom(firstX, firstY);
  }
  return taps;
}

// Where the weights lie in the packed filter, in bytes. A pixel of the filter has the weights of
// one output and one tap, for all inputs. The offset of a weight is that of its pixel plus that of
// its input.
struct WeightOffsets {
  std::vector<uint64_t> pixels;  // by slice, output, layer, row, column
  std::vector<uint64_t> inputs;

  // Adds the offset of the pixel that lies `offset` bytes behind the start of `slice` in `lane`.
  // Refuses the filter if it reaches beyond its lane. `inputs` must be complete.
  void AddOffset(uint64_t lane, uint64_t offset, uint64_t slice, const FilterFields& fields) {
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
// 4 neighbouring 8-bit inputs, or for 2 neighbouring 16-bit ones. The packs are in the order input,
// tap, slot.
class GroupedFilter {
 public:
  explicit GroupedFilter(const FilterFields& fields)
      : fields_(fields), layout_(GetLayout(fields)), taps_(NumberTaps(fields)) {
    inputsOfPack_ = fields.GetInputSize() == 1 ? 4 : 2;
    unusedInputs_ = fields.dde_front_invalid_c_size % inputsOfPack_;
    packSize_ = inputsOfPack_ * fields.GetWeightSize();
    layerSize_ = DivideUp(fields.wt_c + unusedInputs_, inputsOfPack_) * taps_.count *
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
      offsets.inputs.push_back(pack * taps_.count * CountSlots(layout_) * packSize_ +
                               (c + unusedInputs_) % inputsOfPack_ * fields_.GetWeightSize());
    }
    for (uint32_t slice = 0; slice < fields_.CountSlices(); ++slice) {
      for (uint32_t o = 0; o < fields_.dde_wt_k; ++o) {
        const auto [lane, group, slot] = GetOutputPosition(layout_, o);
        for (uint32_t layer = 0; layer < fields_.CountLayers(); ++layer) {
          for (const uint32_t tap : taps_.numbers) {
            offsets.AddOffset(lane,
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
  TapNumbers taps_;
  uint32_t inputsOfPack_;
  uint32_t unusedInputs_;          // before the first input, in its pack
  uint64_t packSize_, layerSize_;  // in bytes
  uint64_t groupRows_;             // rows of a group in each lane
  uint64_t groups_;
};

// Returns where the weight for channel `c` and a tap lies in its row of a depthwise filter, in
// bytes.
uint32_t GetByteInDepthwiseRow(bool has16BitInput, bool has16BitFilter, uint32_t c, uint32_t tap) {
  // With an 8-bit input, a row has 4 taps of each of 4 channels.
  if (!has16BitInput) return c % 4 * 4 + tap % 4;
  // With a 16-bit input and a 16-bit filter, a row has 4 taps of each of 2 channels.
  if (has16BitFilter) return c % 2 * 8 + tap % 4 * 2;
  // With a 16-bit input and an 8-bit filter, a row has 8 taps of each of 2 channels: the first 4
  // taps of both channels, and then the other 4.
  return tap % 8 / 4 * 8 + c % 2 * 4 + tap % 4;
}

// Where a weight lies: `offset` bytes behind the start of a lane, or of its slice if the lane has
// several slices.
struct WeightPosition {
  uint64_t lane, offset;
};

// How a depthwise filter is packed. Its weights fill rows of 16 bytes. A row has some taps of a
// group of neighbouring channels.
struct DepthwiseLayout {
  bool has16BitInput, has16BitFilter;
  uint32_t tapsOfRow;    // for each channel of the group
  uint64_t rowsOfGroup;  // the number of rows that have all taps of a group
};

// Returns how a depthwise filter with the given number of taps is packed.
DepthwiseLayout GetDepthwiseLayout(const FilterFields& fields, uint32_t taps) {
  const bool has16BitInput = fields.GetInputSize() == 2;
  const bool has16BitFilter = fields.GetWeightSize() == 2;

  // A row of 16 bytes has 4 taps of each channel, or 8 taps for a 16-bit input and 8-bit weights.
  const uint32_t tapsOfRow = has16BitInput && !has16BitFilter ? 8 : 4;
  return {.has16BitInput = has16BitInput,
          .has16BitFilter = has16BitFilter,
          .tapsOfRow = tapsOfRow,
          .rowsOfGroup = DivideUp(taps, tapsOfRow)};
}

// Returns where the weight for channel `c` and a tap lies in a depthwise filter. The weights fill
// rows of 16 bytes, and a group of neighbouring channels shares its rows.
WeightPosition GetDepthwisePosition(const DepthwiseLayout& layout, uint32_t c, uint32_t tap) {
  // Lanes 0 to 3 together hold channels 0 to 3, 16 to 19 and so on. Lanes 4 to 7 hold channels 4 to
  // 7, 20 to 23 and so on.
  const uint32_t firstLane = c % 16 / 4 * 4;

  // Count the groups that lie before this channel's group in these lanes.
  uint32_t groupsBefore;
  if (layout.has16BitInput) {
    // A group has 2 channels. For channel 18, they are the groups of channels 0 and 1, 2 and 3, and
    // 16 and 17.
    groupsBefore = c / 16 * 2 + c % 4 / 2;
  } else {
    // A group has 4 channels. For channel 18, there is only the group of channels 0 to 3.
    groupsBefore = c / 16;
  }

  // The rows of all groups are dealt out to the four lanes in turn.
  const uint64_t row = groupsBefore * layout.rowsOfGroup + tap / layout.tapsOfRow;
  const uint64_t lane = firstLane + row % 4;
  const uint64_t rowStart = row / 4 * kRowBytes;
  const uint32_t byteInRow =
      GetByteInDepthwiseRow(layout.has16BitInput, layout.has16BitFilter, c, tap);
  return {.lane = lane, .offset = rowStart + byteInRow};
}

// Throws CommandError if a depthwise filter can't have such fields.
void CheckDepthwiseFields(const FilterFields& fields) {
  if (fields.dde_conv_weight_mode != kDepthwiseFilter) {
    Refuse(CONV_CFG::dde_conv_weight_mode, fields.dde_conv_weight_mode, "it is depthwise");
  }
  if (fields.conv3d_en) Refuse(CBLD_CFG::conv3d_en, 1, "it is depthwise");
  if (fields.wt_compress) Refuse(CBLD_CFG::wt_compress, 1, "depthwise filters aren't compressed");
}

// Returns where all weights of a depthwise filter lie, in the order slice, channel, tap. The filter
// of a transposed convolution consists of several slices, any other filter is a single slice.
WeightOffsets GetDepthwiseWeightOffsets(const FilterFields& fields) {
  CheckDepthwiseFields(fields);
  // A tap is a position in the filter's window. Its number is its place in the packed order.
  const TapNumbers taps = NumberTaps(fields);
  const DepthwiseLayout layout = GetDepthwiseLayout(fields, taps.count);

  WeightOffsets offsets;
  offsets.inputs = {0};  // each output has weights for a single input
  for (uint32_t slice = 0; slice < fields.CountSlices(); ++slice) {
    for (uint32_t channel = 0; channel < fields.dde_wt_k; ++channel) {
      for (const uint32_t tap : taps.numbers) {
        const WeightPosition position = GetDepthwisePosition(layout, channel, tap);
        // The packed filter consists of 16 lanes, and each lane of slices. AddOffset turns the
        // position into an offset in the whole filter.
        offsets.AddOffset(position.lane, position.offset, slice, fields);
      }
    }
  }
  return offsets;
}

// Throws CommandError if the packed filter is larger than `bytes`, or too small for its weights.
// The field wt_bank_pitch tells its size.
void CheckSize(const FilterFields& fields, std::span<const uint8_t> bytes) {
  if (fields.GetSize() > bytes.size()) {
    Refuse(CBLD_WT::wt_bank_pitch, fields.wt_bank_pitch,
           fmt::format("there are {} bytes", bytes.size()));
  }

  // Faulty fields can ask for billions of weights. Refuse them before memory is allocated for each
  // weight. Not even a compressed filter has more than kMaxWeightsPerByte.
  constexpr double kMaxWeightsPerByte = 16;
  const uint32_t outputs = fields.dde_wt_k, rows = fields.dde_wt_h, columns = fields.dde_wt_w;
  const uint32_t inputs = fields.IsDepthwise() ? 1 : fields.wt_c;
  const uint32_t slices = fields.CountSlices();  // 1 unless the convolution is transposed
  const uint32_t layers = fields.CountLayers();  // 1 unless the convolution is 3D
  const double weights = double{1} * slices * outputs * layers * rows * columns * inputs;
  if (weights > kMaxWeightsPerByte * fields.GetSize()) {
    // The filter is larger than wt_bank_pitch says.
    Refuse(CBLD_WT::wt_bank_pitch, fields.wt_bank_pitch, "the filter is larger");
  }
}

// Throws CommandError if no filter can have such fields, or if it is larger than `bytes`.
void CheckFields(const FilterFields& fields, std::span<const uint8_t> bytes) {
  switch (fields.dde_func) {
    case ConvolutionFunction::kPlain:
    case ConvolutionFunction::kDepthwise:
    case ConvolutionFunction::kFullyConnected:
    case ConvolutionFunction::kDepthMultiplied:
      break;
    default:
      Refuse(CONV_CFG::dde_func, static_cast<int64_t>(fields.dde_func), "there is no such filter");
  }

  // No extent and no stride may be 0.
  const auto checkIsNot0 = [](auto field, uint32_t value) {
    if (value == 0) Refuse(field, value, "there is no such filter");
  };
  checkIsNot0(CONV_CFG::dde_wt_k, fields.dde_wt_k);  // output channels
  checkIsNot0(CONV_CFG::dde_wt_h, fields.dde_wt_h);
  checkIsNot0(CONV_CFG::dde_wt_w, fields.dde_wt_w);
  checkIsNot0(CONV_CFG::dde_stride_h, fields.dde_stride_h);
  checkIsNot0(CONV_CFG::dde_stride_w, fields.dde_stride_w);
  if (!fields.IsDepthwise()) checkIsNot0(CBLD_WT::wt_c, fields.wt_c);        // input channels
  if (fields.conv3d_en) checkIsNot0(CBLD_CFG::conv3d_df, fields.conv3d_df);  // layers
  CheckSize(fields, bytes);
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
  if (fields.IsDepthwise()) {  // such filters are never compressed
    return ReadWeights(GetDepthwiseWeightOffsets(fields), weightSize, bytes);
  }
  if (!fields.wt_compress) {
    return ReadWeights(GroupedFilter(fields).GetWeightOffsets(), weightSize, bytes);
  }

  const GroupedFilter compressed(fields);
  const std::vector<uint8_t> expandedBytes = compressed.Expand(bytes);

  // A filter consists of 16 lanes, and wt_bank_pitch holds their length. The expanded filter has
  // the same fields, except for this length.
  FilterFields expandedFields = fields;
  expandedFields.wt_bank_pitch = compressed.GetPlainPitch();
  return ReadWeights(GroupedFilter(expandedFields).GetWeightOffsets(), weightSize, expandedBytes);
}

}  // namespace quiren::host::zuna3
