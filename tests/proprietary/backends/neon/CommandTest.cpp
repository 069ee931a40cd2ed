#include <cstring>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/neon/CommandReader.h"
#include "proprietary/backends/neon/CommandWriter.h"
#include "proprietary/backends/neon/Operations.h"
#include "tests/support/GraphTest.h"

namespace quiren::neon {
namespace {

using namespace qir;
using testing::Contains;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// Compiles graphs into command buffers, and reads these back.
class CommandTest : public test::GraphTest {
 protected:
  void SetUp() override { host::TakeLogRecords(); }

  // Returns the command buffer of the graph, or an empty one if the writer refuses the graph.
  std::vector<uint8_t> Write(bool relaxFp32 = false) {
    writer.emplace(relaxFp32);
    bindings = {};
    for (const Layer& layer : graph) {
      if (!layer.Is<OutputLayer>() && !writer->Write(layer)) return {};
    }
    std::vector<uint8_t> bytes(writer->content.ComputeSize());
    if (!writer->content.Generate(bytes, bindings)) return {};
    return bytes;
  }
  uint32_t Word(const std::vector<uint8_t>& bytes, size_t offset) {
    uint32_t word;
    std::memcpy(&word, &bytes.at(offset + 3) - 3, sizeof(word));
    return word;
  }

  Constant* MakeFilter(const Dimensions& dims, std::vector<float> scales) {
    const std::vector<int32_t> zeros(scales.size());
    const QuantInfo quant(context.CopyArray<float>(scales), context.CopyArray<int32_t>(zeros));
    return context.CreateConstant<int8_t>({DataType::Int8Symmetric, dims, quant},
                                          std::vector<int8_t>(dims.GetNumElements()));
  }
  Constant* MakeBias(uint32_t size) {
    return context.CreateConstant<int32_t>({Symmetric(DataType::Int32), {size}},
                                           std::vector<int32_t>(size));
  }

