#pragma once

#include <optional>

#include "quiren/proprietary/neon/NeonDriver.h"

namespace quiren::neon {

// The entry points of the library that holds the kernels, by their names without "Neon".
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

struct NeonDriverLibrary {
  // Nothing when there is no such file, or it lacks one of the entry points.
  static std::optional<NeonDriverLibrary> Load(const char* path);

#define X(name) decltype(&::Neon##name) name = nullptr;
  QUIREN_NEON_ENTRY_POINTS(X)
#undef X
};

// The platform's library, which is looked for once. Null when this machine has none.
const NeonDriverLibrary* GetNeonDriverLibrary();

}  // namespace quiren::neon
