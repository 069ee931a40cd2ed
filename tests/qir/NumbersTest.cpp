#include <gmock/gmock.h>

#include "qir/Numbers.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;
using testing::Optional;

// Each case writes -1.3, 0.1 and 100000 to a constant, and reads back what the elements stand for.
// A quantised element stands for scale * (element - zeroPoint).
TEST(Numbers, AreWrittenAsTheNearestOnesThatTheTypeHas) {
  Context context;
  const float scales[] = {0.5f, 1, 2};
  const struct {
    Shape shape;
    std::vector<float> expected;
  } cases[] = {
      {{DataType::Float32, {3}}, {-1.3f, 0.1f, 1e5f}},
      // 100000 is beyond the range of half precision.
      {{DataType::Float16, {3}}, {-1.2998047f, 0.099975586f, INFINITY}},
      {{DataType::Int32, {3}}, {-1, 0, 1e5f}},
      // The lowest element, 0, stands for 0.5 * (0 - 1), and the highest one for 0.5 * (255 - 1).
      {{DataType::UInt8Asymmetric, {3}, 0.5f, 1}, {-0.5f, 0, 127}},
      // The highest element stands for 0.25 * 32767.
      {{DataType::Int16Symmetric, {3}, 0.25f}, {-1.25f, 0, 8191.75f}},
      // Each element has a scale of its own. The last one stands for at most 2 * 127.
      {{DataType::Int8Symmetric, {1, 3}, QuantInfo(scales, {})}, {-1.5f, 0, 254}},
  };
  for (const auto& c : cases) {
    const Constant* constant = WriteNumbers(context, c.shape, {-1.3f, 0.1f, 1e5f});
    ASSERT_TRUE(constant);
    EXPECT_THAT(ReadNumbers(*constant), Optional(c.expected)) << c.shape.type;
  }

  // A single number is written to all elements.
  EXPECT_THAT(ReadNumbers(*WriteNumbers(context, {DataType::Float16, {3}}, 2.0f)),
              Optional(ElementsAre(2, 2, 2)));
}

TEST(Numbers, NeedANumericTypeFixedExtentsAndData) {
  Context context;
  EXPECT_FALSE(WriteNumbers(context, {DataType::Boolean, {1}}, 1.0f));
  EXPECT_FALSE(WriteNumbers(context, {DataType::Float32, {kDynamic}}, 1.0f));
  EXPECT_FALSE(ReadNumbers(Constant({DataType::Float32, {1}}, nullptr)));
}

}  // namespace
}  // namespace quiren::qir