  std::optional<CommandWriter> writer;
  dla::BindingList bindings;
};

TEST_F(CommandTest, AnEmptyGraphBecomesOnlyAHeader) {
  for (bool relaxFp32 : {false, true}) {
    const auto bytes = Write(relaxFp32);
    ASSERT_THAT(bytes, SizeIs(24));
    EXPECT_EQ(std::string(bytes.begin(), bytes.begin() + 4), "Neon");
    EXPECT_EQ(Word(bytes, 4), 0x20250120);
    EXPECT_THAT(std::vector<uint8_t>(bytes.begin() + 8, bytes.end()),
                ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, relaxFp32, 0, 0, 0));
  }
}

TEST_F(CommandTest, WritesOperandsInOrderAndDeclaresConstantsOnce) {
  Tensor* x = AddInput({1, 224, 224, 3});
  Constant* filter = MakeFloats({3, 3, 3, 3});
  Constant* bias = MakeFloats({3});
  const auto convolve = [&](Tensor* input) {
    return Add<Conv2DLayer>({input, filter, bias}, NNSize{1, 1}, NNPadding{1, 1, 1, 1},
                            NNSize{1, 1});
  };
  Tensor* first = convolve(x);
  Tensor* second = convolve(first);
  AddOutput(second);
  const auto bytes = Write();
  constexpr uint32_t kOperation = 144 + 4 * 72;
  ASSERT_THAT(bytes, SizeIs(24 + 2 * kOperation));

  std::vector<std::pair<uint64_t, uint32_t>> places;
  for (const dla::Binding& binding : bindings.mBindings) {
    places.emplace_back(binding.mObjId, binding.mOffset);
  }
  const auto place = [](uint32_t operation, uint32_t operand) {
    return 24 + operation * kOperation + 144 + 72 * operand + 8;
  };
  EXPECT_THAT(
      places,
      ElementsAre(std::pair(x->GetId(), place(0, 0)), std::pair(filter->GetId(), place(0, 1)),
                  std::pair(bias->GetId(), place(0, 2)), std::pair(filter->GetId(), place(1, 1)),
                  std::pair(bias->GetId(), place(1, 2)), std::pair(second->GetId(), place(1, 3))));
  EXPECT_EQ(writer->objects.size(), 4);
  EXPECT_THAT(writer->origins.commands, SizeIs(2));
  EXPECT_EQ(writer->origins.commands.at(1).origins.at(0).id, LayerOrigin::kUnknown);
}

TEST_F(CommandTest, WritesTheScalesOfChannelsBehindTheOperations) {
  const Shape shape(DataType::UInt8Asymmetric, {1, 4, 4, 3}, 0.5f, 10);
  Tensor* x = AddInput(shape);
  Constant* filter = MakeFilter({1, 1, 1, 3}, {0.5f, 0.25f, 2});
  for (int i = 0; i < 2; ++i) {
    x = Add<DepthwiseConv2DLayer>({x, filter, MakeBias(3)}, NNSize{1, 1}, NNPadding(),
                                  NNSize{1, 1});
  }
  AddOutput(x);
  const auto bytes = Write();
  constexpr uint32_t kOperations = 2 * (144 + 4 * 72);
  ASSERT_THAT(bytes, SizeIs(40 + kOperations + 28));
  EXPECT_EQ(Word(bytes, 12), kOperations);
  EXPECT_EQ(Word(bytes, 16), 2);

  const auto commands = DecodeCommands(bytes);
  ASSERT_TRUE(commands);
  ASSERT_THAT(commands->operations, SizeIs(2));
  EXPECT_EQ(commands->operations[1].inputs[0], commands->operations[0].outputs[0]);
  const NeonTensorDesc& record = commands->tensors.at(1);
  EXPECT_EQ(record.id, filter->GetId());
  EXPECT_EQ(record.dataType, NeonDataType::TENSOR_QUANT8_SYMM_PER_CHANNEL);
  EXPECT_EQ(record.scale, 0);
  EXPECT_EQ(record.channelDim, 3);
  EXPECT_THAT(std::vector(record.scales, record.scales + record.scalesSize),
              ElementsAre(0.5f, 0.25f, 2));
}

TEST_F(CommandTest, WritesParametersWhereTheDriverExpectsThem) {
  Tensor* x = AddInput({1, 9, 9, 8});
  const NNPadding padding{.top = 1, .right = 2, .bottom = 3, .left = 4};
  const auto words = [](const Tensor* result) {
    const auto operation = MakeOperation(*result->GetProducer());
    return std::vector(operation->words.begin(), operation->words.begin() + 9);
  };
  const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
  EXPECT_THAT(words(Add<Conv2DLayer>({x, MakeFloats({8, 3, 3, 8}), MakeFloats({8})}, NNSize{2, 1},
                                     padding, NNSize{1, 1})),
              ElementsAre(1, 3, 4, 2, 2, 1, 1, 1, 0));
  EXPECT_THAT(words(Add<GroupConv2DLayer>({x, MakeFloats({8, 3, 3, 1}), MakeFloats({8})},
                                          NNSize{2, 1}, padding, NNSize{1, 1})),
              ElementsAre(1, 3, 4, 2, 2, 1, 1, 1, 8));
  EXPECT_THAT(words(Add<MaxPool2DLayer>({x}, NNSize{3, 3}, NNSize{2, 2}, NNPadding())),
              ElementsAre(0, 0, 0, 0, 2, 2, 3, 3, 0));
  EXPECT_THAT(words(Add<SoftMaxLayer>({x}, 1.0f, 3u)),
              ElementsAre(bits(1), 3, 0, 0, 0, 0, 0, 0, 0));
  EXPECT_THAT(words(Add<LRNLayer>({x}, 5, 1.0f, 2.0f, 0.5f)),
              ElementsAre(5, bits(1), bits(2), bits(0.5), 0, 0, 0, 0, 0));
}

TEST_F(CommandTest, WritesNothingIfOperandsContradictEachOther) {
  Tensor* x = AddInput({2, 2});
  Layer* layer = builder.Create<AbsLayer>(x->shape, {x});
  writer.emplace(false);
  const NeonOperandLists operands = BuildNeonOperandLists(*layer);
  const NeonTensorDesc input = operands.inputs[0];
  NeonTensorDesc longer = input;
  longer.dims[1] = 3;
  writer->content.AddOperation(*MakeOperation(*layer), {input, longer}, operands.outputs);
  std::vector<uint8_t> bytes(writer->content.ComputeSize());
  EXPECT_FALSE(writer->content.Generate(bytes, bindings));
  EXPECT_THAT(bytes, testing::Each(0));
  const std::string tensor = "tensor " + std::to_string(x->GetId());
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre(EndsWith("]: ABS input number should be 1"),
                          EndsWith("]: " + tensor + " Dim[1] mismatch : (old) 2 != 3 (new)"),
                          HasSubstr("it cannot generate buffer")));
}

