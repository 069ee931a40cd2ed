#include "proprietary/backends/zuna/v3/buffer/CBFormulaV2.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;
using Mode = ConvWeightMode;

// Returns whether the convolution engine can compute several neighbouring pixels of this kind of
// step at once.
bool CanCombinePixels(const TileCtx& step) {
  return step.kind == Kind::Conv || step.kind == Kind::TransposedConv;
}
bool IsCombinableStride(uint32_t stride) { return stride == 1 || stride == 2 || stride == 4; }

NNSize GetStride(const TileCtx& step) {
  return step.kind == Kind::TransposedConv ? NNSize{1, 1} : step.stride;
}

constexpr uint32_t kLanes = 16;  // of the convolution engine, which compute side by side

// The tensors of which the input of a convolution can consist.
constexpr uint32_t kFirstTensor = 0, kSecondTensor = 1;

// Returns how many output channels each of the convolution engine's 16 lanes computes at once. If
// the engine computes 16 channels of 2 pixels, for example, 8 lanes work on each pixel. So each
// lane computes 2 of the pixel's 16 channels.
uint32_t GetOutputsPerLane(Mode mode) {
  switch (mode) {
    case k16ChannelsOfPixel:
    case k4ChannelsOf4Pixels:
      return 1;  // 16 numbers for 16 lanes
    case k32ChannelsOfPixel:
    case k16ChannelsOf2Pixels:
      return 2;  // 32 numbers for 16 lanes
    case k64ChannelsOfPixel:
    default:  // fully connected layers count in the same way, and other modes don't use this number
      return 4;
  }
}

// Returns how many rows of the convolution buffer the input of a fully connected layer takes, for
// the images that the engine computes at once. Each image has `packs` packs of 16 bytes.
uint64_t GetInputRowsOfFullyConnected(uint64_t packs, uint32_t batch) {
  constexpr uint32_t kPacksPerRow = 16;
  constexpr uint64_t kMaxBatch = 8;  // that the engine computes at once
  const uint64_t imagesAtOnce = std::min(llvm::PowerOf2Ceil(batch), kMaxBatch);
  return DivideCeil(packs * imagesAtOnce, kPacksPerRow);
}

}  // namespace

uint32_t CountImagesInBuffer(const TileCtx& step) {
  if (IsConv3D(step.kind)) return step.filterDepth + 1;
  return step.IsConcatenated() ? 2 : 1;
}

bool MatchCBCtxPattern(const TileCtx& step) {
  const NNSize stride = GetStride(step);
  return CanCombinePixels(step) && step.output.c <= 4 && IsCombinableStride(stride.width) &&
         IsCombinableStride(stride.height);
}

bool MatchCBCtxPattern2(const TileCtx& step) {
  // In the mode WgtOC8, there is no layout for the filters of a transposed convolution.
  return CanCombinePixels(step) && step.kind != Kind::TransposedConv && step.output.c <= 64 &&
         step.output.c % 16 == 8 && IsCombinableStride(GetStride(step).width);
}

NNSize GetEffectiveStride(const TileCtx& step, Mode mode) {
  const NNSize stride = GetStride(step);
  const uint32_t columns = mode == Mode::WgtOC4 || mode == Mode::WgtOC8 ? 2 : 1;
  return {stride.width * columns, stride.height * (mode == Mode::WgtOC4 ? 2 : 1)};
}

// Returns how many output channels all lanes of the convolution engine compute together at once.
// This is called a set of outputs. `mode` is the layout of the filter, which must be neither
// depthwise nor computed by the network.
uint32_t GetOutputsPerSet(Mode mode) {
  // If the engine computes several neighbouring pixels at once, the lanes are divided among them.
  uint32_t pixels = 1;
  if (mode == k4ChannelsOf4Pixels) pixels = 4;
  if (mode == k16ChannelsOf2Pixels) pixels = 2;
  const uint32_t lanesPerPixel = kLanes / pixels;
  return lanesPerPixel * GetOutputsPerLane(mode);
}

Mode GetDefaultWeightMode(const TileCtx& step) {
  if (IsDepthwise(step.kind)) return step.hasComputedFilter ? Mode::WgtDynamicDW : Mode::WgtDW;
  if (step.hasComputedFilter) return Mode::WgtDynamicConv;
  return step.kind == Kind::FullyConnected ? Mode::WgtFCBatch1248 : Mode::Wgt1OC;
}

bool CBFormulaV2::Are8Bit() const { return Is8Bit(step.inputType) && Is8Bit(step.filterType); }
bool CBFormulaV2::IsHybrid() const { return !Is8Bit(step.inputType) && Is8Bit(step.filterType); }

uint64_t CBFormulaV2::CountTaps() const {
  const NNSize stride = GetEffectiveStride(step, mode);
  return uint64_t{std::max(step.kernel.height, stride.height)} *
         std::max(step.kernel.width, stride.width);
}

