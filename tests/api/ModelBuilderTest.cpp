#include <gmock/gmock.h>

#include <array>
#include <memory>

#include "api/InterfaceFrame.h"
#include "api/ModelBuilder.h"
#include "host/platform/LogRecords.h"
#include "qir/serialization/BlockStreamWriter.h"

namespace quiren {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

using Dimensions = std::vector<uint32_t>;

class ModelTest : public testing::Test {
 protected:
  ModelTest() { host::TakeLogTexts(); }

  // Adds an operand to `model`, or to `model_` if that is nullptr, and returns its index.
  uint32_t AddOperand(int32_t type, const Dimensions& dimensions = {},
                      QuirenModel* model = nullptr) {
    if (!model) model = &model_;
    const QuirenOperandType record = {type, static_cast<uint32_t>(dimensions.size()),
                                      dimensions.data(), 0.0f, 0};
    EXPECT_EQ(QuirenModel_addOperand(model, &record), 0);
    return static_cast<uint32_t>(model->graph.operands.size() - 1);
  }

  // Adds a constant of `length` bytes, and returns its operand.
  const OperandRecord& AddBytes(uint32_t length) {
    const uint32_t index = AddOperand(QUIREN_TENSOR_QUANT8_ASYMM, {length});
    EXPECT_EQ(QuirenModel_setOperandValue(&model_, index, bytes_.data(), length), 0);
    return model_.graph.operands[index];
  }

  QuirenModel model_;
  std::array<uint8_t, 256> bytes_ = {1, 2, 3};
};

// Values of up to 128 bytes are copied into a pool of the model. Longer ones stay in the caller's
// memory.
TEST_F(ModelTest, SmallValuesAreCopiedAndLargeOnesReferenced) {
  // In the pool, a value of 4 bytes or more begins at a multiple of 4, and one of 2 or 3 bytes at a
  // multiple of 2.
  const struct {
    std::vector<uint32_t> lengths, offsets;  // of the values, in bytes
    size_t poolSize;
  } cases[] = {{{1, 4, 2, 3}, {0, 4, 8, 10}, 13}, {{1, 3, 4}, {0, 2, 8}, 12}};
  for (const auto& c : cases) {
    model_ = {};
    std::vector<uint32_t> offsets;
    for (const uint32_t length : c.lengths) offsets.push_back(AddBytes(length).location.offset);
    EXPECT_EQ(offsets, c.offsets);
    EXPECT_EQ(model_.constantCopyPool.size(), c.poolSize);
  }

  EXPECT_EQ(AddBytes(128).lifetime, OperandLifetime::kConstantCopy);
  const OperandRecord& large = AddBytes(129);
  EXPECT_EQ(large.lifetime, OperandLifetime::kConstantReference);
  EXPECT_EQ(large.valuePointer, bytes_.data());

  // When the model is finished, its operands point to the copies. Operand 1 has 3 bytes, as the
  // second case says. From then on, values can't be set.
  EXPECT_EQ(QuirenModel_finish(&model_), 0);
  const auto* copy = static_cast<const uint8_t*>(model_.graph.operands[1].valuePointer);
  EXPECT_THAT(std::vector(copy, copy + 3), ElementsAre(1, 2, 3));
  EXPECT_EQ(QuirenModel_setOperandValue(&model_, 0, bytes_.data(), 1), QUIREN_OUT_OF_MEMORY);
}

// Executions rely on the inputs and outputs of a finished model. So these can still be set if there
// are none yet, but not changed.
TEST_F(ModelTest, InputsAndOutputsStayAsExecutionsKnowThem) {
  const uint32_t x = AddOperand(QUIREN_TENSOR_FLOAT32, {1});
  EXPECT_EQ(QuirenModel_finish(&model_), 0);
  EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(&model_, 1, &x, 1, &x), 0);
  EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(&model_, 0, &x, 0, &x), QUIREN_BAD_STATE);
  EXPECT_THAT(model_.graph.inputIndexes, ElementsAre(x));
}

