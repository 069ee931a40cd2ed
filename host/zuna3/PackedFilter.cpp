#include "host/zuna3/PackedFilter.h"

#include <algorithm>
#include <utility>

namespace quiren::host::zuna3 {
namespace {

constexpr uint32_t kLanes = 16, kRow = 16;  // bytes

constexpr uint64_t DivideUp(uint64_t value, uint64_t unit) { return (value + unit - 1) / unit; }

// How outputs are laid, but for depthwise filters.
enum class Layout { kSingly, kInPairs, kInFours, kForTwoPixels, kForFourPixels };

Layout GetLayout(const FilterFields& fields) {
  if (fields.dde_func == ConvolutionFunction::kFullyConnected) return Layout::kInFours;
  switch (fields.dde_conv_weight_mode) {
    case 0:
      if (fields.dde_ob_c_2XACC) return Layout::kForTwoPixels;
      return fields.dde_blk_0_cfg == 9 ? Layout::kForFourPixels : Layout::kSingly;
    case 1:
      return Layout::kInPairs;
    case 2:
      return Layout::kInFours;
    default:
      Refuse(CONV_CFG::dde_conv_weight_mode, fields.dde_conv_weight_mode, "it isn't depthwise");
  }
}

// Where an output's weights are: the lane, the group in it, and which one of those that lie side by
// side there.
struct OutputPlace {
  uint32_t lane, group, slot;
};

OutputPlace GetOutputPlace(Layout layout, uint32_t o) {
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

uint32_t CountSlots(Layout layout) {  // side by side
  return layout == Layout::kInFours                                      ? 4
         : layout == Layout::kInPairs || layout == Layout::kForTwoPixels ? 2
                                                                         : 1;
}

uint32_t CountOutputsOfGroup(Layout layout) {  // in all lanes
  switch (layout) {
    case Layout::kInPairs:
      return 32;
    case Layout::kInFours:
      return 64;
    default:
      return 16;
  }
}

// The places of a window, in the order in which the convolution meets them.
struct Window {
  uint32_t count = 0;
  std::vector<uint32_t> numbers;  // of the filter's places, row by row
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

// Where the weights lie: each at the sum of what its pixel and its input add.
struct Places {
  std::vector<uint64_t> pixels;  // by slice, output, layer, row, column
  std::vector<uint64_t> inputs;

  void Add(uint64_t lane, uint64_t byte, uint64_t slice, const FilterFields& fields) {
    const uint64_t pitch = uint64_t{kRow} * fields.wt_bank_pitch;
    const uint64_t sliceStart =
        slice * fields.wt_bank_pitch / fields.CountSlices() * uint64_t{kRow};
    if (sliceStart + byte + inputs.back() + fields.GetWeightSize() > pitch) {
      Refuse(CBLD_WT::wt_bank_pitch, fields.wt_bank_pitch, "the filter is larger");
    }
    pixels.push_back(lane * pitch + sliceStart + byte);
  }
};

// Of a filter that isn't depthwise.
class GroupedFilter {
 public:
  explicit GroupedFilter(const FilterFields& fields)
      : fields_(fields), layout_(GetLayout(fields)), window_(GetWindow(fields)) {
    inputsOfPack_ = fields.GetInputSize() == 1 ? 4 : 2;
    lead_ = fields.dde_front_invalid_c_size % inputsOfPack_;
    packSize_ = inputsOfPack_ * fields.GetWeightSize();
    layerSize_ = DivideUp(fields.wt_c + lead_, inputsOfPack_) * window_.count *
                 CountSlots(layout_) * packSize_;
    groupRows_ = DivideUp(fields.CountLayers() * layerSize_, kRow);
    groups_ = DivideUp(fields.dde_wt_k, CountOutputsOfGroup(layout_));
    if (layout_ == Layout::kForFourPixels && fields.dde_wt_k > 4) {
      Refuse(CONV_CFG::dde_wt_k, fields.dde_wt_k, "only 4 outputs fit for four pixels at once");
    }
  }

  Places GetPlaces() const {
    Places places;
    for (uint32_t c = 0; c < fields_.wt_c; ++c) {
      const uint64_t pack = (c + lead_) / inputsOfPack_;
      places.inputs.push_back(pack * window_.count * CountSlots(layout_) * packSize_ +
                              (c + lead_) % inputsOfPack_ * fields_.GetWeightSize());
    }
    for (uint32_t slice = 0; slice < fields_.CountSlices(); ++slice) {
      for (uint32_t o = 0; o < fields_.dde_wt_k; ++o) {
        const auto [lane, group, slot] = GetOutputPlace(layout_, o);
        for (uint32_t layer = 0; layer < fields_.CountLayers(); ++layer) {
          for (const uint32_t p : window_.numbers) {
            places.Add(lane,
                       group * groupRows_ * kRow + layer * layerSize_ +
                           (uint64_t{p} * CountSlots(layout_) + slot) * packSize_,
                       slice, fields_);
          }
        }
      }
    }
    return places;
  }

  // The bytes without compression, whose wt_bank_pitch is GetPlainPitch().
  std::vector<uint8_t> Expand(std::span<const uint8_t> bytes) const {
    if (fields_.dde_deconv_en) {
      Refuse(CONV_CFG::dde_deconv_en, 1, "filters of transposed convolutions aren't compressed");
    }
    const uint32_t tileRows = fields_.wt_psize, laneRows = fields_.wt_bank_pitch;
    if (tileRows == 0 || laneRows % tileRows != 0) {
      Refuse(CBLD_WT::wt_psize, tileRows, "lanes aren't a multiple of it");
    }
    const uint32_t tiles = laneRows / tileRows;
    // The bitmaps alone need as much.
    if (groups_ * groupRows_ > uint64_t{kRow} * laneRows) {
      Refuse(CBLD_WT::wt_bank_pitch, laneRows, "the filter is larger");
    }
    std::vector<uint8_t> plain;
    plain.reserve(kLanes * GetPlainPitch() * kRow);
    for (uint32_t lane = 0; lane < kLanes; ++lane) {
      uint64_t left = groups_;
      for (uint32_t tile = 0; tile < tiles; ++tile) {
        const uint64_t held = tiles == 1
                                  ? left
                                  : DivideUp(tile == 0 ? fields_.first_tile_c : fields_.tile_c,
                                             CountOutputsOfGroup(layout_));
        const uint64_t count = std::min(left, held);
        ExpandTile(bytes.subspan((uint64_t{lane} * laneRows + uint64_t{tile} * tileRows) * kRow,
                                 uint64_t{tileRows} * kRow),
                   count, plain);
        left -= count;
      }
      if (left > 0) Refuse(CFG_FLOW::tile_c, fields_.tile_c, "tiles leave outputs over");
    }
    return plain;
  }

  uint64_t GetPlainPitch() const { return groups_ * groupRows_; }

 private:
  void ExpandTile(std::span<const uint8_t> tile, uint64_t groups,
                  std::vector<uint8_t>& plain) const {
    const bool hasHalves =
        fields_.GetWeightSize() == 2 &&
        (fields_.dde_it_mode == DataFormat::kHalf || fields_.dde_it_mode == DataFormat::kHalfToo);
    const size_t size = hasHalves ? 2 : 1;
    const uint64_t items = groupRows_ * kRow / size;
    const uint8_t common[] = {static_cast<uint8_t>(fields_.dde_sparse_value),
                              static_cast<uint8_t>(fields_.dde_sparse_value >> 8)};
    const auto take = [&](uint64_t bytes) {
      const uint64_t rounded = DivideUp(bytes, kRow) * kRow;
      if (rounded > tile.size()) Refuse(CBLD_WT::wt_psize, fields_.wt_psize, "a tile is larger");
      const auto taken = tile.first(rounded);
      tile = tile.subspan(rounded);
      return taken;
    };
    for (uint64_t group = 0; group < groups; ++group) {
      const auto bitmap = take(DivideUp(items, 8));
      const auto isKept = [&](uint64_t i) { return bitmap[i / 8] >> i % 8 & 1; };
      uint64_t count = 0;
      for (uint64_t i = 0; i < items; ++i) count += isKept(i);
      const uint8_t* next = take(count * size).data();
      for (uint64_t i = 0; i < items; ++i) {
        const uint8_t* const item = isKept(i) ? std::exchange(next, next + size) : common;
        plain.insert(plain.end(), item, item + size);
      }
    }
  }

  const FilterFields& fields_;
  Layout layout_;
  Window window_;
  uint32_t inputsOfPack_, lead_;
  uint64_t packSize_, layerSize_, groupRows_, groups_;
};

Places GetDepthwisePlaces(const FilterFields& fields) {
  if (fields.dde_conv_weight_mode != 3) {
    Refuse(CONV_CFG::dde_conv_weight_mode, fields.dde_conv_weight_mode, "it is depthwise");
  }
  if (fields.conv3d_en) Refuse(CBLD_CFG::conv3d_en, 1, "it is depthwise");
  if (fields.wt_compress) Refuse(CBLD_CFG::wt_compress, 1, "depthwise filters aren't compressed");
  const Window window = GetWindow(fields);
  const bool isWide = fields.GetInputSize() == 2, isWideFilter = fields.GetWeightSize() == 2;
  // Of the places in a window, so many share 16 bytes.
  const uint32_t together = isWide && !isWideFilter ? 8 : 4;
  const uint64_t parts = DivideUp(window.count, together);
  Places places;
  places.inputs = {0};
  for (uint32_t slice = 0; slice < fields.CountSlices(); ++slice) {
    for (uint32_t c = 0; c < fields.dde_wt_k; ++c) {
      for (const uint32_t p : window.numbers) {
        const uint64_t t = (isWide ? c / 16 * 2 + c % 4 / 2 : c / 16) * parts + p / together;
        const uint32_t byte = !isWide        ? c % 4 * 4 + p % 4
                              : isWideFilter ? c % 2 * 8 + p % 4 * 2
                                             : p % 8 / 4 * 8 + c % 2 * 4 + p % 4;
        places.Add(c % 16 / 4 * 4 + t % 4, t / 4 * kRow + byte, slice, fields);
      }
    }
  }
  return places;
}

void Check(const FilterFields& fields, std::span<const uint8_t> bytes) {
  const auto needs = [](auto field, uint32_t value) {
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
  needs(CONV_CFG::dde_wt_k, fields.dde_wt_k);
  needs(CONV_CFG::dde_wt_h, fields.dde_wt_h);
  needs(CONV_CFG::dde_wt_w, fields.dde_wt_w);
  needs(CONV_CFG::dde_stride_h, fields.dde_stride_h);
  needs(CONV_CFG::dde_stride_w, fields.dde_stride_w);
  if (!fields.IsDepthwise()) needs(CBLD_WT::wt_c, fields.wt_c);
  if (fields.conv3d_en) needs(CBLD_CFG::conv3d_df, fields.conv3d_df);
  if (fields.GetSize() > bytes.size()) {
    Refuse(CBLD_WT::wt_bank_pitch, fields.wt_bank_pitch,
           fmt::format("there are {} bytes", bytes.size()));
  }
  // More than there can be, even if most of them are left out: so nothing grows without a limit.
  const double weights = double{1} * fields.CountSlices() * fields.dde_wt_k * fields.CountLayers() *
                         fields.dde_wt_h * fields.dde_wt_w *
                         (fields.IsDepthwise() ? 1 : fields.wt_c);
  if (weights > 16.0 * fields.GetSize()) {
    Refuse(CBLD_WT::wt_bank_pitch, fields.wt_bank_pitch, "the filter is larger");
  }
}

std::vector<uint16_t> Collect(const Places& places, size_t size, std::span<const uint8_t> bytes) {
  std::vector<uint16_t> weights(places.pixels.size() * places.inputs.size());
  uint16_t* weight = weights.data();
  for (const uint64_t pixel : places.pixels) {
    const uint8_t* const start = &bytes[pixel];
    if (size == 1) {
      for (const uint64_t input : places.inputs) *weight++ = start[input];
    } else {
      for (const uint64_t input : places.inputs) {
        *weight++ = start[input] | start[input + 1] << 8;
      }
    }
  }
  return weights;
}

}  // namespace

std::vector<uint16_t> ReadPackedFilter(const FilterFields& fields, std::span<const uint8_t> bytes) {
  Check(fields, bytes);
  const size_t size = fields.GetWeightSize();
  if (fields.IsDepthwise()) return Collect(GetDepthwisePlaces(fields), size, bytes);
  if (!fields.wt_compress) return Collect(GroupedFilter(fields).GetPlaces(), size, bytes);
  const std::vector<uint8_t> plain = GroupedFilter(fields).Expand(bytes);
  FilterFields expanded = fields;
  expanded.wt_bank_pitch = plain.size() / (kLanes * kRow);
  return Collect(GroupedFilter(expanded).GetPlaces(), size, plain);
}

}  // namespace quiren::host::zuna3
