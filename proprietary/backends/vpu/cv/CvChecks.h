#pragma once

#include <fmt/format.h>

#include <initializer_list>

#include "proprietary/backends/vpu/cv/Codes.h"
#include "proprietary/backends/vpu/cv/CvLayer.h"

namespace quiren::vpu {

// Checks whether the DSP can run an operation on images. Each function Need...() checks one
// requirement. If it isn't met, the function adds a message to `reasons`.
//
// Callers of the compiler may rely on the words of these messages, which differ from operation to
// operation. So many functions take the message as an argument; {} in it stands for a value.
//
// The functions that check types or extents ignore missing tensors, because NeedInputs() and
// NeedOutputs() check how many tensors there are.
class CvChecks {
 public:
  explicit CvChecks(const CvLayer& cvLayer) : layer(cvLayer) {}

  // Returns an integer parameter of the operation, for example checks["width"].
  int64_t operator[](const char* parameter) const { return layer[parameter]; }

  // Adds the message if `holds` is false. Returns `holds`.
  template <typename... Args>
  bool Need(bool holds, fmt::string_view message, const Args&... args) {
    if (!holds) reasons += fmt::vformat(message, fmt::make_format_args(args...));
    return holds;
  }

  // Require a number of tensors. The first {} in the message stands for the wanted number, the
  // second one for the found one.
  void NeedInputs(uint32_t count,
                  fmt::string_view message = "Should have {} inputs, but get numInputs: {}. ");
  void NeedOutputs(uint32_t count,
                   fmt::string_view message = "Should have {} outputs, but get numOutputs: {}. ");

  // Require that tensor `i` has these extents. The message is, for example, "Dimensions of input[1]
  // should be <1 x 480 x 640 x 1>. ".
  using Extents = std::initializer_list<int64_t>;
  void NeedInputExtents(uint32_t i, Extents extents);
  void NeedOutputExtents(uint32_t i, Extents extents);
  // Requires that both the first input and the first output have these extents.
  void NeedInputAndOutputExtents(Extents extents);

  // Require that the first input, the first output, or both have the type that a parameter of the
  // operation declares, and that this type is one of `depths`. `depth` is the name of the
  // parameter: for example, "src_depth" is kU8 for unsigned 8-bit elements. If a requirement isn't
  // met, the functions add `message` and log the types of the tensors.
  using Values = std::initializer_list<int64_t>;
  void NeedInputType(const char* depth, Values depths, fmt::string_view message);
  void NeedOutputType(const char* depth, Values depths, fmt::string_view message);
  void NeedInputAndOutputType(const char* depth, Values depths, fmt::string_view message);

  // Returns the number of channels that the parameter src_type stands for, or -1 if there is no
  // such type. Also logs an error if there are several channels, since the operations that call
  // this function support only one.
  int64_t GetTypeChannels() const;

  // Requires that a parameter has one of these values. {} in the message stands for its value.
  bool NeedOneOf(const char* parameter, Values values, fmt::string_view message);
  // Requires that two parameters are equal. The message is, for example, "src_step: 641 should be
  // equal to width: 640. ".
  void NeedEqual(const char* parameter, const char* other,
                 const char* words = "should be equal to");
  // Requires that a parameter has the value of a formula, which the message quotes.
  void NeedEqual(const char* parameter, const char* formula, int64_t value,
                 const char* words = "should be equal to");

  // Returns whether a row fits into its step, the distance between two rows in memory. `width` and
  // `step` are the names of parameters. A negative value counts as a very large one.
  bool FitsStep(const char* width, const char* step) const;

  // Requirements that many operations have in common.
  void NeedOneChannel();
  void NeedKernelSize(int64_t width, int64_t height, Values sizes);
  void NeedBorderType();  // kReplicated or kReflected
  void NeedNoMargins();

  // Requires that each of these optional parameters is missing or has its default, `value`. The
  // message is, for example, "dx = 0 is not supported. ".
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
  std::string reasons;  // all messages, one after the other
};

// Returns whether the tensor has the type of this CvDepth, with or without a scale.
bool HasDepth(const qir::Shape& shape, int64_t depth);

// Returns the name of a tensor's base type, such as "Int16", or "none" if `shape` is nullptr.
std::string_view GetTypeName(const qir::Shape* shape);

}  // namespace quiren::vpu
