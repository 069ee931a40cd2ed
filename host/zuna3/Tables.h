#pragma once

#include <cstring>
#include <map>

#include "host/zuna3/Fields.h"

namespace quiren::host::zuna3 {

// The tables of constants, such as biases, that the engine CFLD has loaded. A command for CFLD
// replaces the tables of earlier commands with the same CommandId.
class Tables {
 public:
  explicit Tables(const soc::Memory& memory) : memory_(memory) {}

  // Executes a packet for CFLD.
  void Load(const Packet& packet);

  const soc::Memory& GetMemory() const { return memory_; }

  // Returns whether the table is loaded whose address is in the field `address`, such as
  // CFLD_CONV::add_const_addr.
  template <class Field>
  bool Has(Field address) const {
    return Get(address) != 0;
  }

  // Returns `count` elements of that table, leaving out the first `skipped` elements.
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

  // Refuses the field `field`, which says where on the chip an engine looks for a table, unless
  // that is where the table was loaded to, as the field `loaded` of CFLD's command says.
  template <class Field, class LoadedField>
  void CheckPlace(const Packet& packet, Field field, LoadedField loaded) const {
    if (packet.Get(field) != Get(loaded)) {
      Refuse(packet, field, fmt::format("the table was loaded to {:#x}", Get(loaded)));
    }
  }

 private:
  // Returns the value of a field of CFLD's latest command that has it, or 0.
  template <class Field>
  int64_t Get(Field field) const {
    const auto found = commands_.find(CommandOf(field));
    return found == commands_.end() ? 0 : found->second.Get(field);
  }

  const soc::Memory& memory_;
  std::map<CommandId, Command> commands_;
};

}  // namespace quiren::host::zuna3
