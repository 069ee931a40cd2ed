#include <bit>

#include "proprietary/backends/zuna/v1/encoding/Encoders.h"
#include "proprietary/backends/zuna/weights/ConvolutionTables.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;
using zuna1::Convolution;

enum Operand : uint32_t { kInput, kFilter };

Convolution GetConvolution(const qir::ConvolutionBase& layer) {
  if (layer.Is<qir::FullyConnectedLayer>()) return Convolution::kFullyConnected;
  if (layer.Is<qir::TransposeConv2DVariant>()) return Convolution::kTransposed;
  if (layer.Is<qir::DepthwiseConv2DLayer>()) {
    return qir::GetDepthMultiplier(layer) == 1 ? Convolution::kDepthwise
                                               : Convolution::kDepthMultiplied;
  }
  const auto* conv2D = layer.As<qir::Conv2DBase>();
  return conv2D && conv2D->dilationRate != NNSize{1, 1} ? Convolution::kDilated
                                                        : Convolution::kPlain;
}

// Writes into the command how many output and input channels a depthwise filter has. The filter has
// the axes (1, height, width, outputs).
void EncodeDepthwiseChannels(CommandWriter& writer, const qir::Shape& filter) {
  // The command may also read some channels before the first one that it needs. A depthwise
  // convolution computes results for them, too.
  const uint32_t leadingChannels = writer.command.input().leadingChannels;
  writer.Set(Field::filterOutputs, filter[3] + leadingChannels);
  writer.Set(Field::filterInputs, filter[0]);
}

// Writes into the command how many output and input channels a filter has that isn't depthwise. The
// first axis of the filter is for the outputs, and the last axis for the inputs.
void EncodeChannels(CommandWriter& writer, const qir::Shape& filter) {
  const uint32_t inputs = filter.Back();
  writer.Set(Field::filterOutputs, filter[0]);
  // From 65,535 inputs on, the field is 0, and only the field inputChannels has the number.
  writer.Set(Field::filterInputs, inputs < UINT16_MAX ? inputs : 0);
}

void EncodeFilterExtents(CommandWriter& writer, const qir::ConvolutionBase& layer) {
  const qir::Shape& filter = layer.GetInput(kFilter)->shape;
  if (layer.Is<qir::DepthwiseConv2DLayer>()) {
    EncodeDepthwiseChannels(writer, filter);
  } else {
    EncodeChannels(writer, filter);
  }

  const bool hasWindow = filter.GetRank() != 2;  // fully connected layers have none
  writer.Set(Field::filterHeight, hasWindow ? filter[1] : 1);
  writer.Set(Field::filterWidth, hasWindow ? filter[2] : 1);
}

// Writes how many output channels a depthwise convolution computes from each input channel, if
// there are several. For 8-bit data, the accelerator needs twice the number.
void EncodeDepthMultiplier(CommandWriter& writer, uint32_t multiplier) {
  if (multiplier == 1) return;
  const bool is8Bit = qir::GetDataTypeSize(writer.command.inputShape.type) == 1;
  writer.Set(Field::depthMultiplier, is8Bit ? 2 * multiplier : multiplier);
}

// Writes how many bytes each block of the filter takes in memory. Blocks are padded to a multiple
// of 512 bytes if the filter is compressed, and of 256 bytes otherwise.
void EncodeFilterBlockSize(CommandWriter& writer, const qir::Shape& filter, const FilterForm& form,
                           bool isCompressed) {
  const FilterSizes sizes = GetFilterSizes(filter, form, isCompressed);
  writer.Set(Field::filterBlockBytes, sizes.blockBytes);
}

// Writes half the size of a fully connected layer's filter, in bytes. This size always counts each
// block of the filter as a multiple of 512 bytes, as if the filter were compressed.
void EncodeHalfFilterSize(CommandWriter& writer, const qir::Shape& filter, const FilterForm& form) {
  const FilterSizes paddedSizes = GetFilterSizes(filter, form, /*isCompressible=*/true);
  writer.Set(Field::halfBytes, paddedSizes.totalBytes / 2);
}

// Writes whether the filter is compressed. Compression leaves out the most frequent unit of 16
// bits, so the command has to hold this unit.
void EncodeCompression(CommandWriter& writer, const PackedFilters::Entry* packed) {
  const bool isCompressed = packed && packed->filter.IsCompressed();
  writer.Set(Field::compressed, isCompressed);
  writer.Set(Field::compressedAgain, isCompressed);
  if (isCompressed) writer.Set(Field::commonUnit, packed->filter.commonUnit);
}

// Writes the extents of the filter, its size in memory, and whether it is compressed. `packed` is
// the filter as the accelerator reads it, or nullptr if the network computes the filter.
void EncodeFilter(CommandWriter& writer, const qir::ConvolutionBase& layer,
                  const PackedFilters::Entry* packed) {
  EncodeFilterExtents(writer, layer);
  const FilterForm form = GetFilterForm(writer.command, layer);  // how the weights are arranged
  EncodeDepthMultiplier(writer, form.depthMultiplier);

  // In memory, a filter consists of one or more blocks of the same size. The command holds this
  // size and, for a fully connected layer, also half the size of the whole filter.
  const qir::Shape& filter = layer.GetInput(kFilter)->shape;
  const bool isCompressed = packed && packed->filter.IsCompressed();
  EncodeFilterBlockSize(writer, filter, form, isCompressed);
  const bool isFullyConnected = filter.GetRank() == 2;
  if (isFullyConnected) EncodeHalfFilterSize(writer, filter, form);
  EncodeCompression(writer, packed);
}

