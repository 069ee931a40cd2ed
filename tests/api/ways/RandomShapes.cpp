/*
 * Adds random operations that rearrange, join, cut, pad, repeat or resize the elements of a
 * tensor, or fill a new one. The functions named Add work alike: they draw parameters, work out
 * the dimensions and the range of the result, add the parameters as operands, and end with
 * `draft.Add`, which gets the inputs in the operation's order. Where the drawn parameters don't
 * fit `x`, they return before that call. The table at the end pairs each function with the tensors
 * it can take, and the functions rely on these limits instead of checking them. Networks depend
 * only on their seed, so adding, removing or reordering draws changes what a seed yields.
 */
#include <algorithm>
#include <numeric>

#include "tests/api/ways/RandomOperations.h"

namespace quiren::test {
namespace {

// Each case keeps the number of elements, as a reshape must. For {2, 4, 4, 3}, case 0 gives {2,
// 48}, and case 1 with axis 3 gives {2, 4, 12}.
void AddReshape(Draft& draft, uint32_t x) {
  Extents dims = draft[x].dims;
  const size_t axis = DrawAxis(draft, x);
  const uint32_t count = CountElements(draft[x]);
  switch (draft.DrawNumber(0, 3)) {
    case 0:  // a row for each image
      dims = {dims[0], count / dims[0]};
      break;
    case 1:  // join two dimensions
      // The first dimension has none before it to be joined with, so tensors of rank 1 never get
      // past this case.
      if (axis == 0) return;
      dims[axis - 1] *= dims[axis];
      dims.erase(dims.begin() + axis);
      break;
    case 2: {  // split a dimension
      const uint32_t part = draft.DrawNumber(1, 4);
      // The split must leave whole extents, and at most four dimensions: 6 with a part of 2
      // becomes 2, 3. A part of 1 always divides and inserts a dimension of 1.
      if (dims[axis] % part != 0 || dims.size() >= 4) return;
      dims[axis] /= part;
      dims.insert(dims.begin() + axis, part);
      break;
    }
    default:
      // Only the extents are reversed. The elements keep their order in memory, unlike in a
      // transpose.
      std::ranges::reverse(dims);
  }
  const uint32_t shape = draft.AddInts({dims.begin(), dims.end()});
  draft.Add({x, shape}, {draft.Moved(x, dims)});
}

// Joins `x` with one to three other tensors that may differ from it only in their extent along
// `axis`. The result starts with the extent and range of `x` and grows with each input: extents of
// 4, 4 and 6 give 14.
void AddConcatenation(Draft& draft, uint32_t x) {
  const uint32_t axis = draft.IsOneIn(2) ? DrawAxis(draft, x) : draft[x].dims.size() - 1;
  // If all tensors have the same scale, accelerators can join them without a copy.
  const bool haveSameScale = draft.IsOneIn(2);
  const DraftOperand like = draft.Moved(x, draft[x].dims);
  DraftOperand result = haveSameScale ? like : draft.Computed(x, like.dims, draft[x].GetRange());

  std::vector<uint32_t> inputs = {x};
  for (int32_t i = draft.DrawNumber(1, 3); i > 0; --i) {
    DraftOperand other = haveSameScale ? like : Draft::Exact(like.type, like.dims, {-1, 1});
    if (draft.IsOneIn(3)) other.dims[axis] = draft.DrawExtent();
    // An existing tensor may have another scale, so it is only picked if scales may differ. Its
    // dimensions must also be those of `x`, since `PickLike` isn't told about a changed extent.
    const bool canPick = !haveSameScale && other.dims == like.dims;
    inputs.push_back(canPick ? draft.PickLike(x) : draft.AddTensor(other));
    result.dims[axis] += other.dims[axis];
    // The result must be able to hold the numbers of every input, so its range is widened to cover
    // them all.
    result.low = std::min(result.low, draft[inputs.back()].low);
    result.high = std::max(result.high, draft[inputs.back()].high);
  }
  // Lets `x` also come last. The sum of the extents and the joint range don't depend on the order.
  // The axis has to be pushed after this swap, or it would change places with `x`.
  if (draft.IsOneIn(2)) std::swap(inputs.front(), inputs.back());
  inputs.push_back(AddAxis(draft, x, axis));
  draft.Add(inputs, {result});
}

// Shuffles the axes from the last one down, swapping each with itself or an earlier one, so that
// each axis occurs exactly once. `x` needs at least one dimension, or the unsigned start of the
// loop would wrap around.
void AddTranspose(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  std::vector<int32_t> permutation(dims.size());
  std::iota(permutation.begin(), permutation.end(), 0);
  for (size_t i = dims.size() - 1; i > 0; --i) {
    std::swap(permutation[i], permutation[draft.DrawNumber(0, i)]);
  }
  Extents permuted;
  // Entry i names the dimension of `x` that becomes dimension i: {1, 8, 6, 3} with the permutation
  // {0, 3, 1, 2} gives {1, 3, 8, 6}.
  for (const int32_t axis : permutation) permuted.push_back(dims[axis]);
  const uint32_t input = draft.AddInts(permutation);
  draft.Add({x, input}, {draft.Moved(x, permuted)});
}

void AddExpandDims(Draft& draft, uint32_t x) {
  Extents dims = draft[x].dims;
  // The upper limit is the rank itself, so the new dimension can also go behind the last one: {5,
  // 3} with axis 2 becomes {5, 3, 1}.
  const int32_t axis = draft.DrawNumber(0, dims.size());
  dims.insert(dims.begin() + axis, 1);
  const uint32_t axisInput = draft.AddInt(axis);
  draft.Add({x, axisInput}, {draft.Moved(x, dims)});
}

void AddSqueeze(Draft& draft, uint32_t x) {
  Extents dims;
  std::vector<int32_t> axes;
  for (size_t axis = 0; axis < draft[x].dims.size(); ++axis) {
    const uint32_t extent = draft[x].dims[axis];
    // Only dimensions of 1 can be dropped without losing elements. Those not drawn stay in the
    // result: {1, 8, 1, 3} can become {8, 1, 3}.
    if (extent == 1 && draft.IsOneIn(2)) {
      axes.push_back(axis);
    } else {
      dims.push_back(extent);
    }
  }
  // At least one dimension must go and at least one must stay. The latter fails if, say, both
  // dimensions of {1, 1} were drawn.
  if (axes.empty() || dims.empty()) return;
  const uint32_t axesInput = draft.AddInts(axes);
  draft.Add({x, axesInput}, {draft.Moved(x, dims)});
}

// Cuts `x` into `count` results of equal dimensions, so the count must divide the extent: 6 in
// three parts gives three results with an extent of 2. With a count of 1, the only result has the
// dimensions of `x`.
void AddSplit(Draft& draft, uint32_t x) {
  const uint32_t axis = DrawAxis(draft, x);
  const int32_t count = draft.Choose({1, 2, 2, 3, 4});
  Extents dims = draft[x].dims;
  if (dims[axis] % count != 0) return;
  dims[axis] /= count;
  const uint32_t axisInput = AddAxis(draft, x, axis), countInput = draft.AddInt(count);
  draft.Add({x, axisInput, countInput}, std::vector(count, draft.Moved(x, dims)));
}

// Yields one result for each index along the axis, without that dimension: {3, 5} along axis 0
// gives three results of {5}. The table asks for a rank of at least 2, so that a dimension
// remains.
void AddUnpack(Draft& draft, uint32_t x) {
  const uint32_t axis = DrawAxis(draft, x);
  Extents dims = draft[x].dims;
  const uint32_t count = dims[axis];
  constexpr uint32_t kMaxResults = 6;
  // The extent decides the number of results, so long axes are left out to keep that number small.
  if (count > kMaxResults) return;
  dims.erase(dims.begin() + axis);
  const uint32_t axisInput = AddAxis(draft, x, axis);
  draft.Add({x, axisInput}, std::vector(count, draft.Moved(x, dims)));
}

void AddSlice(Draft& draft, uint32_t x) {
  Extents dims = draft[x].dims;
  std::vector<int32_t> begins, sizes;
  // `extent` refers into `dims`, which thereby turns into the dimensions of the result. It must be
  // at least 1, and must be overwritten only after `rest` is computed from it.
  for (uint32_t& extent : dims) {
    const int32_t begin = draft.IsOneIn(2) ? 0 : draft.DrawNumber(0, extent - 1);
    const int32_t rest = extent - begin, size = draft.IsOneIn(2) ? rest : draft.DrawNumber(1, rest);
    begins.push_back(begin);
    // A size of -1 stands for all elements from `begin` on. With an extent of 10 and a begin of 3,
    // both 7 and -1 take seven elements, and the result gets 7 either way.
    sizes.push_back(size == rest && draft.IsOneIn(3) ? -1 : size);
    extent = size;
  }
  const uint32_t beginInput = draft.AddInts(begins), sizeInput = draft.AddInts(sizes);
  draft.Add({x, beginInput, sizeInput}, {draft.Moved(x, dims)});
}

// Which elements a strided slice takes along one dimension.
struct AxisSlice {
  // The numbers as the operation receives them. `end` is exclusive, and negative numbers of
  // `begin` and `end` count from the end of the dimension.
  int32_t begin, end, stride;
  uint32_t count;  // of the elements
  // Whether the slice begins at the first element, or ends behind the last one, whatever `begin` or
  // `end` is.
  bool hasBeginMask = false, hasEndMask = false;
};

// First draws a forward slice with 0 <= begin < end <= extent, so that it has at least one
// element, and then may write it in another way. The count is rounded up: from 1 to 8 with a
// stride of 3, (7 + 2) / 3 = 3 elements are taken, at 1, 4 and 7.
AxisSlice DrawAxisSlice(Draft& draft, int32_t extent) {
  const int32_t begin = draft.IsOneIn(2) ? 0 : draft.DrawNumber(0, extent - 1);
  const int32_t end = draft.IsOneIn(2) ? extent : draft.DrawNumber(begin + 1, extent);
  const int32_t stride = draft.IsOneIn(3) ? draft.DrawNumber(1, 3) : 1;
  AxisSlice slice = {begin, end, stride,
                     static_cast<uint32_t>((end - begin + stride - 1) / stride)};
  if (draft.IsOneIn(12)) {
    // Begin at the end, and go backwards. -1 would stand for the last element, so the place before
    // the first one needs a lower number.
    const int32_t endBeforeFirst = -extent - 1;
    // Going backwards covers the same span, so the count still holds: the slice from 1 to 8 with a
    // stride of 3 becomes 7, 0, -3 and takes 7, 4 and 1. With an extent of 8, a begin of 0 makes
    // the end -9, which is the place before the first element.
    slice.begin = end - 1;
    slice.end = begin == 0 ? endBeforeFirst : begin - 1;
    slice.stride = -stride;
    return slice;
  }
  // The mask can only replace a begin of 0, as the count was computed from it. The number drawn
  // instead is arbitrary, since the mask overrides it.
  if (begin == 0 && draft.IsOneIn(6)) {
    slice.hasBeginMask = true;
    slice.begin = draft.DrawNumber(0, extent);
  } else if (draft.IsOneIn(8)) {
    slice.begin -= extent;  // counts from the end
  }
  // Compares the local `end`, for the same reason: the mask keeps the count only if the slice
  // already reached the end.
  if (end == extent && draft.IsOneIn(6)) {
    slice.hasEndMask = true;
    slice.end = draft.DrawNumber(0, extent);
  }
  return slice;
}

void AddStridedSlice(Draft& draft, uint32_t x) {
  Extents dims;
  std::vector<int32_t> begins, ends, strides;
  int32_t beginMask = 0, endMask = 0, shrinkMask = 0;
  for (size_t axis = 0; axis < draft[x].dims.size(); ++axis) {
    AxisSlice slice = DrawAxisSlice(draft, draft[x].dims[axis]);
    // A dimension can only be dropped if a single element is taken along it. Slices that go
    // backwards keep theirs.
    const bool isDropped = slice.count == 1 && slice.stride > 0 && draft.IsOneIn(3);
    // To drop a dimension, callers set the end one higher than the begin. So if they take the last
    // element, at -1, the end is 0, although 0 otherwise stands for the first element.
    if (isDropped && slice.begin == -1) slice.end = 0;
    begins.push_back(slice.begin);
    ends.push_back(slice.end);
    strides.push_back(slice.stride);
    // Bit i of a mask belongs to dimension i, so masks on dimensions 1 and 3 give 2 + 8 = 10.
    beginMask |= slice.hasBeginMask << axis;
    endMask |= slice.hasEndMask << axis;
    shrinkMask |= isDropped << axis;
    if (!isDropped) dims.push_back(slice.count);
  }
  // If every dimension was dropped, one element remains, which is described as a tensor of one
  // dimension.
  if (dims.empty()) dims = {1};
  std::vector<uint32_t> inputs = {x, draft.AddInts(begins), draft.AddInts(ends),
                                  draft.AddInts(strides)};
  // The order matters, as the operation tells its masks apart only by their positions.
  for (const int32_t mask : {beginMask, endMask, shrinkMask}) inputs.push_back(draft.AddInt(mask));
  draft.Add(inputs, {draft.Moved(x, dims)});
}

// Draws how many elements a pad adds before and after each dimension, and changes `dims`
// accordingly. Many pads only add a few rows and columns to an image, for a convolution.
std::vector<int32_t> DrawPaddings(Draft& draft, Extents& dims) {
  // Only tensors of rank 4 can be images. For these, half of the pads leave the batch and the
  // channels alone and add up to two rows or columns on each side; others may pad any dimension.
  const bool isForConvolution = dims.size() == 4 && draft.IsOneIn(2);
  std::vector<int32_t> paddings;
  for (size_t axis = 0; axis < dims.size(); ++axis) {
    for (int side = 0; side < 2; ++side) {
      int32_t padding = 0;
      if (isForConvolution) {
        if (axis == kHeight || axis == kWidth) padding = draft.DrawNumber(0, 2);
      } else if (draft.IsOneIn(3)) {
        padding = draft.DrawNumber(0, 3);
      }
      // The list holds the numbers before and after each dimension in turn, which callers pass on
      // as a matrix of {rank, 2}. Paddings of 1, 1 and 2, 0 turn {1, 8, 8, 3} into {1, 10, 10, 3}.
      paddings.push_back(padding);
      dims[axis] += padding;
    }
  }
  return paddings;
}

void AddPad(Draft& draft, uint32_t x) {
  Extents dims = draft[x].dims;
  const std::vector<int32_t> paddings = DrawPaddings(draft, dims);
  const uint32_t input = draft.AddInts(paddings, {static_cast<uint32_t>(paddings.size() / 2), 2});
  DraftOperand result = draft.Moved(x, dims);
  // The new elements are zeros, so the range of the result must include 0 even if that of `x`
  // doesn't.
  result.low = std::min(result.low, 0.0f);
  result.high = std::max(result.high, 0.0f);
  draft.Add({x, input}, {result});
}

void AddPadV2(Draft& draft, uint32_t x) {
  Extents dims = draft[x].dims;
  const std::vector<int32_t> paddings = DrawPaddings(draft, dims);
  const uint32_t input = draft.AddInts(paddings, {static_cast<uint32_t>(paddings.size() / 2), 2});
  DraftOperand result = draft.Moved(x, dims);
  // The value is a float, or for quantised tensors the integer that is stored.
  float value = draft.DrawNumber(-8, 8) / 8.0f;
  uint32_t valueInput;
  // A scale of 0 marks tensors that aren't quantised.
  if (draft[x].scale == 0) {
    valueInput = draft.AddFloat(value, x);
  } else {
    const int32_t stored = draft[x].zeroPoint + draft.DrawNumber(-20, 20);
    const bool isUnsigned = draft[x].type == QUIREN_TENSOR_QUANT8_ASYMM;
    // The stored integer must fit the type, so it is clamped before the real value is computed
    // from it. With a scale of 0.5 and a zero point of 250, a draw of 10 gives 260, which is kept
    // as 255 and stands for 2.5.
    const int32_t kept = std::clamp(stored, isUnsigned ? 0 : -127, isUnsigned ? 255 : 127);
    valueInput = draft.AddInt(kept);
    value = draft[x].scale * (kept - draft[x].zeroPoint);
  }
  // Ranges are in real numbers, so this needs the converted `value`, not the stored integer.
  result.low = std::min(result.low, value);
  result.high = std::max(result.high, value);
  draft.Add({x, input, valueInput}, {result});
}

// Adds a pad that repeats pixels of the image, of which there must be enough.
void AddMirrorPad(Draft& draft, uint32_t x) {
  Extents dims = draft[x].dims;
  // All entries start at 0, and those for the batch and the channels stay so.
  std::vector<int32_t> paddings(2 * dims.size());
  for (const uint32_t axis : {kHeight, kWidth}) {
    for (const uint32_t side : {0, 1}) {
      // A reflection that leaves out the pixel at the edge can repeat only extent - 1 pixels. The
      // limit comes from `x` rather than from `dims`, which has already grown after the first
      // side: a height of 2 allows 1 on each side, but 3 would wrongly allow 2.
      const uint32_t padding = draft.DrawNumber(0, std::min(draft[x].dims[axis] - 1, 3u));
      paddings[2 * axis + side] = padding;
      dims[axis] += padding;
    }
  }
  const uint32_t input = draft.AddInts(paddings, {static_cast<uint32_t>(dims.size()), 2});
  constexpr int32_t kReflect = 1, kSymmetric = 2;
  const uint32_t mode = draft.AddInt(draft.DrawNumber(kReflect, kSymmetric));
  draft.Add({x, input, mode}, {draft.Moved(x, dims)});
}

void AddReverse(Draft& draft, uint32_t x) {
  const int32_t axis = DrawAxis(draft, x), rank = draft[x].dims.size();
  // The operation takes a list of axes, here of one, so `AddAxis` with its single number doesn't
  // fit. In a rank of 4, axis 1 can also be written as -3. The rank is signed so that this
  // difference can be negative.
  const uint32_t axes = draft.AddInts({draft.IsOneIn(4) ? axis - rank : axis});
  draft.Add({x, axes}, {draft.Moved(x, draft[x].dims)});
}

void AddTile(Draft& draft, uint32_t x) {
  Extents dims = draft[x].dims;
  std::vector<int32_t> multiples;
  for (uint32_t& extent : dims) {
    // Most dimensions are left as they are. Multiples of {1, 2, 1, 3} turn {1, 8, 8, 3} into {1,
    // 16, 8, 9}.
    multiples.push_back(draft.IsOneIn(3) ? draft.DrawNumber(1, 3) : 1);
    extent *= multiples.back();
  }
  const uint32_t input = draft.AddInts(multiples);
  draft.Add({x, input}, {draft.Moved(x, dims)});
}

void AddGather(Draft& draft, uint32_t x) {
  const uint32_t axis = DrawAxis(draft, x);
  Extents dims = draft[x].dims;
  // Indexes must lie between 0 and this number, which bounds both the search for computed indexes
  // and the new constant ones.
  const float last = dims[axis] - 1;
  const uint32_t count = draft.DrawNumber(1, 6);
  // Use computed indexes if there are suitable ones.
  const std::optional<uint32_t> computed =
      draft.FindTensor({.types = kInt32, .maxRank = 1, .range = {0, last}, .isExact = true});
  const uint32_t indexes =
      computed.value_or(draft.AddTensor(Draft::Exact(QUIREN_TENSOR_INT32, {count}, {0, last})));
  // Tensors that were found may have another length than `count`, so the extent is read from the
  // chosen one. It may exceed that of `x`, as indexes can repeat.
  dims[axis] = draft[indexes].dims[0];
  const uint32_t axisInput = AddAxis(draft, x, axis);
  draft.Add({x, axisInput, indexes}, {draft.Moved(x, dims)});
}

void AddDepthToSpace(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  const uint32_t block = draft.Choose({2, 2, 2, 3, 4, 1});
  // Each pixel becomes a square of block * block pixels, which share its channels evenly: with a
  // block of 2, {1, 4, 4, 12} becomes {1, 8, 8, 3}.
  if (dims[kChannels] % (block * block) != 0) return;
  std::vector<uint32_t> inputs =
      Join({{x, draft.AddInt(block)}, DrawNchw(draft, /*isRequired=*/false)});
  draft.Add(inputs, {draft.Moved(x, {dims[kBatch], dims[kHeight] * block, dims[kWidth] * block,
                                     dims[kChannels] / block / block})});
}

void AddSpaceToDepth(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  const uint32_t block = draft.Choose({2, 2, 2, 3, 4, 1});
  // The reverse of `AddDepthToSpace`: only whole blocks can be folded into channels, so {1, 8, 8,
  // 3} with a block of 2 becomes {1, 4, 4, 12}.
  if (dims[kHeight] % block != 0 || dims[kWidth] % block != 0) return;
  std::vector<uint32_t> inputs =
      Join({{x, draft.AddInt(block)}, DrawNchw(draft, /*isRequired=*/false)});
  draft.Add(inputs, {draft.Moved(x, {dims[kBatch], dims[kHeight] / block, dims[kWidth] / block,
                                     dims[kChannels] * block * block})});
}

void AddBatchToSpace(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  const uint32_t height = draft.DrawNumber(1, 2), width = draft.DrawNumber(1, 2);
  // The images of a batch are interleaved into larger ones, so a block of 2 by 2 turns {4, 8, 8,
  // 3} into {1, 16, 16, 3}. A batch of 1 only passes with a block of 1 by 1.
  if (dims[kBatch] % (height * width) != 0) return;
  const std::vector<int32_t> block = {static_cast<int32_t>(height), static_cast<int32_t>(width)};
  std::vector<uint32_t> inputs =
      Join({{x, draft.AddInts(block)}, DrawNchw(draft, /*isRequired=*/false)});
  draft.Add(inputs, {draft.Moved(x, {dims[kBatch] / height / width, dims[kHeight] * height,
                                     dims[kWidth] * width, dims[kChannels]})});
}

void AddSpaceToBatch(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  const std::vector<int32_t> block = {draft.DrawNumber(1, 3), draft.DrawNumber(1, 3)};
  Extents result = dims;
  std::vector<int32_t> paddings;
  for (const uint32_t axis : {kHeight, kWidth}) {
    // Pad the image so that it consists of whole blocks.
    const uint32_t size = block[axis - kHeight];
    // The outer remainder makes the filling 0 if the extent already fits, and sometimes a whole
    // block is added on top. An extent of 7 with a size of 3 needs 2, or 5 with the extra block,
    // which gives 3 or 4 blocks.
    const int32_t total = (size - dims[axis] % size) % size + size * draft.DrawNumber(0, 1);
    paddings.push_back(draft.DrawNumber(0, total));
    paddings.push_back(total - paddings.back());
    result[axis] = (dims[axis] + total) / size;
    // Runs once for each axis, so a block of 3 by 2 multiplies the batch by 6.
    result[kBatch] *= size;
  }
  const std::vector<uint32_t> inputs =
      Join({{x, draft.AddInts(block), draft.AddInts(paddings, {2, 2})},
            DrawNchw(draft, /*isRequired=*/false)});
  DraftOperand operand = draft.Moved(x, result);
  // The padding consists of zeros, as in `AddPad`.
  operand.low = std::min(operand.low, 0.0f);
  operand.high = std::max(operand.high, 0.0f);
  draft.Add(inputs, {operand});
}

void AddChannelShuffle(Draft& draft, uint32_t x) {
  const uint32_t axis = draft.IsOneIn(3) ? DrawAxis(draft, x) : draft[x].dims.size() - 1;
  const uint32_t groups = draft.DrawNumber(2, 4);
  // The channels must fall into groups of equal size. Shuffling them leaves the dimensions
  // unchanged.
  if (draft[x].dims[axis] % groups != 0) return;
  const uint32_t groupsInput = draft.AddInt(groups), axisInput = AddAxis(draft, x, axis);
  draft.Add({x, groupsInput, axisInput}, {draft.Moved(x, draft[x].dims)});
}

// Adds a tensor of equal numbers, which has the type and the dimensions of `x`.
void AddFill(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  const uint32_t shape = draft.AddInts({dims.begin(), dims.end()});
  const float value = draft.DrawNumber(-8, 8) / 8.0f;
  const uint32_t valueInput = draft.AddFloat(value, x);
  // `x` isn't an input here; it only lends its type and dimensions. The range is the single number
  // that all elements have.
  draft.Add({shape, valueInput}, {Draft::Exact(draft[x].type, dims, {value, value})});
}

// Returns whether a pixel of the result lies exactly between two pixels of the image, if an axis of
// `from` pixels is resized to `to` pixels and the corners are aligned.
bool HasPixelInTheMiddle(uint32_t from, uint32_t to) {
  // Pixel i lies at i * (from - 1) / (to - 1), and is in the middle if twice that is an odd
  // integer. From 4 to 7 pixels, pixel 1 gives 6 / 6 = 1, so it lies at 0.5. The first and last
  // pixels fall on corners and are skipped, so the loop doesn't run for `to` below 3 and never
  // divides by 0.
  for (uint32_t i = 1; i + 1 < to; ++i) {
    const uint32_t twicePosition = 2 * i * (from - 1);  // times (to - 1)
    if (twicePosition % (to - 1) == 0 && twicePosition / (to - 1) % 2 == 1) return true;
  }
  return false;
}

void AddResize(Draft& draft, uint32_t x, bool isNearest) {
  const Extents dims = draft[x].dims;
  Extents result = dims;
  // Accelerators support more options if the image grows to a multiple of its size.
  uint32_t multiple = draft.DrawNumber(2, 3);
  bool isMultiple = draft.IsOneIn(2);
  if (draft.isLarge && !isMultiple && draft.IsOneIn(2)) {  // the usual case in decoders
    isMultiple = true;
    multiple = 2;
  }
  for (const uint32_t axis : {kHeight, kWidth}) {
    // Otherwise each axis is drawn on its own, so an image may shrink along one and grow along the
    // other.
    result[axis] = isMultiple ? dims[axis] * multiple : draft.DrawNumber(1, 2 * dims[axis]);
  }
  std::vector<uint32_t> inputs = {x, draft.AddInt(result[kWidth]), draft.AddInt(result[kHeight]),
                                  draft.AddFlag(false)};

  // The flags for aligned corners and for half-pixel centres can be left out.
  enum { kNone, kBothFalse, kAligned, kAlignedAndFalse, kHalfPixel, kOptions };
  // `kOptions` is only the number of options and is never drawn. No option sets both flags.
  const int32_t option = draft.DrawNumber(0, kOptions - 1);
  const bool isAligned = option == kAligned || option == kAlignedAndFalse;
  if (option != kNone) inputs.push_back(draft.AddFlag(isAligned));
  // The second flag can only follow the first, as they are told apart by position. `kNone` adds
  // neither, and `kAligned` only the first.
  if (option != kNone && option != kAligned) inputs.push_back(draft.AddFlag(option == kHalfPixel));

  // Rounding decides which of two pixels is the nearest if both are equally far away.
  if (isNearest && isAligned &&
      (HasPixelInTheMiddle(dims[kHeight], result[kHeight]) ||
       HasPixelInTheMiddle(dims[kWidth], result[kWidth]))) {
    return;
  }
  draft.Add(inputs, {draft.Computed(x, result, draft[x].GetRange())});
}

// Operations that only move elements take all types.
constexpr Needs kAnyElements = {.types = kElements, .volumeTypes = kElements};
constexpr Needs kElementsUpTo4Dims = {.types = kElements, .maxRank = 4};
// Functions that index dimensions by `kBatch` to `kChannels` need exactly four of them.
constexpr Needs kElementsOfImage = {.types = kElements, .minRank = 4, .maxRank = 4};

// A function that is given looser needs here must be able to handle the additional types and ranks
// itself. Operations of the extension share one code, so their names tell them apart.
constexpr RandomOperation kOperations[] = {
    {QUIREN_RESHAPE, kAnyElements, AddReshape},
    {QUIREN_EXPAND_DIMS, kElementsUpTo4Dims, AddExpandDims},
    {QUIREN_SQUEEZE, kAnyElements, AddSqueeze},
    {QUIREN_TRANSPOSE, kAnyElements, AddTranspose},
    {Operation::kExtension, kAnyElements, AddReverse, "reversevyk"},

    {QUIREN_CONCATENATION,
     {.types = kElements | kUInt16, .volumeTypes = kElements},
     AddConcatenation},
    {QUIREN_SPLIT, kAnyElements, AddSplit},
    {Operation::kExtension,
     {.types = kElements, .volumeTypes = kElements, .minRank = 2},
     AddUnpack,
     "unpackvyk"},
    {QUIREN_SLICE, kAnyElements, AddSlice},
    {QUIREN_STRIDED_SLICE, kAnyElements, AddStridedSlice},
    {QUIREN_GATHER, kElementsUpTo4Dims, AddGather},

    {QUIREN_PAD, {.types = kElements}, AddPad},
    {QUIREN_PAD_V2, kAnyNumbers, AddPadV2},
    {Operation::kExtension, kImage, AddMirrorPad, "mirrorpadvyk"},
    {QUIREN_TILE, kElementsUpTo4Dims, AddTile},
    {QUIREN_FILL, {.types = kFloats, .maxRank = 4}, AddFill},

    {QUIREN_DEPTH_TO_SPACE, kElementsOfImage, AddDepthToSpace},
    {QUIREN_SPACE_TO_DEPTH, kElementsOfImage, AddSpaceToDepth},
    {QUIREN_BATCH_TO_SPACE_ND, kElementsOfImage, AddBatchToSpace},
    {QUIREN_SPACE_TO_BATCH_ND, kElementsOfImage, AddSpaceToBatch},
    {QUIREN_CHANNEL_SHUFFLE, kElementsUpTo4Dims, AddChannelShuffle},

    {QUIREN_RESIZE_BILINEAR, kImage,
     [](Draft& d, uint32_t x) { AddResize(d, x, /*isNearest=*/false); }},
    {QUIREN_RESIZE_NEAREST_NEIGHBOR, kImage,
     [](Draft& d, uint32_t x) { AddResize(d, x, /*isNearest=*/true); }},
};

}  // namespace

// The span refers to a constant table that lasts as long as the program, so callers may keep it.
std::span<const RandomOperation> GetRandomShapes() { return kOperations; }

}  // namespace quiren::test
