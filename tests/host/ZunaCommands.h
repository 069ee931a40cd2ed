#pragma once

#include "host/zuna/Stages.h"
#include "tests/host/EngineTest.h"

namespace quiren::host::zuna {

using Fields = std::vector<std::pair<Field, int64_t>>;

inline void Set(zuna1::CommandRecord& record, const Fields& fields) {
  for (const auto& [field, value] : fields) {
    EXPECT_TRUE(record.Set(field, value)) << zuna1::InfoOf(field).name;
  }
}

inline zuna1::CommandRecord MakeRecord(const Fields& fields) {
  zuna1::CommandRecord record;
  Set(record, fields);
  return record;
}

inline constexpr Type kInt8 = {zuna1::DataClass::kSymmetric8, true};
inline constexpr Type kUInt8 = {zuna1::DataClass::kAsymmetric8, false};
inline constexpr Type kInt16 = {zuna1::DataClass::k16, true};
inline constexpr Type kHalf = {zuna1::DataClass::kHalf, true};

inline Tensor MakeTensor(Type type, const Extents& extents, std::vector<float> values) {
  Tensor tensor(type, extents);
  EXPECT_EQ(tensor.values.size(), values.size());
  tensor.values = std::move(values);
  return tensor;
}

}  // namespace quiren::host::zuna
