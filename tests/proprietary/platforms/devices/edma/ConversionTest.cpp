// EDMA, the copy engine, converts tensors to the element type and memory layout that the next
// accelerator needs. These tests compile such conversions as the compiler adds them to a network,
// run them on the simulated EDMA, and compare the results with those of the QVM, the interpreter.

#include <gmock/gmock.h>

#include <random>
#include <sstream>

#include "compiler/CompileJob.h"
#include "compiler/Compiler.h"
#include "compiler/Conversion.h"
#include "proprietary/platforms/devices/edma/Register.h"
#include "qir/GraphBuilder.h"
#include "runtime/Runtime.h"
#include "tests/proprietary/platforms/devices/edma/Machines.h"
#include "tests/support/TestBackend.h"

namespace quiren::test {
namespace {

using compiler::TargetId;
using qir::DataType;
using qir::Dimensions;
using qir::kDynamic;
using Bytes = std::vector<uint8_t>;

// Converts a tensor with the dimensions `dims` to another element type. The pitches tell how many
// columns, rows and channels the tensor has in memory, with the padding around its elements.
struct Conversion {
  DataType from;
  qir::Pitch read;  // columns, rows, channels
  DataType to;
  qir::Pitch written;
  Dimensions dims;  // images, rows, columns, channels
};

// A generation of EDMA.
struct Generation {
  TargetId::Kind kind;
  const char* version;  // for an EdmaMachine
};

// Compiles all conversions to one result. Returns nullptr if that fails.
std::unique_ptr<dla::CompiledResult> Compile(Runtime& runtime, TargetId::Kind kind,
                                             const std::vector<Conversion>& conversions) {
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  for (uint32_t i = 0; i < conversions.size(); ++i) {
    const auto& [from, read, to, written, dims] = conversions[i];
    const uint64_t link = qir::IOLink(i, 0, /*frontend=*/true).GetKey();
    EXPECT_TRUE(compiler::AddConversion(graph, dims, link, {from, read}, {to, written}, link));
  }
  const CompilerOptions options;
  std::ostringstream report;
  compiler::CompileJob job({options, runtime, report}, {0, &graph, kind});
  job.Finish();
  return job.TakeResult();
}

// Returns a runtime that is ready to convert tensors on the target `kind`, or nullptr if the
// conversions don't compile.
std::unique_ptr<Runtime> Load(TargetId::Kind kind, const std::vector<Conversion>& conversions) {
  auto runtime = Runtime::CreateDefault();
  auto result = Compile(*runtime, kind, conversions);
  if (!result) return nullptr;
  auto network = std::make_unique<dla::CompiledNetwork>();
  // These flags say that the caller's inputs and outputs have the device's layout, with padding.
  network->mHeader.SetFlags({.suppressInputConversion = 1, .suppressOutputConversion = 1});
  network->mGraphs.push_back(std::make_unique<dla::CompiledGraph>());
  dla::SetIOMapResultIndex(*result, 0);
  network->GetFirstGraph().AddCompiledResult(std::move(result));
  const bool isReady = runtime->SetCompiledNetwork(std::move(network)) && runtime->Prepare();
  return isReady ? std::move(runtime) : nullptr;
}

// Returns the elements in a conversion's output buffer, without the padding around them.
Bytes RemovePadding(const Bytes& memory, const Conversion& conversion) {
  const qir::Pitch& pitch = conversion.written;
  const size_t size = qir::GetDataTypeSize(conversion.to);
  Bytes elements;
  elements.reserve(memory.size());
  for (size_t pixel = 0; pixel * pitch.c * size < memory.size(); ++pixel) {
    const size_t row = pixel / pitch.w;
    if (pixel % pitch.w >= conversion.dims[2] || row % pitch.h >= conversion.dims[1]) continue;
    const auto begin = memory.begin() + pixel * pitch.c * size;
    elements.insert(elements.end(), begin, begin + conversion.dims[3] * size);
  }
  return elements;
}

// Runs the conversions on inputs with arbitrary bytes, and returns the converted elements, or
// nothing if the inference fails. Conversions with a dynamic batch get `dynamicBatch` images.
std::vector<Bytes> Convert(Runtime& runtime, const std::vector<Conversion>& conversions,
                           uint32_t dynamicBatch = 1) {
  std::vector<Bytes> inputs, outputs;
  for (const auto& [from, read, to, written, dims] : conversions) {
    const size_t batch = dims[0] == kDynamic ? dynamicBatch : dims[0];
    Bytes& input =
        inputs.emplace_back(batch * read.w * read.h * read.c * qir::GetDataTypeSize(from));
    for (size_t i = 0; i < input.size(); ++i) input[i] = i * 2654435761u >> 13;
    outputs.emplace_back(batch * written.w * written.h * written.c * qir::GetDataTypeSize(to));
    const size_t i = inputs.size() - 1;
    if (dims[0] == kDynamic) {
      EXPECT_TRUE(runtime.SetInferenceInputShape(i, {dynamicBatch, dims[1], dims[2], dims[3]}));
    }
    EXPECT_TRUE(runtime.SetInferenceInput(i, input.data(), input.size()));
    EXPECT_TRUE(runtime.SetInferenceOutput(i, outputs[i].data(), outputs[i].size()));
  }
  if (!runtime.Inference()) return {};
  for (size_t i = 0; i < outputs.size(); ++i)
    outputs[i] = RemovePadding(outputs[i], conversions[i]);
  return outputs;
}

// Runs on a machine with one generation of EDMA.
class EdmaConversionTest : public testing::TestWithParam<Generation> {
 protected:
  // Runs the conversions once for each batch size, on EDMA and in the interpreter.
  void ExpectBytesOfTheInterpreter(const std::vector<Conversion>& conversions,
                                   std::vector<uint32_t> dynamicBatches = {1}) {
    const auto edma = Load(GetParam().kind, conversions);
    const auto interpreter = Load(TargetId::QVM, conversions);
    ASSERT_TRUE(edma && interpreter);
    for (const uint32_t batch : dynamicBatches) {
      const std::vector<Bytes> expected = Convert(*interpreter, conversions, batch);
      const std::vector<Bytes> converted = Convert(*edma, conversions, batch);
      ASSERT_EQ(converted.size(), conversions.size());
      for (size_t i = 0; i < converted.size(); ++i) {
        EXPECT_TRUE(converted[i] == expected[i])
            << conversions[i].dims << " from " << conversions[i].from << " to " << conversions[i].to
            << ", batch " << batch << ", tensor " << i;
      }
    }
  }

