#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"

// The difference of two images, pixel by pixel. CvEngine.h explains the functions of an operation.

namespace quiren::vpu {
namespace {

using enum qir::DataType;

// The types of both operands and of the result. A missing tensor has the type Invalid.
struct Types {
  bool operator==(const Types&) const = default;
  qir::DataType first, second, result;
};

qir::DataType GetType(const qir::Shape* shape) { return shape ? BaseType(shape->type) : Invalid; }

// Checks that the tensors have one of the `combinations` of types that the DSP supports, and that
// their rows lie one behind the other in memory: a step, the distance between two rows, is the
// width.
void CheckDifference(CvChecks& checks, std::initializer_list<Types> combinations) {
  checks.NeedEqual("src1_step", "width");
  checks.NeedEqual("src2_step", "width");
  checks.NeedEqual("dst_step", "width");

  const CvLayer& layer = checks.layer;
  const qir::Shape *first = layer.GetInput(0), *second = layer.GetInput(1),
                   *result = layer.GetOutput(0);
  const Types types = {GetType(first), GetType(second), GetType(result)};
  if (std::find(combinations.begin(), combinations.end(), types) != combinations.end()) return;
  LogError("Input0 tensor dataType: {}", GetTypeName(first));
  LogError("Input1 tensor dataType: {}", GetTypeName(second));
  LogError("Output tensor dataType: {}", GetTypeName(result));
  checks.Need(false, "I/O tensor dataType combination is not supported. ");
}

template <typename Params>
void SetDifferenceFields(const CvLayer& layer, Params& params) {
  params.width = layer["width"];
  params.height = layer["height"];
  params.src0_pitch = layer["src1_step"];
  params.src1_pitch = layer["src2_step"];
  params.dstPitch = layer["dst_step"];
}

// Returns the DSP's number for the type of a tensor of qcv_ImageDiff. Returns -1 for types that no
// tensor of this operation can have.
int32_t GetKernelType(const qir::Shape* shape) {
  switch (GetType(shape)) {
    case UInt8:
      return 0;
    case Int16:
      return 1;
    case Int8:
      return 2;
    default:
      return -1;
  }
}

}  // namespace

void CheckDifferenceTensors(CvChecks& checks) {
  checks.NeedInputs(2);
  checks.NeedOutputs(1, "Should have {} output, but get numOutputs: {}. ");
  const CvChecks::Extents extents = {1, checks["height"], checks["width"], 1};
  checks.NeedInputExtents(0, extents);
  checks.NeedInputExtents(1, extents);
  checks.NeedOutputExtents(0, extents);
}

void CheckAbsdiff(CvChecks& checks) {
  CheckDifference(checks, {{UInt8, UInt8, UInt8}, {Int16, Int16, Int16}});
}

// Writes the parameters of qcv_Absdiff, the absolute difference of two images, into the record of
// the DSP's command. Returns false, and logs an error, if the result is neither UInt8 nor Int16.
bool FillAbsdiff(const CvLayer& layer, AbsdiffParams& params) {
  SetDifferenceFields(layer, params);
  const qir::DataType type = GetType(layer.GetOutput(0));
  if (type != UInt8 && type != Int16) {
    LogError("Unsupported kernel datatype: {}", GetBaseTypeName(type));
    return false;
  }
  params.elemSize = type == UInt8 ? 1 : 2;
  return true;
}

void CheckImageDiff(CvChecks& checks) {
  CheckDifference(checks, {{UInt8, UInt8, UInt8}, {Int8, Int8, Int8}, {UInt8, UInt8, Int16}});
}

// Writes the parameters of qcv_ImageDiff, which subtracts one image from another, into the record
// of the DSP's command. Always returns true, because CheckImageDiff() finds unsupported types.
bool FillImageDiff(const CvLayer& layer, SubtractParams& params) {
  SetDifferenceFields(layer, params);
  params.src0_kernelType = GetKernelType(layer.GetInput(0));
  params.src1_kernelType = GetKernelType(layer.GetInput(1));
  params.dstKernelType = GetKernelType(layer.GetOutput(0));
  return true;
}

}  // namespace quiren::vpu
