#include "api/Extensions.h"

#include "quiren/quiren.h"

namespace quiren {
namespace {

// The general-operation extension has one type of operation, whose last input is a text that names
// the operation, and one type of operand, for this text.
constexpr uint16_t kNamedOperation[] = {0};
constexpr uint16_t kNameOperand[] = {256};
constexpr Extension kExtensions[] = {
    {QUIREN_GENERAL_OPERATION_EXTENSION, kNamedOperation, kNameOperand},
};

}  // namespace

const Extension* FindExtension(std::string_view name) {
  for (const Extension& extension : kExtensions) {
    if (extension.name == name) return &extension;
  }
  return nullptr;
}

}  // namespace quiren
