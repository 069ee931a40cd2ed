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

// The sizes of the parts of a command buffer, in bytes. CommandFormat.h describes the parts.
constexpr uint32_t kHeaderSize = 24;
constexpr uint32_t kOperationHeaderSize = 144;
constexpr uint32_t kOperandSize = 72;
// A convolution has four operands: input, filter, bias and output.
constexpr uint32_t kConvolutionSize = kOperationHeaderSize + 4 * kOperandSize;
// The scales of channels follow a header, and those of each tensor another one.
constexpr uint32_t kScalesHeaderSize = 16;
constexpr uint32_t kTensorScalesHeaderSize = 16;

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
  // Returns the 32-bit number at `offset`. Throws an exception if the buffer ends before.
  uint32_t Word(const std::vector<uint8_t>& bytes, size_t offset) {
    uint32_t word;
    std::memcpy(&word, &bytes.at(offset + 3) - 3, sizeof(word));
    return word;
  }

  // Makes a filter of zeros, with a scale for each output channel.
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
    ASSERT_THAT(bytes, SizeIs(kHeaderSize));
    EXPECT_EQ(std::string(bytes.begin(), bytes.begin() + 4), "Neon");
    EXPECT_EQ(Word(bytes, 4), 0x20250120);  // the version of the format
    // Four words follow: the number of operations, their size, whether there are scales of
    // channels, and `relaxFp32`.
    EXPECT_THAT(std::vector<uint8_t>(bytes.begin() + 8, bytes.end()),
                ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, relaxFp32, 0, 0, 0));
  }
}

// Two convolutions have the same filter and the same bias.
TEST_F(CommandTest, WritesOperandsInOrderAndDeclaresConstantsOnce) {
  Tensor* x = AddInput({1, 224, 224, 3});
  Constant* filter = MakeFloats({3, 3, 3, 3});
  Constant* bias = MakeFloats({3});
  const auto convolve = [&](Tensor* input) {
    return Add<Conv2DLayer>({input, filter, bias}, /*stride=*/NNSize{1, 1}, NNPadding{1, 1, 1, 1},
                            /*dilation=*/NNSize{1, 1});
  };
  Tensor* first = convolve(x);
  Tensor* second = convolve(first);
  AddOutput(second);
  const auto bytes = Write();
  ASSERT_THAT(bytes, SizeIs(kHeaderSize + 2 * kConvolutionSize));

  // The runtime writes the addresses of some tensors into the buffer. Collect the id of each such
  // tensor, and the offset where its address belongs.
  std::vector<std::pair<uint64_t, uint32_t>> addresses;
  for (const dla::Binding& binding : bindings.mBindings) {
    addresses.emplace_back(binding.mObjId, binding.mOffset);
  }
  // Returns the offset of the address of an operand. Both parameters are indices.
  const auto getOffset = [](uint32_t operation, uint32_t operand) {
    constexpr uint32_t kIdSize = 8;  // the id of the tensor comes before its address
    return kHeaderSize + operation * kConvolutionSize + kOperationHeaderSize +
           operand * kOperandSize + kIdSize;
  };
  // The tensor `first` between the convolutions is missing: the driver library has memory for it.
  EXPECT_THAT(addresses, ElementsAre(std::pair(x->GetId(), getOffset(0, 0)),
                                     std::pair(filter->GetId(), getOffset(0, 1)),
                                     std::pair(bias->GetId(), getOffset(0, 2)),
                                     std::pair(filter->GetId(), getOffset(1, 1)),
                                     std::pair(bias->GetId(), getOffset(1, 2)),
                                     std::pair(second->GetId(), getOffset(1, 3))));
  EXPECT_EQ(writer->objects.size(), 4);  // x, filter, bias and second

  // There is an origin for each operation, although these layers come from no caller's model.
  EXPECT_THAT(writer->origins.commands, SizeIs(2));
  EXPECT_EQ(writer->origins.commands.at(1).origins.at(0).id, LayerOrigin::kUnknown);
}

