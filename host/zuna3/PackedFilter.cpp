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

// The values of the field dde_conv_weight_mode.
enum WeightMode : uint32_t { kMode1Output, kMode2Outputs, kMode4Outputs, kModeDepthwise };

// Returns how the weights lie in a filter that isn't depthwise. Normally, dde_conv_weight_mode says
// how many output channels have their weights side by side. For the mode kMode1Output, there are
// also layouts for convolutions that compute two or four pixels at once.
Layout GetLayout(const FilterFields& fields) {
  // Fully connected layers always have this layout, whatever their mode is.
  if (fields.dde_func == ConvolutionFunction::kFullyConnected) return Layout::kFoursOfOutputs;

  const bool computesTwoPixelsAtOnce = fields.dde_ob_c_2XACC;
  const bool computesFourPixelsAtOnce = fields.dde_blk_0_cfg == kFourPixelBlock;
  switch (fields.dde_conv_weight_mode) {
    case kMode1Output:
      if (computesTwoPixelsAtOnce) return Layout::kForTwoPixels;
      if (computesFourPixelsAtOnce) return Layout::kForFourPixels;
      return Layout::kSingleOutputs;
    case kMode2Outputs:
      return Layout::kPairsOfOutputs;
    case kMode4Outputs:
      return Layout::kFoursOfOutputs;
    default:
      // The mode is kModeDepthwise or unknown. Neither fits this filter, which isn't depthwise.
      Refuse(CONV_CFG::dde_conv_weight_mode, fields.dde_conv_weight_mode, "it isn't depthwise");
  }
}

// Where the weights of an output channel lie. Neighbouring outputs form a group, which is spread
// over the lanes. A lane has CountSlots() slots for each group, and each slot holds the weights of
// one output. For instance, if a group has 64 outputs, the first four are in the slots of lane 0.
struct OutputPosition {
  uint32_t lane, group, slot;
};

// Returns how many neighbouring outputs form a group. For Layout::kForFourPixels, that is only an
// upper limit: a filter with this layout has a single group of at most 4 outputs.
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

// Returns where to read the weights of an output channel: in which group of neighbouring outputs,
// in which of the 16 lanes, and in which slot if several outputs of the group share this lane.
OutputPosition GetOutputPosition(Layout layout, uint32_t output) {
  const uint32_t outputsOfGroup = CountOutputsOfGroup(layout);
  const uint32_t group = output / outputsOfGroup;
  const uint32_t i = output % outputsOfGroup;  // the output's index in its group

  if (layout == Layout::kFoursOfOutputs) {
    // Four neighbouring outputs share a lane: outputs 0 to 3 are in lane 0, outputs 4 to 7 in lane
    // 4, and outputs 16 to 19 in lane 1.
    constexpr uint32_t kLanesOfFours[] = {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15};
    return {.lane = kLanesOfFours[i / 4], .group = group, .slot = i % 4};
  }

  // If the convolution computes two pixels at once, lanes 8 to 15 have the same outputs as lanes 0
  // to 7. So only use lanes 0 to 7.
  const uint32_t lanes = layout == Layout::kForTwoPixels ? 8 : 16;

  // The first outputs of the group are in slot 0 of the lanes, and further outputs are in slot 1.
  // For instance, if the group has 32 outputs, output 15 is in slot 0 of lane 15, and output 16 is
  // in slot 1 of lane 0.
  return {.lane = i % lanes, .group = group, .slot = i / lanes};
}

uint32_t CountSlots(Layout layout) {
  return layout == Layout::kFoursOfOutputs                                      ? 4
         : layout == Layout::kPairsOfOutputs || layout == Layout::kForTwoPixels ? 2
                                                                                : 1;
}

// The taps of a filter, numbered in the order in which they are packed. A tap is a position in the
// filter's window. The packed filter can have room for more taps than the window has. For instance,
// if a window of 1 x 1 taps moves by 2 pixels each time, there is room for 2 x 2 taps.
struct TapNumbers {
  uint32_t count = 0;  // of all taps in the packed filter
  // For each tap of the filter, row by row, its number in the packed filter.
  std::vector<uint32_t> numbers;
};

// Returns the size of the block of pixels that a filter is packed for: 1 x 1, 2 x 1 or 2 x 2 pixels
// of the result. The convolution computes all pixels of such a block at once.
ColumnsAndRows GetPixelsAtOnce(const FilterFields& fields) {
  // Depthwise filters are always packed for single pixels.
  if (fields.IsDepthwise()) return {.columns = 1, .rows = 1};
  switch (GetLayout(fields)) {
    case Layout::kForTwoPixels:
      return {.columns = 2, .rows = 1};
    case Layout::kForFourPixels:
      return {.columns = 2, .rows = 2};
    default:
      return {.columns = 1, .rows = 1};
  }
}

}  // namespace

