#include <gmock/gmock.h>

#include "proprietary/backends/zuna/v3/conversion/PhaseFilters.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::DataType;
using testing::ElementsAre;

// With stride 2, for example, a transposed convolution computes 2 x 2 pixels for each pixel of its
// input. The positions in this square are called phases, and each phase uses other taps of the
// filter. So ZUNA 3.0 computes a plain convolution, with a smaller filter for each phase.
//
// Returns the bytes of these smaller filters, one phase after the other. `filter` and `weights` are
// the shape, [outputs, height, width, inputs], and the bytes of the original filter.
std::vector<uint8_t> MakePhaseFilters(const qir::Shape& filter, std::vector<uint8_t> weights,
                                      NNSize stride) {
  std::vector<uint8_t> result(GetPhaseFilterShape(filter, stride).GetByteSize());
  WritePhaseFilters(filter, weights.data(), stride, result.data());
  return result;
}

// With stride 1, there is only one phase.
TEST(PhaseFilters, ASinglePhaseHasAllTapsInReverseOrder) {
  EXPECT_THAT(MakePhaseFilters({DataType::Int8, {1, 2, 3, 1}}, {1, 2, 3, 4, 5, 6},
                               {.width = 1, .height = 1}),
              ElementsAre(6, 5, 4, 3, 2, 1));
}

// With a stride of 2 columns, there are two phases. Of the 3 columns of the filter, the first phase
// uses the middle one, and the second phase uses the outer two, in reverse order. Both phases get 2
// columns, so the first one is filled up with zeros. The zero point of an output stands for 0.
TEST(PhaseFilters, TwoPhasesShareTheColumnsOfTheWindow) {
  const NNSize stride = {.width = 2, .height = 1};
  const float scales[] = {1, 2};  // of the two outputs
  const int32_t zeroPoints[] = {70, 80};
  const qir::Shape filter(DataType::UInt8Asymmetric, {2, 1, 3, 1},
                          qir::QuantInfo(scales, zeroPoints));
  // 2 phases with 2 outputs each
  EXPECT_EQ(GetPhaseFilterShape(filter, stride).dims(), (qir::Dimensions{2 * 2, 1, 2, 1}));
  // The first output has the weights 1, 2 and 3, and the second output has 4, 5 and 6.
  EXPECT_THAT(MakePhaseFilters(filter, {1, 2, 3, 4, 5, 6}, stride),
              ElementsAre(2, 70, 5, 80,  // first phase
                          3, 1, 6, 4));  // second phase
}

// The filter has a single tap, with 16-bit weights for two inputs. With a stride of 2 rows, this
// tap belongs to the second phase. The first phase gets the zero point instead, once for each
// input.
TEST(PhaseFilters, CanHaveSixteenBitElementsAndSeveralInputs) {
  const qir::Shape filter(DataType::Int16Asymmetric, {1, 1, 1, 2}, /*scale=*/1, /*zeroPoint=*/-2);
  EXPECT_THAT(MakePhaseFilters(filter, {1, 2, 3, 4}, {.width = 1, .height = 2}),
              ElementsAre(0xFE, 0xFF, 0xFE, 0xFF,  // -2 and -2, the low byte first
                          1, 2, 3, 4));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