// Two depthwise convolutions have the same filter, with a scale for each channel. These scales are
// written only once.
TEST_F(CommandTest, WritesTheScalesOfChannelsBehindTheOperations) {
  const Shape shape(DataType::UInt8Asymmetric, {1, 4, 4, 3}, 0.5f, 10);
  Tensor* x = AddInput(shape);
  Constant* filter = MakeFilter({1, 1, 1, 3}, {0.5f, 0.25f, 2});
  for (int i = 0; i < 2; ++i) {
    x = Add<DepthwiseConv2DLayer>({x, filter, MakeBias(3)}, /*stride=*/NNSize{1, 1}, NNPadding(),
                                  /*dilation=*/NNSize{1, 1});
  }
  AddOutput(x);
  const auto bytes = Write();

  // The header has the size of the operations at offset 12, and at offset 16 a code that says what
  // follows them.
  constexpr uint32_t kOperationsSize = 2 * kConvolutionSize;
  constexpr uint32_t kScalesSize = kTensorScalesHeaderSize + 3 * sizeof(float);
  ASSERT_THAT(bytes, SizeIs(kHeaderSize + kOperationsSize + kScalesHeaderSize + kScalesSize));
  EXPECT_EQ(Word(bytes, 12), kOperationsSize);
  EXPECT_EQ(Word(bytes, 16), 2);  // OptionalData::EXTRA_PARAM: scales

  // Read the buffer back. The filter is the second tensor.
  const auto commands = DecodeCommands(bytes);
  ASSERT_TRUE(commands);
  ASSERT_THAT(commands->operations, SizeIs(2));
  EXPECT_EQ(commands->operations[1].inputs[0], commands->operations[0].outputs[0]);
  const NeonTensorDesc& record = commands->tensors.at(1);
  EXPECT_EQ(record.id, filter->GetId());
  EXPECT_EQ(record.dataType, NeonDataType::TENSOR_QUANT8_SYMM_PER_CHANNEL);
  EXPECT_EQ(record.scale, 0);       // there is no scale for the whole tensor
  EXPECT_EQ(record.channelDim, 3);  // the last dimension has the channels
  EXPECT_THAT(std::vector(record.scales, record.scales + record.scalesSize),
              ElementsAre(0.5f, 0.25f, 2));
}

// The parameters of an operation are a row of 32-bit words, whose order NeonDriver.h defines.
TEST_F(CommandTest, WritesParametersWhereTheDriverExpectsThem) {
  Tensor* x = AddInput({1, 9, 9, 8});
  const NNPadding padding{.top = 1, .right = 2, .bottom = 3, .left = 4};
  // Returns the first nine words for the layer that computes `result`. None of the operations below
  // has more parameters.
  const auto words = [](const Tensor* result) {
    const auto operation = MakeOperation(*result->GetProducer());
    return std::vector(operation->words.begin(), operation->words.begin() + 9);
  };
  const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };

  // Convolutions: padding at the top, bottom, left and right; width and height of the stride, then
  // of the dilation; number of groups. The grouped one has 8 groups, since each of its filters
  // reads one of the 8 channels.
  EXPECT_THAT(words(Add<Conv2DLayer>({x, MakeFloats({8, 3, 3, 8}), MakeFloats({8})},
                                     /*stride=*/NNSize{2, 1}, padding, /*dilation=*/NNSize{1, 1})),
              ElementsAre(1, 3, 4, 2, 2, 1, 1, 1, 0));
  EXPECT_THAT(words(Add<GroupConv2DLayer>({x, MakeFloats({8, 3, 3, 1}), MakeFloats({8})},
                                          /*stride=*/NNSize{2, 1}, padding,
                                          /*dilation=*/NNSize{1, 1})),
              ElementsAre(1, 3, 4, 2, 2, 1, 1, 1, 8));

  // Pools: padding, stride and window.
  EXPECT_THAT(words(Add<MaxPool2DLayer>({x}, /*window=*/NNSize{3, 3}, /*stride=*/NNSize{2, 2},
                                        NNPadding())),
              ElementsAre(0, 0, 0, 0, 2, 2, 3, 3, 0));

  EXPECT_THAT(words(Add<SoftMaxLayer>({x}, /*beta=*/1.0f, /*axis=*/3u)),
              ElementsAre(bits(1), 3, 0, 0, 0, 0, 0, 0, 0));
  EXPECT_THAT(words(Add<LRNLayer>({x}, /*radius=*/5, /*bias=*/1.0f, /*alpha=*/2.0f, /*beta=*/0.5f)),
              ElementsAre(5, bits(1), bits(2), bits(0.5), 0, 0, 0, 0, 0));
}