// Writes by how many bits the accelerator shifts the sums of a convolution to the right. If `shift`
// is negative, it shifts them to the left.
void EncodeShift(CommandWriter& writer, int32_t shift) {
  // The field has five bits. For a negative shift, it holds the shift plus 32.
  writer.Set(Field::shift, shift < 0 ? shift + 32 : shift);
  writer.Set(Field::shiftIsNegative, shift < 0);
}

// Tells the command to rescale its sums, and writes the parameters that all channels share.
void EncodeExponentAndZeroPoint(CommandWriter& writer, const SumsFactor& factor) {
  writer.Set(Field::rescales, 1);
  writer.Set(Field::multiplies, 1);
  writer.Set(Field::exponent, factor.exponent);
  writer.SetZeroPoint(Field::sumsZeroPoint, factor.zeroPoint);
}

// Writes the multiplier and the shift of a convolution whose channels all have the same ones, and
// the zero point of its filter.
void EncodeCommonMultiplier(CommandWriter& writer, const qir::ConvolutionBase& layer,
                            const SumsFactor& factor) {
  writer.Set(Field::multiplier, factor.multiplier);
  if (layer.GetInput(kInput)->shape.IsQuantized()) {
    // The accelerator can already have done a part of the shift before it added the bias.
    const int32_t remainingShift = factor.shift - writer.command.accumulatorShift;
    EncodeShift(writer, remainingShift);
  }
  const qir::Shape& filter = layer.GetInput(kFilter)->shape;
  if (filter.IsQuantized()) writer.SetZeroPoint(Field::filterZeroPoint, filter.GetZeroPoint());
}

// Writes the factor that brings the sums of a convolution to the scale of its result.
void EncodeRescaling(CommandWriter& writer, const qir::ConvolutionBase& layer) {
  const bool isFromFloatToFloat =
      !layer.GetInput(kInput)->shape.IsQuantized() && !layer.GetOutput()->shape.IsQuantized();
  if (isFromFloatToFloat) return;

  const SumsFactor factor = GetSumsFactor(writer.target, layer, /*channel=*/0);
  EncodeExponentAndZeroPoint(writer, factor);
  // If each channel has a scale of its own, the command reads the multipliers from a table.
  const bool hasTable = layer.GetInput(kFilter)->shape.IsPerChannelQuantized();
  if (!hasTable) EncodeCommonMultiplier(writer, layer, factor);
}

// Writes how far the window reaches beyond the input, and what it reads there: the zero point,
// which stands for 0.
void EncodePadding(CommandWriter& writer, const qir::Conv2DBase& layer) {
  const NNPadding& padding = writer.tiles().convPadding;
  writer.Set(Field::padLeft, padding.left);
  writer.Set(Field::padRight, padding.right);
  writer.Set(Field::padTop, padding.top);
  writer.Set(Field::padBottom, padding.bottom);
  const qir::Shape& input = layer.GetInput(kInput)->shape;
  if (qir::IsAsymmetric(input.type)) writer.SetZeroPoint(Field::padValue, input.GetZeroPoint());
}

// Writes how far the pixels of the input or of the filter are spread out. For a transposed
// convolution, the accelerator inserts columns and rows between the pixels of the input. A dilated
// convolution spreads out its filter.
void EncodeDilation(CommandWriter& writer, const qir::Conv2DBase& layer) {
  if (const auto* transposed = layer.As<qir::TransposeConv2DVariant>()) {
    writer.Set(Field::insertedColumns, transposed->deconvRate.width);
    writer.Set(Field::insertedRows, transposed->deconvRate.height);
  } else {  // the fields hold exponents of 2
    writer.Set(Field::dilationX, std::countr_zero(layer.dilationRate.width));
    writer.Set(Field::dilationY, std::countr_zero(layer.dilationRate.height));
  }
}

// Writes how far sums that need more than 32 bits are shifted right before the bias is added.
void EncodeShiftBeforeBias(CommandWriter& writer) {
  const uint8_t shift = writer.command.accumulatorShift;
  if (shift == 0) return;
  writer.Set(Field::wideSums, 1);
  writer.Set(Field::sumShift, shift - 1);
}

// The command can read tables of constants, which have a value for each output channel. Writes
// which of these tables it reads.
void EncodeTables(CommandWriter& writer, const qir::ConvolutionBase& layer) {
  // The table of biases also corrects the zero point of the input. So the command can need it
  // although the layer's own bias is 0.
  writer.Set(Field::hasBias, NeedsBiasTable(layer));
  writer.Set(Field::biasIsNonZero, HasNonZeroBias(layer));

  const bool hasScaleForEachChannel = layer.GetInput(kFilter)->shape.IsPerChannelQuantized();
  writer.Set(Field::perChannel, hasScaleForEachChannel);
  writer.Set(Field::hasFilterZeroPoints, hasScaleForEachChannel);
  writer.Set(Field::hasMultipliers, hasScaleForEachChannel);
  writer.Set(Field::hasShifts, hasScaleForEachChannel);
}

}  // namespace

// Writes the fields of the stage that computes convolutions and fully connected layers.
void EncodeConvolution(CommandWriter& writer, const qir::ConvolutionBase& layer,
                       const PackedFilters& filters) {
  EncodeRescaling(writer, layer);
  writer.Set(Field::convolution, GetConvolution(layer));
  EncodeFilter(writer, layer, filters.Find(layer));

  // A fully connected layer has neither padding nor a dilation.
  if (const auto* conv2D = layer.As<qir::Conv2DBase>()) {
    EncodePadding(writer, *conv2D);
    EncodeDilation(writer, *conv2D);
  }
  EncodeShiftBeforeBias(writer);
  EncodeTables(writer, layer);
}

}  // namespace quiren::zuna::V1_X
