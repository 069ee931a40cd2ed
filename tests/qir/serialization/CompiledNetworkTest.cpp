#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/CompiledNetworkLoader.h"
#include "qir/serialization/CompiledNetworkWriter.h"

namespace quiren::dla {
namespace {

using testing::Each;
using testing::ElementsAre;

using Bytes = std::vector<uint8_t>;

constexpr uint64_t kLink = uint64_t{1} << 63 | 5;  // from the first result to the second
constexpr uint64_t kCode = 10, kWeights = 20, kInput = 30, kOutput = 40;  // ids of objects
constexpr uint64_t kNoObject = 11;  // an id that no object has
constexpr char kDamaged[] =
    "ERROR: Reading DLA failed. The DLA file may be damaged or its version mismatches the runtime";

// A network of two compiled results, of which the second reads the output of the first. Each has 16
// bytes of code, with the addresses of its input and of its weights. The weights are the last 8
// bytes of a buffer of 64.
class StoredNetwork : public testing::Test {
 protected:
  StoredNetwork() {
    auto graph = std::make_unique<CompiledGraph>();
    graph->AddCompiledResult(MakeResult(0, 0, kLink));
    graph->AddCompiledResult(MakeResult(1, kLink, 0));
    network_.mGraphs.push_back(std::move(graph));
  }

  // Makes result number `position` of the graph. `input` and `output` are links.
  std::unique_ptr<CompiledResult> MakeResult(uint32_t position, uint64_t input, uint64_t output) {
    // The buffer of the weights is filled with 0x11 in the first result, and with 0x22 in the
    // second.
    memory_.emplace_back(64, 0x11 * (position + 1));
    const auto weights = reinterpret_cast<uint64_t>(memory_.back().data());
    memory_.emplace_back(16, 0xCC);
    const auto code = reinterpret_cast<uint64_t>(memory_.back().data());

    // Four buffers, with an object in each: the weights, the input, the output and the code.
    MemoryMap map;
    map.AddBuffer(64, BufferType::kStatic, MemoryAffinity::kDram, /*addressGroup=*/0, weights);
    map.AddBuffer(8, BufferType::kInput, MemoryAffinity::kDram, /*addressGroup=*/0, kNoHandle);
    map.AddBuffer(8, BufferType::kOutput, MemoryAffinity::kDram, /*addressGroup=*/0, kNoHandle);
    map.AddCodeObject(kCode, /*size=*/16, code);
    map.mObjectMap.emplace_back(kWeights, /*size=*/8, /*buffer=*/0, /*offset=*/56,
                                qir::Dimensions{8}, qir::DataType::Int8, qir::DataType::Int8);
    map.mObjectMap.emplace_back(kInput, /*size=*/8, /*buffer=*/1, /*offset=*/0, qir::Dimensions{2},
                                qir::DataType::Float32, qir::DataType::Float32);
    map.mObjectMap.emplace_back(kOutput, /*size=*/8, /*buffer=*/2, /*offset=*/0, qir::Dimensions{2},
                                qir::DataType::Float32, qir::DataType::Float32);

    // The code has the address of the input at offset 0, and that of the weights at offset 8.
    // MapBuffers writes the latter, since the weights have memory already.
    BindingList bindings;
    bindings.Add(/*offset=*/0, kInput, Binding::k32Bits);
    bindings.Add(/*offset=*/8, kWeights, Binding::k64Bits);
    map.MapBuffers(bindings, memory_.back().data(), [](uint64_t handle) { return handle; });

    IOOpndToTensorMap operands;
    operands.mInputMap[input] = {{.mId = kInput}};
    operands.mOutputMap[output] = {{.mId = kOutput}};
    auto result = std::make_unique<CompiledResult>(compiler::TargetId::NEON, std::move(bindings),
                                                   std::move(map), std::move(operands), kCode);
    SetIOMapResultIndex(*result, position);
    return result;
  }

