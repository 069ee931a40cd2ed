// Writes the results of ZUNA 3.0 to memory, as the commands for its engine STE say.

#include "host/zuna3/PackedFilter.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

// Writes a tensor to memory. Each public function writes it in another layout.
class Storer {
 public:
  Storer(const Packet& packet, const soc::Memory& memory, const Tensor& tensor)
      : packet_(packet),
        tensor_(tensor),
        elementSize_(tensor.type.GetSize()),
        address_(memory, STE_CFG::act_addr, packet.Get(STE_CFG::act_addr),
                 packet.Get(STE_CFG::act_addr_3_0)),
        rowPitch_(packet.Get(STE_CFG::act_pitch_w)),
        columnPitch_(packet.Get(STE_CFG::act_pitch_c)) {}

  // Writes the tensor as it is, without reshaping or interleaving it.
  void StorePlainly() const {
    const int64_t batchPitch =
        ConvertUnitsToElements(packet_.Get(STE_CFG::act_pitch_h), tensor_.type);
    const zuna::TensorMemory layout = {/*offset=*/0, batchPitch, rowPitch_, columnPitch_,
                                       tensor_.extents};
    layout.Write(address_, tensor_);
  }

  // Writes an interleaved tensor as several grids of pixels, each at an offset of its own. For
  // instance, if `interleaving` has 2 rows and 2 columns, the first of four grids has the pixels in
  // even rows and even columns.
  void StoreInterleaved(const Interleaving& interleaving) const {
    const Extents& extents = tensor_.extents;
    if (extents.batches != 1) {
      Refuse(packet_, STE_CFG::act_pitch_h, "several pictures can't be interleaved");
    }
    const int64_t nextRow = packet_.Get(STE_CFG::s2b_pitch_h) * kUnitBytes;
    const int64_t nextColumn =
        packet_.Get(STE_CFG::act_pitch_h) * (interleaving.countsBytes ? 1 : kUnitBytes);
    for (uint32_t i = 0; i < std::min(interleaving.rows, extents.rows); ++i) {
      for (uint32_t j = 0; j < std::min(interleaving.columns, extents.columns); ++j) {
        const int64_t offset = i * nextRow + j * nextColumn;
        if (offset % elementSize_ != 0) {
          Refuse(packet_, STE_CFG::act_pitch_h, "16-bit elements don't begin there");
        }
        const Tensor part = TakeGrid(i, j, interleaving);
        zuna::TensorMemory{offset / elementSize_, 0, rowPitch_, columnPitch_, part.extents}.Write(
            address_, part);
      }
    }
  }

  // Writes all elements, in their order, as one or more tensors ("groups"). The extents of a group
  // are in the command STE_RESHAPE.
  void StoreReshaped() const {
    const Extents& extents = tensor_.extents;
    if (packet_.Get(STE_RESHAPE::act_out_size_w) != extents.columns) {
      Refuse(packet_, STE_RESHAPE::act_out_size_w, fmt::format("{} come in", extents.columns));
    }
    if (packet_.Get(STE_RESHAPE::act_out_size_c) != extents.channels) {
      Refuse(packet_, STE_RESHAPE::act_out_size_c, fmt::format("{} come in", extents.channels));
    }

    const Extents group = {1, GetNumber(packet_, STE_RESHAPE::reshape_size_h),
                           GetNumber(packet_, STE_RESHAPE::reshape_size_w),
                           GetNumber(packet_, STE_RESHAPE::reshape_size_c)};
    const uint64_t count = tensor_.values.size(), size = group.CountPixels() * group.channels;
    if (size == 0) Refuse(packet_, STE_RESHAPE::reshape_size_c, "the groups are empty");
    const int64_t groupPitch = packet_.Get(STE_CFG::s2b_pitch_h);
    const uint64_t groups = count / size;
    if (groups > 0) {
      Extents whole = group;
      whole.batches = groups;
      StorePart(0, {0, groupPitch, rowPitch_, columnPitch_, whole});
    }

    // The remaining elements, if any, fill a part of the last group. Write it pixel by pixel.
    for (uint64_t done = groups * size; done < count; done += group.channels) {
      const uint64_t pixel = (done - groups * size) / group.channels;
      const int64_t offset = static_cast<int64_t>(groups) * groupPitch +
                             static_cast<int64_t>(pixel / group.columns) * rowPitch_ +
                             static_cast<int64_t>(pixel % group.columns) * columnPitch_;
      const uint32_t channels = std::min<uint64_t>(group.channels, count - done);
      StorePart(done, {offset, 0, 0, 0, {1, 1, 1, channels}});
    }
  }

 private:
  // Returns a grid of the tensor's pixels. The grid begins at `firstRow` and `firstColumn`, and has
  // one of every `step.rows` rows and one of every `step.columns` columns.
  Tensor TakeGrid(uint32_t firstRow, uint32_t firstColumn, const Interleaving& step) const {
    const Extents& from = tensor_.extents;
    const auto divide = [](uint32_t extent, uint32_t unit) { return (extent + unit - 1) / unit; };
    Tensor part(tensor_.type, {1, divide(from.rows - firstRow, step.rows),
                               divide(from.columns - firstColumn, step.columns), from.channels});
    float* pixel = part.values.data();
    for (uint64_t r = firstRow; r < from.rows; r += step.rows) {
      for (uint64_t c = firstColumn; c < from.columns; c += step.columns) {
        std::copy_n(tensor_.GetPixel(r * from.columns + c), from.channels, pixel);
        pixel += from.channels;
      }
    }
    return part;
  }

  // Writes the elements from number `first` on, as many as the extents of `layout` hold.
  void StorePart(uint64_t first, const zuna::TensorMemory& layout) const {
    Tensor part(tensor_.type, layout.extents);
    std::copy_n(&tensor_.values[first], part.values.size(), part.values.data());
    layout.Write(address_, part);
  }

  const Packet& packet_;
  const Tensor& tensor_;
  int64_t elementSize_;  // in bytes
  FieldAddress<STE_CFG::Field> address_;
  int64_t rowPitch_, columnPitch_;  // in elements
};

}  // namespace

Interleaving GetInterleaving(const Packet& packet) {
  const bool isTransposed = packet.Get(CONV_CFG::dde_deconv_en);
  if (!isTransposed && !packet.Get(CONV_CFG::dde_dilated_en)) return {};
  return {GetNumber(packet, CONV_CFG::dde_stride_h), GetNumber(packet, CONV_CFG::dde_stride_w),
          isTransposed && packet.Get(CONV_CFG::dde_blk_0_cfg) == kFourPixelBlock};
}

// Writes the tensor to memory: reshaped if the packet says so, and otherwise as `interleaving`
// says.
void Store(const Packet& packet, const soc::Memory& memory, const Interleaving& interleaving,
           const Tensor& tensor) {
  const Storer storer(packet, memory, tensor);
  if (packet.Get(STE_CFG::reshape_en)) {
    storer.StoreReshaped();
  } else if (interleaving.rows > 0) {
    storer.StoreInterleaved(interleaving);
  } else {
    storer.StorePlainly();
  }
}

}  // namespace quiren::host::zuna3