ColumnsAndRows GetWindowStep(const FilterFields& fields) {
  // Transposed, dilated and fully connected layers are computed with a stride of 1, whatever the
  // fields for the stride hold.
  const bool hasStride = !fields.dde_deconv_en && !fields.dde_dilated_en &&
                         fields.dde_func != ConvolutionFunction::kFullyConnected;
  const uint32_t strideX = hasStride ? fields.dde_stride_w : 1;
  const uint32_t strideY = hasStride ? fields.dde_stride_h : 1;

  const ColumnsAndRows pixels = GetPixelsAtOnce(fields);
  return {.columns = strideX * pixels.columns, .rows = strideY * pixels.rows};
}

namespace {

// A tap of a filter: a position in its window.
struct Tap {
  uint32_t x, y;
};

// Returns the taps of a window that moves by `step` each time, in the order in which they are
// packed. Taps whose distance is a multiple of `step` come one after the other. For instance, if a
// window of 3 x 3 taps moves by 2 pixels, its four corners come first:
//
//   0 4 1
//   6 8 7
//   2 5 3
std::vector<Tap> GetTapsInPackedOrder(uint32_t width, uint32_t height, ColumnsAndRows step) {
  std::vector<Tap> taps;
  for (uint32_t y = 0; y < height; ++y) {
    for (uint32_t x = 0; x < width; ++x) taps.push_back({.x = x, .y = y});
  }

  // Sort the taps by the remainders of `y` and `x` when they are divided by the step. Taps with the
  // same remainders stay in their order, row by row.
  std::ranges::stable_sort(
      taps, {}, [&](Tap tap) { return std::pair(tap.y % step.rows, tap.x % step.columns); });
  return taps;
}

// Numbers the taps of a filter in the order in which they are packed. A tap is a position in the
// filter's window.
TapNumbers NumberTaps(const FilterFields& fields) {
  const uint32_t width = fields.dde_wt_w, height = fields.dde_wt_h;  // of the window

  // If the window moves by more than its own size, the packed filter has room for more taps than
  // there are. For instance, if a window of 1 x 1 moves by 2 pixels, there is room for 2 x 2 taps.
  const ColumnsAndRows step = GetWindowStep(fields);
  const std::vector<Tap> packedTaps =
      GetTapsInPackedOrder(std::max(width, step.columns), std::max(height, step.rows), step);

  TapNumbers taps;
  taps.count = packedTaps.size();
  taps.numbers.resize(width * height);
  for (uint32_t number = 0; number < taps.count; ++number) {
    const Tap tap = packedTaps[number];
    const bool isInWindow = tap.x < width && tap.y < height;
    if (isInWindow) taps.numbers[tap.y * width + tap.x] = number;
  }
  return taps;
}

// Where a weight lies: `offset` bytes behind the start of a lane, or of its slice if the lane has
// several slices.
struct WeightPosition {
  uint64_t lane, offset;
};

// Where the weights lie in the packed filter, in bytes. A pixel of the filter has the weights of
// one output and one tap, for all inputs. The offset of a weight is that of its pixel plus that of
// its input.
struct WeightOffsets {
  std::vector<uint64_t> pixels;  // by slice, output, layer, row, column
  std::vector<uint64_t> inputs;

  // Appends the offset of one of the filter's pixels to `pixels`. The pixel lies in the lane
  // `position.lane`, `position.offset` bytes behind the start of slice number `slice`. Refuses the
  // filter if the pixel's weights reach beyond the end of the lane. This check reads `inputs`,
  // which must be filled before.
  void AddPosition(const FilterFields& fields, uint64_t slice, const WeightPosition& position) {
    const uint64_t laneBytes = uint64_t{kRowBytes} * fields.wt_bank_pitch;
    const uint64_t sliceStart =
        slice * fields.wt_bank_pitch / fields.CountSlices() * uint64_t{kRowBytes};
    if (sliceStart + position.offset + inputs.back() + fields.GetWeightSize() > laneBytes) {
      Refuse(CBLD_WT::wt_bank_pitch, fields.wt_bank_pitch, "the filter is larger");
    }
    pixels.push_back(position.lane * laneBytes + sliceStart + position.offset);
  }
};

// Finds the weights of a filter that isn't depthwise. In each lane, the weights are sorted by
// slice, then by group of outputs, layer, pack, tap and slot. CountSlices explains slices, and
// OutputPosition explains groups and slots. Layers are the positions along the depth of a 3D
// filter: any other filter has one layer. A pack is 4 neighbouring input channels of 8 bits, or 2
// of 16 bits. Its weights for the same output and tap lie side by side.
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