// Two operations read the same tensor, but their records of it disagree about one of its extents.
TEST_F(CommandTest, WritesNothingIfOperandsContradictEachOther) {
  Tensor* x = AddInput({2, 2});
  Layer* layer = builder.Create<AbsLayer>(x->shape, {x});
  writer.emplace(/*relaxFp32=*/false);
  const NeonOperandLists operands = BuildNeonOperandLists(*layer);
  NeonTensorDesc longer = operands.inputs[0];
  longer.dims[1] = 3;  // in place of 2
  writer->content.AddOperation(*MakeOperation(*layer), operands.inputs, operands.outputs);
  writer->content.AddOperation(*MakeOperation(*layer), longer, operands.outputs);
  std::vector<uint8_t> bytes(writer->content.ComputeSize());
  EXPECT_FALSE(writer->content.Generate(bytes, bindings));
  EXPECT_THAT(bytes, testing::Each(0));

  const std::string tensor = "tensor " + std::to_string(x->GetId());
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre(EndsWith("]: " + tensor + " Dim[1] mismatch : (old) 2 != 3 (new)"),
                          HasSubstr("it cannot generate buffer")));
}

TEST_F(CommandTest, WritesNothingIfAnOperationHasTooManyInputs) {
  Tensor* x = AddInput({2, 2});
  Layer* layer = builder.Create<AbsLayer>(x->shape, {x});
  writer.emplace(/*relaxFp32=*/false);
  const NeonOperandLists operands = BuildNeonOperandLists(*layer);
  const NeonTensorDesc& input = operands.inputs[0];
  writer->content.AddOperation(*MakeOperation(*layer), {input, input}, operands.outputs);
  std::vector<uint8_t> bytes(writer->content.ComputeSize());
  EXPECT_FALSE(writer->content.Generate(bytes, bindings));
  EXPECT_THAT(bytes, testing::Each(0));
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre(EndsWith("]: ABS input number should be 1"),
                                                HasSubstr("it cannot generate buffer")));
}

// The driver library has no operation that subtracts the first operand from the second.
TEST_F(CommandTest, RefusesALayerWithoutAnOperation) {
  Tensor* x = AddInput({2, 2});
  Add<ElementWiseRSubLayer>({x, x});
  EXPECT_THAT(Write(), IsEmpty());
  EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("Not support ElementWiseBase type")));
}

TEST_F(CommandTest, KnowsHowManyOperandsEachOperationHas) {
  const auto code = [](uint32_t value) { return static_cast<NeonOperationCode>(value); };
  const NeonOperationCode concatenation = code(2), layerNormalization = code(20001);
  const NeonOperationCode unknown = code(7);         // no operation has this code
  EXPECT_TRUE(IsValidInputCount(concatenation, 0));  // it takes any number of inputs
  EXPECT_FALSE(IsValidOutputCount(concatenation, 2));
  EXPECT_FALSE(IsValidInputCount(unknown, 1));
  EXPECT_TRUE(IsValidInputCount(layerNormalization, 5));
  EXPECT_EQ(InputCountMessage(unknown), "Unsupported OP input number is unknown");

  // The colon and the spelling mistake in these two messages must stay.
  EXPECT_EQ(InputCountMessage(code(57)), "NEON_INSTANCE_NORMALIZATION: input number should be 3");
  EXPECT_EQ(OutputCountMessage(code(73)), "QUANTIZED_16BIT_LSTM ouput number should be 2");
}

TEST_F(CommandTest, RefusesABufferWithAnotherMagicNumber) {
  auto bytes = Write();
  bytes[0] = 'n';  // in place of 'N'
  // Let the header claim that an operation follows, which is missing. The log has no error about
  // that, since the reader stops at the magic number.
  bytes[8] = 1;
  EXPECT_FALSE(DecodeCommands(bytes));
  // The message has the first eight bytes as one number: "Neon" and the version of the format.
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre(HasSubstr("wrong magic num: expect2316258822155363662, but this")));
}

// Cuts a stored buffer short at every length, and then flips the bits of each byte. The reader must
// not access other memory, which a sanitizer would report.
TEST_F(CommandTest, ReadingADamagedBufferStaysInItsMemory) {
  Tensor* x = AddInput({DataType::UInt8Asymmetric, {1, 4, 4, 3}});
  AddOutput(Add<DepthwiseConv2DLayer>({x, MakeFilter({1, 1, 1, 3}, {1, 2, 3}), MakeBias(3)},
                                      /*stride=*/NNSize{1, 1}, NNPadding(),
                                      /*dilation=*/NNSize{1, 1}));
  const auto bytes = Write();
  ASSERT_TRUE(DecodeCommands(bytes));

  for (size_t length = 0; length < bytes.size(); ++length) {
    // A block of its own, so that a sanitizer sees each read behind it.
    const std::vector<uint8_t> part(bytes.begin(), bytes.begin() + length);
    EXPECT_FALSE(DecodeCommands(part)) << length;
  }

  // Some damaged buffers can still be decoded, for example if only a scale has changed. Then no
  // tensor may have more than the 6 dimensions for which its record has room.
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
