// The programs that the simulated DSP runs for custom operations, which plug-ins add.

#include <algorithm>
#include <string_view>

#include "examples/plugin/subtract_product.h"
#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"
#include "host/xrp/dsp/Tiles.h"

namespace quiren::host::xrp {

// Checks the tiles of SubtractProduct: see Tiles.h. It has three operands and a result. Each bank
// has the tiles of two of these four tensors, one behind the other.
static void CheckTiles(const SubtractProductParams& params, const Call& call) {
  const uint64_t elementSize = params.type == SUBTRACT_PRODUCT_FLOAT32 ? sizeof(float) : 1;
  LocalMemory memory(call.bankSizes);
  for (size_t bank = 0; bank < call.bankSizes.size(); ++bank) {
    memory.Place(bank, {"tile", Multiply(/*tensors*/ 2, params.tile, elementSize)});
  }
}

namespace {

// Returns the real number that a quantised element stands for.
double ToReal(int element, const SubtractProductOperand& quantisation) {
  return (1.0 * element - quantisation.zeroPoint) * quantisation.scale;
}

// Computes x - w * y for each element, for tensors with elements of type T. That is the operation
// of the sample in examples/plugin/. Integers are quantised, so they are converted to real numbers
// and back.
template <class T>
void SubtractProducts(const SubtractProductParams& params, const Call& call) {
  const uint64_t count = Count(params.count);
  const T *x = call.GetInput<T>(0, count), *w = call.GetInput<T>(1, count),
          *y = call.GetInput<T>(2, count);
  T* result = call.GetOutput<T>(0, count);
  for (uint64_t i = 0; i < count; ++i) {
    if constexpr (std::is_same_v<T, float>) {
      result[i] = x[i] - w[i] * y[i];
    } else {
      const double real = ToReal(x[i], params.x) - ToReal(w[i], params.w) * ToReal(y[i], params.y);
      const double quantised = real / params.result.scale + params.result.zeroPoint;
      result[i] = kernels::Round<T>(quantised, /*zero=*/0);  // the zero point is already added
    }
  }
}

// Executes the custom operation of the sample in examples/plugin/, x - w * y, for the type of
// elements that its record names.
void SubtractProduct(const SubtractProductParams& params, const Call& call) {
  switch (params.type) {
    case SUBTRACT_PRODUCT_FLOAT32:
      return SubtractProducts<float>(params, call);
    case SUBTRACT_PRODUCT_UINT8:
      return SubtractProducts<uint8_t>(params, call);
    case SUBTRACT_PRODUCT_INT8:
      return SubtractProducts<int8_t>(params, call);
    default:
      throw Failure(Code::kInvalidArgument, "there are no such elements");
  }
}

// Returns the number by which command records refer to the custom operation `name` of `vendor`.
constexpr uint32_t Hash(std::string_view name, std::string_view vendor) {
  uint32_t hash = 5381;
  for (std::string_view text : {name, vendor}) {
    for (char c : text) hash = hash * 33 + static_cast<uint8_t>(c);
  }
  return hash;
}
static_assert(Hash("conv", "acme") == 0x42CE99B1);

template <auto function>
void RunProgram(const Call& call) {
  RunWithParams(function, call, call.record.params + offsetof(vpu::CustomOperation, params));
}

struct Program {
  uint32_t hash;
  Function function;
};

constexpr Program kPrograms[] = {
    {Hash(SUBTRACT_PRODUCT_NAME, SUBTRACT_PRODUCT_VENDOR), RunProgram<SubtractProduct>},
};

}  // namespace

void RunCustomOperation(const Call& call) {
  const uint32_t hash = call.record.Get<vpu::CustomOperation>().hash;
  const auto program = std::ranges::find(kPrograms, hash, &Program::hash);
  Require(program != std::end(kPrograms), "there is no program for it", Code::kNoVariant);
  program->function(call);
}

}  // namespace quiren::host::xrp
