/*
 * Builds descriptions of tensors and operations, fills them with repeatable random data, and
 * computes reference results with the plain kernels. Tensors from Tensor and Constant go into
 * Describe, and MakeInputs then makes data for the inputs that aren't constant. Compute takes that
 * data in the same order, combines it with the constants and runs the kernel. ExpectNear compares
 * two results within a tolerance that depends on the type. The random generator and the store
 * behind Constant last for the whole process, so calls share them.
 */
#include "tests/host/kipu/Descriptions.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <random>

#include "qir/Float16.h"

namespace quiren::host::kipu {

using namespace quiren::kipu;

namespace {

// Returns the tensor in the form that the plain kernels need.
kernels::Tensor ToTensor(const KipuTensorDesc& tensor, Bytes& data) {
  static const std::map<DataType, kernels::Type> kTypes = {
      {DataType::kUInt8, kernels::Type::kUInt8},     {DataType::kInt8, kernels::Type::kInt8},
      {DataType::kInt32, kernels::Type::kInt32},     {DataType::kInt16, kernels::Type::kInt16},
      {DataType::kFloat32, kernels::Type::kFloat32}, {DataType::kFloat16, kernels::Type::kFloat16},
      {DataType::kBoolean, kernels::Type::kBool}};
  // The result points into `data`, which must outlive it. A type without an entry in the table
  // makes at() throw std::out_of_range.
  kernels::Tensor result = {kTypes.at(tensor.type),
                            {},
                            data.data(),
                            tensor.quantisation.scales[0],
                            tensor.quantisation.zeroPoints[0]};
  // Per-channel tensors pass on all their scales, but still only the first zero point.
  if (tensor.quantisation.perChannel) result.scales = tensor.quantisation.scales;
  for (const int32_t extent : tensor.dimensions) result.shape.Append(extent);
  return result;
}

}  // namespace

Bytes MakeData(const KipuTensorDesc& tensor) {
  static std::mt19937 random(1);
  // Starting at 1 gives a tensor without dimensions one element. An extent of 0 gives empty data.
  size_t count = 1;
  for (const int32_t extent : tensor.dimensions) count *= extent;
  Bytes bytes(count * GetElementSize(tensor.type));
  for (size_t i = 0; i < count; ++i) {
    // Drawn for integers too, although they don't use it. Moving it into the floating-point
    // branches would change the data that later calls get.
    const float value = std::uniform_real_distribution<float>(-2, 2)(random);
    if (tensor.type == DataType::kFloat32) {
      std::memcpy(&bytes[4 * i], &value, 4);
    } else if (tensor.type == DataType::kFloat16) {
      const uint16_t half = Float16::FromFloat(value);
      std::memcpy(&bytes[2 * i], &half, 2);
    } else if (tensor.type == DataType::kInt32) {
      const int32_t number = static_cast<int32_t>(random() % 5);
      std::memcpy(&bytes[4 * i], &number, 4);
    } else {
      // The copy takes the first one or two bytes of this number, so element sizes here must not
      // exceed 2. On a little-endian host, 200 is stored as the byte 0xC8, which Int8 reads as
      // -56, while Int16 keeps 200.
      const auto number =
          static_cast<uint16_t>(random() % (tensor.type == DataType::kBoolean ? 2 : 256));
      std::memcpy(&bytes[i * GetElementSize(tensor.type)], &number, GetElementSize(tensor.type));
    }
  }
  return bytes;
}

KipuTensorDesc Tensor(DataType type, const Shape& extents, float scale, int32_t zero) {
  KipuTensorDesc tensor;
  tensor.dimensions = extents;
  tensor.type = type;
  // Both lists need an entry even for floating-point tensors, because ToTensor reads element 0 of
  // each.
  tensor.quantisation = {false, {scale}, {zero}};
  return tensor;
}
KipuTensorDesc Constant(KipuTensorDesc tensor, const Bytes& data) {
  static std::deque<Bytes> kept;  // descriptions only point to their data
  tensor.role = Role::kConstant;
  tensor.data = kept.emplace_back(data).data();
  tensor.size = data.size();
  return tensor;
}
KipuTensorDesc Constant(const KipuTensorDesc& tensor) { return Constant(tensor, MakeData(tensor)); }
KipuTensorDesc Integers(const std::vector<int32_t>& values) {
  return Constant(Tensor(DataType::kInt32, {static_cast<int32_t>(values.size())}), ToBytes(values));
}

KipuOpDesc Describe(int32_t type, std::vector<KipuTensorDesc> inputs,
                    std::vector<KipuTensorDesc> outputs,
                    std::shared_ptr<const KipuOpParams> params) {
  KipuOpDesc description;
  description.type = type;
  description.inputs = std::move(inputs);
  description.outputs = std::move(outputs);
  description.parameters = std::move(params);
  return description;
}

std::vector<Bytes> MakeInputs(const KipuOpDesc& description) {
  std::vector<Bytes> inputs;
  for (const KipuTensorDesc& tensor : description.inputs) {
    if (tensor.role != Role::kConstant) inputs.push_back(MakeData(tensor));
  }
  return inputs;
}

std::vector<Bytes> Compute(const KipuOpDesc& description, const kernels::Operation& operation,
                           const std::vector<size_t>& operands, std::vector<Bytes> inputs) {
  // `memory` points to these elements, and a deque leaves them in place as it grows. A vector
  // could move them and leave the pointers dangling.
  std::deque<Bytes> constants;
  // Find the data of each input of the description: its constant, or the next entry of `inputs`.
  std::vector<Bytes*> memory;
  size_t next = 0;
  for (const KipuTensorDesc& tensor : description.inputs) {
    // MakeInputs goes by the role, but this goes by the pointer, so a tensor must have data
    // exactly when its role is kConstant. Otherwise `next` gets out of step. Too few entries in
    // `inputs` make at() throw.
    const auto* bytes = static_cast<const uint8_t*>(tensor.data);
    memory.push_back(bytes ? &constants.emplace_back(bytes, bytes + tensor.size)
                           : &inputs.at(next++));
  }

  // The kernel's operands, followed by its results.
  std::vector<kernels::Tensor> tensors;
  for (const size_t i : operands) tensors.push_back(ToTensor(description.inputs[i], *memory[i]));
  std::vector<Bytes> outputs;
  // MakeData gives each result its size. It also advances the shared generator, so a call to
  // Compute changes the random data made after it.
  for (const KipuTensorDesc& tensor : description.outputs) outputs.push_back(MakeData(tensor));
  for (size_t i = 0; i < outputs.size(); ++i) {
    tensors.push_back(ToTensor(description.outputs[i], outputs[i]));
  }
  std::vector<const kernels::Tensor*> pointers;
  // Needs its own loop after `tensors` is complete, since push_back can move the earlier tensors.
  for (const kernels::Tensor& tensor : tensors) pointers.push_back(&tensor);

  const kernels::Operands all(pointers);
  // With two operands and one result, the first two pointers are the inputs and the third is the
  // output.
  const kernels::Operands kernelInputs = all.first(operands.size()),
                          kernelOutputs = all.subspan(operands.size());
  const char* problem = kernels::Check(operation, kernelInputs, kernelOutputs);
  if (problem) throw std::invalid_argument(problem);
  kernels::Compute(operation, kernelInputs, kernelOutputs);
  return outputs;
}

// A failed ASSERT ends only this function, at the first difference, and the calling test goes on.
void ExpectNear(const KipuTensorDesc& tensor, const Bytes& actual, const Bytes& expected) {
  ASSERT_EQ(actual.size(), expected.size());
  const size_t size = GetElementSize(tensor.type);
  // Returns the floating-point number that begins at byte `i`.
  const auto read = [&](const Bytes& bytes, size_t i) {
    float number = 0;
    uint16_t half;
    if (tensor.type == DataType::kFloat32) {
      std::memcpy(&number, &bytes[i], sizeof number);
    } else {
      std::memcpy(&half, &bytes[i], sizeof half);
      number = Float16::ToFloat(half);
    }
    return number;
  };
  const double tolerance = tensor.type == DataType::kFloat32 ? 1e-4 : 1e-3;
  for (size_t i = 0; i < actual.size(); i += size) {
    if (tensor.type == DataType::kFloat32 || tensor.type == DataType::kFloat16) {
      const float wanted = read(expected, i);
      // The margin is absolute near zero and grows with the value: for Float32 it is 1e-4 at 0 and
      // 4e-4 at 3.
      ASSERT_NEAR(read(actual, i), wanted, tolerance * (1 + std::abs(wanted)))
          << "element " << i / size;
    } else if (tensor.type == DataType::kUInt8) {
      ASSERT_NEAR(actual[i], expected[i], 1) << "element " << i;
    } else if (tensor.type == DataType::kInt8) {
      // The casts matter around zero: bytes 0xFF and 0x00 are -1 and 0, which differ by 1, but as
      // unsigned numbers they would differ by 255.
      ASSERT_NEAR(int8_t(actual[i]), int8_t(expected[i]), 1) << "element " << i;
    } else {
      ASSERT_EQ(Bytes(&actual[i], &actual[i] + size), Bytes(&expected[i], &expected[i] + size));
    }
  }
}

}  // namespace quiren::host::kipu