  // Returns the network as it is stored in a file.
  Bytes Write() {
    Bytes bytes;
    EXPECT_TRUE(WriteCompiledNetwork(network_, HostAddress, bytes));
    return bytes;
  }
  static uint8_t* HostAddress(compiler::TargetId::Kind targetKind, uint64_t handle) {
    EXPECT_EQ(targetKind, compiler::TargetId::NEON);
    return reinterpret_cast<uint8_t*>(handle);
  }
  CompiledResult& Result(size_t i) { return *network_.mGraphs[0]->mCompiledResults[i]; }

  CompiledNetwork network_;
  // What the buffers of the network hold: the weights and the code of the first result, then those
  // of the second.
  std::vector<Bytes> memory_;
};

// A stored record begins with the length of its contents, and so does each field in it.
TEST(StoredRecords, HaveFixedForms) {
  EXPECT_EQ(
      ToBytes(Binding(/*offset=*/0x10, /*objId=*/7, Binding::k64Bits, /*offsetInObject=*/-4)),
      (Bytes{0x2C, 0, 0, 0,                                         // length of the record
             4,    0, 0, 0, 0x10, 0,    0,    0,                    // mOffset
             4,    0, 0, 0, 0xFC, 0xFF, 0xFF, 0xFF,                 // mOffsetInObject
             8,    0, 0, 0, 7,    0,    0,    0,    0, 0,    0, 0,  // mObjId
             0x0C, 0, 0, 0,  // mAttrs, a record with one field:
             8,    0, 0, 0, 3,    0,    0,    0x40, 0, 0x40, 0, 0}));  // k64Bits, two 64-bit widths

  // The sizes of the fields, each with 4 bytes for its length, in a record with such a length.
  EXPECT_EQ(ToBytes(BufferRecord()).size(), 4u + (4 + 4)       // id
                                                + (4 + 8)      // targetSize
                                                + (4 + 1)      // bufferType
                                                + (4 + 1)      // memoryAffinity
                                                + (4 + 4 + 1)  // addrGroupId, a record
                                                + (4 + 1));    // alwaysRebind
  EXPECT_EQ(ToBytes(IOEntry()).size(), 4u + (4 + 8)            // mId
                                           + (4 + 4)           // mCompiledResultIdx
                                           + (4 + 4));         // mAttrs
}

// The bytes are blocks, each with its length in front: the header, and the empty lists of graphs
// and sections.
TEST(StoredRecords, AnEmptyNetworkIsStoredButNotLoaded) {
  CompiledNetwork network;
  Bytes bytes;
  ASSERT_TRUE(WriteCompiledNetwork(
      network, [](compiler::TargetId::Kind, uint64_t) { return nullptr; }, bytes));
  EXPECT_EQ(bytes, (Bytes{0x28, 0,    0,    0,                 // length of the network
                          0x0C, 0,    0,    0,    8, 0, 0, 0,  // the header has one field:
                          0x1A, 0x2D, 0xF4, 0x33,              // 0xD1A, and the version 212802
                          0,    0,    0,    0,                 // flags
                          8,    0,    0,    0,    0, 0, 0, 0, 0, 0, 0, 0,     // no graphs
                          8,    0,    0,    0,    0, 0, 0, 0, 0, 0, 0, 0}));  // no sections
  host::TakeLogRecords();
  EXPECT_EQ(CompiledNetworkLoader::Load(bytes), nullptr);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: Successfully load the netowrk but it is empty."));
}

// Stores a network, with flags and with a section of a backend, and loads it again. Its constants
// aren't copied then: they are used where they lie in the stored bytes.
TEST_F(StoredNetwork, IsLoadedCompletelyWithItsConstantsInPlace) {
  constexpr uint32_t kTag = 2000;  // of the section
  network_.mHeader.SetFlags(
      {.suppressInputConversion = 1, .suppressOutputConversion = 1, .scratchKilobytes = 1});
  Result(1).mRawSections.emplace_back(kTag, Bytes{1, 2, 3});
  const Bytes bytes = Write();
  const auto loaded = CompiledNetworkLoader::Load(bytes);
  ASSERT_NE(loaded, nullptr);
  EXPECT_EQ(loaded->mHeader.mValue >> 32, 0b111u);  // the lowest bit of each of the three fields
  EXPECT_EQ(ToBytes(*loaded), bytes);

  CompiledResult& result = *loaded->GetFirstGraph().mCompiledResults[1];
  EXPECT_TRUE(result.HasSection(kTag));

  // The weights have no memory of their own, but their whole buffer lies within `bytes`.
  EXPECT_FALSE(result.mMemoryMap.GetBufferOfObject(kWeights).mapped);
  const StaticDataRef weights = result.mStaticData.at(kWeights);
  EXPECT_EQ(weights.size(), 64u);
  EXPECT_THAT(weights, Each(0x22));
  EXPECT_TRUE(&bytes.front() < &weights.front() && &weights.back() < &bytes.back());
}

// The addresses in the stored code are 0. The code in memory, from which it was stored, keeps them.
TEST_F(StoredNetwork, HoldsNoAddressOfThisProcess) {
  const Bytes liveCode = memory_[1];
  const Bytes bytes = Write();
  const auto loaded = CompiledNetworkLoader::Load(bytes);
  ASSERT_NE(loaded, nullptr);
  const CompiledResult& result = *loaded->GetFirstGraph().mCompiledResults[0];
  EXPECT_THAT(result.mStaticData.at(kCode), ElementsAre(0, 0, 0, 0,                // of the input
                                                        0xCC, 0xCC, 0xCC, 0xCC,    // other code
                                                        0, 0, 0, 0, 0, 0, 0, 0));  // of the weights
  EXPECT_EQ(memory_[1], liveCode);
  EXPECT_THAT(std::span(liveCode).subspan(8), testing::Not(Each(0)));
}

TEST_F(StoredNetwork, IsAppendedToABuffer) {
  Bytes bytes = {1, 2, 3};
  ASSERT_TRUE(WriteCompiledNetwork(network_, HostAddress, bytes));
  EXPECT_EQ(Bytes(bytes.begin(), bytes.begin() + 3), (Bytes{1, 2, 3}));
  EXPECT_NE(CompiledNetworkLoader::Load(std::span(bytes).subspan(3)), nullptr);
}

TEST_F(StoredNetwork, CantBeWrittenIfAConstantHasNoMemory) {
  Result(1).mMemoryMap.GetBufferOfObject(kWeights).mapped = false;
  Bytes bytes;
  EXPECT_FALSE(WriteCompiledNetwork(network_, HostAddress, bytes));
  EXPECT_THAT(bytes, testing::IsEmpty());
}

TEST_F(StoredNetwork, RefusesFilesThatAreDamagedOrOfAnotherKind) {
  const Bytes bytes = Write();
  const auto load = [](std::span<const uint8_t> data) {
    host::TakeLogRecords();
    EXPECT_EQ(CompiledNetworkLoader::Load(data), nullptr);
    return host::TakeLogTexts();
  };
  const std::string invalid = "ERROR: The header of DLA is invalid.";
  EXPECT_THAT(load({}), ElementsAre("ERROR: The buffer of loaded network is a nullptr"));
  // The header takes the first 20 bytes.
  EXPECT_THAT(load(std::span(bytes).first(19)), ElementsAre("ERROR: Not a DLA file", invalid));
  EXPECT_THAT(load(std::span(bytes).first(bytes.size() - 30)), ElementsAre(kDamaged));

  // Behind the lengths of three blocks, 12 bytes, come 12 bits that mark such files. The version
  // follows.
  Bytes other = bytes;
  other[12] = 0x1B;
  EXPECT_THAT(load(other), ElementsAre("ERROR: Not a DLA file", invalid));
  other = bytes;
  other[13] += 0x10;
  EXPECT_THAT(load(other),
              ElementsAre("ERROR: The DLA file is V212803, mismatching runtime V212802", invalid));
}

// Each case makes one part of a sound network contradict the others: in the second result, `r`, or
// in the graph, `g`. A relocation is a Binding: a place in the code where an address belongs.
TEST_F(StoredNetwork, RefusesPartsThatContradictEachOther) {
  using R = CompiledResult;
  using G = CompiledGraph;
  static const Bytes longer(65);  // than the buffer of the weights, which has 64 bytes
  static const auto object = [](R& r, uint64_t id) -> MemoryObject& {
    return r.mMemoryMap.GetObject(id);
  };
  // Gives an object a dynamic shape.
  static const auto makeDynamic = [](R& r, uint64_t id) -> MemoryObject& {
    r.mHeader |= CompiledResult::kDynamicShape;
    object(r, id).objGraphDimensions = {qir::kDynamic};
    return object(r, id);
  };
  // The relocation for the address of the input, a word of 4 bytes at the beginning of the code.
  static const auto binding = [](R& r) -> Binding& {
    return r.mCodeInfoTable[0].mBindings.mBindings[0];
  };
  const struct {
    const char* what;
    void (*damage)(R& second, G& graph);
  } cases[] = {
      {"object in no buffer",
       [](R& r, G&) { object(r, kInput).bufferIdx = r.mMemoryMap.mBufferMap.size(); }},
      {"object past its buffer", [](R& r, G&) { object(r, kWeights).offsetInBuffer = 57; }},
      {"object before its buffer", [](R& r, G&) { object(r, kWeights).offsetInBuffer = ~0ull; }},
      {"something else in the buffer of an input",
       [](R& r, G&) {
         r.mStaticData.erase(kWeights);
         object(r, kWeights).bufferIdx = object(r, kInput).bufferIdx;
         object(r, kWeights).offsetInBuffer = 0;
       }},
      {"dynamic shape that doesn't begin its buffer",
       [](R& r, G&) { makeDynamic(r, kOutput).offsetInBuffer = 1; }},
      {"constants of a dynamic shape",
       [](R& r, G&) { makeDynamic(r, kWeights).offsetInBuffer = 0; }},
      {"buffers that are too large together",
       [](R& r, G&) {
         for (BufferRecord& record : r.mMemoryMap.mBufferMap) record.targetSize = uint64_t{1} << 62;
       }},
      {"two objects of one id", [](R& r, G&) { object(r, kInput).objId = kOutput; }},
      {"dynamic shape that the header conceals",
       [](R& r, G&) { object(r, kInput).objGraphDimensions = {qir::kDynamic}; }},
      {"unknown data type",
       [](R& r, G&) { object(r, kInput).objDataType = static_cast<qir::DataType>(63); }},
      {"no code", [](R& r, G&) { r.mCodeInfoTable.clear(); }},
      {"missing code", [](R& r, G&) { r.mCodeInfoTable[0].mCodeObjId = kNoObject; }},
      {"code among constants", [](R& r, G&) { r.mCodeInfoTable[0].mCodeObjId = kWeights; }},
      {"contents of an input", [](R& r, G&) { r.mStaticData[kInput] = {}; }},
      {"contents of nothing", [](R& r, G&) { r.mStaticData[kNoObject] = {}; }},
      {"contents past their buffer", [](R& r, G&) { r.mStaticData[kWeights] = longer; }},
      {"relocation past the code", [](R& r, G&) { binding(r).mOffset = 13; }},
      {"relocation to nothing", [](R& r, G&) { binding(r).mObjId = kNoObject; }},
      {"relocation of 16 bytes", [](R& r, G&) { binding(r).mAttrs.mValue = 4; }},
      {"relocation of 65 bits", [](R& r, G&) { binding(r).mAttrs.mValue = uint64_t{65} << 24; }},
      {"relocation into 65 bits", [](R& r, G&) { binding(r).mAttrs.mValue = uint64_t{65} << 40; }},
      {"relocation from bit 64", [](R& r, G&) { binding(r).mAttrs.mValue = uint64_t{64} << 16; }},
      {"relocation to bit 64", [](R& r, G&) { binding(r).mAttrs.mValue = uint64_t{64} << 32; }},
      {"relocation shifted by 64", [](R& r, G&) { binding(r).mAttrs.mValue = 64 << 8; }},
      {"operand of another result", [](R& r, G&) { SetIOMapResultIndex(r, 0); }},
      {"operand that is nothing",
       [](R& r, G&) { r.mIOOpndToTensorMap.mOutputMap[0][0].mId = kNoObject; }},
      {"graph input that is nothing",
       [](R&, G& g) { g.mIOMap.mInputMap.mData[0][0].mId = kNoObject; }},
      {"graph output of no result",
       [](R&, G& g) { g.mIOMap.mOutputMap.mData[0][0].mCompiledResultIdx = 2; }},
      {"unread graph input of a result",
       [](R&, G& g) { g.mIOMap.mInputMap.mData[0][0].mAttrs = IOEntry::kUnread; }},
      {"link that nobody writes",
       [](R&, G& g) { g.mCompiledResults[0]->mIOOpndToTensorMap.mOutputMap.clear(); }},
      {"link that two results write",
       [](R& r, G& g) {
         r.mIOOpndToTensorMap.mOutputMap[kLink + 1] = {{kOutput, 1, 0}};
         g.mCompiledResults[0]->mIOOpndToTensorMap.mOutputMap[kLink + 1] = {{kOutput, 0, 0}};
       }},
      {"link to a dynamic shape", [](R& r, G&) { makeDynamic(r, kInput); }},
      {"link to constants",
       [](R& r, G&) { object(r, kInput).bufferIdx = object(r, kWeights).bufferIdx; }},
      {"two links to one input",
       [](R& r, G& g) {
         r.mIOOpndToTensorMap.mInputMap[kLink + 1] = {{kInput, 1, 0}};
         g.mCompiledResults[0]->mIOOpndToTensorMap.mOutputMap[kLink + 1] = {{kOutput, 0, 0}};
       }},
      {"link to an input of the caller",
       [](R&, G& g) { g.mIOMap.mInputMap.mData[0].push_back({kInput, 1, 0}); }},
      {"link to an output of the caller",
       [](R&, G& g) { g.mIOMap.mOutputMap.mData[0].push_back({kInput, 1, 0}); }},
      {"link to itself",
       [](R& r, G&) { r.mIOOpndToTensorMap.mOutputMap[kLink] = {{kOutput, 1, 0}}; }},
  };

  Write();  // lets the results refer to their constants and code, which ToBytes stores
  EXPECT_NE(CompiledNetworkLoader::Load(ToBytes(network_)), nullptr)
      << "the network itself is sound";
  for (const auto& [what, damage] : cases) {
    SCOPED_TRACE(what);
    // Each case damages a fresh copy.
    const Bytes whole = Write();
    auto copy = CompiledNetworkLoader::Load(whole);
    ASSERT_NE(copy, nullptr);
    damage(*copy->GetFirstGraph().mCompiledResults[1], copy->GetFirstGraph());
    host::TakeLogRecords();
    EXPECT_EQ(CompiledNetworkLoader::Load(ToBytes(*copy)), nullptr);
    EXPECT_THAT(host::TakeLogTexts(), ElementsAre(kDamaged));
  }
}

TEST_F(StoredNetwork, AcceptsUnusualNetworksThatAreSound) {
  Write();  // lets the results refer to their constants and code, which ToBytes stores

  // Objects are normally sorted by their ids. Now the output comes first, and the code last.
  CompiledResult& result = Result(1);
  std::swap(result.mMemoryMap.mObjectMap.front(), result.mMemoryMap.mObjectMap.back());

  // The output has a dynamic shape, so its size needn't fit its buffer of 8 bytes.
  MemoryObject& dynamic = result.mMemoryMap.mObjectMap.front();
  dynamic.objGraphDimensions = {qir::kDynamic};
  result.mHeader |= CompiledResult::kDynamicShape;
  dynamic.objSize = 1 << 20;

  // An input of the graph that no result reads.
  network_.mGraphs[0]->mIOMap.mInputMap.mData.push_back(
      {{.mId = 1, .mCompiledResultIdx = IOEntry::kNoResult, .mAttrs = IOEntry::kUnread}});
  const auto loaded = CompiledNetworkLoader::Load(ToBytes(network_));
  ASSERT_NE(loaded, nullptr);
  EXPECT_NE(loaded->GetFirstGraph().mCompiledResults[1]->mMemoryMap.FindObject(kCode), nullptr);
}

}  // namespace
}  // namespace quiren::dla
