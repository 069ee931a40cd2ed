// Operations of the simulated vision DSP on boxes, in which an object detector has found something.
// The record of an operation says which types its tensors have. Either coordinates, scores and
// deltas all have half precision, or coordinates are 16-bit integers in units of 1/8 pixel, and
// scores and deltas are 8-bit integers. Classes and numbers of images are always Int32.

#include "host/xrp/dsp/Floats.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {
namespace {

constexpr double kCornerUnit = 1.0 / 8;  // of a pixel, for corners that are integers

// Calls f(Corner(), Number()). Corner is the type that the coordinates of corners have in memory,
// and Number the type of scores and deltas. f can be a template for these types.
template <class F>
void CallWithTypes(uint8_t elementSize, F&& f) {
  Require(elementSize == 1 || elementSize == 2, "there are no such elements");
  elementSize == 1 ? f(uint16_t{}, uint8_t{}) : f(Float16{}, Float16{});
}

template <class T>
constexpr bool kIsFloat16 = std::is_same_v<T, Float16>;

// How stored numbers are converted: each becomes (number - zeroPoint) * factor.
struct Conversion {
  int32_t zeroPoint = 0;
  double factor = 1;
};

// Makes operand number `slot` of a kernel a copy of the DSP operation's input with the same number.
// Its elements have the type T in memory.
template <class T>
void ReadInput(Floats& operands, size_t slot, const Call& call,
               std::initializer_list<uint32_t> extents, const Conversion& conversion = {}) {
  operands.Read<T>(slot, call, slot, extents, conversion.zeroPoint, conversion.factor);
}

// Does the same as ReadInput for the coordinates of corners, and converts them to pixels.
template <class Corner>
void ReadCorners(Floats& operands, size_t slot, const Call& call,
                 std::initializer_list<uint32_t> extents) {
  ReadInput<Corner>(operands, slot, call, extents,
                    {.factor = kIsFloat16<Corner> ? 1 : kCornerUnit});
}
template <class Corner>
void WriteCorners(const Call& call, size_t slot, const Tensor& corners) {
  Write<Corner>(call, slot, corners, 0, 1 / kCornerUnit);
}

// Returns how many coordinates a row has that holds one box for each class.
uint32_t CountCoordinates(uint32_t classes) {
  Require(classes <= std::numeric_limits<int32_t>::max() / 4, "it has too many classes");
  return 4 * classes;
}

// Throws a Failure if the record's value for 1 / width doesn't fit the width of its heat maps. Only
// records for 8-bit heat maps have this value.
void CheckInverseWidth(const vpu::HeatmapParams& params) {
  const double inverseWidth =
      params.oneByHeatmapSizeScale / PowerOfTwo(params.oneByHeatmapSizeShift);
  constexpr double kTolerance = 1e-4;  // the record's value is rounded
  Require(std::abs(inverseWidth * params.input.w - 1) < kTolerance, "it has another width");
}

// Throws a Failure if a box lies on none of the `images` images. An input of the operation has the
// number of its image for each box.
void CheckImageNumbers(const Call& call, size_t slot, uint32_t boxes, int64_t images) {
  const int32_t* numbers = call.GetInput<int32_t>(slot, Count(boxes));
  const auto isImage = [&](int64_t number) { return number >= 0 && number < images; };
  Require(std::all_of(numbers, numbers + boxes, isImage), "a box lies on no image");
}

// Return how to convert the deltas, and the extents of images, to real numbers. Half-precision
// numbers stay as they are.
template <class Delta>
Conversion GetDeltaConversion(const vpu::BoxTransformParams& params) {
  if (kIsFloat16<Delta>) return {};
  return {.zeroPoint = params.delta_zeroPt,
          .factor = FactorFromRightShift(params.delta_scale, params.delta_shift)};
}
template <class Extent>
Conversion GetExtentConversion(const vpu::BoxTransformParams& params) {
  if (kIsFloat16<Extent>) return {};
  return {.zeroPoint = params.image_dims_zeroPt, .factor = 1 / PowerOfTwo(params.image_dims_shift)};
}

}  // namespace

