#include <algorithm>

#include "tests/api/ways/RandomOperations.h"

namespace quiren::test {
namespace {

// Adds constant boxes in images. Each row has `boxesPerRow` boxes, and a box has the coordinates of
// two corners, from 0 to `size`.
uint32_t AddConstantBoxes(Draft& draft, int32_t type, uint32_t rows, uint32_t boxesPerRow,
                          float size) {
  std::vector<float> corners;
  for (uint32_t box = 0; box < rows * boxesPerRow; ++box) {
    constexpr int32_t kSteps = 16;
    const int32_t left = draft.DrawNumber(0, kSteps / 2), top = draft.DrawNumber(0, kSteps / 2);
    const int32_t right = draft.DrawNumber(left + 1, kSteps);
    const int32_t bottom = draft.DrawNumber(top + 1, kSteps);
    for (const int32_t corner : {left, top, right, bottom}) {
      corners.push_back(corner * size / kSteps);
    }
  }
  return draft.AddConstant(type, {rows, 4 * boxesPerRow}, corners);
}

// Adds boxes like AddConstantBoxes, or computes them from an input of the network.
uint32_t AddBoxes(Draft& draft, int32_t type, uint32_t rows, uint32_t boxesPerRow, float size) {
  if (draft.areInputsFixed || !draft.IsOneIn(3)) {
    return AddConstantBoxes(draft, type, rows, boxesPerRow, size);
  }
  // Add half of `size` to the second corner, so that it always lies behind the first one.
  const Extents dims = {rows, 4 * boxesPerRow};
  const uint32_t input = draft.AddInput(Draft::Exact(type, dims, {0, size / 4}));
  std::vector<float> distances(CountElements(draft[input]));
  for (size_t i = 0; i < distances.size(); ++i) distances[i] = i % 4 < 2 ? 0 : size / 2;
  const uint32_t summand = draft.AddConstant(type, dims, distances);
  const uint32_t unfused = draft.AddInt(QUIREN_FUSED_NONE);
  return draft.AddOperation(QUIREN_ADD, {input, summand, unfused},
                            {Draft::Exact(type, dims, {0, size})});
}

// Adds the number of the image that each box belongs to, in ascending order.
uint32_t AddImagesOfBoxes(Draft& draft, uint32_t boxes, uint32_t images) {
  std::vector<int32_t> numbers;
  for (uint32_t i = 0; i < boxes; ++i) numbers.push_back(i * images / boxes);
  return draft.AddInts(numbers);
}

void AddCropAndResize(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  const uint32_t count = draft.DrawNumber(1, 4);
  const uint32_t boxes = AddConstantBoxes(draft, QUIREN_TENSOR_FLOAT32, /*rows=*/count,
                                          /*boxesPerRow=*/1, /*size=*/1);
  const uint32_t images = AddImagesOfBoxes(draft, count, dims[kBatch]);
  const int32_t height = draft.DrawNumber(1, 6), width = draft.DrawNumber(1, 6);
  const uint32_t size = draft.AddInts({height, width});
  constexpr int32_t kBilinear = 1;
  const uint32_t outside = draft.AddFloat(0, boxes), mode = draft.AddInt(kBilinear);
  const Extents result = {count, static_cast<uint32_t>(height), static_cast<uint32_t>(width),
                          dims[kChannels]};
  draft.Add({x, boxes, images, size, outside, mode},
            {draft.Computed(x, result, draft[x].GetRange())});
}

void AddRoiAlign(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  const uint32_t count = draft.DrawNumber(1, 4);
  const float size = std::min(dims[kHeight], dims[kWidth]);
  std::vector<uint32_t> inputs = {x, AddBoxes(draft, draft[x].type, count, /*boxesPerRow=*/1, size),
                                  AddImagesOfBoxes(draft, count, dims[kBatch])};
  const uint32_t height = draft.DrawNumber(1, 4), width = draft.DrawNumber(1, 4);
  for (const uint32_t number : {height, width}) inputs.push_back(draft.AddInt(number));
  const float ratio = draft.Choose({1.0f, 1.0f, 2.0f});
  for (int i = 0; i < 2; ++i) inputs.push_back(draft.AddFloat(ratio, x));
  for (int i = 0; i < 2; ++i) inputs.push_back(draft.AddInt(draft.DrawNumber(1, 3)));
  inputs.push_back(draft.AddFlag(false));
  draft.Add(inputs,
            {draft.Computed(x, {count, height, width, dims[kChannels]}, draft[x].GetRange())});
}

void AddHeatmapMaxKeypoint(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  if (dims[kHeight] != dims[kWidth] || dims[kHeight] == 1) return;
  const uint32_t boxes = AddBoxes(draft, draft[x].type, dims[kBatch], /*boxesPerRow=*/1, 16);
  const uint32_t nchw = draft.AddFlag(false);
  Range range = draft[x].GetRange();
  range.high += 1;
  draft.Add({x, boxes, nchw}, {draft.Computed(x, {dims[kBatch], dims[kChannels]}, range),
                               draft.Computed(x, {dims[kBatch], dims[kChannels], 2}, {0, 17})});
}

// `x` has the deltas by which the boxes change.
void AddBoxTransform(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  if (dims[1] % 4 != 0) return;
  const uint32_t boxes = AddBoxes(draft, draft[x].type, dims[0], /*boxesPerRow=*/1, 16);
  const uint32_t imageCount = draft.DrawNumber(1, 2);
  const uint32_t images = AddImagesOfBoxes(draft, dims[0], imageCount);
  const uint32_t sizes = draft.AddConstant(Draft::Exact(draft[x].type, {imageCount, 2}, {8, 24}));
  draft.Add({boxes, x, images, sizes}, {draft.Computed(x, dims, {0, 24})});
}

// `x` has the scores of boxes: a row for each place, with a score for each class.
void AddBoxLimit(Draft& draft, uint32_t x) {
  const uint32_t rows = draft[x].dims[0], classes = draft[x].dims[1];
  constexpr uint32_t kMostBoxes = 50;
  if (classes < 2 || rows * classes > kMostBoxes) return;
  const uint32_t boxes = AddBoxes(draft, draft[x].type, rows, classes, 16);
  const uint32_t images = AddImagesOfBoxes(draft, rows, draft.DrawNumber(1, 2));
  // No quotient of two areas is so near to the second threshold that rounding matters.
  const std::vector<uint32_t> parameters = {
      draft.AddFloat(0.131f, x),                                        // least score
      draft.AddInt(draft.IsOneIn(2) ? -1 : draft.DrawNumber(1, rows)),  // most detections
      draft.AddInt(draft.DrawNumber(0, 2)),                             // kernel
      draft.AddFloat(0.317f, x),                                        // largest overlap
      draft.AddFloat(0.5f, x),                                          // sigma
      draft.AddFloat(0.131f, x)};                                       // least score afterwards
  // The outputs can have more rows than there are scores.
  const uint32_t most = rows * (classes - 1) + (draft.IsOneIn(2) ? rows + 2 : 0);
  draft.Add(Join({{x, boxes, images}, parameters}),
            {draft.Computed(x, {most}, {0, 1}), draft.Computed(x, {most, 4}, {0, 16}),
             Draft::Exact(QUIREN_TENSOR_INT32, {most}, {0, static_cast<float>(classes - 1)}),
             Draft::Exact(QUIREN_TENSOR_INT32, {most}, {0, 1})});
}

constexpr Needs kFloatImage = {.types = kFloats, .minRank = 4, .maxRank = 4};
constexpr Needs kExactFloatImage = {.types = kFloats, .minRank = 4, .maxRank = 4, .isExact = true};
constexpr Needs kBoxDeltas = {.types = kFloats, .minRank = 2, .maxRank = 2, .range = {-1, 1}};
constexpr Needs kScores = {
    .types = kFloats, .minRank = 2, .maxRank = 2, .range = {0, 1}, .isExact = true};

constexpr RandomOperation kOperations[] = {
    {QUIREN_AXIS_ALIGNED_BBOX_TRANSFORM, kBoxDeltas, AddBoxTransform},
    {QUIREN_BOX_WITH_NMS_LIMIT, kScores, AddBoxLimit},
    {QUIREN_HEATMAP_MAX_KEYPOINT, kExactFloatImage, AddHeatmapMaxKeypoint},
    {QUIREN_ROI_ALIGN, kFloatImage, AddRoiAlign},
    {Operation::kExtension, kImage, AddCropAndResize, "VYKEXT_CROP_AND_RESIZE"},
};

}  // namespace

std::span<const RandomOperation> GetRandomDetections() { return kOperations; }

}  // namespace quiren::test
