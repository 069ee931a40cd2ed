#include "proprietary/backends/edma/v2/TransferWriter.h"

#include "common/Log.h"

namespace quiren::edma::V2_0 {

using edma2::Field;
using edma2::Format;

// A pair of formats with which the engine adds channels to the pixels of 8-bit images, or removes
// some.
struct TransferWriter::ChannelChange {
  // Returns whether this change is what the copy needs, and one descriptor can do it.
  bool Matches(const ImageCopy& copy) const {
    const bool needsThisChange = copy.source.elementSize == 1 && copy.channels == channels &&
                                 copy.source.pitch.c == sourcePitch &&
                                 copy.destination.pitch.c == destinationPitch;
    const uint32_t rows = copy.CountEvenlySpacedRows().value_or(0);
    const bool fitsDescriptor = !copy.hasDynamicBatch && rows > 0 && rows <= kMaxCount &&
                                copy.columns > 0 && copy.columns <= maxColumns;
    // An image with one channel gets a second plane, which has half as many rows.
    const bool hasSecondPlane = channels == 1;
    const bool canHaveSecondPlane = copy.columns % 16 == 0 && rows % 2 == 0;
    return needsThisChange && fitsDescriptor && (!hasSecondPlane || canHaveSecondPlane);
  }

  Format in, out;
  uint32_t channels;                       // of the image
  uint32_t sourcePitch, destinationPitch;  // the channels of a pixel, including unused ones
  uint32_t maxColumns;
};

// Writes the descriptors that copy a tensor to another layout in memory. The engine has formats
// that add or remove channels of 8-bit images. If one of these changes suits the whole copy, a
// single descriptor is enough. Otherwise the copy is cut into parts that fit descriptors.
bool TransferWriter::Write(const qir::RelayoutLayer& relayout) {
  // The changes that the engine can make. The first one, for instance, copies pixels of three
  // channels to memory with room for four.
  static constexpr ChannelChange kChannelChanges[] = {
      {.in = Format::kThreeBytes,
       .out = Format::kFourBytes,
       .channels = 3,
       .sourcePitch = 3,
       .destinationPitch = 4,
       .maxColumns = kMaxCount / 4},
      {.in = Format::kPlanes,
       .out = Format::kFourBytes,
       .channels = 1,
       .sourcePitch = 1,
       .destinationPitch = 4,
       .maxColumns = 1024},
      {.in = Format::kFourBytes,
       .out = Format::kPlanes,
       .channels = 1,
       .sourcePitch = 4,
       .destinationPitch = 1,
       .maxColumns = kMaxCount / 4},
  };
  const std::optional<ImageCopy> copy = ImageCopy::Make(relayout);
  if (!copy) return false;
  // With a dynamic batch, the rows of an image can't be split, so a descriptor must have room for
  // all of them.
  if (copy->hasDynamicBatch && copy->rows > kMaxCount) {
    LogError("eDMA can't copy an open batch of pictures with {} rows", copy->rows);
    return false;
  }

  DeclareOperands(relayout, *copy, objects);
  inputs.push_back(relayout.GetInput(0)->GetId());
  outputs.push_back(relayout.GetOutput()->GetId());

  // If the engine can change the number of channels as this copy needs it, a single descriptor is
  // enough. Otherwise copy part by part.
  for (const ChannelChange& change : kChannelChanges) {
    if (!change.Matches(*copy)) continue;
    WriteChannelChange(change, *copy);
    return true;
  }
  for (const PlainTransfer& part : SplitIntoPlainTransfers(*copy)) WritePlain(*copy, part);
  return true;
}

// Writes a descriptor, a command of the copy engine, that copies 8-bit images and changes their
// number of channels. The engine gets all images as a single one, which has the rows of all.
void TransferWriter::WriteChannelChange(const ChannelChange& change, const ImageCopy& copy) {
  AddDescriptor(change.in, change.out);
  // ChannelChange::Matches() has made sure that the rows are evenly spaced.
  const uint32_t rows = *copy.CountEvenlySpacedRows();

  // For the engine, the image is a plane. The fields mean:
  //
  //   XSizeM1    the number of bytes in a row, minus 1
  //   YSizeM1    the number of rows, minus 1
  //   XStride    the distance from one row to the next, in bytes
  //   YStride    the distance from one plane to the next, in bytes
  const uint32_t sourceRowBytes = copy.columns * change.sourcePitch;
  const uint32_t sourcePlaneBytes = copy.source.GetImageStride() * copy.images;
  Set(Field::DespSrcXSizeM1, sourceRowBytes - 1);
  Set(Field::DespSrcYSizeM1, rows - 1);
  Set(Field::DespSrcXStride0, copy.source.GetRowStride());
  Set(Field::DespSrcYStride0, sourcePlaneBytes);
  Bind(Field::DespSrcAddr0, inputs.back());

  const uint32_t destinationRowBytes = copy.columns * change.destinationPitch;
  const uint32_t destinationPlaneBytes = copy.destination.GetImageStride() * copy.images;
  Set(Field::DespDstXSizeM1, destinationRowBytes - 1);
  Set(Field::DespDstYSizeM1, rows - 1);
  Set(Field::DespDstXStride0, copy.destination.GetRowStride());
  Set(Field::DespDstYStride0, destinationPlaneBytes);
  Bind(Field::DespDstAddr0, outputs.back());

  // The format kPlanes has a second plane, with a pair of bytes for each square of 2 x 2 pixels. So
  // this plane is half as large.
  if (change.in == Format::kPlanes) {
    AddSecondSourcePlane(sourcePlaneBytes / 2, copy.source.GetRowStride());
  }
  if (change.out == Format::kPlanes) {
    AddSecondDestinationPlane(destinationPlaneBytes / 2, copy.destination.GetRowStride());
  }
}

// Adds a second plane to the descriptor's source. The engine reads the second and the third channel
// from it. The layer's image has only one channel, so this plane consists of zeros.
void TransferWriter::AddSecondSourcePlane(uint32_t size, uint32_t rowStride) {
  Set(Field::DespSrcXStride1, rowStride);
  Set(Field::DespSrcYStride1, size);
  inputs.push_back(DeclareZeros(context_, size, objects));
  Bind(Field::DespSrcAddr1, inputs.back());
}

// Adds a second plane to the descriptor's destination. The engine writes the second and the third
// channel to it. The layer's image has only one channel, so nothing reads this plane.
void TransferWriter::AddSecondDestinationPlane(uint32_t size, uint32_t rowStride) {
  Set(Field::DespDstXStride1, rowStride);
  Set(Field::DespDstYStride1, size);
  const qir::Tensor* plane = context_.CreateTensor({qir::DataType::UInt8, {size}});
  objects.Add(*plane, size);
  outputs.push_back(plane->GetId());
  Bind(Field::DespDstAddr1, outputs.back());
}

// Writes a descriptor, a command of the copy engine, that copies one part of a tensor, and converts
// floats if the copy asks for that.
void TransferWriter::WritePlain(const ImageCopy& copy, const PlainTransfer& part) {
  switch (copy.conversion) {
    case Conversion::kNone:
      AddDescriptor(Format::kBytes, Format::kBytes);
      break;
    case Conversion::kFloat16ToFloat32:
      AddDescriptor(Format::kFloat16, Format::kFloat32);
      break;
    case Conversion::kFloat32ToFloat16:
      AddDescriptor(Format::kFloat32, Format::kFloat16);
      break;
  }

  // The X size is the length of a pixel, the Y size the number of pixels in a row, and the Z size
  // the number of rows. The X stride leads from one pixel to the next, and the Y stride from one
  // row to the next. "M1" means minus 1.
  const uint32_t sourcePixelBytes = part.channels * copy.source.elementSize;
  Set(Field::DespSrcXSizeM1, sourcePixelBytes - 1);
  Set(Field::DespSrcYSizeM1, part.columns - 1);
  Set(Field::DespSrcZSizeM1, part.rows - 1);
  Set(Field::DespSrcXStride0, copy.source.GetPixelStride());
  Set(Field::DespSrcYStride0, copy.source.GetRowStride());
  Bind(Field::DespSrcAddr0, inputs.back(), part.sourceOffset);

  // The destination has no field for the number of rows: it gets as many as the source has.
  const uint32_t destinationPixelBytes = part.channels * copy.destination.elementSize;
  Set(Field::DespDstXSizeM1, destinationPixelBytes - 1);
  Set(Field::DespDstYSizeM1, part.columns - 1);
  Set(Field::DespDstXStride0, copy.destination.GetPixelStride());
  Set(Field::DespDstYStride0, copy.destination.GetRowStride());
  Bind(Field::DespDstAddr0, outputs.back(), part.destinationOffset);
}

// Appends a descriptor, a command of the copy engine, that copies from one format to another. Its
// other fields are still 0.
void TransferWriter::AddDescriptor(Format in, Format out) {
  descriptors.emplace_back();
  Set(Field::DespIntEnable, 1);
  // Signals that go with each write and each read on the memory bus. All descriptors have this
  // value.
  Set(Field::DespDmaAwuser, 2);
  Set(Field::DespDmaAruser, 2);
  Set(Field::DespId, descriptors.size() % 256);  // the field has 8 bits
  Set(Field::DespInFormat, static_cast<uint64_t>(in));
  Set(Field::DespOutFormat, static_cast<uint64_t>(out));
}

void TransferWriter::Set(Field field, uint64_t value) {
  QUIREN_CHECK(descriptors.back().Set(field, value)) << edma2::InfoOf(field).name;
}

void TransferWriter::Bind(Field address, uint64_t id, uint32_t offset) {
  const size_t descriptorOffset = (descriptors.size() - 1) * sizeof(edma2::Descriptor);
  bindings.Add(static_cast<uint32_t>(descriptorOffset + ByteOffset(address)), id,
               dla::Binding::k32Bits, static_cast<int32_t>(offset));
}

}  // namespace quiren::edma::V2_0
