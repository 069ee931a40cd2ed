#include "tests/support/VpuNetwork.h"

// Networks of one layer: what the vision DSP takes runs, and gives the right numbers. One table for
// each family; a new engine adds its layers, with odd extents and quantisations.

namespace quiren::vpu {
namespace {

using namespace qir;
using test::ExpectVpuRuns;
using test::MakeVpuLayer;

TEST(VpuLayersTest, Activations) {
  ExpectVpuRuns({
      MakeVpuLayer<ReLULayer>("u8a[2,5,7,3]*0.1+100 -> u8a[2,5,7,3]*0.1+100", 0),
      MakeVpuLayer<ReLU1Layer>("u8a[13]*0.1+128 -> u8a[13]*0.1+128", 0),
      MakeVpuLayer<ReLU6Layer>("u8a[1,97,301,5]*0.07+3 -> u8a[1,97,301,5]*0.07+3", 0),
  });
}

}  // namespace
}  // namespace quiren::vpu
