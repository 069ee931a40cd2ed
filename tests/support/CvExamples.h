#pragma once

#include <stdexcept>
#include <string>

// An example of each operation on images that the vision DSP has, most of them for 640 x 480
// pixels. `tensors` are written as for MakeLayer in LayerText.h, and `parameters` are the members
// of a JSON object.
//
// In the parameters, a step is the distance between two rows, in pixels. Some numbers are codes:
//
//   depth, src_type  the type of the elements: 0 uint8_t, 2 uint16_t, 3 int16_t, 4 int32_t.
//                    src_depth, dst_depth, sdepth and sum_depth have the same codes
//   cn, rgbCn        the number of channels
//   border_type      the pixels around the image: 0 have a fixed value, 1 repeat the pixels at the
//                    edge, 4 mirror the image at the pixels of its edge
//   interpolation    0 takes the nearest pixel, 1 is linear, 2 cubic (qcv_Resize only)
//   cvtMode          0, 1    qcv_RGB2YUV420p
//                    2, 3    qcv_RGB2YUV420sp; 10 with four channels
//                    4, 5    qcv_YUV420p2RGB
//                    6, 7    qcv_YUV420sp2RGB; 8, 9 when V comes before U; 11 with four channels
//                    On the simulated DSP 1, 3, 5, 7 and 9 follow BT.709, the others BT.601.
//   type             3: pixels that aren't above thresh become 0
//   rotate_code      0 a quarter turn clockwise, 1 half a turn, 2 a quarter turn counterclockwise
//
// The matrix of a warp turns a position in the source into the one in the result: for
// qcv_WarpAffine, {1, 0, 5, 0, 1, 0} moves the image 5 pixels to the right.

namespace quiren::test {

struct CvExample {
  const char* name;
  std::string tensors, parameters;
};

// Tensors and parameters that several examples share.
inline const std::string kPicture = "u8a[1,480,640,1]";
inline const std::string kSameSize = kPicture + " -> " + kPicture;
inline const std::string kSteps =
    R"("src_step": 640, "dst_step": 640, "width": 640, "height": 480, "cn": 1, )";
inline const std::string kPyramidSteps =
    R"("src_width": 640, "src_height": 480, "src_step": 640, "depth": 0, "cn": 1, "ksize": 5,
       "border_type": 4, )";
inline const std::string kWarp = R"("src_type": 0, "src_width": 640, "src_height": 480,
    "src_step": 640, "dst_width": 320, "dst_height": 240, "dst_step": 320, "interpolation": 1, )";
inline const std::string kColors =
    R"("src_step": 640, "dst_step": 640, "width": 640, "height": 480, "depth": 0, )";
inline const std::string kCells =
    R"("cn": 1, "cell_width": 8, "cell_height": 8, "sum_depth": 4, "sum_step": 80, )";

