// Operations on tensors, each a plain loop over its elements: the reference for everything faster.
//
//   Tensor x{Type::kFloat32, {1, 4, 4, 3}, input}, filter{...}, bias{...}, y{...};
//   Compute({Op::kConv2D, {.stride = {2, 2}}}, {&x, &filter, &bias}, {&y});
//
// Every extent of a result is the one that its tensor states; nothing is derived from the inputs.
// Network.h runs whole lists of operations, and fast.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "host/kernels/Tensor.h"

namespace quiren::kernels {

// The operands of each, in order, stand after it; one result unless it says otherwise. Stored
// networks hold these numbers: a new one comes last.
enum class Op : uint8_t {
  // Images. The filter is [output channel, height, width, input channel / groups], but for the
  // depthwise one: [1, height, width, output channel]. Quantised ones take an Int32 bias whose unit
  // is the input's scale times the filter's, whatever scale it states.
  kConv2D,           // image, filter, bias
  kDepthwiseConv2D,  // image, filter, bias
  kTransposeConv2D,  // image, filter, bias
  kAveragePool,      // image; the part of a window that lies outside the image doesn't count
  kL2Pool,           // image
  kMaxPool,          // image
  kMinPool,          // image
  kRecipSumPool,     // image; 1 / the sum of a window. Both answer 65,504, the largest half, for 0.
  kRecipRootPool,    // image; 1 / the square root of its mean
  kResizeBilinear,   // image
  kResizeNearest,    // image
  kInstanceNorm,     // image, gamma, beta

  // input, filter [output, input], bias as above. The input is cut into rows as long as the
  // filter's.
  kFullyConnected,

  // Two operands that broadcast, aligned at the last dimension.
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

  // One operand, element by element.
  kConvert,  // quantises, dequantises, requantises, widens, narrows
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

  // One operand, along dimensions.
  kSoftmax,
  kL2Norm,
  kMean,
  kArgMax,  // Int32 result; the first index wins a tie
  kArgMin,

  // Elements change their place, and their quantisation where the result has another.
  kReshape,
  kTranspose,
  kConcat,  // any number
  kSplit,   // Any number of results, which lie behind one another in the input.
  kPad,
  kStridedSlice,
  kDepthToSpace,
  kSpaceToDepth,
  kBatchToSpace,
  kSpaceToBatch,

  // input; input-to-gate weights (input, forget, cell, output gate); recurrent weights (the same
  // four); cell-to-gate weights (input, forget, output); four biases; projection weights and bias;
  // output state, cell state; cell clip, projection clip; four layer-normalisation weights. Null
  // where it is absent. Results: scratch, output state, cell state, output.
  kLstm,
  // input; input-to-gate weights (input, forget, cell, output gate); recurrent weights (the same
  // four); four biases; cell state, output state. Results: cell state, output.
  kQuantizedLstm,

  // one operand; keeps the stored numbers, whatever they stand for. Whole ones lose fractions.
  kCast,
  kLayerNorm,       // input, gamma, beta: along all from the axis on. The last two repeat.
  kChannelShuffle,  // along the axis: the first ones of all groups come first
  kGather,          // input, Int32 indexes along the axis; behind either end lies its last element
  kFill,            // one element
  kTile,            // repeats it until the result is full
  kReduceSum,       // along dimensions, as kMean
  kReduceMax,       // of truth values: whether there is a true one
  kReduceMin,
  kTopK,    // results: the greatest along the axis, as many as they hold, and their Int32 indexes
  kSelect,  // condition, value where it holds, value where it doesn't
  // image, boxes [count, 4] of left, top, right and bottom, an Int32 index of the batch for each;
  // the means of samples in as many cells as the result has for a box
  kRoiAlign,

  // Boxes are rows of left, top, right, bottom. Everything is Float32, indexes too.
  // Boxes, deltas [box, class * 4], the image of each box, the images' heights and widths. Deltas
  // move the centre, in widths and heights of the box, and are logarithms of how much both grow.
  kBoxTransform,
  // Scores [box, class], boxes [box, class * 4], the image of each box; those of one image lie side
  // by side. Results: scores, boxes, classes, images, the best of a class first, as many as there
  // is room for and zeros behind them. Class 0 is the background, which is left out.
  kBoxNms,
  kHeatmapMax,  // maps [box, row, column, point], boxes. Results: scores, positions (x, y)

