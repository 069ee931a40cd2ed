#pragma once

#include <fmt/core.h>

#include <cstring>
#include <span>
#include <stdexcept>
#include <vector>

#include "host/soc/Soc.h"
#include "host/zuna/TensorMemory.h"

namespace quiren::host::zuna {

using zuna1::Field;

// Thrown by Command::Refuse if a command asks for something impossible, or for something that the
// simulator doesn't support. The text names the field and its value.
class CommandError : public std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Gives the stages access to one command: its fields, and the memory at the addresses in them.
class Command {
 public:
  Command(const zuna1::CommandRecord& record, const soc::Memory& memory)
      : record_(record), memory_(memory) {}

  // Returns the number in a field.
  int64_t operator[](Field field) const { return record_.Get(field); }
  template <class Enum>
  Enum As(Field field) const {
    return static_cast<Enum>(record_.Get(field));
  }
  // Returns the type of a tensor that two fields describe.
  Type GetType(Field dataClass, Field isSigned) const {
    return {As<zuna1::DataClass>(dataClass), (*this)[isSigned] != 0};
  }

  // Throws a CommandError that names `field`, its value, and the reason `why`.
  [[noreturn]] void Refuse(Field field, std::string_view why) const {
    throw CommandError(
        fmt::format("{} is {:#x}: {}", zuna1::InfoOf(field).name, (*this)[field], why));
  }

  // Returns the `size` bytes that begin `offset` bytes behind the address in the field `address`.
  // Refuses the field unless all of them are in one block of memory.
  uint8_t* GetBytes(Field address, int64_t offset, uint64_t size) const {
    const int64_t first = (*this)[address] + offset;
    const bool isAddress = first >= 0 && first <= int64_t{UINT32_MAX};
    uint8_t* bytes = isAddress ? memory_.At(first, size) : nullptr;
    if (!bytes) Refuse(address, fmt::format("no {} bytes at offset {}", size, offset));
    return bytes;
  }

  // The address in a field, in the form that TensorMemory takes.
  class FieldAddress : public Address {
   public:
    FieldAddress(const Command& command, Field field) : command_(command), field_(field) {}
    uint8_t* GetBytes(int64_t offset, uint64_t size) const override {
      return command_.GetBytes(field_, offset, size);
    }
    [[noreturn]] void Refuse(std::string_view why) const override { command_.Refuse(field_, why); }

   private:
    const Command& command_;
    Field field_;
  };
  FieldAddress At(Field address) const { return {*this, address}; }

  // Reads `count` elements of the table whose address is in the field `address`, leaving out the
  // first `skipped` elements. The table needs no alignment.
  template <class T>
  std::vector<T> ReadTable(Field address, uint64_t count, uint64_t skipped = 0) const {
    const uint8_t* bytes = GetBytes(address, skipped * sizeof(T), count * sizeof(T));
    std::vector<T> table(count);
    if (count != 0) std::memcpy(table.data(), bytes, count * sizeof(T));
    return table;
  }

  bool Convolves() const {
    return As<zuna1::ConvolutionSource>(Field::convolutionSource) !=
           zuna1::ConvolutionSource::kNone;
  }
  bool IsDepthwise() const {
    const auto convolution = As<zuna1::Convolution>(Field::convolution);
    return convolution == zuna1::Convolution::kDepthwise ||
           convolution == zuna1::Convolution::kDepthMultiplied;
  }
  // Returns how many entries to leave out at the beginning of a table for PReLU, or for functions
  // such as kAddTable. These tables have an entry for each channel. If the command doesn't
  // convolve, they begin with entries for the channels that it skips when it reads its input. For
  // example, this returns 2 if such a command skips the first 2 of 8 channels.
  uint64_t CountSkippedEntries() const {
    return Convolves() ? 0 : (*this)[Field::inputSkipChannels];
  }

 private:
  const zuna1::CommandRecord& record_;
  const soc::Memory& memory_;
};

}  // namespace quiren::host::zuna
