// A pattern is a recording of commands for the KIPU, the chip's vector processor. These tests store
// one. Then another process plays it, or it is damaged.

#include <gmock/gmock.h>
#include <unistd.h>

#include <fstream>
#include <iterator>

#include "proprietary/platforms/devices/kipu/PatternWrapper.h"
#include "tests/api/Surroundings.h"
#include "tests/host/kipu/Descriptions.h"
#include "tests/support/SecondProcess.h"

namespace quiren::host::kipu {
namespace {

using namespace quiren::kipu;
using kernels::Op;

// The environment variable that tells the second process where the pattern is.
constexpr char kPattern[] = "QUIREN_TEST_PATTERN";

Bytes MakeBytes(size_t count, int step) {
  Bytes bytes(count);
  for (size_t i = 0; i < count; ++i) bytes[i] = static_cast<uint8_t>(i * step);
  return bytes;
}

// A convolution with a border, followed by a sigmoid. Its pattern contains a fill, copies and two
// kernels.
struct Network {
  const KipuTensorDesc x = Tensor(DataType::kUInt8, {1, 7, 8, 4}, 0.02, 128);
  const KipuTensorDesc y = Tensor(DataType::kUInt8, {1, 7, 8, 5}, 0.05, 120);
  const KipuTensorDesc z = Tensor(DataType::kUInt8, {1, 7, 8, 5}, 1 / 256.f);
  const KipuOpDesc convolution =
      Describe(op::kConv2D,
               {x, Constant(Tensor(DataType::kUInt8, {5, 3, 3, 4}, 0.01, 127), MakeBytes(180, 37)),
                Constant(Tensor(DataType::kInt32, {5}), MakeBytes(20, 0))},
               {y}, Make<ConvolutionParams>(1, [](ConvolutionParams& p) {
                 p.padding = {{0, 0}, {1, 1}, {1, 1}, {0, 0}};
               }));
  const KipuOpDesc sigmoid = Describe(op::kSigmoid, {y}, {z});

  // Returns the pattern.
  Bytes Record() const {
    Recording recording(true);
    RecordedOperation first(convolution, recording), second(sigmoid, recording);
    const Buffer from = recording.Create("x", 7 * 8 * 4),
                 between = recording.Create("y", 7 * 8 * 5), to = recording.Create("z", 7 * 8 * 5);
    RecordedOperation::Events events;
    first.Record({from}, {between}, events, {4});
    second.Record({between}, {to}, events);
    return recording.Finish();
  }

  // Returns the results of the plain kernels.
  Bytes Compute(const Bytes& input) const {
    const kernels::Operation withBorder = {Op::kConv2D, {.padding = {1, 1, 1, 1}}};
    return kipu::Compute(sigmoid, {Op::kSigmoid}, {0},
                         kipu::Compute(convolution, withBorder, {0, 1, 2}, {input}))[0];
  }
};

// Plays the pattern in the way of the KIPU's device, and compares the results with the plain
// kernels.
void ExpectNumbers(const Bytes& bytes) {
  const Network network;
  const auto player = platforms::kipu_dev::KIPUPlayer::Open(nullptr);
  const auto engine = KIPUEngineBinding::Open(nullptr);
  ASSERT_TRUE(player && engine);
  const auto pattern = platforms::kipu_dev::PatternWrapper::Create(
      *player, engine, bytes.data(), bytes.size(), {{0, "x"}, {1, "z"}});
  ASSERT_TRUE(pattern);
  const auto x = KIPUMemory::Allocate(engine, 7 * 8 * 4),
             z = KIPUMemory::Allocate(engine, 7 * 8 * 5);
  ASSERT_TRUE(pattern->SetIOBuffer(0, *x) && pattern->SetIOBuffer(1, *z));
  for (const int step : {3, 101}) {
    const Bytes input = MakeBytes(7 * 8 * 4, step);
    std::ranges::copy(input, x->GetHost());
    ASSERT_TRUE(x->Flush() && pattern->Play() && z->Invalidate());
    ExpectNear(network.z, {z->GetHost(), z->GetHost() + 7 * 8 * 5}, network.Compute(input));
  }
}

TEST(KipuStoredPattern, CanBePlayedByAnotherProcess) {
  const Bytes bytes = Network().Record();
  ExpectNumbers(bytes);
  const std::string path = testing::TempDir() + "kipu-pattern" + std::to_string(getpid());
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  const test::Variable file(kPattern, path.c_str());
  EXPECT_TRUE(test::PassInSecondProcess("KipuStoredPattern.*PlaysAfterwards"));
  unlink(path.c_str());
}

// Runs only in the process that the test above starts.
TEST(KipuStoredPattern, DISABLED_PlaysAfterwards) {
  std::ifstream file(std::getenv(kPattern), std::ios::binary);
  const Bytes bytes{std::istreambuf_iterator<char>(file), {}};
  ExpectNumbers(bytes);
  EXPECT_EQ(Network().Record(), bytes) << "the same batch gives another pattern";
}

// The player may refuse a damaged pattern, fail, or compute other numbers, but must not crash.
TEST(KipuStoredPattern, DamageNeverEndsTheProcess) {
  const Bytes bytes = Network().Record();
  for (size_t size = 0; size < bytes.size(); ++size) {
    EXPECT_FALSE(PlayedPattern({bytes.begin(), bytes.begin() + size}).IsValid()) << size;
  }
  size_t refused = 0;
  for (size_t i = 0; i + 4 <= bytes.size(); i += 4) {
    Bytes damaged = bytes;
    std::fill_n(&damaged[i], 4, 0xFF);
    PlayedPattern pattern(damaged);
    refused += !pattern.IsValid() || !pattern.Play();
  }
  EXPECT_GT(refused, 100u);
}

}  // namespace
}  // namespace quiren::host::kipu
