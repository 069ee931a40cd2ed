#pragma once

#include <cstring>
#include <map>

#include "host/zuna3/Fields.h"

namespace quiren::host::zuna3 {

// The constant tables that CFLD has loaded. Those of the latest command of a kind stay.
class Tables {
 public:
  explicit Tables(const soc::Memory& memory) : memory_(memory) {}

  void Load(const Packet& packet);

  const soc::Memory& GetMemory() const { return memory_; }

  // Whether there is the table whose address is in a field of CFLD_CONV and so on.
  template <class Field>
  bool Has(Field address) const {
    return Get(address) != 0;
  }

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

  // Refuses when a command looks for the tables at another place of the chip than they were loaded
  // to.
  template <class Field, class LoadedField>
  void CheckPlace(const Packet& packet, Field field, LoadedField loaded) const {
    if (packet.Get(field) != Get(loaded)) {
      Refuse(packet, field, fmt::format("the table was loaded to {:#x}", Get(loaded)));
    }
  }

 private:
  template <class Field>
  int64_t Get(Field field) const {
    const auto found = commands_.find(CommandOf(field));
    return found == commands_.end() ? 0 : found->second.Get(field);
  }

  const soc::Memory& memory_;
  std::map<CommandId, Command> commands_;
};

}  // namespace quiren::host::zuna3
