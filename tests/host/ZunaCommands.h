#pragma once

#include <gmock/gmock.h>

#include <cstring>

#include "host/soc/Soc.h"
#include "host/zuna/Stages.h"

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

// What commands read and write; goes with the test.
class ZunaTest : public testing::Test {
 protected:
  ~ZunaTest() override {
    for (const soc::Block& block : blocks_) soc::Release(block.host);
  }

  soc::Block Allocate(size_t size) { return blocks_.emplace_back(soc::Allocate(size)); }

  template <class T>
  uint32_t Put(const std::vector<T>& values) {
    const soc::Block block = Allocate(values.size() * sizeof(T));
    std::memcpy(block.host, values.data(), block.size);
    return block.address;
  }

  soc::Memory memory;

 private:
  std::vector<soc::Block> blocks_;
};

}  // namespace quiren::host::zuna
