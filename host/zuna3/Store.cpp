// Writes the results of ZUNA 3.0 to memory, as the commands for its engine STE say.

#include "host/zuna3/PackedFilter.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

// Tells where a result lies in memory. It can consist of several parts, each with a layout of its
// own.
class StoredResult {
 public:
  StoredResult(const Packet& packet, const Interleaving& interleaving, Type type,
               const Extents& extents)
      : packet_(packet),
        interleaving_(interleaving),
        type_(type),
        extents_(extents),
        rowPitch_(packet.Get(STE_CFG::act_pitch_w)),
        columnPitch_(packet.Get(STE_CFG::act_pitch_c)) {}

  // Calls visit(layout, takePart) for each part of the result. `layout` is a zuna::TensorMemory,
  // and takePart(tensor) returns the part's elements, where `tensor` is the whole result.
  template <class F>
  void ForEachPart(F visit) const {
    if (packet_.Get(STE_CFG::reshape_en)) {
      VisitReshapedParts(visit);
    } else if (interleaving_.rows > 0) {
      VisitGrids(visit);
    } else {
      const int64_t batchPitch = ConvertUnitsToElements(packet_.Get(STE_CFG::act_pitch_h), type_);
      visit(zuna::TensorMemory{/*offset=*/0, batchPitch, rowPitch_, columnPitch_, extents_},
            [](const Tensor& tensor) -> const Tensor& { return tensor; });
    }
  }

 private:
  // An interleaved result consists of several grids of pixels. For instance, if `interleaving_` has
  // 2 rows and 2 columns, the first of four grids has the pixels in even rows and even columns.
  template <class F>
  void VisitGrids(F visit) const {
    if (extents_.batches != 1) {
      Refuse(packet_, STE_CFG::act_pitch_h, "several pictures can't be interleaved");
    }
    const int64_t elementSize = type_.GetSize();
    const int64_t nextRow = packet_.Get(STE_CFG::s2b_pitch_h) * kUnitBytes;
    const int64_t nextColumn =
        packet_.Get(STE_CFG::act_pitch_h) * (interleaving_.countsBytes ? 1 : kUnitBytes);
    for (uint32_t i = 0; i < std::min(interleaving_.rows, extents_.rows); ++i) {
      for (uint32_t j = 0; j < std::min(interleaving_.columns, extents_.columns); ++j) {
        const int64_t offset = i * nextRow + j * nextColumn;
        if (offset % elementSize != 0) {
          Refuse(packet_, STE_CFG::act_pitch_h, "16-bit elements don't begin there");
        }
        const auto divide = [](uint32_t extent, uint32_t unit) {
          return (extent + unit - 1) / unit;
        };
        const Extents grid = {1, divide(extents_.rows - i, interleaving_.rows),
                              divide(extents_.columns - j, interleaving_.columns),
                              extents_.channels};
        visit(zuna::TensorMemory{offset / elementSize, 0, rowPitch_, columnPitch_, grid},
              [&](const Tensor& tensor) { return TakeGrid(tensor, i, j, grid); });
      }
    }
  }

  // Returns a grid of the tensor's pixels, which begins at `firstRow` and `firstColumn`.
  Tensor TakeGrid(const Tensor& tensor, uint32_t firstRow, uint32_t firstColumn,
                  const Extents& grid) const {
    Tensor part(tensor.type, grid);
    float* pixel = part.values.data();
    for (uint64_t r = firstRow; r < extents_.rows; r += interleaving_.rows) {
      for (uint64_t c = firstColumn; c < extents_.columns; c += interleaving_.columns) {
        std::copy_n(tensor.GetPixel(r * extents_.columns + c), extents_.channels, pixel);
        pixel += extents_.channels;
      }
    }
    return part;
  }

