/*
 * Compares an operation's parameters and tensors with what the DSP can run, and collects the
 * differences as text. The checks end in Need(), which appends to `reasons` and doesn't stop, so
 * one run can gather several messages, in the order of the calls. Checks on tensors pass through
 * the local helpers NeedExtents() and NeedTypes(), and wrong types are also logged. FitsStep() and
 * GetTypeChannels() only return a result and leave `reasons` alone, so their callers must act on
 * it.
 */
#include "proprietary/backends/vpu/cv/CvChecks.h"

#include <fmt/ranges.h>
#include <llvm/ADT/STLExtras.h>

#include "common/Log.h"

namespace quiren::vpu {
namespace {

bool Contains(CvChecks::Values values, int64_t value) { return llvm::is_contained(values, value); }

// Requires that tensor `i` has these extents. `kind` is "input" or "output", for the message.
void NeedExtents(CvChecks& checks, const qir::Shape* shape, const char* kind, uint32_t i,
                 CvChecks::Extents extents) {
  if (!shape) return;
  // The extents are computed from 64-bit parameters and become unsigned 32-bit numbers here. For
  // example, -2 turns into 4294967294 in the comparison.
  const qir::Dimensions expected(std::vector<uint32_t>(extents.begin(), extents.end()));
  checks.Need(shape->dims() == expected, "Dimensions of {}[{}] should be {}. ", kind, i, expected);
}

struct NamedTensor {
  const char* name;
  const qir::Shape* shape;
};

// Logs why NeedTypes() has failed. Always logs the types of the tensors. If `type`, the type that
// the caller has declared for them, isn't supported, also logs `supportedTypes`.
void LogWrongTypes(const CvChecks& checks, std::initializer_list<NamedTensor> tensors,
                   const char* typeParameter, int64_t type, CvChecks::Values supportedTypes) {
  for (const auto& [name, shape] : tensors) {
    LogError("{} tensor dataType: {}", name, GetTypeName(shape));
  }
  // If the declared type is supported, the fault lies with a tensor, and the lines above already
  // show its type.
  if (Contains(supportedTypes, type)) return;
  LogError("{}: {} is {}, expected {}", checks.layer.qirLayer.opName, typeParameter, type,
           fmt::join(supportedTypes, " or "));
}

// Requires that some tensors have the type that the caller has declared for them, and that this is
// one of `supportedTypes`. Otherwise adds `message`. The caller declares the type in a parameter of
// the operation: for example, "src_depth" is kU8 for 8-bit unsigned elements.
void NeedTypes(CvChecks& checks, std::initializer_list<NamedTensor> tensors,
               const char* typeParameter, CvChecks::Values supportedTypes,
               fmt::string_view message) {
  // NeedInputs() and NeedOutputs() report missing tensors.
  const auto isMissing = [](const NamedTensor& tensor) { return !tensor.shape; };
  if (llvm::any_of(tensors, isMissing)) return;

  const int64_t declaredType = checks[typeParameter];
  const auto hasDeclaredType = [&](const NamedTensor& tensor) {
    return HasDepth(*tensor.shape, declaredType);
  };
  // Both conditions are needed. If kS16 is declared for an Int16 tensor but only kU8 is supported,
  // the tensor matches its declaration and the check must still fail.
  const bool areTypesRight =
      Contains(supportedTypes, declaredType) && llvm::all_of(tensors, hasDeclaredType);

  if (!areTypesRight) LogWrongTypes(checks, tensors, typeParameter, declaredType, supportedTypes);
  checks.Need(areTypesRight, message, declaredType);
}

}  // namespace

void CvChecks::NeedInputs(uint32_t count, fmt::string_view message) {
  const uint32_t found = layer.qirLayer.GetNumInputs();
  Need(found == count, message, count, found);
}

void CvChecks::NeedOutputs(uint32_t count, fmt::string_view message) {
  const uint32_t found = layer.qirLayer.GetNumOutputs();
  Need(found == count, message, count, found);
}

void CvChecks::NeedInputExtents(uint32_t i, Extents extents) {
  NeedExtents(*this, layer.GetInput(i), "input", i, extents);
}

void CvChecks::NeedOutputExtents(uint32_t i, Extents extents) {
  NeedExtents(*this, layer.GetOutput(i), "output", i, extents);
}

void CvChecks::NeedInputAndOutputExtents(Extents extents) {
  NeedInputExtents(0, extents);
  NeedOutputExtents(0, extents);
}

void CvChecks::NeedInputType(const char* depth, Values depths, fmt::string_view message) {
  NeedTypes(*this, {{"Input", layer.GetInput(0)}}, depth, depths, message);
}

void CvChecks::NeedOutputType(const char* depth, Values depths, fmt::string_view message) {
  NeedTypes(*this, {{"Output", layer.GetOutput(0)}}, depth, depths, message);
}

void CvChecks::NeedInputAndOutputType(const char* depth, Values depths, fmt::string_view message) {
  NeedTypes(*this, {{"Input", layer.GetInput(0)}, {"Output", layer.GetOutput(0)}}, depth, depths,
            message);
}

// The result is -1, without a second error here, if GetCvTypeChannels() has already logged an
// unknown type. For example, `src_type` 16 gives 16 / 8 + 1 = 3 channels, which is logged and
// returned.
int64_t CvChecks::GetTypeChannels() const {
  const int64_t type = layer["src_type"], channels = GetCvTypeChannels(type);
  if (channels > 1) {
    LogError("{} takes pictures with one channel, but src_type {} stands for {}",
             layer.qirLayer.opName, type, channels);
  }
  return channels;
}

bool CvChecks::NeedOneOf(const char* parameter, Values values, fmt::string_view message) {
  return Need(Contains(values, layer[parameter]), message, layer[parameter]);
}

// The name of the other parameter serves as the formula in the message.
void CvChecks::NeedEqual(const char* parameter, const char* other, const char* words) {
  NeedEqual(parameter, other, layer[other], words);
}

void CvChecks::NeedEqual(const char* parameter, const char* formula, int64_t value,
                         const char* words) {
  Need(layer[parameter] == value, "{}: {} {} {}: {}. ", parameter, layer[parameter], words, formula,
       value);
}

// Equal values fit. The casts make a width of -1 count as 4294967295, so it doesn't fit a step of
// 640.
bool CvChecks::FitsStep(const char* width, const char* step) const {
  return static_cast<uint32_t>(layer[width]) <= static_cast<uint32_t>(layer[step]);
}

void CvChecks::NeedOneChannel() { NeedOneOf("cn", {1}, "Unsupported number of channels: {}. "); }

// Only square kernels pass, so it's enough to look up the width: 3x5 fails even if `sizes` has
// both 3 and 5.
void CvChecks::NeedKernelSize(int64_t width, int64_t height, Values sizes) {
  Need(width == height && Contains(sizes, width), "Unsupported kernel size: {}x{}. ", width,
       height);
}

// A kConstantBorder is refused here, although ConvertBorderType() has numbers for it.
void CvChecks::NeedBorderType() {
  NeedOneOf("border_type", {kReplicated, kReflected}, "Unsupported opencv border type: {}. ");
}

// The explicit int64_t matters: a plain 0 would make the template use int, and cut a 64-bit
// parameter before comparing it.
void CvChecks::NeedNoMargins() {
  NeedDefaults<int64_t>({"margin_left", "margin_top", "margin_right", "margin_bottom"}, 0);
}

// An unknown depth becomes Invalid, so it matches no tensor with a valid type.
bool HasDepth(const qir::Shape& shape, int64_t depth) {
  return BaseType(shape.type) == GetCvDataType(depth);
}

std::string_view GetTypeName(const qir::Shape* shape) {
  return shape ? GetBaseTypeName(shape->type) : "none";
}

}  // namespace quiren::vpu
