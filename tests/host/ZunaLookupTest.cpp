// Lookup tables on the simulator of ZUNA, compared with the results that other tests expect.

#include "tests/host/ZunaCommands.h"
#include "tests/support/GraphTest.h"

namespace quiren::host::zuna {
namespace {

using test::GraphRunner;
using test::GraphTest;
using enum zuna1::Field;

// For 16-bit numbers, ZUNA computes functions like tanh by a table, and interpolates between its
// entries. GraphRunner computes the expected results of whole networks. It must interpolate in the
// same way.
TEST_F(GraphTest, GraphRunnerInterpolatesLookupTablesAsZunaDoes) {
  // Compute tanh with GraphRunner, for 1000 random numbers from -16 to 16. With these scales, the
  // 16-bit integers of the input stand for -16 to 16, and those of the result for -1 to 1.
  const float scale = 1.f / 2048, resultScale = 1.f / 32768;
  const auto shape = [](float scale) {
    return qir::Shape(qir::DataType::Int16Symmetric, {1000}, qir::QuantInfo(scale));
  };
  AddOutput(Add<qir::TanhLayer>(shape(resultScale), {AddInput(shape(scale))}));
  const auto x = GraphRunner::MakeInputs(graph, -16, 16)[0];
  const auto y = GraphRunner::Run(graph, -16, 16, GraphRunner::Functions::kInLines)[0];

  // Fill a table for tanh, with an entry for every 256th 16-bit number. Each entry holds a value
  // and, in its upper half, the difference to the next one.
  std::vector<uint32_t> table(256);
  // Returns tanh as the result stores it, for a stored number.
  const auto getResult = [&](int code) {
    return std::min<int>(std::lround(std::tanh(code * scale) / resultScale), 32767);
  };
  for (int i = 0; i < 256; ++i) {
    const int code = i * 256 - 32768, value = getResult(code);
    table[i] = (value & 0xFFFF) | static_cast<uint32_t>(getResult(code + 256) - value) << 16;
  }

  // Look the same numbers up on the simulator.
  const soc::Block block = soc::Allocate(1024);
  std::memcpy(block.host, table.data(), 1024);
  const zuna1::CommandRecord record = MakeRecord(
      {{activation, zuna1::Activation::kTanh}, {hasLookup, 1}, {lookupAddress, block.address}});
  Tensor codes(kInt16, {1, 1, 1, 1000});
  for (size_t i = 0; i < x.size(); ++i) codes.values[i] = std::round(x[i] / scale);
  const Tensor results = Activate(Command(record, {}), codes, kInt16);
  soc::Release(block.host);

  // Both must agree, except for rounding, and differ from tanh itself.
  double largestDifference = 0;  // in units of the result's integers
  for (size_t i = 0; i < x.size(); ++i) {
    EXPECT_NEAR(results.values[i], y[i] / resultScale, 1);
    largestDifference =
        std::max(largestDifference, std::abs(y[i] - std::tanh(double{x[i]})) / resultScale);
  }
  EXPECT_GT(largestDifference, 40) << "tanh itself differs more, so both do interpolate";
}

}  // namespace
}  // namespace quiren::host::zuna