 private:
  const EdmaMachine machine_{GetParam().version};
};
INSTANTIATE_TEST_SUITE_P(, EdmaConversionTest,
                         testing::Values(Generation{TargetId::EDMA_2_0, "2000000"},
                                         Generation{TargetId::EDMA_3_0, "3000000"}),
                         [](const auto& generation) {
                           return std::string(TargetId::KindName(generation.param.kind));
                         });

TEST_P(EdmaConversionTest, GivesTheInterpretersBytes) {
  constexpr auto kFloat = DataType::Float32, kHalf = DataType::Float16, kByte = DataType::UInt8;
  const Conversion cases[] = {
      // Floats of the other size or the same, and more or less padding. The third tensor also has
      // padding between its images.
      {kFloat, {5, 4, 3}, kHalf, {5, 4, 4}, {1, 4, 5, 3}},
      {kHalf, {8, 4, 8}, kFloat, {5, 4, 3}, {2, 4, 5, 3}},
      {kHalf, {5, 6, 3}, kHalf, {5, 4, 16}, {3, 4, 5, 3}},
      // A command can copy at most 65535 rows, 65535 columns, and 65535 bytes of a pixel. Here the
      // channels, the columns and the rows are too many, so several commands are needed.
      {kFloat, {1, 1, 20000}, kHalf, {1, 1, 20000}, {1, 1, 1, 20000}},
      {kFloat, {76725, 1, 90}, kHalf, {76725, 1, 96}, {1, 1, 76725, 90}},
      {kByte, {3, 70000, 1}, kByte, {3, 70000, 2}, {1, 70000, 3, 1}},
      // EDMA has special commands that change 8-bit pixels from three channels to four, from one to
      // four, or, depending on the generation, back. Those for one channel need an even number of
      // rows, which the last image lacks.
      {kByte, {7, 5, 3}, kByte, {7, 5, 4}, {2, 5, 7, 3}},
      {kByte, {7, 5, 4}, kByte, {8, 5, 3}, {2, 5, 7, 3}},
      {kByte, {16, 4, 1}, kByte, {16, 4, 4}, {1, 4, 16, 1}},
      {kByte, {16, 4, 4}, kByte, {16, 4, 1}, {2, 4, 16, 1}},
      {kByte, {16, 3, 1}, kByte, {16, 3, 4}, {1, 3, 16, 1}},
      // Elements that aren't floats are copied as they are.
      {DataType::Int32, {5, 4, 3}, DataType::Int32, {5, 4, 4}, {1, 4, 5, 3}},
  };
  // Each by itself, then all in one compiled result.
  for (const Conversion& conversion : cases) ExpectBytesOfTheInterpreter({conversion});
  ExpectBytesOfTheInterpreter({std::begin(cases), std::end(cases)});
}

// Converts 300 random tensors, some of which have padding in memory.
TEST_P(EdmaConversionTest, ConvertsAnyLayout) {
  std::minstd_rand random;
  const auto choose = [&](std::initializer_list<uint32_t> values) {
    return values.begin()[(random() >> 8) % values.size()];
  };
  for (int i = 0; i < 300; ++i) {
    const Dimensions dims = {choose({1, 1, 2, 3}), choose({1, 2, 3, 6}), choose({1, 5, 16, 32}),
                             choose({1, 1, 3, 3, 4, 9})};
    const auto pad = [&] {
      return qir::Pitch{dims[2] + choose({0, 0, 3}), dims[1] + choose({0, 0, 0, 1}),
                        dims[3] + choose({0, 0, 1, 3})};
    };
    const bool isByte = choose({0, 1}), fromHalf = choose({0, 1}), toHalf = choose({0, 1});
    const auto choosePrecision = [&](bool half) {
      return isByte ? DataType::Int8Asymmetric : half ? DataType::Float16 : DataType::Float32;
    };
    ExpectBytesOfTheInterpreter(
        {{choosePrecision(fromHalf), pad(), choosePrecision(toHalf), pad(), dims}});
    if (HasFailure()) return;
  }
}

// Four tensors have a dynamic batch, whose size changes between inferences. Two of them have so
// many rows that several descriptors must share them. The last tensor always has two images.
TEST_P(EdmaConversionTest, ConvertsDynamicBatches) {
  constexpr auto kByte = DataType::UInt8;
  ExpectBytesOfTheInterpreter({{kByte, {7, 5, 3}, kByte, {7, 5, 4}, {kDynamic, 5, 7, 3}},
                               {kByte, {7, 7, 3}, kByte, {7, 7, 4}, {kDynamic, 7, 7, 3}},
                               {kByte, {1, 4096, 1}, kByte, {1, 4096, 2}, {kDynamic, 4096, 1, 1}},
                               {kByte, {3, 700, 3}, kByte, {4, 700, 4}, {kDynamic, 700, 3, 3}},
                               {kByte, {7, 7, 3}, kByte, {7, 7, 4}, {2, 7, 7, 3}}},
                              /*dynamicBatches=*/{3, 1, 200, 3});
}

// An image of 257 rows needs one descriptor, which can copy 65535 rows. That is enough for 255
// images, the largest batch that ZUNA can compute, but not for 256.
TEST_P(EdmaConversionTest, RefusesBatchesWithTooManyRows) {
  const std::vector<Conversion> conversion = {
      {DataType::UInt8, {1, 257, 1}, DataType::UInt8, {2, 257, 1}, {kDynamic, 257, 1, 1}}};
  const auto runtime = Load(GetParam().kind, conversion);
  ASSERT_TRUE(runtime);
  EXPECT_TRUE(Convert(*runtime, conversion, /*dynamicBatch=*/256).empty());
  EXPECT_FALSE(Convert(*runtime, conversion, /*dynamicBatch=*/255).empty());
}

// The GPU's output has padding, which NEON can't read, so the compiler must add a conversion
// between the two, and only one.
//
// The compiler looks for missing conversions twice: while the backends pause, which `suspends`
// makes them do, and when all have finished. The second time, it must find none.
TEST_P(EdmaConversionTest, ConvertsOnceBetweenTwoTargets) {
  // The GPU computes squares, and NEON negates them. The GPU's pixels have room for 8 channels.
  TestTargets targets;
  TestBackend::Register(targets, TargetId::QVM, {.supports = Only<>()});
  TestBackend::Register(
      targets, TargetId::GPU,
      {.supports = Only<qir::SquareLayer>(), .paddedChannels = 8, .suspends = true});
  TestBackend::Register(targets, TargetId::NEON,
                        {.supports = Only<qir::NegLayer>(), .suspends = true});
  edma::Register();

  // Build a network that computes -(x * x) for two pixels with three channels.
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  qir::GraphBuilder builder(graph);
  const qir::Shape shape(DataType::Float32, {1, 1, 2, 3});
  qir::Tensor* value = graph.AddInput(shape, {0, 0, true});
  value = builder.Create<qir::SquareLayer>(shape, {value})->GetOutput();
  value = builder.Create<qir::NegLayer>(shape, {value})->GetOutput();
  graph.AddOutput(value, {0, 0, true});

  // Compile it. There must be a single conversion, which runs on EDMA.
  CompilerOptions options;
  options.targets = {TargetId::GPU, TargetId::NEON, GetParam().kind};
  const auto runtime = compiler::Compile(context.GetModule(), options).runtime;
  ASSERT_TRUE(runtime);
  std::vector<TargetId::Kind> order;
  for (const auto& result : runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults) {
    order.push_back(result->GetTargetKind());
  }
  EXPECT_THAT(order, testing::ElementsAre(TargetId::GPU, GetParam().kind, TargetId::NEON));

  const float input[] = {1, 2, 3, 4, 5, 6};
  float output[6];
  ASSERT_TRUE(runtime->Prepare() && runtime->SetInferenceInput(0, input, sizeof(input)) &&
              runtime->SetInferenceOutput(0, output, sizeof(output)) && runtime->Inference());
  EXPECT_THAT(output, testing::ElementsAre(-1, -4, -9, -16, -25, -36));
}

// For developers, the compiler can print the fields of each command. Fields that end in M1 hold a
// number minus 1.
//
// This command copies 4 rows of 5 pixels. A pixel is 12 bytes long, since it has three floats. For
// EDMA, the bytes of a pixel are the X axis, the pixels of a row are Y, and the rows are Z.
TEST(EdmaCommands, ArePrinted) {
  const EdmaMachine machine("2000000");
  const auto runtime = Runtime::CreateDefault();
  const auto result =
      Compile(*runtime, TargetId::EDMA_2_0,
              {{DataType::Float32, {5, 4, 3}, DataType::Float16, {5, 4, 4}, {1, 4, 5, 3}}});
  ASSERT_TRUE(result);
  const CompilerOptions options;
  const auto target = TargetRegistry::Get().CreateTarget(options, TargetId::EDMA_2_0);
  testing::internal::CaptureStdout();
  target->DumpCommands(*result, *runtime->GetOrCreateDevice(TargetId::EDMA_2_0));
  const std::string text = testing::internal::GetCapturedStdout();
  EXPECT_THAT(text, testing::StartsWith("AxuEdma2Desp00:\n"
                                        " ├ DespSrcYSizeM1: 4\n"
                                        " └ DespSrcXSizeM1: 11\n"
                                        "AxuEdma2Desp04:\n"
                                        " ├ Desp4Reserved: 0\n"
                                        " └ DespSrcZSizeM1: 3\n"
                                        "AxuEdma2Desp08:\n"
                                        " └ DespSrcXStride0: 12\n"));
  EXPECT_THAT(text, testing::HasSubstr("AxuEdma2Desp02C:\n └ DespSrcAddr0: 0x0\n"));
}

}  // namespace
}  // namespace quiren::test
