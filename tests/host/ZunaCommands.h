#pragma once

#include "host/zuna/Stages.h"
#include "tests/host/EngineTest.h"
#include "tests/host/ZunaTensor.h"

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

}  // namespace quiren::host::zuna
