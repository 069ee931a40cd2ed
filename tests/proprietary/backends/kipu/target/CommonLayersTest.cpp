#include "api/Registrations.h"
#include "tests/support/AcceleratorTest.h"

namespace quiren::test {
namespace {

class KipuCommonLayersTest : public AcceleratorTest {
 protected:
  KipuCommonLayersTest() : AcceleratorTest(TargetId::KIPU) {
    RegisterOn(R"({"devices": {"KIPU": {}}})", RegisterAll);
  }
};

// Expects the KIPU to run all layers of AddCommonLayers but one in a single step, and to compute
// the numbers of the plain kernels.
TEST_F(KipuCommonLayersTest, AllButNearestResizeRunTogether) {
  AddCommonLayers(AddInput(qir::Dimensions{4, 4, 6, 8}));

  // Remove the ResizeLayer that takes the nearest element, and its output: the KIPU can't run it.
  for (qir::OutputLayer* output : std::vector(graph.outputs.begin(), graph.outputs.end())) {
    qir::Layer* layer = output->GetInput(0)->GetProducer();
    const auto* resize = layer->As<qir::ResizeLayer>();
    if (!resize || resize->mode != qir::ResizeMode::kNearest) continue;
    llvm::erase(graph.outputs, output);
    graph.Erase(output);
    graph.Erase(layer);
  }
  // Number the remaining outputs anew, since one is missing.
  for (uint32_t i = 0; i < graph.outputs.size(); ++i) {
    graph.outputs[i]->link = {/*position=*/i, /*linkId=*/0, /*frontend=*/true};
  }

  ExpectSameNumbers();
  GetResult();  // fails unless there is a single compiled result, which is for the KIPU
}

}  // namespace
}  // namespace quiren::test
