// Operations on tensors, each computed by a plain loop over its elements. The stand-ins for
// accelerators compute with them, and tests compare the results of faster implementations with
// theirs.
//
//   Tensor x{Type::kFloat32, {1, 4, 4, 3}, input}, filter{...}, bias{...}, y{...};
//   Compute({Op::kConv2D, {.stride = {2, 2}}}, {&x, &filter, &bias}, {&y});
//
// The caller states the shape of every result: an operation never derives it from its inputs.
// Network.h runs whole lists of operations, and fast.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "host/kernels/Tensor.h"

namespace quiren::kernels {

// The comment on an operation names its inputs in their order. An operation has one result unless
// its comment names several. Stored networks hold these numbers: add new ones at the end.
enum class Op : uint8_t {
  // Operations on images. The filter of a convolution is [output channel, height, width,
  // input channel / groups], that of a depthwise one [1, height, width, output channel]. If the
  // image is quantised, the bias is Int32 in units of the image's scale times the filter's; the
  // bias's own scale is ignored.
  kConv2D,           // image, filter, bias
  kDepthwiseConv2D,  // image, filter, bias
  kTransposeConv2D,  // image, filter, bias
  kAveragePool,      // image; pixels of a window that lie outside the image aren't counted
  kL2Pool,           // image
  kMaxPool,          // image
  kMinPool,          // image
  // These two take an image. Where they would divide by 0, they give 65,504, the greatest number in
  // half precision.
  kRecipSumPool,    // 1 / sum of a window
  kRecipRootPool,   // 1 / square root of a window's mean
  kResizeBilinear,  // image
  kResizeNearest,   // image
  kInstanceNorm,    // image, gamma, beta

  // Inputs: x, filter [output channel, input channel], bias. The bias has the same type and units
  // as for a convolution. x may have any shape: it is read as rows that are as long as the rows of
  // the filter.
  kFullyConnected,

  // Operations on two inputs, element by element. Dimensions of extent 1 and missing outer ones are
  // repeated until both inputs have the shape of the result.
  kAdd,
  kSub,
  kMul,
  kDiv,
  kMaximum,
  kMinimum,
  kPRelu,  // input, slope
  kEqual,
  kNotEqual,
  kLess,
  kLessEqual,
  kGreater,
  kGreaterEqual,
  kLogicalAnd,
  kLogicalOr,

  // Operations on one input, element by element.
  kConvert,  // the same numbers in another type, scale or zero point
  kRelu,
  kRelu1,
  kRelu6,
  kSigmoid,
  kTanh,
  kElu,
  kHardSwish,
  kAbs,
  kNeg,
  kSqrt,
  kRsqrt,
  kFloor,
  kExp,
  kRecip,
  kLogicalNot,

  // Operations on one input, along one or more of its dimensions.
  kSoftmax,
  kL2Norm,
  kMean,
  kArgMax,  // the Int32 index of the greatest element; the first of several equal ones
  kArgMin,

  // Operations that move elements. 8-bit elements are converted if the result has another 8-bit
  // type, scale or zero point than the input.
  kReshape,
  kTranspose,
  kConcat,  // any number of inputs
  kSplit,   // input; any number of results, which are its parts along the axis
  kPad,
  kStridedSlice,
  kDepthToSpace,
  kSpaceToDepth,
  kBatchToSpace,
  kSpaceToBatch,

  // Inputs: input; input-to-gate weights (input, forget, cell, output gate); recurrent weights (the
  // same four gates); cell-to-gate weights (input, forget, output gate); four biases; projection
  // weights and bias; output state, cell state; cell clip, projection clip; four layer
  // normalisation weights. An absent one is nullptr.
  // Results: scratch memory, output state, cell state, output.
  kLstm,
  // Inputs: input; input-to-gate weights (input, forget, cell, output gate); recurrent weights (the
  // same four gates); four biases; cell state, output state.
  // Results: cell state, output.
  kQuantizedLstm,

  // The operations from here on were added later and are in no order.

