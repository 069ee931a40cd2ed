// The KIPU has two libraries of operations. Each describes its operations by a table of Kinds, and
// the code that they share does the rest.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <span>
#include <stdexcept>

#include "host/kernels/Kernels.h"
#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::host::kipu {

// Thrown if the KIPU can't run an operation. Its text says why.
struct Unsupported : std::invalid_argument {
  using std::invalid_argument::invalid_argument;
};
inline void Require(bool condition, const char* reason) {
  if (!condition) throw Unsupported(reason);
}

// The dimensions of an image.
enum Dimension { kN, kH, kW, kC };

inline bool IsConstant(const quiren::kipu::KipuTensorDesc& tensor) {
  return tensor.role == quiren::kipu::Role::kConstant;
}

// What is known about the kernel of an operation before there are tiles: its attributes, and which
// inputs it gets. Kind::readAttributes reads the attributes from the description that the compiler
// gives.
struct Call {
  // Returns the operation's parameters, which must be of the type Params. `kinds` are the values of
  // KipuOpParams::kind that stand for this type. Throws Unsupported if the parameters have another
  // kind, or if there are none.
  template <class Params>
  const Params& Get(std::initializer_list<uint32_t> kinds) const {
    const quiren::kipu::KipuOpParams* params = description.parameters.get();
    Require(params && std::ranges::count(kinds, params->kind) > 0, "its parameters are missing");
    return static_cast<const Params&>(*params);
  }
  // Returns the elements of a constant input, which must be 32-bit integers.
  std::vector<int32_t> GetIntegers(size_t input) const;
  kernels::Shape GetShape(size_t input) const;

  const quiren::kipu::KipuOpDesc& description;
  kernels::Operation operation;
  // The indices of the inputs that the kernel gets, in its order. All others only hold parameters.
  std::vector<size_t> kernelInputs = {};
  // Whether 8-bit elements are plain numbers, without scale and zero point.
  bool ignoresQuantisation = false;
};

// How an operation can be cut into tiles, that is, into parts that are computed one after the
// other.
enum class Cut {
  kNever,
  kElements,  // each element of the result needs one element of each input, as in an addition
  kWindow,    // each element needs a window of the first input, as in a convolution
};

// Describes a kind of operation: how the compiler names it, and which kernel computes it.
struct Kind {
  int32_t type;      // a quiren::kipu::op::Type
  const char* name;  // empty unless `type` is kNamed
  kernels::Op op;
  Cut cut;
  // The kernel gets the first inputs, at most this number, unless `readAttributes` chooses others.
  // The remaining inputs are parameters.
  size_t dataInputs;
  void (*readAttributes)(Call&) = [](Call&) {};
};
inline constexpr size_t kAllInputs = ~size_t{0};

// Returns all operations of this library. Each library has its own version of this function.
std::span<const Kind> GetKinds();

// The largest extent, stride or padding of a window, except for the window of a global pool.
inline constexpr uint32_t kMaxWindow = 0xFFFF;

// Makes the operation limit its result as the fused activation does. Throws Unsupported for tanh,
// which isn't a limit.
void SetActivation(Call& call, quiren::kipu::FusedActivation activation);

kernels::Shape ToShape(const quiren::kipu::Shape& extents);
kernels::Type ToType(quiren::kipu::DataType type);

}  // namespace quiren::host::kipu
