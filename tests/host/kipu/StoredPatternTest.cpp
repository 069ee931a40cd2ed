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

// Returns the bytes 0, step, 2 * step and so on, modulo 256.
Bytes MakeBytes(size_t count, int step) {
  Bytes bytes(count);
  for (size_t i = 0; i < count; ++i) bytes[i] = static_cast<uint8_t>(i * step);
  return bytes;
}

// The sizes of the network's input and result. Both have 7 rows and 8 columns of 8-bit elements, in
// 4 and 5 channels.
constexpr size_t kInputBytes = 7 * 8 * 4, kResultBytes = 7 * 8 * 5;

// A convolution with a border, followed by a sigmoid. Its pattern contains fills, copies and three
// kernels: two for the tiles of the convolution, and one for the sigmoid.
struct Network {
  const KipuTensorDesc x = Tensor(DataType::kUInt8, {1, 7, 8, 4}, 0.02, 128);
  const KipuTensorDesc y = Tensor(DataType::kUInt8, {1, 7, 8, 5}, 0.05, 120);
  const KipuTensorDesc z = Tensor(DataType::kUInt8, {1, 7, 8, 5}, 1 / 256.f);
  // The filter has 5 * 3 * 3 * 4 = 180 weights. The bias, 5 numbers of 4 bytes, is 0.
  const KipuOpDesc convolution = Describe(
      op::kConv2D,
      {x, Constant(Tensor(DataType::kUInt8, {5, 3, 3, 4}, 0.01, 127), MakeBytes(180, /*step=*/37)),
       Constant(Tensor(DataType::kInt32, {5}), MakeBytes(20, /*step=*/0))},
      {y}, Make<ConvolutionParams>(params::kConv2D, [](ConvolutionParams& p) {
        p.padding = {{0, 0}, {1, 1}, {1, 1}, {0, 0}};
      }));
  const KipuOpDesc sigmoid = Describe(op::kSigmoid, {y}, {z});

  // Records the network, and returns its pattern.
  Bytes Record() const {
    Recording recording(/*isOutOfOrder=*/true);
    RecordedOperation first(convolution, recording), second(sigmoid, recording);
    const Buffer from = recording.Create("x", kInputBytes),
                 between = recording.Create("y", kResultBytes),
                 to = recording.Create("z", kResultBytes);
    RecordedOperation::Events events;
    // The convolution runs in two tiles. The first one ends before row 4 of the input.
    first.Record({from}, {between}, events, /*cuts=*/{4});
    second.Record({between}, {to}, events);
    return recording.Finish();
  }

  // Returns the results of the plain kernels. {0} and {0, 1, 2} are the indices of their inputs.
  Bytes Compute(const Bytes& input) const {
    const kernels::Operation withBorder = {Op::kConv2D, {.padding = {1, 1, 1, 1}}};
    return kipu::Compute(sigmoid, {Op::kSigmoid}, {0},
                         kipu::Compute(convolution, withBorder, {0, 1, 2}, {input}))[0];
  }
};

// Plays a pattern of the network above with two different inputs, and compares the results with
// those of the plain kernels. Uses the classes by which the library itself plays patterns.
void PlayAndCompareWithPlainKernels(const Bytes& bytes) {
  const Network network;
  const auto player = platforms::kipu_dev::KIPUPlayer::Open(nullptr);
  const auto engine = KIPUEngineBinding::Open(nullptr);
  ASSERT_TRUE(player && engine);
  const auto pattern = platforms::kipu_dev::PatternWrapper::Create(
      *player, engine, bytes.data(), bytes.size(), {{0, "x"}, {1, "z"}});
  ASSERT_TRUE(pattern);
  const auto x = KIPUMemory::Allocate(engine, kInputBytes),
             z = KIPUMemory::Allocate(engine, kResultBytes);
  ASSERT_TRUE(pattern->SetIOBuffer(0, *x) && pattern->SetIOBuffer(1, *z));
  for (const int step : {3, 101}) {
    const Bytes input = MakeBytes(kInputBytes, step);
    std::ranges::copy(input, x->GetHost());
    ASSERT_TRUE(x->Flush() && pattern->Play() && z->Invalidate());
    ExpectNear(network.z, {z->GetHost(), z->GetHost() + kResultBytes}, network.Compute(input));
  }
}

TEST(KipuStoredPattern, CanBePlayedByAnotherProcess) {
  const Bytes bytes = Network().Record();
  PlayAndCompareWithPlainKernels(bytes);

  // The second process finds the pattern in a file, and the path of the file in the environment.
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
  PlayAndCompareWithPlainKernels(bytes);
  EXPECT_EQ(Network().Record(), bytes) << "the same batch gives another pattern";
}

// The player may refuse a damaged pattern, fail, or compute other numbers, but must not crash.
TEST(KipuStoredPattern, DamageNeverEndsTheProcess) {
  const Bytes bytes = Network().Record();

  // A pattern that ends too early is always refused.
  for (size_t size = 0; size < bytes.size(); ++size) {
    EXPECT_FALSE(PlayedPattern({bytes.begin(), bytes.begin() + size}).IsValid()) << size;
  }

  // Overwrite each 4 bytes of the pattern in turn, and count how often it is refused or fails. Not
  // all damage can be noticed: a changed weight, for example, is a valid weight, too.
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
