#include <gtest/gtest.h>

#include <string>

#include "common/Hash.h"

namespace quiren::util {
namespace {

// The expected hashes come from the reference implementation. Cache files hold such hashes, so they
// must never change.
TEST(Hash, GivesTheHashesOfTheReferenceImplementation) {
  // Fill a buffer with 1000 arbitrary bytes. They begin behind the first byte, at an odd address.
  std::string bytes(1001, '\0');
  for (int i = 0; i < 1000; ++i) bytes[i + 1] = static_cast<char>(i * 31 + 7);

  // The hashes of the first `length` of these bytes.
  const struct {
    size_t length;
    uint64_t hash;
    std::pair<uint64_t, uint64_t> wide_hash;
  } cases[] = {
      {0, 0x9ae16a3b2f90404f, {0x3df09dfc64c09a2b, 0x3cb540c392e51e29}},
      {16, 0xd9b28ec31be83978, {0xc414ab0048d78763, 0xbc1377dd9752400e}},
      {1000, 0xb5b8a1dbf3f6f358, {0x9bf140ff0e3dcfb4, 0x64bb126cf9a82b53}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(FarmHash64(&bytes[1], c.length), c.hash) << c.length;
    EXPECT_EQ(FarmHash128(&bytes[1], c.length), c.wide_hash) << c.length;
  }
}

}  // namespace
}  // namespace quiren::util
