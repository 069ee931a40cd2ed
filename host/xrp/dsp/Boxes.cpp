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

template <class Corner>
void ReadCorners(Floats& operands, size_t slot, const Call& call, uint32_t rows, uint32_t columns) {
  operands.Read<Corner>(slot, call, slot, {rows, columns}, 0, kIsFloat16<Corner> ? 1 : kCornerUnit);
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

}  // namespace

// Moves and resizes boxes by deltas, which a detector has found for each box and each class. The
// results are limited to the extents of their images.
void TransformBoxes(const vpu::BoxTransformParams& params, const Call& call) {
  enum Input : size_t { kBoxes, kDeltas, kImageNumbers, kImageExtents, kInputs };
  const uint32_t boxes = params.tot_num_rois, coordinates = CountCoordinates(params.num_classes);
  const int32_t *images = call.GetInput<int32_t>(kImageNumbers, Count(boxes)),
                *end = images + boxes;
  Require(std::all_of(images, end, [&](int64_t i) { return i >= 0 && i < params.batch; }),
          "a box lies on no image");
  CallWithTypes(params.elemSize, [&]<class Corner, class Delta>(Corner, Delta) {
    // Integers stand for real numbers, by the zero points and factors in the record.
    int32_t deltaZeroPoint = 0, extentZeroPoint = 0;
    double deltaFactor = 1, extentFactor = 1;
    if (!kIsFloat16<Delta>) {
      deltaZeroPoint = params.delta_zeroPt;
      deltaFactor = FactorFromRightShift(params.delta_scale, params.delta_shift);
      extentZeroPoint = params.image_dims_zeroPt;
      extentFactor = 1 / PowerOfTwo(params.image_dims_shift);
    }

    Floats operands(kInputs);
    ReadCorners<Corner>(operands, kBoxes, call, boxes, 4);
    operands.Read<Delta>(kDeltas, call, kDeltas, {boxes, coordinates}, deltaZeroPoint, deltaFactor);
    operands.Read<int32_t>(kImageNumbers, call, kImageNumbers, {boxes});
    operands.Read<Corner>(kImageExtents, call, kImageExtents, {params.batch, 2}, extentZeroPoint,
                          extentFactor);
    Floats result(1);
    result.Add(0, {boxes, coordinates});
    ComputeAll({Op::kBoxTransform}, operands.GetPointers(), result.GetPointers());
    WriteCorners<Corner>(call, 0, result[0]);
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
    operands.Read<Score>(kScores, call, kScores, {boxes, classes}, zeroPoint);
    ReadCorners<Corner>(operands, kBoxes, call, boxes, CountCoordinates(classes));
    operands.Read<int32_t>(kImageNumbers, call, kImageNumbers, {boxes});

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
  CallWithTypes(params.elemSize, [&]<class Corner, class Score>(Corner, Score) {
    constexpr bool isFloat16 = kIsFloat16<Score>;
    // The DSP multiplies by 1 / width, which is in the record. Check that it belongs to the width
    // of the heat maps.
    const double width =
        1.0 * params.oneByHeatmapSizeScale * columns / PowerOfTwo(params.oneByHeatmapSizeShift);
    Require(isFloat16 || std::abs(width - 1) < 1e-4, "it has another width");

    Floats operands(kInputs), results(kOutputs);
    operands.Read<Score>(kHeatmaps, call, kHeatmaps, {boxes, rows, columns, points},
                         isFloat16 ? 0 : params.heatMapZeroPt);
    ReadCorners<Corner>(operands, kBoxes, call, boxes, 4);
    results.Add(kScores, {boxes, points});
    results.Add(kPositions, {boxes, points, 2});
    ComputeAll({Op::kHeatmapMax, {.epsilon = params.fpRtol}}, operands.GetPointers(),
               results.GetPointers());
    Write<Score>(
        call, kScores, results[kScores], isFloat16 ? 0 : params.outScoreZeroPt,
        isFloat16 ? 1 : FactorFromLeftShift(params.outScoreMultiplier, params.outScoreShift));
    WriteCorners<Corner>(call, kPositions, results[kPositions]);
  });
}

}  // namespace quiren::host::xrp
