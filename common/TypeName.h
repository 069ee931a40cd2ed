#pragma once

#include <string_view>

namespace quiren::util {

// Characters that live as long as the program.
using StaticString = std::string_view;

// The qualified name of a type, for instance "quiren::platforms::qvm::QVMDevice". It is cut out of
// the compiler's text for this function, "... [with Typename = <name>; ...]" or
// "... [Typename = <name>]", so that types need no virtual function for it. The library holds the
// whole text, which `auto` keeps short.
template <typename Typename>
constexpr auto GetTypeName() {
  constexpr std::string_view kBefore = "Typename = ";
  constexpr std::string_view signature = __PRETTY_FUNCTION__;
  constexpr size_t begin = signature.find(kBefore) + kBefore.size();
  return signature.substr(begin, signature.find_first_of(";]", begin) - begin);
}

// The name of a class alone, without its template's arguments: "QVMDevice".
template <typename Typename>
constexpr StaticString GetClassName() {
  constexpr StaticString name = GetTypeName<Typename>();
  constexpr StaticString plain = name.substr(0, name.find('<'));
  return plain.substr(plain.rfind(':') + 1);
}

}  // namespace quiren::util
