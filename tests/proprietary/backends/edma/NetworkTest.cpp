#include "api/Registrations.h"
#include "tests/api/Surroundings.h"
#include "tests/support/AcceleratorTest.h"

// Networks whose layers all run on EDMA 3.0, the copy engine. ExpectSameNumbers compiles and runs
// each one, and compares its outputs with those of plain kernels.

namespace quiren::edma::V3_0 {
namespace {

using namespace qir;

class EDMANetworkTest : public test::AcceleratorTest {
 protected:
  EDMANetworkTest() : AcceleratorTest(TargetId::EDMA_3_0) { RegisterAll(); }

  // EDMA can only move blocks of pixels on machines with ZUNA 3.0.
  test::Machine machine_{R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                             "devices": {"EDMA": {"version": 3000000},
                                         "ZUNA": {"version": 3000000}}})"};
};

// Converts floats to half precision, slices them twice, and converts both slices back.
TEST_F(EDMANetworkTest, SlicesAndConvertsFloats) {
  Tensor* x = AddInput({1, 6, 8, 5});
  const Dimensions part{1, 3, 8, 5}, corner{1, 2, 4, 2};
  Tensor* halves = Add<CastLayer>({DataType::Float16, x->shape}, {x});
  // The constants of a slice are where it begins, and its size.
  Tensor* rows = Add<SliceLayer>({DataType::Float16, part},
                                 {halves, MakeInts({0, 2, 0, 0}), MakeInts({1, 3, 8, 5})});
  Tensor* cut = Add<SliceLayer>({DataType::Float16, corner},
                                {rows, MakeInts({0, 1, 4, 3}), MakeInts({1, 2, 4, 2})});
  AddOutput(Add<CastLayer>({DataType::Float32, corner}, {cut}));
  AddOutput(Add<CastLayer>({DataType::Float32, part}, {rows}));
  ExpectSameNumbers(/*tolerance=*/0.001f);  // half precision rounds the numbers
}

// Turns squares of 2 x 2 pixels into pixels with four channels, cuts out the last five rows, and
// turns their pixels back into squares.
TEST_F(EDMANetworkTest, MovesBlocksOf8BitPixels) {
  const auto bytes = [](const Dimensions& dims) {
    return Shape(DataType::UInt8Asymmetric, dims, /*scale=*/0.01f, /*zeroPoint=*/100);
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