  // Converts the stored numbers of the input to another type, without regard to scales. Between
  // 8-bit types, the bits stay as they are.
  kCast,
  // Inputs: x, gamma, beta. Normalises x over all dimensions from the axis on. gamma and beta are
  // repeated until they have as many elements as x.
  kLayerNorm,
  // Cuts the channels of the input into groups, and interleaves the groups. For example, 6 channels
  // in 2 groups get the order 0, 3, 1, 4, 2, 5. `axis` is the dimension of the channels.
  kChannelShuffle,
  kGather,     // inputs: x, Int32 indexes along the axis; indexes outside x are clamped
  kFill,       // an input of one element, which is copied to every element of the result
  kTile,       // repeats the input along each dimension until the result is full
  kReduceSum,  // adds up the input's elements along the same dimensions as kMean
  kReduceMax,  // as kReduceSum, but takes the greatest element; for kBool: whether any is true
  kReduceMin,  // as kReduceSum, but takes the least element
  kTopK,       // results: the input's greatest elements along the axis, and their Int32 indexes
  kSelect,     // inputs: condition, elements where it is true, elements where it is false
  // Inputs: images, boxes [box, 4] of left, top, right and bottom, and for each box the Int32 index
  // of its image in the batch. The result is [box, height, width, channel]: each box is cut into
  // height * width cells, and each cell becomes the mean of some samples in it.
  kRoiAlign,

  // Operations on boxes, which are rows of left, top, right and bottom. All their operands are
  // Float32, also those that hold indexes.

  // Inputs: boxes [box, 4], deltas [box, class * 4], the index of each box's image, and the heights
  // and widths of the images [image, 2].
  // For each class, a box is moved and resized by four deltas: how far its centre moves to the
  // right and down, in widths and heights of the box, and the logarithms of the factors by which
  // its width and height grow.
  kBoxTransform,
  // Non-maximum suppression: leaves out boxes that overlap a better one of the same class, or
  // lowers their scores.
  // Inputs: scores [box, class], boxes [box, class * 4], and the index of each box's image. The
  // boxes of an image follow one another. Class 0 is the background and is left out.
  // Results: scores, boxes, classes and image indexes of the boxes that are left, ordered by image,
  // class and falling score. What doesn't fit is dropped, and unused room is filled with zeros.
  kBoxNms,
  // Finds the peak of each map.
  // Inputs: maps [box, row, column, point], boxes [box, 4].
  // Results: the value of the map at its peak [box, point], and the x and y of the peak in the
  // coordinates of the boxes [box, point, 2].
  kHeatmapMax,

