// Makes descriptions of operations for the KIPU's operation libraries, as the compiler does, and
// computes the expected results with the plain kernels.
#pragma once

#include "host/kernels/Kernels.h"
#include "tests/host/kipu/OperationRun.h"

namespace quiren::host::kipu {

// Returns a tensor that isn't constant. `zero` is the zero point.
quiren::kipu::KipuTensorDesc Tensor(DataType type, const Shape& extents, float scale = 1,
                                    int32_t zero = 0);
// Return a constant tensor with a copy of `data`, or with random data.
quiren::kipu::KipuTensorDesc Constant(KipuTensorDesc tensor, const Bytes& data);
quiren::kipu::KipuTensorDesc Constant(const KipuTensorDesc& tensor);
// Returns a constant Int32 tensor with one dimension.
quiren::kipu::KipuTensorDesc Integers(const std::vector<int32_t>& values);

// Returns the parameters of an operation. `kind` is the quiren::kipu::params::Kind that belongs to
// the operation, and set(parameters) changes those that don't have their default value.
template <class Params>
std::shared_ptr<const quiren::kipu::KipuOpParams> Make(
    uint32_t kind, void (*set)(Params&) = [](Params&) {}) {
  auto params = std::make_shared<Params>(kind);
  set(*params);
  return params;
}

// Returns the description of an operation. `type` is a quiren::kipu::op::Type.
KipuOpDesc Describe(int32_t type, std::vector<KipuTensorDesc> inputs,
                    std::vector<KipuTensorDesc> outputs,
                    std::shared_ptr<const quiren::kipu::KipuOpParams> params = nullptr);

// Return random data: for one tensor, or for each input that isn't constant. All calls share one
// generator, so the data depend on earlier calls, but not on the process. Floats are between -2 and
// 2, Int32 numbers between 0 and 4, and 8-bit numbers can have any value.
Bytes MakeData(const KipuTensorDesc& tensor);
std::vector<Bytes> MakeInputs(const KipuOpDesc& description);

// Returns the results of a plain kernel, which reads the inputs of the description with the indices
// `operands`, in this order. `inputs` has the data of all inputs that aren't constant. Throws if
// the kernel doesn't support the operation.
std::vector<Bytes> Compute(const KipuOpDesc& description, const kernels::Operation& operation,
                           const std::vector<size_t>& operands, std::vector<Bytes> inputs);
// Compares results. 8-bit integers may differ by 1, and floating-point numbers by a rounding error.
// Booleans and larger integers must be equal.
void ExpectNear(const KipuTensorDesc& tensor, const Bytes& actual, const Bytes& expected);

}  // namespace quiren::host::kipu
