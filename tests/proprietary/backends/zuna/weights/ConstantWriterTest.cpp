#include <gmock/gmock.h>

#include <numeric>

#include "proprietary/backends/zuna/weights/ConstantWriter.h"
#include "qir/Context.h"
#include "qir/Float16.h"

namespace quiren::zuna {
namespace {

// Room between pixels and rows is filled, too: constants become part of the stored network.
TEST(ConstantWriterTest, WritesEveryByte) {
  std::vector<float> numbers(2 * 3 * 5);
  std::iota(numbers.begin(), numbers.end(), 1.0f);
  qir::Context context;
  const auto* constant =
      context.CreateConstant<float>({qir::DataType::Float32, {1, 2, 3, 5}}, numbers);
  std::vector<uint16_t> memory(48, 0xFFFF), expected(48);
  WriteConstant(constant->shape, *constant, {.pixel = 8, .row = 24, .picture = 48},
                reinterpret_cast<uint8_t*>(memory.data()), 96);
  for (size_t i = 0; i < numbers.size(); ++i) {
    expected[i / 5 * 8 + i % 5] = Float16::FromFloat(numbers[i]);
  }
  EXPECT_EQ(memory, expected);
}

}  // namespace
}  // namespace quiren::zuna