  // Inputs: 8-bit elements, table of 256 entries. Replaces each element by the entry whose index is
  // the element's byte: a stored -1 becomes entry 255.
  kLookup,
  kAbsoluteDifference,  // two inputs, as for kAdd
  kLogSoftmax,          // the logarithm of the result of kSoftmax
};
inline constexpr Op kLastOp = Op::kLogSoftmax;

// Which inputs are the filter and the bias of convolutions and of kFullyConnected.
inline constexpr size_t kFilter = 1, kBias = 2;

struct Padding {
  int32_t top = 0, bottom = 0, left = 0, right = 0;
};
struct Size {
  int32_t width = 1, height = 1;
  bool operator==(const Size&) const = default;
};

// How resizing and kRoiAlign find the place in the input image that a pixel of the result shows.
struct Sampling {
  // For resizing: how the result is stretched over the input. With `alignCorners`, the centres of
  // their corner pixels coincide. With `halfPixelCenters`, the edges of both images coincide.
  // Without these flags, the centres of their top left pixels coincide, and kResizeNearest rounds
  // positions in the input down.
  bool alignCorners = false;
  bool halfPixelCenters = false;
  // For resizing: how many pixels of the input one pixel of the result covers, or 0 to compute that
  // from the extents of both. For kRoiAlign: how many units of the boxes' coordinates one pixel of
  // the image covers.
  float widthRatio = 0;
  float heightRatio = 0;
};

// Says which boxes kBoxNms keeps, and how many. Two boxes overlap by the area that they share,
// divided by the area that they cover together: 0 if they are apart, and 1 if they are the same.
struct Suppression {
  // What happens to a box that overlaps one of its class with a higher score. kHard: it is removed.
  // kLinear: its score is multiplied by 1 - overlap. kGaussian: its score is multiplied by
  // exp(-overlap * overlap / sigma).
  enum Kind : int32_t { kHard, kLinear, kGaussian };
  int32_t kind = kHard;
  int32_t maxBoxes = -1;  // the greatest number of boxes to keep for an image; negative: all
  float minScore = 0;     // boxes with a lower score are removed before any are compared
  // kHard and kLinear: a smaller overlap than this has no effect. If this is 0, kHard keeps only
  // the best box of each class in an image.
  float minOverlap = 0;
  float sigma = 1;  // kGaussian: the greater it is, the less the score falls
  // When kLinear or kGaussian compares a box with a better one, it may lower the box's score. If
  // the score is below this after the comparison, the box is removed.
  float minReducedScore = 0;
};

// The function that kLstm applies to new values for the cell state, and to the cell state when it
// computes the output.
enum class LstmActivation : int32_t { kNone, kRelu, kRelu1, kRelu6, kTanh, kSignBit, kSigmoid };

// The parameters of all operations. An operation reads only the fields whose comments name it.
struct Attributes {
  // Convolutions, pools, kSpaceToBatch and kSpaceToDepth add this padding around the image.
  // kBatchToSpace and kDepthToSpace crop it from their result.
  Padding padding = {};
  Size stride = {};    // convolutions, pools
  Size dilation = {};  // convolutions
  // Pools: the size of a window.
  // kRoiAlign: how many samples to take along the width and the height of each cell of a box. If
  // this is 0, takes about one sample for each pixel of the cell's width or height.
  Size window = {};
  int32_t groups = 1;  // kChannelShuffle, convolutions but kDepthwiseConv2D
  Size block = {};     // kDepthToSpace, kSpaceToDepth, kBatchToSpace, kSpaceToBatch
  int32_t axis = -1;   // operations along one dimension, kLayerNorm; negative: from the end
  float alpha = 1;     // kElu
  float beta = 1;      // kSoftmax, kLogSoftmax
  // kInstanceNorm, kLayerNorm: added to the variance.
  // kHeatmapMax: how much a map must curve in all directions around its greatest element. If it is
  // flatter, its peak is this element itself. Otherwise, the peak can lie between elements.
  float epsilon = 0;
  float padValue = 0;  // kPad; the number itself, not its quantised form
  // kMean, kReduceSum, kReduceMax, kReduceMin: the axes, or none to reduce all of them.
  // kTranspose: the input's dimension that each dimension of the result comes from.
  // kStridedSlice: the first index along each dimension.
  // kPad: how many elements are added before each dimension.
  std::vector<int32_t> dimensions = {};
  std::vector<int32_t> steps = {};  // kStridedSlice
  int32_t activation = 0;           // kLstm: an LstmActivation
  // A fused activation: convolutions, kFullyConnected, pools, resizing, kAdd, kSub, kMul, kDiv and
  // kAbsoluteDifference clamp their results to these bounds.
  float low = -std::numeric_limits<float>::infinity();
  float high = std::numeric_limits<float>::infinity();
  Sampling sampling = {};        // resizing, kRoiAlign
  Suppression suppression = {};  // kBoxNms
};

struct Operation {
  Op op;
  Attributes attributes = {};
};

using Operands = std::span<const Tensor* const>;

// Returns why the operation can't be computed on these operands, or nullptr if it can. The data
// aren't read, so the operands need none yet. Attributes, extents and scales may come out of a
// damaged file: an operation that passes never reads or writes outside its operands, whatever their
// data.
const char* Check(const Operation& operation, Operands inputs, Operands outputs);

// Computes the operation. Its operands must have passed Check.
void Compute(const Operation& operation, Operands inputs, Operands outputs);

inline void Compute(const Operation& operation, std::initializer_list<const Tensor*> inputs,
                    std::initializer_list<const Tensor*> outputs) {
  Compute(operation, Operands(inputs.begin(), inputs.size()),
          Operands(outputs.begin(), outputs.size()));
}

// Estimates how often the innermost loop of Compute runs, for instance once for each multiplication
// of a convolution, and once for each element of an activation function. Doesn't count the pixels
// in the windows of a pool. The operands must have passed Check.
int64_t EstimateIterations(const Operation& operation, Operands inputs, Operands outputs);

const char* NameOf(Op op);

}  // namespace quiren::kernels
