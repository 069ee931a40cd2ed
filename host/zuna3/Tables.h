#pragma once

#include <cstring>
#include <map>

#include "host/zuna3/Fields.h"

namespace quiren::host::zuna3 {

// The tables of constants, such as biases, that the engine CFLD has loaded for the other engines.
// A command's tables stay loaded until the next command with the same CommandId, even if that one
// has fewer tables.
class Tables {
 public:
  explicit Tables(const soc::Memory& memory) : memory_(memory) {}

  // Executes a packet for CFLD.
  void Load(const Packet& packet);

  const soc::Memory& GetMemory() const { return memory_; }

  // Returns whether a table is loaded. It is identified by the field that holds its address, such
  // as CFLD_CONV::add_const_addr.
  template <class Field>
  bool Has(Field address) const {
    return Get(address) != 0;
  }

  // Returns `count` elements of a table, leaving out the first `skipped` elements.
  template <class T, class Field>
  std::vector<T> Read(Field address, uint64_t count, uint64_t skipped = 0) const {
    const int64_t value = Get(address);
    if (value == 0) Refuse(address, value, "there is no such table");
    const uint8_t* bytes =
        FieldAddress(memory_, address, value).GetBytes(skipped * sizeof(T), count * sizeof(T));
    std::vector<T> table(count);
    std::memcpy(table.data(), bytes, count * sizeof(T));
    return table;
  }

  // Checks that an engine looks for a table where CFLD has put it on the chip. `packet` is for this
  // engine, and its field `field` says where the engine looks. The field `loaded` of CFLD's command
  // says where CFLD has put the table. Throws CommandError if the two fields differ.
  template <class Field, class LoadedField>
  void CheckPlaceOnChip(const Packet& packet, Field field, LoadedField loaded) const {
    if (packet.Get(field) != Get(loaded)) {
      Refuse(packet, field, fmt::format("the table was loaded to {:#x}", Get(loaded)));
    }
  }

 private:
  // Returns the value of a field in the latest command for CFLD that has this field, or 0 if there
  // was none.
  template <class Field>
  int64_t Get(Field field) const {
    const auto found = commands_.find(CommandOf(field));
    return found == commands_.end() ? 0 : found->second.Get(field);
  }

  const soc::Memory& memory_;
  std::map<CommandId, Command> commands_;
};

}  // namespace quiren::host::zuna3