TEST_F(ModelTest, AValueHasTheSizeOfItsOperand) {
  const struct {
    int32_t type;
    Dimensions dimensions;
    size_t length;  // of the value, in bytes
    int result;
  } cases[] = {
      {QUIREN_BOOL, {}, 1, 0},
      {QUIREN_FLOAT16, {7}, 2, 0},  // scalars ignore their dimensions
      {QUIREN_TENSOR_FLOAT32, {2, 3}, 24, 0},
      {QUIREN_TENSOR_FLOAT32, {2, 3}, 23, QUIREN_BAD_DATA},
      {9001, {2}, 8, 0},              // a tensor of uint32_t, for which quiren.h has no name
      {16, {2}, 2, QUIREN_BAD_DATA},  // there is no such type
      {1 << 16 | 256, {}, 77, 0},     // the type of an extension, whose values have any length
      // These tensors are too large: they have 2^32 bytes, or 2^64 bytes in the last case. The
      // length 0 would match if the library calculated with 32 or 64 bits and ignored the overflow.
      // The second length is right, but doesn't fit in 32 bits.
      {QUIREN_TENSOR_QUANT8_ASYMM, {65536, 65536}, 0, QUIREN_BAD_DATA},
      {QUIREN_TENSOR_QUANT8_ASYMM,
       {65536, 65536},
       static_cast<size_t>(uint64_t{1} << 32),
       QUIREN_BAD_DATA},
      {QUIREN_TENSOR_FLOAT32, {1u << 31, 1u << 31, 1}, 0, QUIREN_BAD_DATA},
  };
  for (const auto& c : cases) {
    const uint32_t index = AddOperand(c.type, c.dimensions);
    EXPECT_EQ(QuirenModel_setOperandValue(&model_, index, bytes_.data(), c.length), c.result)
        << "type " << c.type << " length " << c.length;
  }
  EXPECT_THAT(host::TakeLogTexts(),
              Each(StartsWith("ERROR: QuirenModel_setOperandValue setting ")));
}

TEST_F(ModelTest, RefusedInputsAndOutputsChangeNothing) {
  const uint32_t index = AddOperand(QUIREN_TENSOR_FLOAT32, {1});
  const uint32_t good[] = {index}, bad[] = {index, 7};  // there is no operand 7

  // The operand stays the constant that it was, although both calls name it.
  EXPECT_EQ(QuirenModel_setOperandValue(&model_, index, bytes_.data(), 4), 0);
  EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(&model_, 0, nullptr, 1, good),
            QUIREN_UNEXPECTED_NULL);
  EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(&model_, 1, good, 2, bad), QUIREN_BAD_DATA);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: QuirenModel_identifyInputsAndOutputs passed operand 7 of 1"));
  EXPECT_TRUE(model_.graph.operands[index].IsConstant());
  EXPECT_THAT(model_.graph.inputIndexes, IsEmpty());

  // An accepted call makes it an output, which can't get a value.
  EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(&model_, 0, good, 1, good), 0);
  EXPECT_EQ(QuirenModel_setOperandValue(&model_, index, bytes_.data(), 4), 0);
  EXPECT_EQ(model_.graph.operands[index].lifetime, OperandLifetime::kOutput);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("WARNING: QuirenModel_setOperandValue ignores a value for operand 0, "
                          "an output"));
}

// The caller first names three constants as inputs or outputs by mistake, and then only `x`. The
// constants must have their values in the end, whether he has set them before, between or after
// these two calls.
TEST_F(ModelTest, InputsAndOutputsNamedByMistakeKeepTheirValues) {
  // With more than 128 bytes, a value isn't copied. So the operand points to `bytes_`.
  const auto add = [this] { return AddOperand(QUIREN_TENSOR_QUANT8_ASYMM, {129}); };
  const auto setValue = [this](uint32_t index) {
    EXPECT_EQ(QuirenModel_setOperandValue(&model_, index, bytes_.data(), 129), 0);
  };
  const uint32_t x = add(), before = add(), between = add(), after = add();
  const uint32_t inputs[] = {before, between}, outputs[] = {before, after};

  setValue(before);
  EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(&model_, 2, inputs, 2, outputs), 0);
  setValue(between);
  EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(&model_, 1, &x, 1, &x), 0);
  setValue(after);

  for (const uint32_t index : {before, between, after}) {
    EXPECT_EQ(model_.graph.operands[index].lifetime, OperandLifetime::kConstantReference) << index;
    EXPECT_EQ(model_.graph.operands[index].valuePointer, bytes_.data()) << index;
  }
}

