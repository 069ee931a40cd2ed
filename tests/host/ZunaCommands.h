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

// Fills in how the accelerator should do the work of a command: it computes the whole result as a
// single tile. Each stage has a bank of the share buffer, from number `bank` on.
inline void SetSchedule(zuna1::CommandRecord& record, int64_t bank = 0) {
  using enum zuna1::Field;
  const auto copy = [&](Field from, Field to) { Set(record, {{to, record.Get(from)}}); };
  Set(record, {{tilesX, 1}, {tilesY, 1}, {tilesC, 1}});
  copy(inputBatches, tilesN);
  copy(inputBatches, tiles);
  copy(inputColumns, inputTileWidth);
  copy(inputRows, inputTileHeight);
  copy(inputColumns, computedTileWidth);
  copy(inputRows, computedTileHeight);
  copy(inputChannels, computedTileChannels);
  copy(outputColumns, outputTileWidth);
  copy(outputRows, outputTileHeight);
  copy(outputChannels, outputTileChannels);
  copy(endsGroup, stores);

  // All blocks have the shape 0: a width of 8, and 16 channels.
  Set(record, {{packWidth, 8}, {packChannels, 3}});
  // The input and the filter of a convolution. The second command of a group uses the other fields.
  Set(record, {{inputPage, 0}, {filterPage, 32}, {inputPage2, 64}, {filterPage2, 96}});

  // Each stage reads the bank to which the one before has written.
  const auto setBanks = [&](Field first, Field last) {
    Set(record, {{first, bank}, {last, bank}});
  };
  setBanks(loadBankFirst, loadBankLast);
  setBanks(convolutionBankFirst, convolutionBankLast);
  const auto passOn = [&](Field inputFirst, Field inputLast, Field resultFirst, Field resultLast) {
    setBanks(inputFirst, inputLast);
    ++bank;
    setBanks(resultFirst, resultLast);
  };
  const auto pool = [&] {
    passOn(poolInputBankFirst, poolInputBankLast, poolResultBankFirst, poolResultBankLast);
  };
  const bool pools = record.Get(poolFunction);
  if (pools && record.Get(poolsFirst)) pool();
  if (record.Get(function) || record.Get(activation)) {
    passOn(functionInputBankFirst, functionInputBankLast, functionResultBankFirst,
           functionResultBankLast);
  }
  if (pools && !record.Get(poolsFirst)) pool();
  setBanks(storeBankFirst, storeBankLast);
  setBanks(convolutionLoadBankFirst, convolutionLoadBankLast);
}

}  // namespace quiren::host::zuna
