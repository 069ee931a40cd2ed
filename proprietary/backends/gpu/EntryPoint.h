#pragma once

#include <type_traits>

#include "common/DynamicLibrary.h"

namespace quiren::gpu {

// A function of a library that may lack it. A call then does nothing and answers `missing`, or null
// where a pointer is asked for.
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

// The first of two files that can be loaded. Logs that neither can.
util::DynamicLibrary OpenEither(const char* first, const char* second);

}  // namespace quiren::gpu
