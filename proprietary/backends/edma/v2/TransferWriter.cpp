#include "proprietary/backends/edma/v2/TransferWriter.h"

#include "common/Log.h"

namespace quiren::edma::V2_0 {

using edma2::Field;
using edma2::Format;

// A way to copy 8-bit images so that their pixels get more or fewer channels. The engine reads
// pixels in the format `in`, and writes them in the format `out`. For instance, it can read pixels
// of three bytes and write pixels of four bytes.
struct TransferWriter::ChannelChange {
  // Returns whether this change of channels is all that `copy` needs, and a single descriptor is
  // enough for it.
  bool Matches(const ImageCopy& copy) const {
    const bool needsThisChange = copy.source.elementSize == 1 && copy.channels == channels &&
                                 copy.source.pitch.c == sourcePitch &&
                                 copy.destination.pitch.c == destinationPitch;
    const uint32_t rows = copy.CountEvenlySpacedRows().value_or(0);
    const bool fitsDescriptor = !copy.hasDynamicBatch && rows > 0 && rows <= kMaxCount &&
                                copy.columns > 0 && copy.columns <= maxColumns;
    // If `channels` is 1, either `in` or `out` is Format::kPlanes. In this format, an image has a
    // second plane with half as many rows.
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

  DeclareOperands(relayout, *copy, objects);
  inputs.push_back(relayout.GetInput(0)->GetId());
  outputs.push_back(relayout.GetOutput()->GetId());

  // If the engine can change the number of channels as this copy needs it, a single descriptor is
  // enough. Otherwise copy part by part.
  for (const ChannelChange& change : kChannelChanges) {
    if (!change.Matches(*copy)) continue;
    WriteChannelChange(change, *copy, relayout);
    return true;
  }
  for (const PlainTransfer& part : SplitIntoPlainTransfers(*copy)) {
    WritePlain(part, *copy, relayout);
  }
  return true;
}

// Writes a descriptor, a command of the copy engine, that copies 8-bit images and changes their
// number of channels.
void TransferWriter::WriteChannelChange(const ChannelChange& change, const ImageCopy& copy,
                                        const qir::RelayoutLayer& relayout) {
  AddDescriptor(change.in, change.out);
  SetSource(WalkAsOnePlane(copy, copy.source), *relayout.GetInput(0));
  SetDestination(WalkAsOnePlane(copy, copy.destination), *relayout.GetOutput());
  // In the format kPlanes, an image consists of two planes. The calls above have set the first one.
  if (change.in == Format::kPlanes) AddSecondSourcePlane(copy);
  if (change.out == Format::kPlanes) AddSecondDestinationPlane(copy);
}

// Adds a second plane to the descriptor's source. The engine reads the second and the third channel
// from it. The layer's image has only one channel, so this plane consists of zeros.
void TransferWriter::AddSecondSourcePlane(const ImageCopy& copy) {
  // The first plane has a byte for each pixel, and the second one two bytes for 2 x 2 pixels.
  const uint32_t firstPlaneSize = copy.source.GetImageStride() * copy.images;
  const uint32_t size = firstPlaneSize / 2;
  Set(Field::DespSrcXStride1, copy.source.GetRowStride());
  Set(Field::DespSrcYStride1, size);
  const uint64_t zeros = DeclareZeros(context_, size, objects);
  inputs.push_back(zeros);
  Bind(Field::DespSrcAddr1, zeros);
}

// Adds a second plane to the descriptor's destination. The engine writes the second and the third
// channel to it. The layer's image has only one channel, so nothing reads this plane.
void TransferWriter::AddSecondDestinationPlane(const ImageCopy& copy) {
  // The first plane has a byte for each pixel, and the second one two bytes for 2 x 2 pixels.
  const uint32_t firstPlaneSize = copy.destination.GetImageStride() * copy.images;
  const uint32_t size = firstPlaneSize / 2;
  Set(Field::DespDstXStride1, copy.destination.GetRowStride());
  Set(Field::DespDstYStride1, size);
  const qir::Tensor* plane = context_.CreateTensor({qir::DataType::UInt8, {size}});
  objects.Add(*plane, size);
  outputs.push_back(plane->GetId());
  Bind(Field::DespDstAddr1, plane->GetId());
}

// Writes a descriptor, a command of the copy engine, that copies one part of a tensor, and converts
// floats if the copy asks for that.
void TransferWriter::WritePlain(const PlainTransfer& part, const ImageCopy& copy,
                                const qir::RelayoutLayer& relayout) {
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
  SetSource(WalkThroughPart(part, copy.source), *relayout.GetInput(0), part.sourceOffset);
  SetDestination(WalkThroughPart(part, copy.destination), *relayout.GetOutput(),
                 part.destinationOffset);
}

// Appends a descriptor, a command of the copy engine, that copies from one format to another. Its
// sizes, strides and addresses are still 0.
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

// Tells the engine what to read, beginning `offset` bytes from the start of `tensor`.
void TransferWriter::SetSource(const Walk& walk, const qir::Tensor& tensor, uint32_t offset) {
  // The X size counts the bytes of a row, the Y size the rows of a plane, and the Z size the
  // planes. The fields whose names end in M1 hold a number minus 1.
  Set(Field::DespSrcXSizeM1, walk.bytes - 1);
  Set(Field::DespSrcYSizeM1, walk.rows - 1);
  Set(Field::DespSrcZSizeM1, walk.planes - 1);
  Set(Field::DespSrcXStride0, walk.rowStride);
  Set(Field::DespSrcYStride0, walk.planeStride);
  Bind(Field::DespSrcAddr0, tensor.GetId(), offset);
}

// Tells the engine where to write, beginning `offset` bytes from the start of `tensor`.
void TransferWriter::SetDestination(const Walk& walk, const qir::Tensor& tensor, uint32_t offset) {
  // The X size counts the bytes of a row, and the Y size the rows of a plane. The fields whose
  // names end in M1 hold a number minus 1. There is no Z size: the engine writes as many planes as
  // it reads.
  Set(Field::DespDstXSizeM1, walk.bytes - 1);
  Set(Field::DespDstYSizeM1, walk.rows - 1);
  Set(Field::DespDstXStride0, walk.rowStride);
  Set(Field::DespDstYStride0, walk.planeStride);
  Bind(Field::DespDstAddr0, tensor.GetId(), offset);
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
