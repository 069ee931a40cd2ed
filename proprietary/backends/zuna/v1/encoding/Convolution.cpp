#include <bit>

#include "proprietary/backends/zuna/v1/encoding/Encoders.h"
#include "proprietary/backends/zuna/weights/ConvolutionTables.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;
using zuna1::Convolution;

enum Operand : uint32_t { kInput, kFilter };

// Returns which kind of convolution the accelerator has to compute for the layer.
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

// Writes the extents of the filter into the command: its outputs, inputs, rows and columns. A
// depthwise filter has its outputs on the last axis, and any other filter on the first one.
void EncodeFilterExtents(CommandWriter& writer, const qir::ConvolutionBase& layer) {
  const qir::Shape& filter = layer.GetInput(kFilter)->shape;
  const bool isFullyConnected = filter.GetRank() == 2;
  if (layer.Is<qir::DepthwiseConv2DLayer>()) {
    // The command may also read and compute some channels before the first one that it needs.
    writer.Set(Field::filterOutputs, filter[3] + writer.command.input().leadingChannels);
    writer.Set(Field::filterInputs, filter[0]);
  } else {
    const uint32_t inputs = filter.Back();
    writer.Set(Field::filterOutputs, filter[0]);
    // The field can't hold larger numbers. It is 0 then, and only inputChannels has the number.
    writer.Set(Field::filterInputs, inputs < UINT16_MAX ? inputs : 0);
  }

  // A fully connected filter only has outputs and inputs.
  writer.Set(Field::filterHeight, isFullyConnected ? 1 : filter[1]);
  writer.Set(Field::filterWidth, isFullyConnected ? 1 : filter[2]);
}

// Writes the extents of the filter into the command, and how it lies in memory. `packed` is the
// filter in the order in which the accelerator reads it, or nullptr if the network computes the
// filter.
void EncodeFilter(CommandWriter& writer, const qir::ConvolutionBase& layer,
                  const PackedFilters::Entry* packed) {
  EncodeFilterExtents(writer, layer);

  const qir::Shape& filter = layer.GetInput(kFilter)->shape;
  const FilterForm form = GetFilterForm(writer.command, layer);

  // The depth multiplier says how many output channels a depthwise convolution computes from each
  // input channel.
  if (form.depthMultiplier != 1) {  // the accelerator needs twice the multiplier for 8-bit data
    const bool is8Bit = qir::GetDataTypeSize(writer.command.inputShape.type) == 1;
    writer.Set(Field::depthMultiplier, form.depthMultiplier * (is8Bit ? 2 : 1));
  }

  // A filter is stored in blocks. Compression leaves out its most frequent unit of 16 bits,
  // `commonUnit`.
  const bool isCompressed = packed && packed->filter.IsCompressed();
  writer.Set(Field::filterBlockBytes, GetFilterSizes(filter, form, isCompressed).blockBytes);

  const bool isFullyConnected = filter.GetRank() == 2;
  if (isFullyConnected) {
    // This field has half the size that the filter would take in the layout for compression, even
    // if it isn't compressed.
    const FilterSizes compressible = GetFilterSizes(filter, form, /*isCompressible=*/true);
    writer.Set(Field::halfBytes, compressible.totalBytes / 2);
  }

  writer.Set(Field::compressed, isCompressed);
  writer.Set(Field::compressedAgain, isCompressed);  // the command states it in two places
  if (isCompressed) writer.Set(Field::commonUnit, packed->filter.commonUnit);
}

// Writes the factor and the zero point that turn the sums of a convolution into quantised results
// or, if only the input is quantised, into floats. The sums are those of the products of input and
// filter. Does nothing if neither input nor result is quantised.
void EncodeRescaling(CommandWriter& writer, const qir::ConvolutionBase& layer) {
  const qir::Shape &input = layer.GetInput(kInput)->shape, &filter = layer.GetInput(kFilter)->shape,
                   &output = layer.GetOutput()->shape;
  if (!input.IsQuantized() && !output.IsQuantized()) return;

  const SumsFactor factor = GetSumsFactor(writer.target, layer, /*channel=*/0);

  writer.Set(Field::rescales, 1);
  writer.Set(Field::multiplies, 1);
  writer.Set(Field::exponent, factor.exponent);
  writer.SetZeroPoint(Field::sumsZeroPoint, factor.zeroPoint);

  if (filter.IsPerChannelQuantized()) return;  // the factors are in tables, see AuxData.cpp
  writer.Set(Field::multiplier, factor.multiplier);
  if (input.IsQuantized()) {
    // The sums may have been shifted before, by `accumulatorShift` bits. Only the rest is left to
    // do.
    const int32_t shift = factor.shift - writer.command.accumulatorShift;
    writer.Set(Field::shift, shift < 0 ? shift + 32 : shift);  // the lowest five bits
    writer.Set(Field::shiftIsNegative, shift < 0);
  }
  if (filter.IsQuantized()) writer.SetZeroPoint(Field::filterZeroPoint, filter.GetZeroPoint());
}

}  // namespace

// Writes the fields of the stage that computes convolutions and fully connected layers: the
// factors, the filter, the padding, and how the window moves over the input. `filters` has the
// filters in the form that the accelerator reads.
void EncodeConvolution(CommandWriter& writer, const qir::ConvolutionBase& layer,
                       const PackedFilters& filters) {
  EncodeRescaling(writer, layer);
  writer.Set(Field::convolution, GetConvolution(layer));
  EncodeFilter(writer, layer, filters.Find(layer));

  const qir::Shape& input = layer.GetInput(kInput)->shape;
  const auto* conv2D = layer.As<qir::Conv2DBase>();
  const auto* transposed = layer.As<qir::TransposeConv2DVariant>();

  // Pixels outside the input count as its zero point, which stands for 0.
  if (conv2D) {
    const NNPadding& padding = writer.tiles().convPadding;
    writer.Set(Field::padLeft, padding.left);
    writer.Set(Field::padRight, padding.right);
    writer.Set(Field::padTop, padding.top);
    writer.Set(Field::padBottom, padding.bottom);
    if (qir::IsAsymmetric(input.type)) {
      writer.SetZeroPoint(Field::padValue, input.GetZeroPoint());
    }
  }

  // A transposed convolution works on an input that is spread out: the accelerator inserts columns
  // and rows between its pixels. A dilated convolution spreads out its filter.
  if (transposed) {
    writer.Set(Field::insertedColumns, transposed->deconvRate.width);
    writer.Set(Field::insertedRows, transposed->deconvRate.height);
  } else if (conv2D) {  // the fields hold exponents of 2
    writer.Set(Field::dilationX, std::countr_zero(conv2D->dilationRate.width));
    writer.Set(Field::dilationY, std::countr_zero(conv2D->dilationRate.height));
  }

  // Sums that need more than 32 bits are shifted right before the bias is added.
  if (const uint8_t shift = writer.command.accumulatorShift) {
    writer.Set(Field::wideSums, 1);
    writer.Set(Field::sumShift, shift - 1);
  }
  writer.Set(Field::biasIsNonZero, HasNonZeroBias(layer));
  writer.Set(Field::hasBias, NeedsBiasTable(layer));

  // If each channel has a scale of its own, the factors are in tables, see AuxData.cpp.
  const bool isPerChannel = layer.GetInput(kFilter)->shape.IsPerChannelQuantized();
  writer.Set(Field::perChannel, isPerChannel);
  writer.Set(Field::hasFilterZeroPoints, isPerChannel);
  writer.Set(Field::hasMultipliers, isPerChannel);
  writer.Set(Field::hasShifts, isPerChannel);
}

}  // namespace quiren::zuna::V1_X
