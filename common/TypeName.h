#pragma once

#include <string_view>

namespace quiren::util {

// Characters that live as long as the program.
using StaticString = std::string_view;

// The qualified name of a type, for instance "quiren::platforms::qvm::QVMDevice". It is cut out of
// the compiler's text for this function, "... [with Typename = <name>; ...]" or
// "... [Typename = <name>]", so that types need no virtual function for it.
template <typename Typename>
constexpr StaticString GetTypeName() {
  constexpr std::string_view kBefore = "Typename = ";
  constexpr std::string_view signature = __PRETTY_FUNCTION__;
  constexpr size_t begin = signature.find(kBefore) + kBefore.size();
  return signature.substr(begin, signature.find_first_of(";]", begin) - begin);
}

}  // namespace quiren::util
