// The functions behind Check and Compute of Kernels.h. For each operation, one function checks a
// call, and another one computes it. Similar operations share these functions.
#pragma once

#include "host/kernels/Kernels.h"

namespace quiren::kernels {

// An operation and the operands that it is computed on.
struct Call {
  Op op;
  const Attributes& attributes;
  Operands inputs;
  Operands outputs;

  // Return the first input and the first result. Some operations have more of them.
  const Tensor& input() const { return *inputs[0]; }
  const Tensor& result() const { return *outputs[0]; }
};

// Returns why the call can't be computed, or nullptr if it can. Check calls it after it has checked
// the number of operands and each tensor by itself.
using CheckFunction = const char* (*)(const Call&);
// Computes a call that has passed Check.
using ComputeFunction = void (*)(const Call&);

// Reasons that check functions in several files return.
inline constexpr char kWrongTypes[] = "its operands have types that don't go together";
inline constexpr char kWrongShapes[] = "its operands have shapes that don't go together";
inline constexpr char kWrongAttributes[] = "an attribute is out of range";

// The coordinates of a box: left, top, right and bottom.
inline constexpr int32_t kCoordinates = 4;

// Returns whether the type is one that most operations can compute with: floats, half precision or
// quantised 8-bit elements.
constexpr bool IsReal(Type type) { return IsFloat(type) || IsEightBit(type); }

// Returns the index of the dimension that `axis` stands for, or -1 if the shape has no such
// dimension. A negative axis counts from the end: -1 is the last dimension.
inline int32_t ResolveAxis(int32_t axis, const Shape& shape) {
  const auto rank = static_cast<int32_t>(shape.rank());
  if (axis < -rank || axis >= rank) return -1;
  return axis < 0 ? axis + rank : axis;
}

// Convolution.cpp
const char* CheckConvolution(const Call& call);
void Convolution(const Call& call);
const char* CheckFullyConnected(const Call& call);
void FullyConnected(const Call& call);

// Image.cpp
const char* CheckPool(const Call& call);
void Pool(const Call& call);
const char* CheckResize(const Call& call);
void Resize(const Call& call);
const char* CheckRoiAlign(const Call& call);
void RoiAlign(const Call& call);
// Returns how many samples kRoiAlign takes at most along the width and height of a cell.
Size MaxSamplesInCell(const Attributes& attributes, const Shape& image, const Shape& result);
const char* CheckInstanceNorm(const Call& call);
void InstanceNorm(const Call& call);

// Elementwise.cpp
const char* CheckBinary(const Call& call);
void Binary(const Call& call);
const char* CheckUnary(const Call& call);
void Unary(const Call& call);
const char* CheckCast(const Call& call);
void Cast(const Call& call);
const char* CheckSelect(const Call& call);
void Select(const Call& call);
const char* CheckLookup(const Call& call);
void Lookup(const Call& call);
// A ByteTable has the result of an operation for each of the 256 bytes that an 8-bit element can be
// stored as. For a large tensor, looking up the results is faster than computing the operation for
// every element.
inline constexpr int kByteValues = 256;
using ByteTable = std::array<uint8_t, kByteValues>;
// Returns the table for an operation that Unary computes, with x as its input and y as its result.
// Both tensors have 8-bit types. Only their types, scales and zero points are used, not their data.
ByteTable MakeByteTable(Op op, const Attributes& attributes, const Tensor& x, const Tensor& y);

// Reduction.cpp
const char* CheckSoftmax(const Call& call);
void Softmax(const Call& call);
void L2Norm(const Call& call);
const char* CheckLayerNorm(const Call& call);
void LayerNorm(const Call& call);
const char* CheckReduce(const Call& call);
void Reduce(const Call& call);
const char* CheckArgMaxOrMin(const Call& call);
void ArgMaxOrMin(const Call& call);
const char* CheckTopK(const Call& call);
void TopK(const Call& call);

// Movement.cpp
const char* CheckReshape(const Call& call);
void Reshape(const Call& call);
const char* CheckTranspose(const Call& call);
void Transpose(const Call& call);
const char* CheckConcat(const Call& call);
void Concat(const Call& call);
void Split(const Call& call);
const char* CheckPad(const Call& call);
void Pad(const Call& call);
const char* CheckStridedSlice(const Call& call);
void StridedSlice(const Call& call);
const char* CheckBlocks(const Call& call);
void RearrangeBlocks(const Call& call);
const char* CheckChannelShuffle(const Call& call);
void ChannelShuffle(const Call& call);
const char* CheckGather(const Call& call);
void Gather(const Call& call);
const char* CheckFill(const Call& call);
void Fill(const Call& call);
const char* CheckTile(const Call& call);
void Tile(const Call& call);

// Recurrent.cpp
const char* CheckLstm(const Call& call);
void Lstm(const Call& call);
const char* CheckQuantizedLstm(const Call& call);
void QuantizedLstm(const Call& call);

// Boxes.cpp
const char* CheckBoxTransform(const Call& call);
void BoxTransform(const Call& call);
const char* CheckBoxNms(const Call& call);
void BoxNms(const Call& call);
const char* CheckHeatmapMax(const Call& call);
void HeatmapMax(const Call& call);

}  // namespace quiren::kernels
