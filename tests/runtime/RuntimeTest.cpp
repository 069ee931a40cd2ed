#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "runtime/Runtime.h"
#include "tests/support/TestDevice.h"
#include "tests/support/TestNetwork.h"

namespace quiren {
namespace {

using compiler::TargetId;
using test::TestDevice;
using test::TestNetwork;
using test::Transit;
using testing::ElementsAre;

TEST(Runtime, AddsOnTwoDevicesAndThenOnTheCallersThread) {
  TestDevice::Register(TargetId::QVM);
  TestDevice::Register(TargetId::GPU);
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{Transit(0)}});
  network.Add(TargetId::GPU, {{1}}, {{Transit(1)}});
  network.Add(TargetId::QVM, {{Transit(0)}, {Transit(1)}}, {{0}});

  const auto runtime = Runtime::CreateDefault();
  ASSERT_TRUE(runtime->SetCompiledNetwork(network.Take()));
  ASSERT_TRUE(runtime->Prepare());
  const int32_t a[4] = {1, 2, 3, 4}, b[4] = {10, 20, 30, 40};
  int32_t sum[4] = {};
  ASSERT_TRUE(runtime->SetInferenceInput(0, a, sizeof(a)));
  ASSERT_TRUE(runtime->SetInferenceInput(1, b, sizeof(b)));
  ASSERT_TRUE(runtime->SetInferenceOutput(0, sum, sizeof(sum)));
  EXPECT_TRUE(runtime->Inference());
  EXPECT_THAT(sum, ElementsAre(11, 22, 33, 44));
}

}  // namespace
}  // namespace quiren
