#include <gtest/gtest.h>

#include "common/Log.h"
#include "common/TypeName.h"

namespace quiren::platforms::qvm {
class SomeDevice;
template <typename T, int N>
class SomeQueue;
}  // namespace quiren::platforms::qvm

namespace quiren::util {
namespace {

TEST(TypeName, HasItsNamespacesAndAClassNameHasNone) {
  EXPECT_EQ(GetTypeName<NullStream>(), "quiren::NullStream");
  EXPECT_EQ(GetTypeName<platforms::qvm::SomeDevice>(), "quiren::platforms::qvm::SomeDevice");
  EXPECT_EQ((GetTypeName<platforms::qvm::SomeQueue<int, 3>>()),
            "quiren::platforms::qvm::SomeQueue<int, 3>");
  EXPECT_EQ((GetClassName<platforms::qvm::SomeQueue<int, 3>>()), "SomeQueue");
}

}  // namespace
}  // namespace quiren::util
