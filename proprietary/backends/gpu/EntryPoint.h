#pragma once

#include <type_traits>

#include "common/DynamicLibrary.h"

namespace quiren::gpu {

// A function of a dynamic library. If the library doesn't have it, a call does nothing and returns
// `missing`, or nullptr if the function returns a pointer.
template <typename Signature, int missing>
class EntryPoint;

template <typename Result, typename... Arguments, int missing>
class EntryPoint<Result(Arguments...), missing> {
 public:
  EntryPoint(const util::DynamicLibrary& library, const char* name)
      : function_(reinterpret_cast<Result (*)(Arguments...)>(library.GetSymbol(name, false))) {}

  Result operator()(Arguments... arguments) const {
    if (function_) return function_(arguments...);
    if constexpr (std::is_integral_v<Result>) return missing;
    return Result();
  }

 private:
  Result (*function_)(Arguments...);
};

// Loads `first`, or `second` if that fails. If neither can be loaded, logs a warning and returns an
// empty library.
util::DynamicLibrary OpenEither(const char* first, const char* second);

}  // namespace quiren::gpu