// A filter that is quantised per channel needs a positive scale for each channel. This one has two
// channels along dimension 0. Its dimension 1 is dynamic, so the channels can't be there.
TEST_F(ModelTest, ChannelScalesFitTheirOperand) {
  const uint32_t index = AddOperand(QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL, {2, 0});
  const float scales[] = {0.5f, 0.25f}, negative[] = {0.5f, -1.0f};
  const struct {
    QuirenSymmPerChannelQuantParams params;  // channelDim, scaleCount, scales
    const char* log;                         // says which condition isn't met
  } cases[] = {
      {{2, 2, scales}, "Check failed: channelQuant.channelDim < operand.dimensions.size() ("},
      {{0, 2, nullptr}, "Check failed: channelQuant.scales != nullptr Q"},
      {{0, 1, scales}, "Check failed: channelQuant.scaleCount == operand.dimensions["},
      {{1, 0, scales}, "Check failed: operand.dimensions[channelQuant.channelDim] != 0u "},
      {{0, 2, negative}, "Check failed: channelQuant.scales[i] > 0.0f "},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(QuirenModel_setOperandSymmPerChannelQuantParams(&model_, index, &c.params),
              QUIREN_BAD_DATA);
    EXPECT_THAT(host::TakeLogTexts(), ElementsAre(StartsWith(c.log)));
  }
  const QuirenSymmPerChannelQuantParams good = {0, 2, scales};
  EXPECT_EQ(QuirenModel_setOperandSymmPerChannelQuantParams(&model_, index, &good), 0);
  EXPECT_THAT(model_.graph.operands[index].channelQuant.scales, ElementsAre(0.5f, 0.25f));
}

// The code of an extension's type has the type's number in the lower 16 bits, and above them the
// extension's prefix. The first extension that a model uses has the prefix 1.
TEST_F(ModelTest, ExtensionsGetPrefixesAsTheyAreAskedFor) {
  const char* name = "com.orbavine.general_operation";
  int32_t type = 0;
  EXPECT_EQ(QuirenModel_getExtensionOperationType(&model_, name, 0, &type), 0);
  EXPECT_EQ(type, 1 << 16 | 0);
  EXPECT_EQ(QuirenModel_getExtensionOperandType(&model_, name, 256, &type), 0);
  EXPECT_EQ(type, 1 << 16 | 256);
  EXPECT_EQ(QuirenModel_getExtensionOperandType(&model_, "other", 256, &type), QUIREN_OP_FAILED);
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Not Supported extension name: other"));

  // An operand of such a type can have additional data, but only once the model is finished.
  const uint32_t index = AddOperand(type);
  EXPECT_EQ(QuirenModel_setOperandExtensionData(&model_, index, bytes_.data(), 2),
            QUIREN_BAD_STATE);
  EXPECT_EQ(QuirenModel_finish(&model_), 0);
  EXPECT_EQ(QuirenModel_setOperandExtensionData(&model_, index, bytes_.data(), 0), QUIREN_BAD_DATA);
  EXPECT_EQ(QuirenModel_setOperandExtensionData(&model_, index, bytes_.data(), 2), 0);
  EXPECT_THAT(model_.graph.operands[index].extensionData, ElementsAre(1, 2));
}

// Each model refers to the one before it twice, but must be stored only once. Otherwise, the
// outermost model would have about 2^40 subgraphs. The models differ in the dimensions of their
// operand 0, and their operands 1 and 2 refer to the model before.
TEST_F(ModelTest, ReferencesOfNestedModelsLeadIntoTheFinishedModel) {
  std::vector<std::unique_ptr<QuirenModel>> models;
  for (uint32_t depth = 0; depth < 40; ++depth) {
    auto model = std::make_unique<QuirenModel>();
    AddOperand(QUIREN_TENSOR_FLOAT32, {depth + 1}, model.get());
    for (int i = 0; depth > 0 && i < 2; ++i) {
      const uint32_t operand = AddOperand(QUIREN_SUBGRAPH, {}, model.get());
      EXPECT_EQ(QuirenModel_setOperandValueFromModel(model.get(), operand, models.back().get()), 0);
    }
    EXPECT_EQ(QuirenModel_finish(model.get()), 0);
    models.push_back(std::move(model));
  }

  // `subgraphs` has a copy of each inner model. From the outermost model, follow the references
  // down to the innermost one, by operand 1 and operand 2 in turn.
  const QuirenModel& outermost = *models.back();
  ASSERT_EQ(outermost.subgraphs.size(), outermost.referencedModels.size());
  EXPECT_LT(outermost.subgraphs.size(), 100u);
  const SubgraphRecord* graph = &outermost.graph;
  for (uint32_t depth = 40; depth > 1; --depth) {
    ASSERT_EQ(graph->operands[0].dimensions, Dimensions{depth});
    graph = &outermost.subgraphs.at(graph->operands[depth % 2 + 1].subgraphIndex);
  }
  EXPECT_EQ(graph->operands[0].dimensions, Dimensions{1});
}

