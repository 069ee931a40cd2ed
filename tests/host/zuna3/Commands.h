// Makes commands for the simulator of ZUNA 3.0. Its work is split over engines, such as CONV and
// POOL. Each engine has commands whose fields say what it should do, and a packet holds the
// commands for one engine.
#pragma once

#include <memory>

#include "host/zuna3/Stages.h"
#include "tests/host/SimulatorTest.h"
#include "tests/host/ZunaTensor.h"

namespace quiren::host::zuna3 {

// A field of any command, and its value: a number or an enumerator. For instance,
// {POOL_CFG::size_w, 3} sets the field size_w of the command POOL_CFG to 3.
struct FieldValue {
  CommandId command;
  uint8_t field;
  int64_t value;

  template <class Field, class Value>
  FieldValue(Field field, Value value)
      : command(CommandOf(field)), field(field), value(static_cast<int64_t>(value)) {}
};
using Fields = std::vector<FieldValue>;

// Returns the fields of both lists. If a field is in both, its value in `more` counts.
inline Fields operator+(Fields fields, const Fields& more) {
  fields.insert(fields.end(), more.begin(), more.end());
  return fields;
}

// A packet with the commands that have these fields, in the order in which the fields name them.
// All other fields are 0.
class Commands {
 public:
  explicit Commands(const Fields& fields) {
    for (const FieldValue& field : fields) {
      const CommandInfo& info = InfoOf(field.command);
      auto found = std::ranges::find(words_, &info, &Words::first);
      if (found == words_.end()) {
        found = words_.insert(found, {&info, std::vector<uint32_t>(info.words)});
        found->second[0] = info.opcode;
      }
      EXPECT_TRUE(info.fields[field.field].Write(found->second.data(), field.value))
          << info.fields[field.field].name;
    }
    for (const auto& [info, words] : words_) packet_.commands.push_back({info, words.data()});
  }
  Commands(const Commands&) = delete;

  // For functions that simulate a single engine.
  operator const Packet&() const { return packet_; }  // NOLINT: that's what it is for

  // Appends the packet to a stream, with a header. `position` is its number in its batch.
  void Append(std::vector<uint32_t>& stream, uint32_t position) const {
    const size_t header = stream.size();
    stream.push_back(0);
    for (const auto& [info, words] : words_) {
      stream.insert(stream.end(), words.begin(), words.end());
    }
    stream[header] = PacketHeader{static_cast<uint32_t>(stream.size() - header - 1),
                                  words_.front().first->engine, position}
                         .Encode();
  }

 private:
  using Words = std::pair<const CommandInfo*, std::vector<uint32_t>>;
  std::vector<Words> words_;
  Packet packet_ = {};
};

// Base class for tests of a single engine. Some engines read tables, which a command of the CFLD
// engine loads.
class StageTest : public SimulatorTest {
 protected:
  // Executes a packet for CFLD with these fields. Engines that get `tables` then find the tables.
  void LoadTables(const Fields& fields) {
    tables.Load(*loaded_.emplace_back(std::make_unique<Commands>(fields)));
  }

  Tables tables{memory};

 private:
  std::vector<std::unique_ptr<Commands>> loaded_;  // `tables` refers to these
};

using zuna::kHalf;
using zuna::kInt16;
using zuna::kInt8;
using zuna::kUInt8;
using zuna::MakeTensor;  // MakeTensor(type, {batches, rows, columns, channels}, values)

// Returns a device address in units of 16 bytes, as fields hold it.
constexpr int64_t InUnits(uint32_t address) { return address / 16; }

}  // namespace quiren::host::zuna3