  // A reshaped result has all elements in their order, but consists of one or more tensors with
  // other extents. They are called groups here, and the command STE_RESHAPE has the extents of a
  // group.
  template <class F>
  void VisitReshapedParts(F visit) const {
    if (packet_.Get(STE_RESHAPE::act_out_size_w) != extents_.columns) {
      Refuse(packet_, STE_RESHAPE::act_out_size_w, fmt::format("{} come in", extents_.columns));
    }
    if (packet_.Get(STE_RESHAPE::act_out_size_c) != extents_.channels) {
      Refuse(packet_, STE_RESHAPE::act_out_size_c, fmt::format("{} come in", extents_.channels));
    }
    const uint32_t rows = GetNumber(packet_, STE_RESHAPE::reshape_size_h);
    const uint32_t columns = GetNumber(packet_, STE_RESHAPE::reshape_size_w);
    const uint32_t channels = GetNumber(packet_, STE_RESHAPE::reshape_size_c);
    if (rows == 0 || columns == 0 || channels == 0) {
      Refuse(packet_, STE_RESHAPE::reshape_size_c, "the groups are empty");
    }

    // Visit the elements from number `first` on, as many as `extents` hold, and then go on behind
    // them.
    const int64_t groupPitch = packet_.Get(STE_CFG::s2b_pitch_h);
    int64_t offset = 0;
    uint64_t first = 0;
    const auto visitNext = [&](const Extents& extents) {
      const uint64_t size = extents.CountPixels() * extents.channels;
      if (size == 0) return;
      visit(zuna::TensorMemory{offset, groupPitch, rowPitch_, columnPitch_, extents},
            [&](const Tensor& tensor) {
              Tensor part(tensor.type, extents);
              std::copy_n(&tensor.values[first], size, part.values.data());
              return part;
            });
      first += size;
    };

    // First come all groups that are full. The remaining elements, if any, fill a part of the last
    // group: some rows, then some pixels of a row, and then some channels of a pixel.
    const uint64_t rowSize = uint64_t{columns} * channels, groupSize = rows * rowSize;
    const uint64_t count = zuna::LimitSize(double{1} * extents_.CountPixels() * extents_.channels);
    const auto groups = static_cast<uint32_t>(count / groupSize);
    const auto fullRows = static_cast<uint32_t>(count % groupSize / rowSize);
    const auto fullPixels = static_cast<uint32_t>(count % rowSize / channels);
    visitNext({groups, rows, columns, channels});
    offset += groups * groupPitch;
    visitNext({1, fullRows, columns, channels});
    offset += fullRows * rowPitch_;
    visitNext({1, 1, fullPixels, channels});
    offset += fullPixels * columnPitch_;
    visitNext({1, 1, 1, static_cast<uint32_t>(count % channels)});
  }

  const Packet& packet_;
  const Interleaving interleaving_;
  const Type type_;
  const Extents extents_;
  const int64_t rowPitch_, columnPitch_;  // in elements
};

FieldAddress<STE_CFG::Field> GetAddress(const Packet& packet, const soc::Memory& memory) {
  return {memory, STE_CFG::act_addr, packet.Get(STE_CFG::act_addr),
          /*lowBits=*/packet.Get(STE_CFG::act_addr_3_0)};
}

}  // namespace

Interleaving GetInterleaving(const Packet& packet) {
  const bool isTransposed = packet.Get(CONV_CFG::dde_deconv_en);
  if (!isTransposed && !packet.Get(CONV_CFG::dde_dilated_en)) return {};
  return {GetNumber(packet, CONV_CFG::dde_stride_h), GetNumber(packet, CONV_CFG::dde_stride_w),
          isTransposed && packet.Get(CONV_CFG::dde_blk_0_cfg) == kFourPixelBlock};
}

void Store(const Packet& packet, const soc::Memory& memory, const Interleaving& interleaving,
           const Tensor& tensor) {
  const auto address = GetAddress(packet, memory);
  StoredResult(packet, interleaving, tensor.type, tensor.extents)
      .ForEachPart([&](const zuna::TensorMemory& layout, auto takePart) {
        layout.Write(address, takePart(tensor));
      });
}

std::vector<TensorPlace<STE_CFG::Field>> GetStoredPlaces(const Packet& packet,
                                                         const soc::Memory& memory,
                                                         const Interleaving& interleaving,
                                                         Type type, const Extents& extents) {
  std::vector<TensorPlace<STE_CFG::Field>> places;
  StoredResult(packet, interleaving, type, extents)
      .ForEachPart([&](const zuna::TensorMemory& layout, auto) {
        places.push_back({GetAddress(packet, memory), layout, type});
      });
  return places;
}

}  // namespace quiren::host::zuna3
