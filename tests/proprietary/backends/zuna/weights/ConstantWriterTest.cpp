#include <gmock/gmock.h>

#include <numeric>

#include "proprietary/backends/zuna/weights/ConstantWriter.h"
#include "qir/Context.h"
#include "qir/Float16.h"

namespace quiren::zuna {
namespace {

// Writes a constant to memory where each pixel has room for more channels than it has. The gaps
// must be filled with zeros: constants become part of the stored network, which must be the same
// every time.
TEST(ConstantWriterTest, WritesEveryByteEvenInGaps) {
  std::vector<float> numbers(2 * 3 * 5);
  std::iota(numbers.begin(), numbers.end(), 1.0f);
  qir::Context context;
  const auto* constant =
      context.CreateConstant<float>({qir::DataType::Float32, {1, 2, 3, 5}}, numbers);

  // 2 rows of 3 pixels, each with room for 8 half-precision channels, of which 5 are used. `memory`
  // begins with other bits than zeros, so that a byte that isn't written shows.
  std::vector<uint16_t> memory(2 * 3 * 8, 0xFFFF), expected(2 * 3 * 8);
  WriteConstant(constant->shape, *constant, {.pixel = 8, .row = 24, .image = 48},
                reinterpret_cast<uint8_t*>(memory.data()), memory.size() * sizeof(uint16_t));

  // Number `i` belongs to channel i % 5 of pixel i / 5.
  for (size_t i = 0; i < numbers.size(); ++i) {
    expected[i / 5 * 8 + i % 5] = Float16::FromFloat(numbers[i]);
  }
  EXPECT_EQ(memory, expected);
}

}  // namespace
}  // namespace quiren::zuna
