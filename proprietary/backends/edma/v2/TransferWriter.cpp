#include "proprietary/backends/edma/v2/TransferWriter.h"

#include "common/Log.h"

namespace quiren::edma::V2_0 {

using edma2::Field;
using edma2::Format;

// Pixels of single bytes that get or lose channels: there are four on one side.
struct TransferWriter::PixelForm {
  bool Fits(const PictureCopy& copy) const {
    const uint32_t rows = copy.GetEvenRows().value_or(0);
    return !copy.openBatch && rows > 0 && rows <= kMaxCount && copy.columns > 0 &&
           copy.columns <= maxColumns && copy.channels == channels &&
           copy.source.elementSize == 1 && copy.source.pitch.c == sourcePitch &&
           copy.destination.pitch.c == destinationPitch &&
           // A second plane has half the rows.
           (channels != 1 || (copy.columns % 16 == 0 && rows % 2 == 0));
  }

  Format in, out;
  uint32_t channels, sourcePitch, destinationPitch;
  uint32_t maxColumns;
};

bool TransferWriter::Write(const qir::RelayoutLayer& relayout) {
  static constexpr PixelForm kForms[] = {
      {Format::kThreeBytes, Format::kFourBytes, 3, 3, 4, kMaxCount / 4},
      {Format::kPlanes, Format::kFourBytes, 1, 1, 4, 1024},
      {Format::kFourBytes, Format::kPlanes, 1, 4, 1, kMaxCount / 4},
  };
  const std::optional<PictureCopy> copy = PictureCopy::Make(relayout);
  if (!copy) return false;
  if (copy->openBatch && copy->rows > kMaxCount) {
    LogError("eDMA can't copy an open batch of pictures with {} rows", copy->rows);
    return false;
  }
  DeclareOperands(relayout, *copy, objects);
  inputs.push_back(relayout.GetInput(0)->GetId());
  outputs.push_back(relayout.GetOutput()->GetId());
  for (const PixelForm& form : kForms) {
    if (!form.Fits(*copy)) continue;
    WritePixels(form, *copy);
    return true;
  }
  for (const PlainTransfer& part : SplitIntoPlainTransfers(*copy)) WritePlain(*copy, part);
  return true;
}

void TransferWriter::WritePixels(const PixelForm& form, const PictureCopy& copy) {
  const uint32_t rows = *copy.GetEvenRows();
  const uint32_t read = copy.source.GetPictureStride() * copy.pictures;
  const uint32_t written = copy.destination.GetPictureStride() * copy.pictures;
  AddDescriptor(form.in, form.out,
                {{Field::DespSrcXSizeM1, form.sourcePitch * copy.columns - 1},
                 {Field::DespSrcYSizeM1, rows - 1},
                 {Field::DespSrcXStride0, copy.source.GetRowStride()},
                 {Field::DespSrcYStride0, read},
                 {Field::DespDstXSizeM1, form.destinationPitch * copy.columns - 1},
                 {Field::DespDstYSizeM1, rows - 1},
                 {Field::DespDstXStride0, copy.destination.GetRowStride()},
                 {Field::DespDstYStride0, written}});
  Bind(Field::DespSrcAddr0, inputs.back());
  Bind(Field::DespDstAddr0, outputs.back());

  // The channels that a single one doesn't have lie in a plane of their own.
  if (form.in == Format::kPlanes) {
    Set(Field::DespSrcXStride1, copy.source.GetRowStride());
    Set(Field::DespSrcYStride1, read / 2);
    inputs.push_back(DeclareZeros(context_, read / 2, objects));
    Bind(Field::DespSrcAddr1, inputs.back());
  }
  if (form.out == Format::kPlanes) {
    Set(Field::DespDstXStride1, copy.destination.GetRowStride());
    Set(Field::DespDstYStride1, written / 2);
    const qir::Tensor* plane = context_.CreateTensor({qir::DataType::UInt8, {written / 2}});
    objects.Add(*plane, written / 2);
    outputs.push_back(plane->GetId());
    Bind(Field::DespDstAddr1, outputs.back());
  }
}

void TransferWriter::WritePlain(const PictureCopy& copy, const PlainTransfer& part) {
  constexpr std::pair<Format, Format> kFormats[] = {{Format::kBytes, Format::kBytes},
                                                    {Format::kFloat16, Format::kFloat32},
                                                    {Format::kFloat32, Format::kFloat16}};
  const auto [in, out] = kFormats[static_cast<size_t>(copy.conversion)];
  AddDescriptor(in, out,
                {{Field::DespSrcXSizeM1, part.channels * copy.source.elementSize - 1},
                 {Field::DespSrcYSizeM1, part.columns - 1},
                 {Field::DespSrcZSizeM1, part.rows - 1},
                 {Field::DespSrcXStride0, copy.source.GetPixelStride()},
                 {Field::DespSrcYStride0, copy.source.GetRowStride()},
                 {Field::DespDstXSizeM1, part.channels * copy.destination.elementSize - 1},
                 {Field::DespDstYSizeM1, part.columns - 1},
                 {Field::DespDstXStride0, copy.destination.GetPixelStride()},
                 {Field::DespDstYStride0, copy.destination.GetRowStride()}});
  Bind(Field::DespSrcAddr0, inputs.back(), part.sourceOffset);
  Bind(Field::DespDstAddr0, outputs.back(), part.destinationOffset);
}

void TransferWriter::AddDescriptor(Format in, Format out, Values values) {
  descriptors.emplace_back();
  Set(Field::DespIntEnable, 1);
  Set(Field::DespDmaAwuser, 2);
  Set(Field::DespDmaAruser, 2);
  Set(Field::DespId, descriptors.size() % 256);
  Set(Field::DespInFormat, static_cast<uint64_t>(in));
  Set(Field::DespOutFormat, static_cast<uint64_t>(out));
  for (const auto& [field, value] : values) Set(field, value);
}

void TransferWriter::Set(Field field, uint64_t value) {
  QUIREN_CHECK(descriptors.back().Set(field, value)) << edma2::InfoOf(field).name;
}

void TransferWriter::Bind(Field address, uint64_t id, uint32_t offset) {
  const size_t descriptor = (descriptors.size() - 1) * sizeof(edma2::Descriptor);
  bindings.Add(static_cast<uint32_t>(descriptor + ByteOffset(address)), id, dla::Binding::k32Bits,
               static_cast<int32_t>(offset));
}

}  // namespace quiren::edma::V2_0