// Moves and resizes boxes by deltas, which a detector has found for each box and each class. The
// results are limited to the extents of their images.
void TransformBoxes(const vpu::BoxTransformParams& params, const Call& call) {
  enum Input : size_t { kBoxes, kDeltas, kImageNumbers, kImageExtents, kInputs };
  enum Output : size_t { kMovedBoxes, kOutputs };
  const uint32_t boxes = params.tot_num_rois, coordinates = CountCoordinates(params.num_classes);
  CheckImageNumbers(call, kImageNumbers, boxes, /*images=*/params.batch);

  // The types of coordinates and deltas in memory depend on elemSize. If it is 1, Corner is
  // uint16_t and Delta is uint8_t. If it is 2, both are Float16.
  CallWithTypes(params.elemSize, [&]<class Corner, class Delta>(Corner, Delta) {
    const Conversion deltaConversion = GetDeltaConversion<Delta>(params);
    const Conversion extentConversion = GetExtentConversion<Corner>(params);

    // Read all inputs as floats. ReadCorners also converts the coordinates to pixels.
    Floats operands(kInputs);
    ReadCorners<Corner>(operands, kBoxes, call, {boxes, 4});
    ReadInput<Delta>(operands, kDeltas, call, {boxes, coordinates}, deltaConversion);
    ReadInput<int32_t>(operands, kImageNumbers, call, {boxes});
    ReadInput<Corner>(operands, kImageExtents, call, {params.batch, 2}, extentConversion);

    Floats results(kOutputs);
    results.Add(kMovedBoxes, {boxes, coordinates});
    ComputeAll({Op::kBoxTransform}, operands.GetPointers(), results.GetPointers());
    WriteCorners<Corner>(call, kMovedBoxes, results[kMovedBoxes]);
  });
}

// Selects the best boxes of a detector by non-maximum suppression: boxes that overlap a better one
// of the same class are left out, or lose a part of their score. Writes the number of boxes into
// the record.
void SelectBoxes(const vpu::BoxNmsParams& params, const Call& call) {
  enum Input : size_t { kScores, kBoxes, kImageNumbers, kInputs };
  enum Output : int { kBestScores, kBestBoxes, kBestClasses, kBestImageNumbers, kOutputs };
  const uint32_t boxes = params.totNumRois, classes = params.numClasses;
  Require(params.roiDims == 4, "its boxes have no corners");
  CallWithTypes(params.elemSize, [&]<class Corner, class Score>(Corner, Score) {
    constexpr bool isFloat16 = kIsFloat16<Score>;
    // 8-bit scores have the same scale as the record's thresholds for scores, so both can be
    // compared without being multiplied by it.
    const int32_t zeroPoint = isFloat16 ? 0 : params.inputZeroPoint;
    const kernels::Suppression suppression = {
        .kind = params.softNmsKernel,
        .maxBoxes = params.detectionsPerImage,
        .minScore = isFloat16 ? params.F32_scoreThreshold : params.scoreThreshold - zeroPoint,
        .minOverlap = isFloat16 ? params.F32_IoUThreshold : params.IoUThreshold / 32768.0f,
        .sigma = params.sigma,
        .minReducedScore = isFloat16 ? params.F32_nmsThreshold : params.nmsThreshold - zeroPoint};
    Require(suppression.kind <= kernels::Suppression::kGaussian, "there is no such kernel");

    Floats operands(kInputs);
    ReadInput<Score>(operands, kScores, call, {boxes, classes}, {.zeroPoint = zeroPoint});
    ReadCorners<Corner>(operands, kBoxes, call, {boxes, CountCoordinates(classes)});
    ReadInput<int32_t>(operands, kImageNumbers, call, {boxes});

    const auto maxCount = static_cast<uint32_t>(operands[kScores].Count());
    Floats results(kOutputs);
    for (const size_t i : {kBestScores, kBestClasses, kBestImageNumbers}) {
      results.Add(i, {maxCount});
    }
    results.Add(kBestBoxes, {maxCount, 4});
    ComputeAll({Op::kBoxNms, {.suppression = suppression}}, operands.GetPointers(),
               results.GetPointers());

    // The kernel fills the room behind the last box with zeros. Class 0 is the background, which is
    // never selected, so the first 0 among the classes tells how many boxes there are.
    const auto* foundClasses = results[kBestClasses].As<float>();
    const auto count =
        static_cast<uint32_t>(std::find(foundClasses, foundClasses + maxCount, 0) - foundClasses);

    // Write the boxes, and fill the rest of the outputs with zeros.
    const size_t sizes[] = {sizeof(Score), 4 * sizeof(Corner), sizeof(int32_t), sizeof(int32_t)};
    size_t room = std::min(maxCount, params.outNumRois);
    for (size_t i = 0; i < kOutputs; ++i) room = std::min(room, call.outputs[i].size() / sizes[i]);
    Require(count <= room, "there are more boxes than there is room for", Code::kOutsideOfBuffer);
    const auto cutToRoom = [&](size_t i) {
      Tensor tensor = results[i];
      tensor.shape[0] = static_cast<int32_t>(room);
      return tensor;
    };
    Write<Score>(call, kBestScores, cutToRoom(kBestScores), isFloat16 ? 0 : params.outputZeroPoint);
    std::fill_n(call.GetOutput<Score>(kBestScores, room) + count, room - count, Score{});
    WriteCorners<Corner>(call, kBestBoxes, cutToRoom(kBestBoxes));
    Write<int32_t>(call, kBestClasses, cutToRoom(kBestClasses));
    Write<int32_t>(call, kBestImageNumbers, cutToRoom(kBestImageNumbers));

    vpu::BoxNmsParams answer = params;
    answer.outNumRois = count;
    call.record.Set(answer);
  });
}

