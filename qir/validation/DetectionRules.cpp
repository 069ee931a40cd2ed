#include "qir/LayerQueries.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for layers that detect objects in images, or that resize images or parts of them. Some
// warnings call a box around an object a region of interest (ROI).

namespace quiren::qir::validation {
namespace {

constexpr uint32_t kPointCoordinates = 2;  // x and y
constexpr uint32_t kBoxCoordinates = 4;    // two for each of two opposite corners

bool IsDynamicOrMultiple(uint32_t extent, uint32_t divisor) {
  return extent == kDynamic || extent % divisor == 0;
}

// Returns true if the number of rows, which is the first extent, is known for all three tensors.
bool AreRowCountsKnown(const Shape& a, const Shape& b, const Shape& c) {
  return a[0] != kDynamic && b[0] != kDynamic && c[0] != kDynamic;
}

bool CheckResize(const ResizeBase& layer) {
  return CheckRanks(layer, /*inputRank=*/4, /*outputRank=*/4);
}

// The axes of the first input of a HeatmapMaxKeyLayer, which has a heat map for each box and each
// kind of point.
constexpr uint32_t kBoxAxis = 0, kRowAxis = 1, kColumnAxis = 2, kPointAxis = 3;

// Checks the extents of a HeatmapMaxKeyLayer's inputs. The heat maps must be square, and have at
// least two rows.
bool CheckHeatMaps(const Dimensions& heat, const Dimensions& boxes) {
  return Require(DimsBothDynamicOrEqual(heat, kBoxAxis, boxes, 0),
                 "The dimension 0 of input shape and boxes should be both dynamic, "
                 "or both non-dynamic and equal.") &&
         Require(boxes[1] != kDynamic,
                 "The dimension 1 of boxes in HeatmapMaxKeyLayer should not be dynamic.") &&
         Require(boxes[1] == kBoxCoordinates, "Size of boxes is invalid.") &&
         Require(DimsBothDynamicOrEqual(heat, kRowAxis, heat, kColumnAxis),
                 "The dimension 1 and 2 of input shape should be both dynamic, "
                 "or both non-dynamic and equal.") &&
         Require(heat[kRowAxis] > 1, "Invalid input size.");
}

// Checks the extents of a HeatmapMaxKeyLayer's results. `scores` has a row for each box, and a
// column for each kind of point. `points` has a third axis, for the coordinates of the point.
bool CheckFoundPoints(const Dimensions& heat, const Dimensions& scores, const Dimensions& points) {
  const uint32_t coordinates = GetExtent(points, 2);
  return Require(DimsBothDynamicOrEqual(heat, kBoxAxis, scores, 0),
                 "The dimension 0 of input shape and the shape for the first output "
                 "should be both dynamic, or both non-dynamic and equal.") &&
         Require(DimsBothDynamicOrEqual(heat, kPointAxis, scores, 1),
                 "The dimension 3 of input shape and dimension 1 of the shape for the "
                 "first output should be both dynamic, or both non-dynamic and equal.") &&
         Require(DimsBothDynamicOrEqual(heat, kBoxAxis, points, 0),
                 "The dimension 0 of input shape and dimension 0 of the shape for the "
                 "second output should be both dynamic, or both non-dynamic and equal.") &&
         Require(DimsBothDynamicOrEqual(heat, kPointAxis, points, 1),
                 "The dimension 3 of input shape and dimension 1 of the shape for the "
                 "second output should be both dynamic, or both non-dynamic and equal.") &&
         Require(coordinates == kDynamic || coordinates == kPointCoordinates,
                 "Invalid output size.");
}

// The operands of a BboxTransformLayer.
enum BoxTransformOperand : uint32_t { kBoxes, kDeltas, kImageOfBox, kImageSizes };

bool CheckTypes(const BboxTransformLayer& layer) {
  const DataType boxType = InputShape(layer, kBoxes).type;
  const DataType deltaType = InputShape(layer, kDeltas).type;

  // Boxes of the type UInt16Asymmetric have asymmetric 8-bit deltas. All other deltas have the type
  // of the boxes.
  const bool isDeltaTypeValid =
      boxType == DataType::UInt16Asymmetric
          ? deltaType == DataType::UInt8Asymmetric || deltaType == DataType::Int8Asymmetric
          : deltaType == boxType;
  return Require(boxType == OutputShape(layer).type, "Data type of ROIs is invalid.") &&
         Require(InputShape(layer, kImageOfBox).type == DataType::Int32,
                 "Data type of batch idx should be Int32.") &&
         Require(InputShape(layer, kImageSizes).type == boxType,
                 "Data type of image dims is invalid.") &&
         Require(isDeltaTypeValid, "Data type of bbox delta is invalid.");
}

bool CheckOperandRanks(const BboxTransformLayer& layer) {
  return Require(InputShape(layer, kBoxes).GetRank() == 2, "ROI proposals' rank should be two.") &&
         Require(InputShape(layer, kDeltas).GetRank() == 2, "Box delta rank should be two.") &&
         Require(InputShape(layer, kImageOfBox).GetRank() == 1,
                 "Batch index rank should be one.") &&
         Require(InputShape(layer, kImageSizes).GetRank() == 2,
                 "Image dimension info's rank should be two.");
}

// Checks the lengths of rows, which are the second extents. A row has the coordinates of a box,
// four deltas for each class of objects, or the height and the width of an image.
bool CheckRowLengths(const BboxTransformLayer& layer) {
  const uint32_t boxLength = InputShape(layer, kBoxes)[1];
  const uint32_t deltaLength = InputShape(layer, kDeltas)[1];
  const uint32_t imageSizeLength = InputShape(layer, kImageSizes)[1];
  return Require(boxLength != kDynamic, "ROI proposal's dimension 1 should be fixed.") &&
         Require(boxLength == kBoxCoordinates, "ROI proposal's dimension 1 should be 4") &&
         Require(IsDynamicOrMultiple(deltaLength, kBoxCoordinates),
                 "Box delta dimension 1 should be multiple of 4") &&
         Require(imageSizeLength != kDynamic,
                 "Image dimension info's dimension 1 should be fixed.") &&
         Require(imageSizeLength == 2, "Image dimension info's dimension 1 should be 2.");
}

// Checks that the operands with a row for each box have the same number of rows, if it is known for
// all of them.
bool CheckRowCounts(const BboxTransformLayer& layer) {
  const Shape &boxes = InputShape(layer, kBoxes), &deltas = InputShape(layer, kDeltas),
              &imageOfBox = InputShape(layer, kImageOfBox);
  if (!AreRowCountsKnown(boxes, deltas, imageOfBox)) return true;
  return Require(deltas[0] == boxes[0], "Box delta dimension 0 should be same as number of ROIs") &&
         Require(imageOfBox[0] == boxes[0],
                 "Batch index dimension 0 should be same as number of ROIs");
}

}  // namespace

// Checks a layer that thins out boxes which overlap others with a higher score, and limits their
// number. A row of `boxes` has a box for each class of objects, and the same row of `scores` has
// the scores of these boxes. For each row, `imageOfRow` has the number of the image in which the
// boxes lie.
bool Check(const BoxNmsLimitLayer& layer) {
  const Shape &scores = InputShape(layer, 0), &boxes = InputShape(layer, 1),
              &imageOfRow = InputShape(layer, 2);
  if (!Require(scores.GetRank() == 2, "Input score rank should be 2.") ||
      !Require(boxes.GetRank() == 2, "Input box rank should be 2.") ||
      !Require(imageOfRow.GetRank() == 1, "Input batch index rank should be 1.") ||
      !Require(IsDynamicOrMultiple(boxes[1], kBoxCoordinates),
               "Input box dimension 1 should be multiple of 4")) {
    return false;
  }

  // All operands must have the same number of rows.
  if (AreRowCountsKnown(scores, boxes, imageOfRow)) {
    if (!Require(boxes[0] == scores[0],
                 "Input box should have the same ROI number as input score.") ||
        !Require(imageOfRow[0] == scores[0],
                 "Batch index info should have the same ROI number as input score.")) {
      return false;
    }
  }

  // Result 1 has only one box in each row, so a row must have exactly 4 coordinates.
  const uint32_t coordinates = GetExtent(OutputShape(layer, 1), 1);
  return Require(coordinates != kDynamic, "Box coordinate's dimension 1 should be fixed.") &&
         Require(coordinates == kBoxCoordinates, "Box coordinate's dimension 1 should be 4");
}

// Checks a layer that moves and resizes boxes. Its operands are the boxes, the deltas by which they
// change, the number of the image in which each box lies, and the sizes of the images.
bool Check(const BboxTransformLayer& layer) {
  return CheckTypes(layer) && CheckOperandRanks(layer) && CheckRowLengths(layer) &&
         CheckRowCounts(layer) &&
         Require(OutputShape(layer).dims() == InputShape(layer, kDeltas).dims(),
                 "The output tensor should have the same shape as box delta.");
}

// Checks a layer that proposes boxes in which objects may lie. For each pixel of a feature map and
// each of several standard boxes, the `anchors`, it reads a score and the `deltas` by which the box
// must change.
bool Check(const GenerateProposalsLayer& layer) {
  const Shape &scores = InputShape(layer, 0), &deltas = InputShape(layer, 1),
              &anchors = InputShape(layer, 2), &imageSizes = InputShape(layer, 3);
  const Shape &outScores = OutputShape(layer, 0), &outBoxes = OutputShape(layer, 1),
              &outImages = OutputShape(layer, 2);
  if (!Require(scores.type == outScores.type,
               "Input scores data type should be equal to output scores.") ||
      !Require(deltas.type == scores.type,
               "Input scores data type should be equal to input bbox delta.") ||
      !Require(imageSizes.type == outBoxes.type,
               "Input image data type should be equal to output bbox.")) {
    return false;
  }

  // If the scores are unsigned 8-bit integers, anchors and image sizes have 16 bits.
  if (scores.type == DataType::UInt8Asymmetric) {
    if (!Require(anchors.type == DataType::Int16Symmetric,
                 "Input anchors data type should be S16 when input scores is U8.") ||
        !Require(imageSizes.type == DataType::UInt16Asymmetric,
                 "Input image data type should be U16 when input scores is U8.")) {
      return false;
    }
  }

  return Require(scores.GetRank() == 4, "Input scores rank should be equal to 4.") &&
         Require(deltas.GetRank() == 4, "Input bbox delta rank should be equal to 4.") &&
         Require(anchors.GetRank() == 2, "Input anchors rank should be equal to 2.") &&
         Require(imageSizes.GetRank() == 2, "Input image sizes rank should be equal to 2.") &&
         Require(outImages.type == DataType::Int32,
                 "Output batch index data type should be int32.") &&
         Require(outScores.GetRank() == 1, "Output scores rank should be equal to 1.") &&
         Require(outBoxes.GetRank() == 2, "Output bbox rank should be equal to 2.") &&
         Require(outImages.GetRank() == 1, "Output batch index rank should be equal to 1.");
}

// Checks a layer that finds the highest value in each channel of a heat map, and where it lies.
// There is a heat map for each box, and each channel is for one kind of point.
bool Check(const HeatmapMaxKeyLayer& layer) {
  const Shape &heat = InputShape(layer, 0), &boxes = InputShape(layer, 1),
              &scores = OutputShape(layer, 0), &points = OutputShape(layer, 1);
  return Require(heat.type == scores.type, "Invalid input data type.") &&
         Require(boxes.type == points.type, "Invalid boxes data type.") &&
         Require(heat.GetRank() == 4, kInputRank) &&
         Require(boxes.GetRank() == 2, "Boxes rank should be 2.") &&
         Require(heat.type != DataType::UInt8Asymmetric || boxes.type == DataType::UInt16Asymmetric,
                 "Invalid boxes data type.") &&
         CheckHeatMaps(heat, boxes) && CheckFoundPoints(heat, scores, points);
}

// Checks a layer that cuts boxes out of images and brings them all to the same size. `imageOfBox`
// holds the number of the image in which each box lies.
bool Check(const RoiAlignLayer& layer) {
  const Shape &input = InputShape(layer, 0), &boxes = InputShape(layer, 1),
              &imageOfBox = InputShape(layer, 2), &out = OutputShape(layer);
  if (!CheckOutputTypeMatchesInput(layer) ||
      !Require(imageOfBox.type == DataType::Int32, "The data type of BatchIdx should be Int32.") ||
      !Require(input.type != DataType::UInt8Asymmetric || boxes.type == DataType::UInt16Asymmetric,
               "ROI should be Asymmetric UInt16 when input is Asymmetric UInt8.")) {
    return false;
  }
  if (!Require(input.GetRank() == 4, kInputRank) ||
      !Require(boxes.GetRank() == 2, "Roi rank should be 2.") ||
      !Require(imageOfBox.GetRank() == 1, "Batch index rank should be 1.")) {
    return false;
  }

  // `boxes` has a row for each box (ROI), with its coordinates. `imageOfBox` has an element for
  // each box, and the result has an image for each.
  const uint32_t numBoxes = boxes[0], coordinates = boxes[1];
  const uint32_t numImageNumbers = imageOfBox[0];
  return Require(coordinates != kDynamic, "ROI coordinate dimension 1 must be fixed.") &&
         Require(coordinates == kBoxCoordinates, "ROI coordinate dimension 1 must be 4.") &&
         Require(MayBeEqual(numImageNumbers, numBoxes),
                 "Input ROI number should be equal to batch index number.") &&
         Require(out.GetRank() == 4, kOutputRank) &&
         Require(MayBeEqual(out[0], numBoxes),
                 "Input ROI number should be equal to output ROI number.");
}

// Checks a layer that cuts boxes out of images and brings them all to the same size. `imageOfBox`
// holds the number of the image in which each box lies.
bool Check(const CropAndResizeLayer& layer) {
  const Shape &boxes = InputShape(layer, 1), &imageOfBox = InputShape(layer, 2);
  if (!CheckResize(layer) || !CheckOutputTypeMatchesInput(layer) ||
      !Require(imageOfBox.GetRank() == 1, "Rank of the box index should be 1.") ||
      !Require(imageOfBox.type == DataType::Int32, "The box index type should be int32.")) {
    return false;
  }
  if (boxes.IsDynamic()) return true;  // dynamic extents can't be compared

  // The result has an image for each box, so the number of boxes is what the warnings call the
  // batch size.
  const uint32_t numBoxes = GetExtent(boxes, 0), coordinates = GetExtent(boxes, 1);
  const uint32_t numImageNumbers = imageOfBox[0];  // there must be one for each box
  return Require(MayBeEqual(numImageNumbers, numBoxes),
                 "Box index size should be equal to batch size.") &&
         Require(layer.HasDynamicOutput() || OutputShape(layer)[0] == numBoxes,
                 "Box number should be batch size.") &&
         Require(coordinates == kBoxCoordinates,
                 "Box is a 2-D float tensor of shape [num_boxes, 4].");
}

// Checks a layer that changes the height and the width of images. Their number and their channels
// stay the same.
bool Check(const ResizeLayer& layer) {
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  if (!CheckResize(layer) || !CheckOutputTypeMatchesInput(layer)) return false;
  if (input.IsDynamic() || layer.HasDynamicOutput()) return true;  // the extents can't be compared

  return Require(out[Dimensions::N] == input[Dimensions::N],
                 "The output shape should have the same batch and channel size with the input "
                 "shape.") &&
         Require(out[Dimensions::C] == input[Dimensions::C],
                 "Input channel should be equal to output channel.");
}

}  // namespace quiren::qir::validation
