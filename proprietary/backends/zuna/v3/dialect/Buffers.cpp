#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"

// Tells where tensors lie in memory. An operation with the DramBufferInterface can own a buffer. An
// operation with the TensorViewInterface is called a view, and tells where in a buffer a tensor
// lies:
// - The result of a load view lies in the buffer of the view's input.
// - The input of a store view lies in the buffer of the view's result.
//
// Some operations have both interfaces: a constant, for example, owns a buffer, and tells that its
// result fills this buffer.

namespace mlir::zuna::V3_0 {
namespace {

using quiren::qir::Dimensions;

// Sets the distance between neighbouring images, which have `rows` rows each. `pitchNCopy` gets the
// same value as `pitchN`. BufferPitch.h explains when they differ.
void SetImagePitch(BufferPitch& pitch, uint32_t rows) {
  pitch.pitchN = pitch.pitchH * rows;
  pitch.pitchNCopy = pitch.pitchN;
}

// In a buffer that isn't dense, each pixel is filled up to a multiple of some number of channels.
// Returns this number. In the default channel mode, a pixel takes whole lines of memory, which have
// `lineElements` elements. Any other mode is itself the number of channels.
uint32_t GetChannelAlignment(uint32_t channelMode, uint32_t lineElements) {
  return channelMode == kDefaultCMode ? lineElements : channelMode;
}

// Makes `pitch` describe a tensor that has a buffer of its own, and so begins at element 0 there.
// `channelMode` says how much room a pixel takes (see BufferPitch.h). In mode 4, for example, a
// pixel with 3 channels takes as much as one with 4.
void InitPitch(BufferPitch& pitch, const quiren::qir::Shape& shape, uint32_t channelMode) {
  const Dimensions dims = quiren::qir::NormalizeTo4D(shape.dims());
  pitch.base = 0;
  pitch.elemBytes = quiren::qir::GetDataTypeSize(shape.type);
  pitch.dense = channelMode == kDenseCMode;

  // How many elements a pixel and a row take in the buffer.
  int64_t pixelElements = dims[Dimensions::C];
  int64_t rowElements = pixelElements * dims[Dimensions::W];
  if (!pitch.dense) {
    // Add the gap behind each pixel, and then fill up each row to whole lines of memory.
    const uint32_t lineElements = kLineBytes / pitch.elemBytes;
    pixelElements = quiren::AlignTo(pixelElements, GetChannelAlignment(channelMode, lineElements));
    rowElements = quiren::AlignTo(pixelElements * dims[Dimensions::W], lineElements);
  }
  pitch.pitchW = pixelElements;
  pitch.pitchH = rowElements;
  SetImagePitch(pitch, dims[Dimensions::H]);
}

// Returns the pitches of an input or output of the network, in this order: from column to column,
// from row to row, and from image to image. The caller of the network uses them to read or write
// it.
Dimensions GetIOPitches(const quiren::qir::Shape& shape, DramBufferInterface buffer) {
  BufferPitch pitch;
  InitPitch(pitch, shape, buffer.getBufferCMode());
  return {static_cast<uint32_t>(pitch.pitchW), static_cast<uint32_t>(pitch.pitchH),
          static_cast<uint32_t>(pitch.pitchN)};
}

// Makes `pitch` describe the part of a tensor that a load or store view selects. If the view has
// the attribute `HWTnps`, it also exchanges rows and columns.
template <typename View>
void ApplyWindow(View view, BufferPitch& pitch) {
  AddOffset(pitch, view.getOffsets());
  ScalePitch(pitch, view.getMultiplier());
  if (view.getHWTnps()) std::swap(pitch.pitchW, pitch.pitchH);
}

}  // namespace

void InitPitch(BufferPitch& pitch, Value value, uint32_t cMode) {
  pitch.value = value;
  InitPitch(pitch, qir::GetValueShape(value), cMode);
}

void InitTablePitch(BufferPitch& pitch, Value table, uint64_t size) {
  pitch.value = table;
  pitch.base = 0;  // so that `elemBytes`, which may be too small for the size, doesn't matter
  pitch.elemBytes = static_cast<uint8_t>(size);
}

uint64_t GetBufferBytes(const quiren::qir::Shape& shape, uint32_t cMode) {
  BufferPitch pitch;
  InitPitch(pitch, shape, cMode);
  return quiren::qir::NormalizeTo4D(shape.dims())[Dimensions::N] *
         static_cast<uint64_t>(pitch.pitchN) * pitch.elemBytes;
}

// Returns how many elements lie in the buffer between the first element of a tensor and the one at
// the position `offset`.
static int64_t GetDistance(const BufferPitch& pitch, const quiren::NNTesseract& offset) {
  const int64_t columns = offset.w * pitch.pitchW, rows = offset.h * pitch.pitchH;
  // Buffers that only keep an edge of each tile, for a later tile, are addressed along one axis.
  if (pitch.kind == BufferPitch::kRightHistory) return columns;
  if (pitch.kind == BufferPitch::kBottomHistory) return rows;
  return offset.n * pitch.pitchN + rows + columns + offset.c;
}

void AddOffset(BufferPitch& pitch, const quiren::NNTesseract& offset) {
  pitch.base += GetDistance(pitch, offset);
}

void ScalePitch(BufferPitch& pitch, const quiren::NNMultiplier& factors) {
  pitch.pitchH *= factors.width;
  pitch.pitchN *= factors.height;
  pitch.pitchW *= factors.channel;
}

//===-- Owners of buffers --===//

namespace detail {

uint32_t GetBufferCMode(Operation* op) {
  const int64_t mode = GetIntAttr(op, annotations::BufferCMode);
  return mode ? static_cast<uint32_t>(mode) : kDefaultCMode;
}

uint64_t GetBufferSize(Operation* op) {
  return GetBufferBytes(qir::GetValueShape(GetBufferRoot(op)),
                        cast<DramBufferInterface>(op).getBufferCMode());
}

void GetBufferPitch(Operation* op, BufferPitch& pitch) {
  InitPitch(pitch, GetBufferRoot(op), cast<DramBufferInterface>(op).getBufferCMode());
}

void FailMissingMethod(Operation* op, StringRef method) {
  quiren::LogFatal("{} has no method {}", op->getName().getStringRef().str(), method.str());
}

}  // namespace detail

Dimensions InputTensorOp::getIOPitches() {
  return GetIOPitches(qir::GetValueShape(getResult()), *this);
}
Dimensions OutputTensorOp::getIOPitches() { return GetIOPitches(getOrigShape().getShape(), *this); }

//===-- Load views, outputs of the network, and loaders of filters --===//

Value OutputTensorOp::getSource() { return getInput(); }
bool OutputTensorOp::isViewOf(Value value) { return value == getInput(); }

Value CbldWtOp::getSource() { return getInput(); }
bool CbldWtOp::isViewOf(Value value) { return getDelegateActualTensor() && value == getInput(); }
void CbldWtOp::applyViewTransform(BufferPitch&) { quiren::LogFatal("unexpect delegation."); }

Value TensorLoadViewOp::getSource() { return getInput(); }
void TensorLoadViewOp::applyViewTransform(BufferPitch& pitch) { ApplyWindow(*this, pitch); }

// The result of a reshape lies in the same memory as its input. With the attribute
// `DelegateActualTensor`, the reshape owns this memory. Then isViewOf returns true for the input,
// too, because the reshape decides where the input lies. If the input is a window of a larger
// tensor, it may have to be copied to the reshape's memory (see NeedsCopy in Canonicalization.cpp).
Value ReshapeLoadViewOp::getSource() { return getInput(); }
bool ReshapeLoadViewOp::isViewOf(Value value) {
  return value == getResult() || (getDelegateActualTensor() && value == getInput());
}
// Returns whether the rows of the result are those of the input, neither cut nor joined.
static bool KeepsWidthAndChannels(ReshapeLoadViewOp reshape) {
  const Dimensions from = quiren::qir::NormalizeTo4D(qir::GetValueShape(reshape.getInput()).dims());
  const Dimensions to = quiren::qir::NormalizeTo4D(qir::GetValueShape(reshape.getResult()).dims());
  return from[Dimensions::W] == to[Dimensions::W] && from[Dimensions::C] == to[Dimensions::C];
}

// Returns the channel mode of the buffer that holds the tensor. It tells how much room a pixel
// takes there (see BufferPitch.h).
static uint32_t GetChannelModeOfBuffer(Value tensor) {
  return WalkToInterfaceOp(tensor).getBufferCMode();
}

// A reshape copies nothing: its result lies in the same memory as its input. `pitch` tells where
// the input's elements lie. Changes it to tell where the result's elements lie.
void ReshapeLoadViewOp::applyViewTransform(BufferPitch& pitch) {
  const quiren::qir::Shape& result = qir::GetValueShape(getResult());
  if (KeepsWidthAndChannels(*this)) {
    // The result has rows of the same size as the input, so all rows stay where they are in memory.
    // Only the number of rows in an image can change, and with it the distance between images.
    SetImagePitch(pitch, quiren::qir::NormalizeTo4D(result.dims())[Dimensions::H]);
    return;
  }
  // Otherwise, the same memory is divided into new pixels and rows, as for a new tensor. Only the
  // place of the first element stays.
  const int64_t firstElement = pitch.base;
  const uint32_t channelMode = GetChannelModeOfBuffer(getInput());  // how pixels are filled up
  InitPitch(pitch, result, channelMode);
  pitch.base = firstElement;
}

//===-- Store views: the input becomes a part of the result, or is written in another order --===//

bool TensorStoreViewOp::isViewOf(Value value) { return value == getInput(); }
void TensorStoreViewOp::applyViewTransform(BufferPitch& pitch) { ApplyWindow(*this, pitch); }

// Searches the users of `value` for this operation. The other way round, searching the operation's
// inputs for `value`, takes longer: a batch can be merged from thousands of images, but each image
// has few users.
bool TensorMergeOp::isViewOf(Value value) {
  return value != getResult() && llvm::is_contained(value.getUsers(), getOperation());
}
// Leaves `pitch` as it is, because each input has the same extents as the merged tensor, and takes
// the same place. A smaller tensor is merged through a view, a TensorStoreViewOp. This view has the
// extents of the merged tensor, and tells where in it the smaller tensor lies.
void TensorMergeOp::applyViewTransform(BufferPitch&) {}

// The views D2sSingleReshapeStoreViewOp, D2sMultipleReshapeStoreViewOp, S2dStoreViewOp and
// TnpsConvInterleaveOp set `interleaved`, which gives the pitches other meanings.
//
// For depth to space and space to depth, the store engine writes the elements in groups. For
// example, depth to space turns each pixel into a block of pixels, and such a block can be a group.
// Element (h, w, c) of group g is this element of the buffer:
//
//   base + g * pitchNCopy + h * pitchH + w * pitchW + c
bool D2sSingleReshapeStoreViewOp::isViewOf(Value value) {
  return value == getInput() || (getDelegateActualTensor() && value == getResult());
}
void D2sSingleReshapeStoreViewOp::applyViewTransform(BufferPitch& pitch) {
  pitch.interleaved = true;
  pitch.pitchW = getD2sPitchW();
  pitch.pitchH = int64_t{getD2sPitchC()} * getD2sBlockSize();
  pitch.pitchNCopy = int64_t{getD2sPitchW()} * getD2sBlockSize();
}

bool D2sMultipleReshapeStoreViewOp::isViewOf(Value value) { return value == getInput(); }
void D2sMultipleReshapeStoreViewOp::applyViewTransform(BufferPitch& pitch) {
  pitch.interleaved = true;
  pitch.pitchNCopy = pitch.pitchW * getD2sBlockSize();
}

bool S2dStoreViewOp::isViewOf(Value value) { return value == getInput(); }
void S2dStoreViewOp::applyViewTransform(BufferPitch& pitch) {
  pitch.interleaved = true;
  pitch.pitchNCopy = pitch.pitchH;
  pitch.pitchH = getS2dReshapePitchW();
}

// A transposed or dilated convolution computes its result in several parts. With a stride of 2 x 2,
// for example, one part has the pixels in even rows and odd columns of the result. The pitches are
// the distances in the buffer between:
//
//   pitchW      neighbouring columns of a part, e.g. columns 1 and 3 of the result
//   pitchH      neighbouring rows of a part, e.g. rows 0 and 2 of the result
//   pitchN      neighbouring columns of the whole result
//   pitchNCopy  neighbouring rows of the whole result
bool TnpsConvInterleaveOp::isViewOf(Value value) { return value == getInput(); }
void TnpsConvInterleaveOp::applyViewTransform(BufferPitch& pitch) {
  pitch.interleaved = true;
  pitch.pitchN = pitch.pitchW;
  pitch.pitchNCopy = pitch.pitchH;
  pitch.pitchW *= getStride().width;
  pitch.pitchH *= getStride().height;
}

}  // namespace mlir::zuna::V3_0
