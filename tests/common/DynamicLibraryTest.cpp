#include <gmock/gmock.h>

#include "common/DynamicLibrary.h"
#include "host/platform/LogRecords.h"

namespace quiren::util {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(DynamicLibrary, LogsAMissingLibraryOrSymbolOnlyIfItIsRequired) {
  host::TakeLogTexts();  // forget earlier records

  // Open, and GetSymbol without `required`, log nothing.
  EXPECT_FALSE(DynamicLibrary::Open("libmissing.so"));
  DynamicLibrary library(DynamicLibrary::Open("libz.so.1"));
  ASSERT_TRUE(library);
  EXPECT_EQ(library.GetSymbol("missing", /*required=*/false), nullptr);
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre());

  // GetRequiredSymbol, and the constructor that takes a path, log an error each.
  EXPECT_EQ(library.GetRequiredSymbol("missing"), nullptr);
  EXPECT_FALSE(DynamicLibrary("libmissing.so"));
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre(HasSubstr("missing"), HasSubstr("libmissing.so")));
}

// Calls a function of zlib after the object in which it was looked up has lost the library.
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
  EXPECT_EQ(version()[0], '1');  // as in "1.3.1"
}

}  // namespace
}  // namespace quiren::util
