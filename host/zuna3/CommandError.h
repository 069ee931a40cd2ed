#pragma once

#include <fmt/core.h>

#include <stdexcept>
#include <string_view>

#include "quiren/proprietary/zuna3/Commands.h"

namespace quiren::host::zuna3 {

using namespace quiren::zuna3;

// Thrown when a stream asks for something impossible, or for something that the simulator doesn't
// support.
class CommandError : public std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Throws a CommandError that names the field, its command, its value, and the reason `why`.
template <class Field>
[[noreturn]] void Refuse(Field field, int64_t value, std::string_view why) {
  throw CommandError(fmt::format("{} {} is {:#x}: {}", InfoOf(CommandOf(field)).name,
                                 InfoOf(field).name, value, why));
}

}  // namespace quiren::host::zuna3
