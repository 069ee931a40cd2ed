// How the libraries of operations describe the kinds of operations that they have.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <span>
#include <stdexcept>

#include "host/kernels/Kernels.h"
#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::host::kipu {

// Thrown with the reason why the KIPU can't run an operation.
struct Unsupported : std::invalid_argument {
  using std::invalid_argument::invalid_argument;
};
inline void Require(bool condition, const char* reason) {
  if (!condition) throw Unsupported(reason);
}

// The dimensions of an image.
enum Dimension { kN, kH, kW, kC };

// What the kernel of an operation needs to know, the same for all tiles: its attributes, and which
// inputs it gets. Kind::readAttributes completes it from the compiler's description.
struct Call {
  // Returns the parameters. `kinds` are the values that KipuOpParams::kind may have.
  template <class Params>
  const Params& Get(std::initializer_list<uint32_t> kinds) const {
    const quiren::kipu::KipuOpParams* params = description.parameters.get();
    Require(params && std::ranges::count(kinds, params->kind) > 0, "its parameters are missing");
    return static_cast<const Params&>(*params);
  }
  // Returns the elements of a constant input.
  std::vector<int32_t> GetIntegers(size_t input) const;
  kernels::Shape GetShape(size_t input) const;

  const quiren::kipu::KipuOpDesc& description;
  kernels::Operation operation;
  // The inputs that the kernel gets, in its order. The others only hold parameters.
  std::vector<size_t> kernelInputs = {};
  // Whether 8-bit elements are plain numbers, without scale and zero point.
  bool ignoresQuantisation = false;
};

// How an operation can be cut into tiles.
enum class Cut {
  kNever,
  kElements,  // an element of the result only needs the elements at its own position
  kWindow,    // it needs the elements of the first input in a window around its position
};

// A kind of operation.
struct Kind {
  int32_t type;      // a quiren::kipu::op::Type
  const char* name;  // empty unless `type` is kNamed
  kernels::Op op;
  Cut cut;
  size_t dataInputs;  // the kernel gets up to this many of the first inputs; parameters follow them
  void (*readAttributes)(Call&) = [](Call&) {};
};
inline constexpr size_t kAllInputs = ~size_t{0};

// Returns the kinds of this library. Each library has a table of its own.
std::span<const Kind> GetKinds();

// The largest extent, stride or padding of a window.
inline constexpr uint32_t kMaxWindow = 0xFFFF;

// Sets the bounds of the results that make up a fused activation. Throws for tanh, which has none.
void SetActivation(Call& call, quiren::kipu::FusedActivation activation);

kernels::Shape ToShape(const quiren::kipu::Shape& extents);
kernels::Type ToType(quiren::kipu::DataType type);

}  // namespace quiren::host::kipu