  // Returns where all weights lie. A compressed filter must be expanded before, see Expand.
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
            const uint64_t offset = group * groupRows_ * kRowBytes + layer * layerSize_ +
                                    (uint64_t{tap} * CountSlots(layout_) + slot) * packSize_;
            offsets.AddPosition(fields_, slice, {.lane = lane, .offset = offset});
          }
        }
      }
    }
    return offsets;
  }

  // Expands a compressed filter. The lanes of the result have GetPlainPitch() rows.
  //
  // A lane of a compressed filter consists of one or more tiles of wt_psize rows. If there are
  // several tiles, each has the lane's weights for some of the outputs: for instance, the first
  // tile for outputs 0 to 31, and the second tile for outputs 32 to 63.
  std::vector<uint8_t> Expand(std::span<const uint8_t> bytes) const {
    if (fields_.dde_deconv_en) {
      Refuse(CONV_CFG::dde_deconv_en, 1, "filters of transposed convolutions aren't compressed");
    }
    const uint32_t tileRows = fields_.wt_psize, laneRows = fields_.wt_bank_pitch;
    if (tileRows == 0 || laneRows % tileRows != 0) {
      Refuse(CBLD_WT::wt_psize, tileRows, "lanes aren't a multiple of it");
    }
    const uint32_t tiles = laneRows / tileRows;
    // An expanded lane has groups_ * groupRows_ rows. For each of them, the compressed lane has at
    // least one byte of a bitmap. Refuse the filter if its lanes are too small for these bytes.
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

  // Returns the number of rows that a lane of a compressed filter has after Expand.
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
    // Removes the next `bytes` bytes from the tile, rounded up to whole rows, and returns them.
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

// How a depthwise filter is packed. Its weights fill rows of 16 bytes. A row has some taps of a
// group of neighbouring output channels.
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

// Returns where the weight for channel `c` and a tap lies in its row of a packed depthwise filter,
// in bytes. Such a row has 16 bytes.
uint32_t GetByteInDepthwiseRow(const DepthwiseLayout& layout, uint32_t c, uint32_t tap) {
  // With an 8-bit input, the 16 bytes of a row hold 4 taps for each of 4 channels, one channel
  // after the other.
  if (!layout.has16BitInput) return c % 4 * 4 + tap % 4;
  // With a 16-bit input and a 16-bit filter, the 16 bytes hold 4 taps for one channel, and then 4
  // taps for the next channel.
  if (layout.has16BitFilter) return c % 2 * 8 + tap % 4 * 2;
  // With a 16-bit input and an 8-bit filter, the 16 bytes hold 8 taps for each of 2 channels: the
  // first 4 taps for both channels, and then the other 4 taps for both.
  return tap % 8 / 4 * 8 + c % 2 * 4 + tap % 4;
}

// Returns how many rows of a depthwise filter lie before the first row of channel `c`. Only counts
// rows in the 4 lanes that hold channel `c`. For instance, lanes 0 to 3 hold channels 0 to 3, then
// channels 16 to 19, and so on. So only the rows of channels 0 to 3 lie before channel 16.
uint64_t CountDepthwiseRowsBefore(const DepthwiseLayout& layout, uint32_t c) {
  // The 4 lanes that hold channel `c` get one group of 4 channels out of every 16 channels. Count
  // the groups in these lanes that lie before the group of channel `c`: none for channels 0 to 15,
  // one for channels 16 to 31, and so on. With an 8-bit input, the 4 channels of a group share
  // their rows.
  const uint32_t foursBefore = c / 16;
  if (!layout.has16BitInput) return foursBefore * layout.rowsOfGroup;

  // With a 16-bit input, only 2 neighbouring channels share their rows. For instance, lanes 0 to 3
  // hold channels 0 to 3, and then channels 16 to 19. So three pairs of channels lie before channel
  // 18: channels 0 and 1, 2 and 3, and 16 and 17.
  const uint32_t pairsBefore = foursBefore * 2 + c % 4 / 2;
  return pairsBefore * layout.rowsOfGroup;
}

// Returns where the weight for a channel and a tap lies in a depthwise filter. The filter consists
// of 16 lanes, and each lane of rows of 16 bytes.
WeightPosition GetDepthwisePosition(const DepthwiseLayout& layout, uint32_t channel, uint32_t tap) {
  // The rows of channels 0 to 3 are spread over lanes 0 to 3, those of channels 4 to 7 over lanes 4
  // to 7, and so on. The rows of channels 16 to 19 are in lanes 0 to 3 again.
  const uint32_t firstLane = channel % 16 / 4 * 4;

  // `row` is an index among the rows of all channels that the 4 lanes from `firstLane` on hold.
  // These lanes get the rows in turn: row 0 is in the first lane, row 1 in the second one, and row
  // 4 in the first one again.
  const uint64_t row = CountDepthwiseRowsBefore(layout, channel) + tap / layout.tapsOfRow;
  const uint64_t lane = firstLane + row % 4;
  const uint64_t rowInLane = row / 4;

  const uint32_t byteInRow = GetByteInDepthwiseRow(layout, channel, tap);
  return {.lane = lane, .offset = rowInLane * kRowBytes + byteInRow};
}

// Throws CommandError if a depthwise filter can't have such fields.
void CheckDepthwiseFields(const FilterFields& fields) {
  if (fields.dde_conv_weight_mode != kModeDepthwise) {
    Refuse(CONV_CFG::dde_conv_weight_mode, fields.dde_conv_weight_mode, "it is depthwise");
  }
  if (fields.conv3d_en) Refuse(CBLD_CFG::conv3d_en, 1, "it is depthwise");
  if (fields.wt_compress) Refuse(CBLD_CFG::wt_compress, 1, "depthwise filters aren't compressed");
}

// Returns where the weights of a depthwise filter lie. There is one for each output channel and
// each tap, that is, each position in the filter's window.
WeightOffsets GetDepthwiseWeightOffsets(const FilterFields& fields) {
  CheckDepthwiseFields(fields);
  const TapNumbers taps = NumberTaps(fields);
  const DepthwiseLayout layout = GetDepthwiseLayout(fields, taps.count);

  WeightOffsets offsets;
  offsets.inputs = {0};  // each output has weights for a single input

  // The filter of a transposed convolution consists of several slices, which are all packed in the
  // same way. Any other filter is a single slice.
  for (uint32_t slice = 0; slice < fields.CountSlices(); ++slice) {
    for (uint32_t channel = 0; channel < fields.dde_wt_k; ++channel) {
      for (const uint32_t tapNumber : taps.numbers) {  // the tap's place in the packed order
        const WeightPosition positionInSlice = GetDepthwisePosition(layout, channel, tapNumber);
        offsets.AddPosition(fields, slice, positionInSlice);
      }
    }
  }
  return offsets;
}

// Throws CommandError if the packed filter is larger than `bytes`, or far too small for its
// weights. The field wt_bank_pitch tells its size.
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

// Throws CommandError if the filter has an impossible function, extent, stride or size.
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

// Returns the weights of a compressed filter. Expands the filter, and reads them from the result.
std::vector<uint16_t> ReadCompressedFilter(const FilterFields& fields,
                                           std::span<const uint8_t> bytes) {
  const GroupedFilter compressed(fields);
  const std::vector<uint8_t> expandedBytes = compressed.Expand(bytes);

  // A filter consists of 16 lanes, and wt_bank_pitch holds their length. The expanded filter has
  // the same fields, except for this length.
  FilterFields expandedFields = fields;
  expandedFields.wt_bank_pitch = compressed.GetPlainPitch();
  const WeightOffsets offsets = GroupedFilter(expandedFields).GetWeightOffsets();
  return ReadWeights(offsets, fields.GetWeightSize(), expandedBytes);
}

}  // namespace

// Finds out where the weights lie in the packed filter, and reads them.
std::vector<uint16_t> ReadPackedFilter(const FilterFields& fields, std::span<const uint8_t> bytes) {
  CheckFields(fields, bytes);
  const size_t weightSize = fields.GetWeightSize();
  if (fields.IsDepthwise()) {  // such filters are never compressed
    return ReadWeights(GetDepthwiseWeightOffsets(fields), weightSize, bytes);
  }
  if (fields.wt_compress) return ReadCompressedFilter(fields, bytes);
  return ReadWeights(GroupedFilter(fields).GetWeightOffsets(), weightSize, bytes);
}

}  // namespace quiren::host::zuna3
