#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "api/Registrations.h"
#include "tests/api/Surroundings.h"
#include "tests/support/CallerNetwork.h"

namespace quiren::test {
namespace {

// `scripts/test --arm` runs this test on this machine, then on an emulated ARM, and then here
// again. Each machine runs the networks that the other one has stored, compares them with its own,
// and stores its own.
TEST(OtherMachines, RunWhatWasStoredHere) {
  const char* folder = std::getenv("QUIREN_EXCHANGE");
  if (!folder) GTEST_SKIP() << "needs a folder shared with another machine";
  const Machine machine(R"({"devices": {"NEON": {"version": 1000000}, "GPU": {}, "IMG": {}}})");
  RegisterAll();
  const CallerNetwork network;
  for (const char* target : {"NEON", "GPU", "IMG"}) {
    SCOPED_TRACE(target);
    std::vector<uint8_t> stored;
    const std::vector<float> classes = network.Run(target, &stored);

    // Run the network of the other machine. In the very first run, there is none yet.
    const std::filesystem::path path = std::filesystem::path(folder) / target;
    if (std::ifstream file(path, std::ios::binary); file) {
      const std::vector<uint8_t> otherStored{std::istreambuf_iterator<char>(file), {}};
      EXPECT_THAT(CallerNetwork::RunStored(otherStored),
                  testing::Pointwise(testing::FloatNear(1e-5f), classes));
      EXPECT_TRUE(otherStored == stored) << "the bytes differ";
    }

    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(stored.data()), stored.size());
    EXPECT_EQ(std::filesystem::file_size(path), stored.size());
  }
}

}  // namespace
}  // namespace quiren::test