TEST_F(CommandTest, RefusesALayerWithoutAnOperation) {
  Tensor* x = AddInput({2, 2});
  Add<ElementWiseRSubLayer>({x, x});
  EXPECT_THAT(Write(), IsEmpty());
  EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("Not support ElementWiseBase type")));
}

TEST_F(CommandTest, KnowsHowManyOperandsEachOperationHas) {
  const auto code = [](uint32_t value) { return static_cast<NeonOperationCode>(value); };
  EXPECT_TRUE(IsValidInputCount(code(2), 0));
  EXPECT_FALSE(IsValidOutputCount(code(2), 2));
  EXPECT_FALSE(IsValidInputCount(code(7), 1));
  EXPECT_TRUE(IsValidInputCount(code(20001), 5));
  EXPECT_EQ(InputCountMessage(code(7)), "Unsupported OP input number is unknown");
  EXPECT_EQ(InputCountMessage(code(57)), "NEON_INSTANCE_NORMALIZATION: input number should be 3");
  EXPECT_EQ(OutputCountMessage(code(73)), "QUANTIZED_16BIT_LSTM ouput number should be 2");
}

TEST_F(CommandTest, RefusesABufferWithAnotherMagicNumber) {
  auto bytes = Write();
  bytes[0] = 'n';
  bytes[8] = 1;
  EXPECT_FALSE(DecodeCommands(bytes));
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre(HasSubstr("wrong magic num: expect2316258822155363662, but this")));
}

// Cuts a stored buffer short at every length, and then flips the bits of each byte. The reader must
// not access other memory, which a sanitizer would report.
TEST_F(CommandTest, ReadingADamagedBufferStaysInItsMemory) {
  Tensor* x = AddInput({DataType::UInt8Asymmetric, {1, 4, 4, 3}});
  AddOutput(Add<DepthwiseConv2DLayer>({x, MakeFilter({1, 1, 1, 3}, {1, 2, 3}), MakeBias(3)},
                                      NNSize{1, 1}, NNPadding(), NNSize{1, 1}));
  const auto bytes = Write();
  ASSERT_TRUE(DecodeCommands(bytes));
  for (size_t length = 0; length < bytes.size(); ++length) {
    // A block of its own, so that a sanitizer sees each read behind it.
    const std::vector<uint8_t> part(bytes.begin(), bytes.begin() + length);
    EXPECT_FALSE(DecodeCommands(part)) << length;
  }
  for (size_t i = 0; i < bytes.size(); ++i) {
    auto damaged = bytes;
    damaged[i] ^= 0xFF;
    if (const auto commands = DecodeCommands(damaged)) {
      for (const NeonTensorDesc& tensor : commands->tensors) EXPECT_LE(tensor.rank, 6);
    }
  }
}

}  // namespace
}  // namespace quiren::neon
