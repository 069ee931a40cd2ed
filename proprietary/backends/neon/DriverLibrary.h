#pragma once

#include <optional>

#include "quiren/proprietary/neon/NeonDriver.h"

namespace quiren::neon {

// The functions that the driver library exports, without the prefix "Neon" of their names.
#define QUIREN_NEON_ENTRY_POINTS(X) \
  X(DriverCreate)                   \
  X(DriverDelete)                   \
  X(PrepareModel)                   \
  X(IsUidPrepareModelExist)         \
  X(ExecuteUidPrepareModel)         \
  X(SetModelIOBuffer)               \
  X(IsSupport)                      \
  X(ValidateCompatibility)          \
  X(SetProfiler)

// The functions of the loaded driver library, which holds the kernels. NeonDriver.h describes them.
struct NeonDriverLibrary {
  // Returns std::nullopt if the library can't be loaded, or lacks one of the functions.
  static std::optional<NeonDriverLibrary> Load(const char* path);

#define X(name) decltype(&::Neon##name) name = nullptr;
  QUIREN_NEON_ENTRY_POINTS(X)
#undef X
};

// Returns the driver library of this machine, or nullptr if it can't be loaded or lacks a function.
// Loads it at the first call.
const NeonDriverLibrary* GetNeonDriverLibrary();

}  // namespace quiren::neon
