#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"

// Tells where tensors lie in memory. These are the methods of operations that own a buffer, by the
// DramBufferInterface, and of views, by the TensorViewInterface. A view is an operation whose
// result lies in the same memory as its input, or the other way round.

namespace mlir::zuna::V3_0 {
namespace {

using quiren::qir::Dimensions;

// Describes how a tensor lies in a buffer of its own: sets `pitch` to the distances between
// neighbouring pixels, rows and images, as numbers of elements. The channel mode `cMode` decides to
// how many channels pixels are filled up, and whether rows are filled up, too.
void InitPitch(BufferPitch& pitch, const quiren::qir::Shape& shape, uint32_t cMode) {
  const Dimensions dims = quiren::qir::NormalizeTo4D(shape.dims());
  pitch.base = 0;
  pitch.elemBytes = quiren::qir::GetDataTypeSize(shape.type);
  pitch.dense = cMode == kDenseCMode;
  pitch.pitchW = dims[Dimensions::C];

  // A dense buffer has no gaps. In others, each row is filled up to whole lines of 16 bytes, the
  // units in which engines access memory. In the default channel mode, each pixel is, too.
  if (pitch.dense) {
    pitch.pitchH = pitch.pitchW * dims[Dimensions::W];
  } else {
    const uint32_t lineElements = kLineBytes / pitch.elemBytes;
    pitch.pitchW = quiren::AlignTo(pitch.pitchW, cMode == kDefaultCMode ? lineElements : cMode);
    pitch.pitchH = quiren::AlignTo(pitch.pitchW * dims[Dimensions::W], lineElements);
  }
  pitch.pitchN = pitch.pitchNCopy = pitch.pitchH * dims[Dimensions::H];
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

// Changes `pitch`, which describes where a tensor lies in its buffer, to describe the part of the
// tensor that begins at the position `offset`. Some buffers only hold the right or the bottom edge
// of each tile, which the shuffler engine keeps for later tiles. For them, only the offset along
// one axis counts.
void AddOffset(BufferPitch& pitch, const quiren::NNTesseract& offset) {
  switch (pitch.kind) {
    case BufferPitch::kRightHistory:  // the buffer holds all rows of the tensor, but few columns
      pitch.base += offset.w * pitch.pitchW;
      break;
    case BufferPitch::kBottomHistory:  // the buffer holds all columns, but few rows
      pitch.base += offset.h * pitch.pitchH;
      break;
    default:
      pitch.base +=
          offset.n * pitch.pitchN + offset.h * pitch.pitchH + offset.w * pitch.pitchW + offset.c;
  }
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

//===-- Load views: the result is a part of the input, or the input with another shape --===//

Value OutputTensorOp::getSource() { return getInput(); }
bool OutputTensorOp::isViewOf(Value value) { return value == getInput(); }

Value CbldWtOp::getSource() { return getInput(); }
bool CbldWtOp::isViewOf(Value value) { return getDelegateActualTensor() && value == getInput(); }
void CbldWtOp::applyViewTransform(BufferPitch&) { quiren::LogFatal("unexpect delegation."); }

Value TensorLoadViewOp::getSource() { return getInput(); }
void TensorLoadViewOp::applyViewTransform(BufferPitch& pitch) { ApplyWindow(*this, pitch); }

// The result of a reshape lies in the same memory as its input. With the attribute
// `DelegateActualTensor`, the reshape also owns the buffer of its input.
Value ReshapeLoadViewOp::getSource() { return getInput(); }
bool ReshapeLoadViewOp::isViewOf(Value value) {
  return value == getResult() || (getDelegateActualTensor() && value == getInput());
}
// `pitch` describes where the elements of the input lie in memory. A reshape doesn't move them.
// Changes `pitch` to describe the same elements with the axes of the result.
void ReshapeLoadViewOp::applyViewTransform(BufferPitch& pitch) {
  const BufferPitch source = pitch;
  const Dimensions from = quiren::qir::NormalizeTo4D(qir::GetValueShape(getInput()).dims());
  const Dimensions to = quiren::qir::NormalizeTo4D(qir::GetValueShape(getResult()).dims());

  // Begin with the pitches that the result would have in a buffer of its own.
  InitPitch(pitch, qir::GetValueShape(getResult()), WalkToInterfaceOp(getInput()).getBufferCMode());
  pitch.base = source.base;

  // If the input is a window of a larger tensor, there are gaps between its rows. A reshape that
  // keeps the rows keeps these gaps.
  if (from[Dimensions::W] == to[Dimensions::W] && from[Dimensions::C] == to[Dimensions::C]) {
    pitch.pitchW = source.pitchW;
    pitch.pitchH = source.pitchH;
    pitch.pitchN = pitch.pitchNCopy = pitch.pitchH * to[Dimensions::H];
  }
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
// The inputs are store views, which describe their part of the merged tensor already.
void TensorMergeOp::applyViewTransform(BufferPitch&) {}

// All views from here on set `interleaved`: the store engine brings the elements into another order
// while it writes them.
//
// For depth to space and space to depth, it gets the elements in groups. Element (h, w, c) of group
// g is number
//
//   base + g * pitchNCopy + h * pitchH + w * pitchW + c
//
// of the buffer's elements.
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

// A transposed or dilated convolution computes its result in several parts, one for each pixel
// (i, j) of a block of `stride` pixels. Pixel (row, column) of this part is number
//
//   base + i * pitchNCopy + row * pitchH + j * pitchN + column * pitchW
//
// of the buffer's elements.
bool TnpsConvInterleaveOp::isViewOf(Value value) { return value == getInput(); }
void TnpsConvInterleaveOp::applyViewTransform(BufferPitch& pitch) {
  pitch.interleaved = true;
  pitch.pitchN = pitch.pitchW;
  pitch.pitchNCopy = pitch.pitchH;
  pitch.pitchW *= getStride().width;
  pitch.pitchH *= getStride().height;
}

}  // namespace mlir::zuna::V3_0
