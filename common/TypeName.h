#pragma once

#include <string_view>

namespace quiren::util {

// Text that exists as long as the program runs.
using StaticString = std::string_view;

// Returns the qualified name of a type, for instance "quiren::platforms::qvm::QVMDevice".
//
// The name is a part of __PRETTY_FUNCTION__, the compiler's description of this function, which
// ends with "[with Typename = <name>; ...]" or "[Typename = <name>]". The whole description takes
// room in the compiled library. The return type is `auto` because that makes the description
// shorter.
template <typename Typename>
constexpr auto GetTypeName() {
  constexpr std::string_view kBefore = "Typename = ";
  constexpr std::string_view signature = __PRETTY_FUNCTION__;
  constexpr size_t begin = signature.find(kBefore) + kBefore.size();
  return signature.substr(begin, signature.find_first_of(";]", begin) - begin);
}

// Returns the name of a class without its namespaces and template arguments, such as "QVMDevice".
template <typename Typename>
constexpr StaticString GetClassName() {
  constexpr StaticString name = GetTypeName<Typename>();
  constexpr StaticString withoutArguments = name.substr(0, name.find('<'));
  return withoutArguments.substr(withoutArguments.rfind(':') + 1);
}

}  // namespace quiren::util