// The input of a convolution can consist of two tensors. Returns how many packs the weights for one
// of them take (`tensor` is 0 or 1), for one output channel at one position of the filter's window.
// A pack has the weights for `channelsPerPack` input channels.
uint64_t CBFormulaV2::CountPacks(uint32_t tensor, uint32_t channelsPerPack) const {
  const TileCtx::Channels& channels = step.parts[tensor];
  // The input can begin with leading channels, which are loaded, but not needed. Those that share a
  // pack with the first needed channel take room in the filter, too. With 6 leading channels and
  // packs of 4 channels, for example, these are 2.
  const uint32_t leading = hasLeadingChannels ? channels.leading % channelsPerPack : 0;
  return DivideCeil(channels.count + leading, channelsPerPack);
}

// Returns how many packs of channels each pixel of the input has. A pack has 4 bytes, or 16 bytes
// for a fully connected layer. Six channels of one byte, for example, take two packs of 4 bytes. If
// the input consists of two tensors, returns the larger one of their two numbers.
uint32_t CBFormulaV2::CountInputPacks() const {
  uint64_t mostChannels = 0;
  for (const TileCtx::Channels& tensor : step.parts) {
    // Memory is read in pieces of 16 bytes. If the first channel lies inside of a piece, the
    // channels before it are loaded as well. These leading channels aren't needed, but take room.
    const uint32_t leading = hasLeadingChannels ? tensor.leading : 0;
    mostChannels = std::max(mostChannels, uint64_t{tensor.count} + leading);
  }

  const uint32_t packBytes = step.kind == Kind::FullyConnected ? 16 : 4;
  const uint32_t channelBytes = Are8Bit() ? 1 : 2;
  const uint32_t channelsPerPack = packBytes / channelBytes;
  return DivideCeil(mostChannels, channelsPerPack);
}

// Returns how many packs of weights one output channel has at each position (row and column) of the
// filter's window. A 3-D filter with a depth of 3, for example, has three times as many as a 2-D
// filter. A pack has the weights for a few input channels.
uint64_t CBFormulaV2::CountFilterPacks() const {
  const uint32_t packBytes = mode == Mode::WgtDynamicConv ? 16 : 4;
  const uint32_t channelsPerPack = packBytes / (Are8Bit() ? 1 : 2);
  const uint64_t packsOfFirst = CountPacks(kFirstTensor, channelsPerPack);
  if (mode == Mode::WgtDynamicConv) return packsOfFirst;
  return (packsOfFirst + CountPacks(kSecondTensor, channelsPerPack)) * step.filterDepth;
}

// Returns how many rows of the convolution buffer the weights take for a set of outputs, which the
// engine computes at once.
uint64_t CBFormulaV2::GetRowsPerSet() const {
  // A row has room for 4 packs of weights for each lane. If a lane computes 2 outputs, for example,
  // the row holds 2 packs for each of them.
  const uint32_t packsPerOutput = 4 / GetOutputsPerLane(mode);
  const uint64_t rows = step.kind == Kind::FullyConnected
                            ? CountFilterPacks()
                            : DivideCeil(CountFilterPacks() * CountTaps(), packsPerOutput);
  // For 8-bit weights and a wider input, `rows` was computed as if the weights had 16 bits.
  return IsHybrid() ? DivideCeil(rows, 2) : rows;
}

// Returns the size of a constant depthwise filter for 16 output channels. The unit is a quarter of
// a row of the convolution buffer, that is, 64 bytes.
uint64_t CBFormulaV2::GetEntryOCSet() const {
  const uint64_t quarters = DivideCeil(CountTaps(), 4);  // for 8-bit data
  if (Are8Bit()) return quarters;
  return 2 * (IsHybrid() ? DivideCeil(quarters, 2) : quarters);
}

// Returns for how many input channels a compressed filter has weights. They are stored in packs for
// a few channels, and the last pack is filled up.
uint64_t CBFormulaV2::CountStoredChannels() const {
  const uint32_t channelsPerPack = Are8Bit() ? 4 : 2;
  // The input is a single tensor, since filters for two tensors aren't compressed.
  return CountPacks(kFirstTensor, channelsPerPack) * channelsPerPack;
}

// Returns how many bits the header of a compressed filter has for each weight. There is a bit for
// each byte if both input and weights are symmetric 16-bit integers, and otherwise one for the
// whole weight.
static uint32_t GetHeaderBitsPerWeight(const TileCtx& step) {
  const bool hasBitPerByte = step.inputType == qir::DataType::Int16Symmetric &&
                             step.filterType == qir::DataType::Int16Symmetric;
  return hasBitPerByte ? 2 : 1;
}

