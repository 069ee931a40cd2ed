#include "proprietary/backends/edma/ImageCopy.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <cstring>
#include <limits>

#include "common/Log.h"
#include "qir/Context.h"

namespace quiren::edma {
namespace {

// Returns how the engine converts elements from one type to the other, or std::nullopt if it can't.
// Between types of the same size, it copies elements as they are.
std::optional<Conversion> GetConversion(qir::DataType from, qir::DataType to) {
  using qir::DataType;
  if (from == DataType::Float16 && to == DataType::Float32) return Conversion::kFloat16ToFloat32;
  if (from == DataType::Float32 && to == DataType::Float16) return Conversion::kFloat32ToFloat16;
  const uint32_t size = qir::GetDataTypeSize(from);
  if (size == 0 || size != qir::GetDataTypeSize(to)) return std::nullopt;
  return Conversion::kNone;
}

// Returns the size of the images in bytes, with padding.
uint64_t GetSize(const ImageCopy::Side& side, uint32_t images) {
  uint64_t size = images;
  for (const uint32_t extent : {side.pitch.w, side.pitch.h, side.pitch.c, side.elementSize}) {
    size = llvm::SaturatingMultiply<uint64_t>(size, extent);
  }
  return size;
}

// Returns the copy that a CastLayer or a RelayoutLayer asks for. `images` are the extents of its
// output.
ImageCopy Describe(const qir::Layer& layer, const qir::Dimensions& images, Conversion conversion) {
  using enum qir::Dimensions::Index;
  const bool hasDynamicBatch = images[N] == qir::kDynamic;
  ImageCopy copy{.conversion = conversion,
                 .hasDynamicBatch = hasDynamicBatch,
                 .images = hasDynamicBatch ? 1 : images[N],
                 .rows = images[H],
                 .columns = images[W],
                 .channels = images[C],
                 .source = {},
                 .destination = {}};

  // A RelayoutLayer says how its operands are padded. Those of a CastLayer have no padding.
  copy.source.pitch = copy.destination.pitch = {images[W], images[H], images[C]};
  if (const auto* relayout = layer.As<qir::RelayoutLayer>()) {
    copy.source.pitch = relayout->inputPitch;
    copy.destination.pitch = relayout->outputPitch;
  }
  copy.source.elementSize = qir::GetDataTypeSize(layer.GetInput(0)->shape.type);
  copy.destination.elementSize = qir::GetDataTypeSize(layer.GetOutput()->shape.type);
  return copy;
}

// Returns whether descriptors, the commands of the copy engine, can express the copy. Logs an error
// if they can't. `shape` is the shape of the images for the log.
bool IsPossible(const ImageCopy& copy, const qir::Dimensions& shape) {
  // A binding, which later puts an address into a descriptor, stores an offset into an object as a
  // signed number of 32 bits.
  constexpr uint64_t kMaxSize = std::numeric_limits<int32_t>::max();
  if (GetSize(copy.source, copy.images) > kMaxSize ||
      GetSize(copy.destination, copy.images) > kMaxSize) {
    LogError("eDMA can't copy pictures of shape {}: they are too large", shape);
    return false;
  }
  // For a dynamic batch, the device multiplies the number of rows in a descriptor by the batch. So
  // the rows of all images must follow each other at equal distances.
  if (copy.hasDynamicBatch && !copy.CountEvenlySpacedRows()) {
    LogError("eDMA can't copy an open batch of pictures with padding between them");
    return false;
  }
  return true;
}

// A part of an axis.
struct Range {
  uint32_t begin, size;
};
// Cuts an axis of `extent` elements into ranges of `maxSize` elements. The last one can be smaller.
std::vector<Range> CutAxis(uint32_t extent, uint32_t maxSize) {
  std::vector<Range> ranges;
  for (uint32_t begin = 0; begin < extent; begin += maxSize) {
    ranges.push_back({begin, std::min(extent - begin, maxSize)});
  }
  return ranges;
}

}  // namespace

// Returns the copy that a CastLayer or a RelayoutLayer asks for: how many pixels there are, how
// both sides lie in memory, and whether elements are converted. Returns std::nullopt and logs an
// error if the copy engine can't do it.
std::optional<ImageCopy> ImageCopy::Make(const qir::Layer& layer) {
  const qir::Shape &from = layer.GetInput(0)->shape, &to = layer.GetOutput()->shape;
  const std::optional<Conversion> conversion = GetConversion(from.type, to.type);
  if (!conversion) {
    const bool isRelayout = layer.Is<qir::RelayoutLayer>();
    LogError("Unsupported eDMA data type conversion for {} layer",
             isRelayout ? "composite" : "cast");
    return std::nullopt;
  }
  const std::optional<qir::Dimensions> images = qir::TryNormalizeTo4D(to);
  if (!images) {
    LogError("eDMA can't copy pictures of shape {}", to.dims());
    return std::nullopt;
  }

  const ImageCopy copy = Describe(layer, *images, *conversion);
  if (!IsPossible(copy, to.dims())) return std::nullopt;
  return copy;
}

std::optional<uint32_t> ImageCopy::CountEvenlySpacedRows() const {
  const bool hasNoPaddingBetweenImages = source.pitch.h == rows && destination.pitch.h == rows;
  if (hasNoPaddingBetweenImages || (images == 1 && !hasDynamicBatch)) return images * rows;
  return std::nullopt;
}

// Splits a copy into blocks of channels, columns and rows. A descriptor, a command of the copy
// engine, copies one block, and has fields of 16 bits for its extents. Mostly a single block is
// enough.
std::vector<PlainTransfer> SplitIntoPlainTransfers(const ImageCopy& copy) {
  const ImageCopy::Side &from = copy.source, &to = copy.destination;

  // If there is no padding between the images, take them for a single image with more rows.
  const std::optional<uint32_t> evenRows = copy.CountEvenlySpacedRows();
  const uint32_t numImages = evenRows ? 1 : copy.images;
  const uint32_t numRows = evenRows.value_or(copy.rows);

  // For a dynamic batch, the device multiplies the number of rows in a descriptor by the batch. So
  // there is only one range, with all rows of an image.
  const std::vector<Range> rowRanges =
      copy.hasDynamicBatch ? CutAxis(numRows, numRows) : CutAxis(numRows, kMaxCount);
  const std::vector<Range> columnRanges = CutAxis(copy.columns, kMaxCount);
  // The field for the channels counts bytes.
  const std::vector<Range> channelRanges =
      CutAxis(copy.channels, kMaxCount / std::max(from.elementSize, to.elementSize));

  std::vector<PlainTransfer> transfers;
  for (uint32_t image = 0; image < numImages; ++image) {
    for (const Range& rows : rowRanges) {
      for (const Range& columns : columnRanges) {
        for (const Range& channels : channelRanges) {
          // Returns where the block begins in the source or in the destination.
          const auto getOffset = [&](const ImageCopy::Side& side) {
            return image * side.GetImageStride() + rows.begin * side.GetRowStride() +
                   columns.begin * side.GetPixelStride() + channels.begin * side.elementSize;
          };
          transfers.push_back({.channels = channels.size,
                               .columns = columns.size,
                               .rows = rows.size,
                               .sourceOffset = getOffset(from),
                               .destinationOffset = getOffset(to)});
        }
      }
    }
  }
  return transfers;
}

void DeclareOperands(const qir::RelayoutLayer& layer, const ImageCopy& copy,
                     dla::ObjectDeclTable& objects) {
  const auto declare = [&](const qir::Tensor& tensor, const ImageCopy::Side& side) {
    // The last argument has the distances, in elements, from one column, row and image to the next.
    const auto [w, h, c] = side.pitch;
    objects.Add(tensor, GetSize(side, copy.images), qir::DataType::Invalid, {c, w * c, h * w * c});
  };
  declare(*layer.GetInput(0), copy.source);
  declare(*layer.GetOutput(), copy.destination);
}

uint64_t DeclareZeros(qir::Context& context, uint32_t size, dla::ObjectDeclTable& objects) {
  const qir::Tensor* zeros = context.CreateTensor({qir::DataType::UInt8, {size}});
  objects.AddConstant(*zeros, size,
                      [](uint8_t* memory, uint64_t capacity) { std::memset(memory, 0, capacity); });
  return zeros->GetId();
}

}  // namespace quiren::edma
