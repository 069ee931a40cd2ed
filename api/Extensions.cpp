#include "api/Extensions.h"

#include "quiren/quiren.h"

namespace quiren {
namespace {

// The operation is whatever its last operand names.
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
