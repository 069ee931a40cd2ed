// Makes tensors for the simulators of ZUNA. Their values are the stored numbers: integers, or
// those of half precision.
#pragma once

#include <gtest/gtest.h>

#include "host/zuna/Tensor.h"

namespace quiren::host::zuna {

inline constexpr Type kInt8 = {zuna1::DataClass::kSymmetric8, /*isSigned=*/true};
inline constexpr Type kUInt8 = {zuna1::DataClass::kAsymmetric8, /*isSigned=*/false};
inline constexpr Type kInt16 = {zuna1::DataClass::k16, /*isSigned=*/true};
inline constexpr Type kHalf = {zuna1::DataClass::kHalf, /*isSigned=*/true};

// Returns a tensor with these values, which are in the order batch, row, column, channel.
inline Tensor MakeTensor(Type type, const Extents& extents, std::vector<float> values) {
  Tensor tensor(type, extents);
  EXPECT_EQ(tensor.values.size(), values.size());
  tensor.values = std::move(values);
  return tensor;
}

}  // namespace quiren::host::zuna