TEST_F(ModelTest, OnlyFinishedModelsAreValues) {
  QuirenModel branch;
  const uint32_t index = AddOperand(QUIREN_SUBGRAPH);
  EXPECT_EQ(QuirenModel_setOperandValueFromModel(&model_, index, &branch), QUIREN_BAD_STATE);
  EXPECT_EQ(QuirenModel_finish(&branch), 0);
  // There is no operand `index + 1`.
  EXPECT_EQ(QuirenModel_setOperandValueFromModel(&model_, index + 1, &branch), QUIREN_BAD_DATA);
  EXPECT_EQ(QuirenModel_setOperandValueFromModel(&model_, index, &branch), 0);
  EXPECT_EQ(QuirenModel_finish(&model_), 0);
  EXPECT_EQ(QuirenModel_setOperandValueFromModel(&model_, index, &branch), QUIREN_OUT_OF_MEMORY);
}

// With kDebugModel, QuirenModel_finish writes the model to the log, as a graph that the program
// Graphviz draws. Nodes d0 to d2 are the operands, and n0 and n1 the operations.
TEST_F(ModelTest, AFinishedModelCanBeDrawn) {
  const uint32_t image = AddOperand(QUIREN_TENSOR_FLOAT32, {1, 4});
  const uint32_t fuse = AddOperand(QUIREN_INT32);
  const uint32_t sum = AddOperand(QUIREN_TENSOR_FLOAT32, {1, 4});
  const uint32_t inputs[] = {image, image, fuse}, outputs[] = {sum};
  EXPECT_EQ(QuirenModel_setOperandValue(&model_, fuse, bytes_.data(), 4), 0);
  EXPECT_EQ(QuirenModel_addOperation(&model_, QUIREN_ADD, 3, inputs, 1, outputs), 0);
  // An operation without a name appears as "Unknown".
  EXPECT_EQ(QuirenModel_addOperationExtension(&model_, /*name=*/"", /*vendor=*/"v",
                                              /*device=*/nullptr, 1, outputs, 1, outputs),
            0);
  EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(&model_, 1, inputs, 1, outputs), 0);

  host::TakeLogTexts();
  AdapterDebugLevel() = kDebugModel;
  EXPECT_EQ(QuirenModel_finish(&model_), 0);
  AdapterDebugLevel() = 0;

  std::string text;
  for (const std::string& line : host::TakeLogTexts()) text += line + "\n";
  EXPECT_EQ(text, R"dot(INFO: // ModelBuilder::finish
INFO: digraph {
INFO:     d0 [style=filled fillcolor=black fontcolor=white label="0 = input[0]\nTF32(1x4)"]
INFO:     d1 [label="1: COPY\nI32"]
INFO:     d2 [style=filled fillcolor=black fontcolor=white label="2 = output[0]\nTF32(1x4)"]
INFO:     n0 [shape=box ordering=in label="0: ADD"]
INFO:     d0 -> n0 [label=0]
INFO:     d0 -> n0 [label=1]
INFO:     d1 -> n0 [label=2]
INFO:     n0 -> d2
INFO:     n1 [shape=box label="1: Unknown(10000)"]
INFO:     d2 -> n1
INFO:     n1 -> d2
INFO: }
)dot");
}

// Stored networks begin with these records, so their size mustn't change. Each record, and each of
// its fields, has its length in front, which takes 4 bytes. A list also has its number of elements,
// which takes 8 bytes.
TEST_F(ModelTest, StoredOperandsTake100Bytes) {
  AddOperand(QUIREN_FLOAT32);

  // 4 for the length of the record, 5 * 8 for its numbers, 12 for the empty list of dimensions, 20
  // for `location`, and 24 for `channelQuant`.
  EXPECT_EQ(ToBytes(model_.graph.operands[0]).size(), 100u);
  // The graph has a list with this operand, and two empty lists: those of the inputs and outputs.
  EXPECT_EQ(ToBytes(model_.graph).size(), 4 + (4 + 8 + 100u) + 2 * (4 + 8));
}

}  // namespace
}  // namespace quiren
