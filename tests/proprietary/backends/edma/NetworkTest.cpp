#include "api/Registrations.h"
#include "tests/api/Surroundings.h"
#include "tests/support/AcceleratorTest.h"

// Networks that EDMA 3.0 runs all of.

namespace quiren::edma::V3_0 {
namespace {

using namespace qir;

class EDMANetworkTest : public test::AcceleratorTest {
 protected:
  EDMANetworkTest() : AcceleratorTest(TargetId::EDMA_3_0) { RegisterAll(); }

  test::Machine machine_{R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                             "devices": {"EDMA": {"version": 3000000},
                                         "ZUNA": {"version": 3000000}}})"};
};

TEST_F(EDMANetworkTest, SlicesAndConvertsFloats) {
  Tensor* x = AddInput({1, 6, 8, 5});
  const Dimensions part{1, 3, 8, 5}, corner{1, 2, 4, 2};
  Tensor* halves = Add<CastLayer>({DataType::Float16, x->shape}, {x});
  Tensor* rows = Add<SliceLayer>({DataType::Float16, part},
                                 {halves, MakeInts({0, 2, 0, 0}), MakeInts({1, 3, 8, 5})});
  Tensor* cut = Add<SliceLayer>({DataType::Float16, corner},
                                {rows, MakeInts({0, 1, 4, 3}), MakeInts({1, 2, 4, 2})});
  AddOutput(Add<CastLayer>({DataType::Float32, corner}, {cut}));
  AddOutput(Add<CastLayer>({DataType::Float32, part}, {rows}));
  ExpectSameNumbers(/*tolerance=*/0.001f);
}

TEST_F(EDMANetworkTest, MovesBlocksOf8BitPixels) {
  const auto bytes = [](const Dimensions& dims) {
    return Shape(DataType::UInt8Asymmetric, dims, 0.01f, 100);
  };
  Tensor* x = AddInput(bytes({1, 40, 12, 1}));
  Tensor* deep = Add<SpaceToDepthLayer>(bytes({1, 20, 6, 4}), {x}, 2);
  Tensor* part =
      Add<SliceLayer>(bytes({1, 5, 6, 4}), {deep, MakeInts({0, 15, 0, 0}), MakeInts({1, 5, 6, 4})});
  AddOutput(Add<DepthToSpaceLayer>(bytes({1, 10, 12, 1}), {part}, 2));
  AddOutput(deep);
  ExpectSameNumbers();
}

}  // namespace
}  // namespace quiren::edma::V3_0
