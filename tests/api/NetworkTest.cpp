#include <gmock/gmock.h>

#include <array>
#include <numeric>
#include <thread>

#include "tests/api/CastModel.h"

// Whole networks, from the caller's description to the numbers in the caller's buffers.

namespace quiren::test {
namespace {

using testing::ElementsAre;

struct FreeExecution {
  void operator()(QuirenExecution* execution) const { QuirenExecution_free(execution); }
};
using ExecutionPtr = std::unique_ptr<QuirenExecution, FreeExecution>;
using Bits = std::vector<uint8_t>;

ExecutionPtr Start(const CompilationPtr& compilation) {
  QuirenExecution* execution = nullptr;
  EXPECT_EQ(QuirenExecution_create(compilation.get(), &execution), 0);
  return ExecutionPtr(execution);
}

template <typename T>
int SetInput(const ExecutionPtr& execution, int32_t index, const T& values) {
  return QuirenExecution_setInput(execution.get(), index, nullptr, std::data(values),
                                  std::size(values) * sizeof(values[0]));
}
template <typename T>
int SetOutput(const ExecutionPtr& execution, int32_t index, T& values) {
  return QuirenExecution_setOutput(execution.get(), index, nullptr, std::data(values),
                                   std::size(values) * sizeof(values[0]));
}

TEST(Network, CastsToHalves) {
  const ModelPtr model = MakeCastModel();
  const CompilationPtr compilation = Create(model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  const ExecutionPtr execution = Start(compilation);
  const std::array input = {1.0f, -2.0f, 0.5f, 65504.0f};
  std::array<uint16_t, 4> output = {};
  ASSERT_EQ(SetInput(execution, 0, input), 0);
  ASSERT_EQ(SetOutput(execution, 0, output), 0);
  ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);
  EXPECT_THAT(output, ElementsAre(0x3C00, 0xC000, 0x3800, 0x7BFF));
}

}  // namespace
}  // namespace quiren::test