  kLookup,              // bytes, a table of 256: what stands there for each of them
  kAbsoluteDifference,  // two operands, as kAdd
  kLogSoftmax,          // the logarithm of kSoftmax
};
inline constexpr Op kLastOp = Op::kLogSoftmax;

struct Padding {
  int32_t top = 0, bottom = 0, left = 0, right = 0;
};
struct Size {
  int32_t width = 1, height = 1;
  bool operator==(const Size&) const = default;
};
// Where the pixels of a result lie in an image.
struct Sampling {
  // Resizing: whether the centres of the outermost pixels lie on each other, or the edges of both
  // images. Else the centres of the first pixels do.
  bool alignCorners = false;
  bool halfPixelCenters = false;
  // Resizing: from the result to the image, 0 for what their extents say. kRoiAlign: from the image
  // to the boxes.
  float widthRatio = 0;
  float heightRatio = 0;
};

// kBoxNms: which boxes are left, and how many.
struct Suppression {
  // What becomes of the score of a box that overlaps a better one of its class. Hard: the box goes;
  // linear: the part that overlaps is lost; Gaussian: ever more.
  enum Kind : int32_t { kHard, kLinear, kGaussian };
  int32_t kind = kHard;
  int32_t most = -1;        // boxes of an image; negative: any number
  float lowest = 0;         // score to begin with
  float overlap = 0;        // from which on hard and linear ones act, as a part of the union
  float sigma = 1;          // Gaussian
  float lowestReduced = 0;  // score, for all but hard ones
};

// Each operation reads the few that concern it.
struct Attributes {
  Padding padding = {};  // convolutions, pools, kBatchToSpace (crops), kSpaceToBatch
  Size stride = {};      // convolutions, pools
  Size dilation = {};    // convolutions
  Size window = {};      // pools; kRoiAlign: samples in each cell, 0 for one a pixel
  int32_t groups = 1;    // kConv2D, kChannelShuffle
  Size block = {};       // kDepthToSpace and its like
  int32_t axis = -1;     // what works along one; negative ones count from the end
  float alpha = 1;       // kElu
  float beta = 1;        // kSoftmax, kLogSoftmax
  float epsilon = 0;     // kInstanceNorm, kLayerNorm, kHeatmapMax (how flat a top may be)
  float padValue = 0;    // kPad, as a real number
  // kMean and its like: the axes, none for all; kTranspose: the permutation; kStridedSlice: where
  // each dimension begins; kPad: how much goes before each dimension.
  std::vector<int32_t> dimensions = {};
  std::vector<int32_t> steps = {};  // kStridedSlice
  int32_t activation = 0;           // kLstm: none, relu, relu1, relu6, tanh, sign bit, sigmoid
  // Results of convolutions, kFullyConnected, pools, resizing and arithmetic are clamped to these:
  // a fused activation.
  float low = -std::numeric_limits<float>::infinity();
  float high = std::numeric_limits<float>::infinity();
  Sampling sampling = {};  // resizing, kRoiAlign
  Suppression suppression = {};
};

struct Operation {
  Op op;
  Attributes attributes = {};
};

using Operands = std::span<const Tensor* const>;

// What keeps the operation from being computed on these operands, or null. It looks at types,
// extents and attributes, not at data; an operation that passes reads and writes only inside its
// operands.
const char* Check(const Operation& operation, Operands inputs, Operands outputs);

// Runs it; the operands have passed Check.
void Compute(const Operation& operation, Operands inputs, Operands outputs);

inline void Compute(const Operation& operation, std::initializer_list<const Tensor*> inputs,
                    std::initializer_list<const Tensor*> outputs) {
  Compute(operation, Operands(inputs.begin(), inputs.size()),
          Operands(outputs.begin(), outputs.size()));
}

// About how many steps Compute takes: multiplications where there is a filter, else elements.
int64_t Work(const Operation& operation, Operands inputs, Operands outputs);

const char* NameOf(Op op);

}  // namespace quiren::kernels
