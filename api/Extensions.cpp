#include "api/Extensions.h"

#include "quiren/quiren.h"

namespace quiren {
namespace {

// The general-operation extension has many operations, such as "VYKEXT_CONV_3D", but a single type
// number for all of them, 0. Their last input holds a text that says which operation is meant. The
// type number of this input is 256.
constexpr uint16_t kOperationTypes[] = {0};
constexpr uint16_t kOperandTypes[] = {256};
constexpr Extension kExtensions[] = {
    {QUIREN_GENERAL_OPERATION_EXTENSION, kOperationTypes, kOperandTypes},
};

}  // namespace

const Extension* FindExtension(std::string_view name) {
  for (const Extension& extension : kExtensions) {
    if (extension.name == name) return &extension;
  }
  return nullptr;
}

}  // namespace quiren
