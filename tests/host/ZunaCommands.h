// Makes commands for the simulator of ZUNA 1.5 to 2.1 from the values of their fields.
#pragma once

#include "host/zuna/Stages.h"
#include "tests/host/SimulatorTest.h"
#include "tests/host/ZunaTensor.h"

namespace quiren::host::zuna {

// A field of a command, and its value: a number or an enumerator.
struct FieldValue {
  Field field;
  int64_t value;

  template <class Value>
  FieldValue(Field field, Value value) : field(field), value(static_cast<int64_t>(value)) {}
};
using Fields = std::vector<FieldValue>;

// Sets the given fields of a command, and leaves the others as they are.
inline void Set(zuna1::CommandRecord& record, const Fields& fields) {
  for (const auto& [field, value] : fields) {
    EXPECT_TRUE(record.Set(field, value)) << zuna1::InfoOf(field).name;
  }
}

// Returns a command in which all other fields are 0.
inline zuna1::CommandRecord MakeRecord(const Fields& fields) {
  zuna1::CommandRecord record;
  Set(record, fields);
  return record;
}

}  // namespace quiren::host::zuna