// Finds keypoints, such as the joints of a person, in boxes. For each box and keypoint, there is a
// heat map, whose highest value tells where in the box the point is.
void FindKeypoints(const vpu::HeatmapParams& params, const Call& call) {
  enum Input : size_t { kHeatmaps, kBoxes, kInputs };
  enum Output : size_t { kScores, kPositions, kOutputs };
  const auto [points, columns, rows, boxes] = params.input;
  Require(params.output == vpu::Dims4{2, points, boxes, 1}, "its result has other extents");

  // The types of coordinates and scores in memory depend on elemSize. If it is 1, Corner is
  // uint16_t and Score is uint8_t. If it is 2, both are Float16.
  CallWithTypes(params.elemSize, [&]<class Corner, class Score>(Corner, Score) {
    // Records for 8-bit heat maps also have 1 / columns. It isn't needed here, but must be right.
    if (!kIsFloat16<Score>) CheckInverseWidth(params);

    // Read the inputs as floats. Only 8-bit heat maps have a zero point.
    const int32_t zeroPoint = kIsFloat16<Score> ? 0 : params.heatMapZeroPt;
    Floats operands(kInputs);
    ReadInput<Score>(operands, kHeatmaps, call, {boxes, rows, columns, points},
                     {.zeroPoint = zeroPoint});
    ReadCorners<Corner>(operands, kBoxes, call, {boxes, 4});

    // Find the points. fpRtol tells how flat a heat map may be around its highest value.
    Floats results(kOutputs);
    results.Add(kScores, {boxes, points});
    results.Add(kPositions, {boxes, points, 2});
    ComputeAll({Op::kHeatmapMax, {.epsilon = params.fpRtol}}, operands.GetPointers(),
               results.GetPointers());

    // Write ignores the zero point and the factor if scores have half precision.
    const double scoreFactor = FactorFromLeftShift(params.outScoreMultiplier, params.outScoreShift);
    Write<Score>(call, kScores, results[kScores], params.outScoreZeroPt, scoreFactor);
    // Positions are stored in the same type and unit as the corners of boxes.
    WriteCorners<Corner>(call, kPositions, results[kPositions]);
  });
}

}  // namespace quiren::host::xrp