inline const CvExample kCvExamples[] = {
    {"qcv_GaussianBlur", kSameSize,
     kSteps + R"("depth": 0, "ksize_width": 5, "ksize_height": 5, "border_type": 4)"},
    {"qcv_MedianBlur", kSameSize, kSteps + R"("depth": 0, "ksize": 3)"},
    {"qcv_Sobel", kPicture + " -> i16s[1,480,640,1]x2",
     kSteps + R"("src_depth": 0, "dst_depth": 3, "ksize": 3, "border_type": 4)"},
    {"qcv_Canny", kSameSize,
     kSteps + R"("src_depth": 0, "dst_depth": 0, "lowThreshold": 50.9, "highThreshold": 150.2,
                 "ksize": 3, "L2gradient": false)"},
    {"qcv_Dilate", kSameSize,
     kSteps + R"("depth": 0, "kernel_width": 3, "kernel_height": 3, "border_type": 1)"},
    {"qcv_Erode", kSameSize,
     kSteps + R"("depth": 0, "kernel_width": 5, "kernel_height": 5, "border_type": 0,
                 "border_value": 255)"},
    // An integral image has one row and one column more than the image.
    {"qcv_Integral", kPicture + " -> i32[1,481,641,1]",
     R"("depth": 0, "sdepth": 4, "src_step": 640, "sum_step": 641, "width": 640, "height": 480,
        "cn": 1, "sum_flag": true, "sqsum_flag": false, "tilted_flag": false)"},
    {"qcv_BoxFilter", kPicture + " -> u16a[1,480,640,1]",
     kSteps + R"("src_depth": 0, "dst_depth": 2, "ksize_width": 3, "ksize_height": 3,
                 "border_type": 1, "normalize": false)"},
    {"qcv_BilateralFilter", kSameSize,
     kSteps + R"("depth": 0, "diameter": 5, "border_type": 1, "sigma_color": 30,
                 "sigma_space": 2.5)"},
    {"qcv_CalcHist", kPicture + " -> i32[1,1,256,1]",
     R"("width": 640, "height": 480, "src_depth": 0, "dst_depth": 4, "channel": 0, "dim": 1,
        "histSize": 256, "lowerBound": 0, "upperBound": 256)"},
    {"qcv_PyrDown", kPicture + " -> u8a[1,240,320,1]", kPyramidSteps + R"("dst_step": 320)"},
    {"qcv_PyrUp", kPicture + " -> u8a[1,960,1280,1]", kPyramidSteps + R"("dst_step": 1280)"},
    {"qcv_Resize", kPicture + " -> u8a[1,240,320,1]", kWarp + R"("inv_scale_x": 0.5)"},
    {"qcv_WarpAffine", kPicture + " f32[1,2,3,1] -> u8a[1,240,320,1]",
     kWarp + R"("borderType": 0, "borderValueC1": 127)"},
    {"qcv_WarpPerspective", kPicture + " f32[1,3,3,1] -> u8a[1,240,320,1]",
     kWarp + R"("borderType": 0, "borderValueC1": 0)"},
    {"qcv_CornerHarris", kPicture + " -> i32[1,480,640,1]",
     kSteps + R"("src_depth": 0, "dst_depth": 4, "blockSize": 3, "ksize": 3, "border_type": 4,
                 "k": 0.04)"},
    {"qcv_RGB2YUV420p", "u8a[1,480,640,3] -> " + kPicture + " u8a[1,240,320,1]x2",
     kColors + R"("cvtMode": 1, "rgbCn": 3)"},
    {"qcv_RGB2YUV420sp", "u8a[1,480,640,4] -> " + kPicture + " u8a[1,240,640,1]",
     kColors + R"("cvtMode": 10, "rgbCn": 4)"},
    {"qcv_YUV420p2RGB", kPicture + " u8a[1,240,320,1]x2 -> u8a[1,480,640,3]",
     kColors + R"("cvtMode": 4, "rgbCn": 3)"},
    {"qcv_YUV420sp2RGB", kPicture + " u8a[1,240,640,1] -> u8a[1,480,640,4]",
     kColors + R"("cvtMode": 11, "rgbCn": 4)"},
    // Inputs: the first image in full and half size, the second one likewise, x and y of 100
    // points, and a tensor that the simulated DSP ignores. Outputs: the new x and y, and whether
    // each point was found.
    {"qcv_CalcOpticalFlowPyrLK",
     kPicture + " u8a[1,240,320,1] " + kPicture +
         " u8a[1,240,320,1] f32[1,1,1,200] f32[1,1,1,200] -> f32[1,1,1,200] u8a[1,1,1,100]",
     R"("src_step": 640, "width": 640, "height": 480, "depth": 0, "num_points": 100,
        "num_pryLevels": 2, "border_type": 4, "win_width": 21, "win_height": 15, "maxIters": 30,
        "criteria": 0.01, "minEigThreshold": 0.001)"},
    {"qcv_Absdiff", kPicture + " " + kSameSize,
     R"("src1_step": 640, "src2_step": 640, "dst_step": 640, "width": 640, "height": 480)"},
    {"qcv_ImageDiff", kPicture + " " + kPicture + " -> i16s[1,480,640,1]",
     R"("src1_step": 640, "src2_step": 640, "dst_step": 640, "width": 640, "height": 480)"},
    {"qcv_ConnectedComponent", kPicture + " -> u16a[1,480,640,1]",
     R"("src_width": 640, "src_height": 480, "src_step": 640, "dst_step": 640, "src_depth": 0,
        "dst_depth": 2, "cn": 1, "connectivity": 8)"},
    {"qcv_Threshold", kSameSize, kSteps + R"("depth": 0, "thresh": 100, "type": 3)"},
    // The sum of each cell of 8 x 8 pixels. qcv_CellBasedSumExtract computes it from an integral
    // image, and qcv_CellBasedSum from the image itself.
    {"qcv_CellBasedSumExtract", "i32[1,481,641,1] -> i32[1,60,80,1]",
     kCells + R"("src_depth": 4, "src_step": 641, "width": 641, "height": 481)"},
    {"qcv_CellBasedSum", kPicture + " -> i32[1,60,80,1]",
     kCells + R"("src_depth": 0, "src_step": 640, "width": 640, "height": 480)"},
    {"qcv_RotateImage", kPicture + " -> u8a[1,640,480,1]",
     R"("src_width": 640, "src_height": 480, "src_step": 640, "dst_step": 480, "depth": 0,
        "rotate_code": 0)"},
    {"qcv_UVResize", "u8a[1,240,320,2] -> u8a[1,120,160,2]",
     R"("src_type": 0, "src_width": 320, "src_height": 240, "src_step": 320, "dst_width": 160,
        "dst_height": 120, "dst_step": 160, "cn": 2, "interpolation": 1, "align_corners": false)"},
};

// Returns the example of the operation `name`, such as "qcv_MedianBlur".
inline const CvExample& FindCvExample(const std::string& name) {
  for (const CvExample& example : kCvExamples) {
    if (example.name == name) return example;
  }
  throw std::invalid_argument(name);
}

}  // namespace quiren::test
