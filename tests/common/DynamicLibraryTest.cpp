#include <dlfcn.h>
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

// Calls a function of a library after the objects that held the library have released it. The test
// program must not be linked with this library: that would also keep the library in memory.
TEST(DynamicLibrary, SymbolsStayCallableWhenTheObjectIsMovedOrReset) {
  constexpr char kPath[] = "libresolv.so.2";  // a part of the C library
  DynamicLibrary library(kPath);
  const auto readBigEndian =
      reinterpret_cast<unsigned (*)(const uint8_t*)>(library.GetRequiredSymbol("ns_get16"));
  ASSERT_NE(readBigEndian, nullptr);

  DynamicLibrary owner = std::move(library);
  EXPECT_FALSE(library);
  // An object without a library finds no symbol, not even one that the program itself has.
  EXPECT_EQ(library.GetSymbol("malloc", /*required=*/false), nullptr);

  library.Reset(DynamicLibrary::Open(kPath));
  library.Reset();
  owner.Reset();
  ASSERT_TRUE(dlopen(kPath, RTLD_LAZY | RTLD_NOLOAD)) << "the library was removed from memory";
  const uint8_t bytes[] = {1, 2};
  EXPECT_EQ(readBigEndian(bytes), 0x102u);
}

}  // namespace
}  // namespace quiren::util
