#include "proprietary/backends/edma/ImageCopy.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <cstring>
#include <limits>

#include "common/Log.h"
#include "qir/Context.h"

namespace quiren::edma {
namespace {

// Returns std::nullopt if the engine can't convert between the types. It can copy elements between
// types of the same size.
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

}  // namespace

std::optional<ImageCopy> ImageCopy::Make(const qir::Layer& layer) {
  const qir::Shape &from = layer.GetInput(0)->shape, &to = layer.GetOutput()->shape;
  const auto* relayout = layer.As<qir::RelayoutLayer>();
  const std::optional<Conversion> conversion = GetConversion(from.type, to.type);
  if (!conversion) {
    LogError("Unsupported eDMA data type conversion for {} layer", relayout ? "composite" : "cast");
    return std::nullopt;
  }
  const std::optional<qir::Dimensions> view = qir::TryNormalizeTo4D(to);
  if (!view) {
    LogError("eDMA can't copy pictures of shape {}", to.dims());
    return std::nullopt;
  }

  // `view` is the shape as [batch, height, width, channel].
  const auto extent = [&](size_t i) { return (*view)[i]; };
  const qir::Pitch dense{extent(2), extent(1), extent(3)};
  const bool hasDynamicBatch = extent(0) == qir::kDynamic;
  const ImageCopy copy{
      .conversion = *conversion,
      .hasDynamicBatch = hasDynamicBatch,
      .images = hasDynamicBatch ? 1 : extent(0),
      .rows = extent(1),
      .columns = extent(2),
      .channels = extent(3),
      .source = {relayout ? relayout->inputPitch : dense, qir::GetDataTypeSize(from.type)},
      .destination = {relayout ? relayout->outputPitch : dense, qir::GetDataTypeSize(to.type)}};

  // A binding stores an offset into an object as a signed number of 32 bits.
  constexpr uint64_t kMaxSize = std::numeric_limits<int32_t>::max();
  if (GetSize(copy.source, copy.images) > kMaxSize ||
      GetSize(copy.destination, copy.images) > kMaxSize) {
    LogError("eDMA can't copy pictures of shape {}: they are too large", to.dims());
    return std::nullopt;
  }
  if (hasDynamicBatch && !copy.CountEvenlySpacedRows()) {
    LogError("eDMA can't copy an open batch of pictures with padding between them");
    return std::nullopt;
  }
  return copy;
}

std::optional<uint32_t> ImageCopy::CountEvenlySpacedRows() const {
  const bool hasNoPaddingBetweenImages = source.pitch.h == rows && destination.pitch.h == rows;
  if (hasNoPaddingBetweenImages || (images == 1 && !hasDynamicBatch)) return images * rows;
  return std::nullopt;
}

std::vector<PlainTransfer> SplitIntoPlainTransfers(const ImageCopy& copy) {
  const ImageCopy::Side &from = copy.source, &to = copy.destination;
  const std::optional<uint32_t> evenRows = copy.CountEvenlySpacedRows();
  const uint32_t images = evenRows ? 1 : copy.images;
  const uint32_t rows = evenRows.value_or(copy.rows);

  // With a dynamic batch the device will multiply the number of rows, so they can't be split.
  const uint32_t maxRows = copy.hasDynamicBatch ? std::max(rows, 1u) : kMaxCount;
  const uint32_t maxChannels = kMaxCount / std::max(from.elementSize, to.elementSize);

  std::vector<PlainTransfer> transfers;
  for (uint32_t image = 0; image < images; ++image) {
    for (uint32_t row = 0; row < rows; row += maxRows) {
      for (uint32_t column = 0; column < copy.columns; column += kMaxCount) {
        for (uint32_t channel = 0; channel < copy.channels; channel += maxChannels) {
          const auto offset = [&](const ImageCopy::Side& side) {
            return image * side.GetImageStride() + row * side.GetRowStride() +
                   column * side.GetPixelStride() + channel * side.elementSize;
          };
          transfers.push_back({.channels = std::min(copy.channels - channel, maxChannels),
                               .columns = std::min(copy.columns - column, kMaxCount),
                               .rows = std::min(rows - row, maxRows),
                               .sourceOffset = offset(from),
                               .destinationOffset = offset(to)});
        }
      }
    }
  }
  return transfers;
}

void DeclareOperands(const qir::RelayoutLayer& layer, const ImageCopy& copy,
                     dla::ObjectDeclTable& objects) {
  const auto declare = [&](const qir::Tensor& tensor, const ImageCopy::Side& side) {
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
