// What the libraries of operations say about each kind that they have.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <span>
#include <stdexcept>

#include "host/kernels/Kernels.h"
#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::host::kipu {

// What keeps an operation off the KIPU.
struct Unsupported : std::invalid_argument {
  using std::invalid_argument::invalid_argument;
};
inline void Require(bool condition, const char* reason) {
  if (!condition) throw Unsupported(reason);
}

// The call of a kernel, while a kind reads its attributes out of a description.
struct Call {
  // The parameters, which are of one of these kinds.
  template <class Params>
  const Params& Get(std::initializer_list<uint32_t> kinds) const {
    const quiren::kipu::KipuOpParams* params = description.parameters.get();
    Require(params && std::ranges::count(kinds, params->kind) > 0, "its parameters are missing");
    return static_cast<const Params&>(*params);
  }
  // The numbers of a constant.
  std::vector<int32_t> GetIntegers(size_t input) const;
  kernels::Shape GetShape(size_t input) const;

  const quiren::kipu::KipuOpDesc& description;
  kernels::Operation operation;
  std::vector<size_t> data = {};     // the inputs that the kernel reads
  bool ignoresQuantisation = false;  // bytes are numbers
};

enum class Cut {
  kNever,
  kElements,  // each result needs the elements at its own place
  kWindow,    // those of the first input around it
};

struct Kind {
  int32_t type;
  const char* name;  // of quiren::kipu::op::kNamed
  kernels::Op op;
  Cut cut;
  size_t data;  // how many inputs are data, at most; parameters follow them
  void (*describe)(Call&) = [](Call&) {};
};
inline constexpr size_t kAll = ~size_t{0};

// Each library has a table of its own.
std::span<const Kind> GetKinds();

// What a window, its steps or its border may measure.
inline constexpr uint32_t kMostOfWindows = 0xFFFF;

// Sets the bounds that stand for an activation; tanh has none.
void SetActivation(Call& call, quiren::kipu::FusedActivation activation);

kernels::Shape ToShape(const quiren::kipu::Shape& extents);
kernels::Type ToType(quiren::kipu::DataType type);

}  // namespace quiren::host::kipu
