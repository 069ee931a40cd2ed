#include <gmock/gmock.h>

#include "common/DynamicLibrary.h"
#include "host/platform/LogRecords.h"

namespace quiren::util {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(DynamicLibrary, LogsAMissingLibraryOrSymbolOnlyIfItIsRequired) {
  host::TakeLogTexts();
  EXPECT_FALSE(DynamicLibrary::Open("libmissing.so"));
  DynamicLibrary library(DynamicLibrary::Open("libz.so.1"));
  ASSERT_TRUE(library);
  EXPECT_EQ(library.GetSymbol("missing", /*required=*/false), nullptr);
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre());

  EXPECT_EQ(library.GetRequiredSymbol("missing"), nullptr);
  EXPECT_FALSE(DynamicLibrary("libmissing.so"));
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre(HasSubstr("missing"), HasSubstr("libmissing.so")));
}

TEST(DynamicLibrary, SymbolsStayCallableWhenTheObjectIsMovedOrReset) {
  DynamicLibrary library("libz.so.1");
  const auto version =
      reinterpret_cast<const char* (*)()>(library.GetRequiredSymbol("zlibVersion"));
  ASSERT_NE(version, nullptr);
  const DynamicLibrary owner = std::move(library);
  EXPECT_FALSE(library);
  // An object without a library finds no symbol, not even one that the program itself has.
  EXPECT_EQ(library.GetSymbol("malloc", /*required=*/false), nullptr);
  library.Reset(DynamicLibrary::Open("libz.so.1"));
  library.Reset();
  EXPECT_EQ(version()[0], '1');
}

}  // namespace
}  // namespace quiren::util
