// Networks whose neighbouring results run as one command of the kernel driver.

#include <sys/mman.h>

#include "api/Registrations.h"
#include "tests/api/Surroundings.h"
#include "tests/runtime/RuntimeFixture.h"
#include "tests/support/AddingEngine.h"

namespace quiren::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr char kMachine[] = R"({
  "global": {"kolvex_present": true, "kolvex_version": 2000000},
  "devices": {"ZUNA": {"version": 2000000}, "EDMA": {"version": 2000000}}})";

class KolvexNetworkTest : public RuntimeTest {
 protected:
  KolvexNetworkTest() {
    RegisterAll();
    TestDevice::Register(TargetId::QVM);
  }

  // Adds 1, 2, 3, 4 in each of four results.
  static void AddChain(TestNetwork& network) {
    const std::vector<TestNetwork::Constant> constant = {{1, 2, 3, 4}};
    network.Add(TargetId::QVM, {{0}}, {{Transit(0)}}, constant);
    network.Add(TargetId::ZUNA_2_0, {{Transit(0)}}, {{Transit(1)}}, constant);
    network.Add(TargetId::EDMA_2_0, {{Transit(1)}}, {{Transit(2)}}, constant);
    network.Add(TargetId::QVM, {{Transit(2)}}, {{0}}, constant);
  }

  const Machine machine_{kMachine};
};

TEST_F(KolvexNetworkTest, NeighboursRunAsOne) {
  const AddingEngine engine;
  TestNetwork network;
  AddChain(network);
  Load(network);
  const Vector input = {100, 200, 300, 400};
  Vector output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Inference());
  EXPECT_THAT(output, ElementsAre(104, 208, 312, 416));
}

}  // namespace
}  // namespace quiren::test