// A compressed filter leaves out a value, normally the most frequent one. Its header tells which
// weights are there. Returns how many rows of the convolution buffer the header takes for a set of
// outputs, that is, the output channels that the engine computes at once.
uint64_t CBFormulaV2::GetHeaderRowsPerSet() const {
  if (!step.hasCompressedFilter) return 0;
  const uint64_t weightsPerOutput = CountStoredChannels() * CountTaps();

  // The engine has 16 lanes, and a row of the buffer has 16 bytes for each of them. All lanes have
  // equally many header bits. So the whole header takes as many rows as the bits of one lane.
  const uint64_t weightsPerLane = GetOutputsPerLane(mode) * weightsPerOutput;
  constexpr uint32_t kLaneBitsPerRow = 16 * 8;
  return DivideCeil(weightsPerLane * GetHeaderBitsPerWeight(step), kLaneBitsPerRow);
}

// Returns how many rows a block of pixels takes in the convolution buffer. Each pixel has `packs`
// packs of channels. With a stride of 1, a block has 8 x 8 pixels, and each row holds one pack of
// every pixel. With a stride of 2, a block has 16 x 16 pixels, and takes four times as many rows.
static uint64_t GetRowsPerBlock(const NNSize& stride, uint64_t packs) {
  const uint64_t pixelsPerStride = uint64_t{stride.width} * stride.height;
  return pixelsPerStride * packs;
}

// Returns how many rows an input tile takes in the convolution buffer. It normally takes whole
// blocks.
uint64_t CBFormulaV2::GetRowCbAct(uint32_t tileH, uint32_t tileW) const {
  const uint64_t packs = CountInputPacks();  // of channels, for each pixel
  if (step.kind == Kind::FullyConnected) return GetInputRowsOfFullyConnected(packs, step.batch);

  constexpr uint32_t kStridesPerBlock = 8;  // along each axis
  const NNSize stride = GetEffectiveStride(step, mode);
  const uint64_t blocks = DivideCeil(tileW, kStridesPerBlock * stride.width) *
                          DivideCeil(tileH, kStridesPerBlock * stride.height);
  return blocks * GetRowsPerBlock(stride, packs) * CountImagesInBuffer(step);
}

// Returns how many rows of the convolution buffer the weights of a fully connected layer take. They
// go through a ring, where new weights replace those that have been read.
static uint64_t GetRingRows(const CBFormulaV2& formula) {
  constexpr uint32_t kFixedRows = 32, kSpareRows = 15;
  if (formula.mode != Mode::WgtFCBatch1248) return kFixedRows;
  return formula.GetRowsPerSet() + formula.GetHeaderRowsPerSet() + kSpareRows;
}

// Returns the number of positions in the filter's window.
static uint64_t GetWindowSize(const TileCtx& step) {
  return uint64_t{step.kernel.width} * step.kernel.height;
}

// Returns how many rows of the convolution buffer the filter of a depthwise convolution takes for
// `outputs` output channels. The weights for 16 of them take whole quarters of a row.
static uint64_t GetDepthwiseFilterRows(const CBFormulaV2& formula, uint32_t outputs) {
  const uint64_t groups = DivideCeil(outputs, 16);
  const bool isComputedByNetwork = formula.mode == Mode::WgtDynamicDW;
  const uint64_t quarterRowsPerGroup =
      isComputedByNetwork ? GetWindowSize(formula.step) : formula.GetEntryOCSet();
  return DivideCeil(groups * quarterRowsPerGroup, 4);
}

// Returns how many rows of the convolution buffer the weights for `outputs` output channels take if
// the network computes the filter, and the filter isn't depthwise. Each row has a pack of weights
// for each of 16 outputs.
static uint64_t GetComputedFilterRows(const CBFormulaV2& formula, uint32_t outputs) {
  const uint64_t groups = DivideCeil(outputs, 16);
  return formula.CountFilterPacks() * groups * GetWindowSize(formula.step);
}

// Returns how many rows of the convolution buffer (CB) the weights (Wgt) for `outputs` output
// channels take. If the step has several filters, as transposed convolutions do, this is the number
// for each filter.
uint64_t CBFormulaV2::GetRowCbWgt(uint32_t outputs) const {
  // The weights of a fully connected layer go through a ring, where new ones replace those that
  // have been read. So the room for them doesn't depend on `outputs`.
  if (step.kind == Kind::FullyConnected) return GetRingRows(*this);
  if (IsDepthwise(step.kind)) return GetDepthwiseFilterRows(*this, outputs);
  const bool isComputedByNetwork = mode == Mode::WgtDynamicConv;
  if (isComputedByNetwork) return GetComputedFilterRows(*this, outputs);

  // The engine computes a set of outputs at once, such as 16 or 32. For each set, the buffer holds
  // the weights, and a header if the filter is compressed.
  const uint64_t sets = DivideCeil(outputs, GetOutputsPerSet(mode));
  const uint64_t rowsPerSet = GetHeaderRowsPerSet() + GetRowsPerSet();
  return sets * rowsPerSet;
}

}  // namespace quiren::zuna::V3_0
