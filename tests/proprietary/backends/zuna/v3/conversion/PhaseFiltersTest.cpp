#include <gmock/gmock.h>

#include "proprietary/backends/zuna/v3/conversion/PhaseFilters.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::DataType;
using testing::ElementsAre;

// A transposed convolution is computed as a plain one with a filter for each phase, that is for
// each position at which pixels of the result can meet the window. Returns these filters.
std::vector<uint8_t> MakePhaseFilters(const qir::Shape& filter, std::vector<uint8_t> weights,
                                      NNSize stride) {
  std::vector<uint8_t> result(GetPhaseFilterShape(filter, stride).GetByteSize());
  WritePhaseFilters(filter, weights.data(), stride, result.data());
  return result;
}

TEST(PhaseFilters, ASinglePhaseHasAllTapsInReverseOrder) {
  EXPECT_THAT(MakePhaseFilters({DataType::Int8, {1, 2, 3, 1}}, {1, 2, 3, 4, 5, 6}, {1, 1}),
              ElementsAre(6, 5, 4, 3, 2, 1));
}

// Of a window of 3 columns, one phase meets the middle one, the other phase the outer two. The tap
// that the first one lacks has the zero point of its output.
TEST(PhaseFilters, TwoPhasesShareTheColumnsOfTheWindow) {
  const float scales[] = {1, 2};
  const int32_t zeroPoints[] = {70, 80};
  const qir::Shape filter(DataType::UInt8Asymmetric, {2, 1, 3, 1},
                          qir::QuantInfo(scales, zeroPoints));
  EXPECT_EQ(GetPhaseFilterShape(filter, {2, 1}).dims(), (qir::Dimensions{4, 1, 2, 1}));
  EXPECT_THAT(MakePhaseFilters(filter, {1, 2, 3, 4, 5, 6}, {2, 1}),
              ElementsAre(2, 70, 5, 80, 3, 1, 6, 4));
}

// With a stride of 2 rows, the only tap belongs to the second phase. The first one has zero points.
TEST(PhaseFilters, HaveSixteenBitElementsAndSeveralInputs) {
  const qir::Shape filter(DataType::Int16Asymmetric, {1, 1, 1, 2}, 1, -2);
  EXPECT_THAT(MakePhaseFilters(filter, {1, 2, 3, 4}, {1, 2}),
              ElementsAre(0xFE, 0xFF, 0xFE, 0xFF, 1, 2, 3, 4));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
