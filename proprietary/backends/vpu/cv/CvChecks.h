#pragma once

#include <fmt/format.h>

#include <initializer_list>

#include "proprietary/backends/vpu/cv/Codes.h"
#include "proprietary/backends/vpu/cv/CvLayer.h"

namespace quiren::vpu {

// Looks for what speaks against an operation on pictures, and collects a sentence for each finding.
// Sentences differ from operation to operation: callers know them by heart, so that they are handed
// over, with {} for values. Checks of a tensor that isn't there find nothing; its absence does.
class CvChecks {
 public:
  explicit CvChecks(const CvLayer& cvLayer) : layer(cvLayer) {}

  int64_t operator[](const char* parameter) const { return layer[parameter]; }

  template <typename... Args>
  bool Need(bool holds, fmt::string_view sentence, const Args&... args) {
    if (!holds) reasons += fmt::vformat(sentence, fmt::make_format_args(args...));
    return holds;
  }

  // "Should have 2 inputs, but get numInputs: 3. "
  void NeedInputs(uint32_t count, const char* words = "inputs, but get numInputs");
  void NeedOutputs(uint32_t count, const char* words = "outputs, but get numOutputs");
  // "Dimensions of input[1] should be <1 x 480 x 640 x 1>. "
  using Extents = std::initializer_list<int64_t>;
  void NeedInputExtents(uint32_t i, Extents extents);
  void NeedOutputExtents(uint32_t i, Extents extents);
  // The first of each.
  void NeedSameExtents(Extents extents);

  // The parameter is a depth among `depths`, and the first input, the first output or both have its
  // type. The types are logged.
  using Values = std::initializer_list<int64_t>;
  void NeedInputType(const char* depth, Values depths, fmt::string_view sentence);
  void NeedOutputType(const char* depth, Values depths, fmt::string_view sentence);
  void NeedSameType(const char* depth, Values depths, fmt::string_view sentence);

  // Those of src_type. No operation takes more than one, and the log says so.
  int64_t GetTypeChannels() const;

  // The sentence gets the parameter's value.
  bool NeedOneOf(const char* parameter, Values values, fmt::string_view sentence);
  // "src_step: 641 should be equal to width: 640. "
  void NeedEqual(const char* parameter, const char* other,
                 const char* words = "should be equal to");
  void NeedEqual(const char* parameter, const char* formula, int64_t value,
                 const char* words = "should be equal to");
  // What many operations need, in the same words.
  void NeedOneChannel();
  void NeedKernel(int64_t width, int64_t height, Values sizes);
  void NeedBorder();  // one that repeats or mirrors the picture
  void NeedNoMargins();
  // Optional ones, which the DSP doesn't have: "dx = 0 is not supported. "
  template <typename T>
  void NeedDefaults(std::initializer_list<const char*> parameters, T value) {
    for (const char* name : parameters) {
      if (!layer.Has(name)) continue;
      T given;
      if constexpr (std::is_same_v<T, bool>) {
        given = layer.GetBool(name);
      } else if constexpr (std::is_same_v<T, double>) {
        given = layer.GetDouble(name);
      } else {
        given = layer[name];
      }
      Need(given == value, "{} = {} is not supported. ", name, given);
    }
  }

  const CvLayer& layer;
  std::string reasons;
};

// Whether the tensor has the type of the depth, quantised or not.
bool HasDepth(const qir::Shape& shape, int64_t depth);

// "Int16"; "none" for a tensor that isn't there.
std::string_view GetTypeName(const qir::Shape* shape);

}  // namespace quiren::vpu
