#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/v3/command/CmdStreamAssembler.h"
#include "tests/support/ExpectedText.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace zuna3;
using testing::ElementsAre;
using testing::HasSubstr;

// Returns a command with these fields. All others are 0.
template <typename Command>
OpBuilder<Command> Make(std::initializer_list<std::pair<typename Command::Field, int64_t>> fields) {
  OpBuilder<Command> builder;
  for (const auto& [field, value] : fields) builder.Set(field, value);
  return builder;
}

// Each field of a command has its own bits in the words of the command, behind the number of the
// command in the lowest bits. In the expected words, `5 << 7`, for example, is a field with the
// value 5 that begins at bit 7.
TEST(OpBuilderTest, FieldsBecomeWords) {
  EXPECT_THAT(Make<SBLD_CFG>({{SBLD_CFG::wsbuf_mode, 1},
                              {SBLD_CFG::func, 1},
                              {SBLD_CFG::act1_wsbuf_startaddr, 2},
                              {SBLD_CFG::act1_wsbuf_endaddr, 5},
                              {SBLD_CFG::wsbuf_consumer, 1}})
                  .Words(),
              ElementsAre(1 | 1 << 14, 1 | 2 << 3 | 5 << 7 | 1 << 19));
  EXPECT_THAT(Make<TNPS_CFG>({{TNPS_CFG::rsbuf_mode, 1},
                              {TNPS_CFG::rsbuf_startaddr, 8},
                              {TNPS_CFG::rsbuf_endaddr, 11},
                              {TNPS_CFG::wsbuf_mode, 1},
                              {TNPS_CFG::wsbuf_startaddr, 2},
                              {TNPS_CFG::wsbuf_endaddr, 5},
                              {TNPS_CFG::wsbuf_consumer, 1}})
                  .Words(),
              ElementsAre(1 | 1 << 4 | 1 << 6, 2 | 5 << 4 | 8 << 8 | 11 << 12 | 1 << 16));
  // The number of this command is 0x12. Each signal has a byte, which is 0xFF for kNoSignal.
  EXPECT_THAT(Make<WAIT_VID>({{WAIT_VID::mrv_id_0, 5},
                              {WAIT_VID::mrv_id_1, kNoSignal},
                              {WAIT_VID::mrv_id_2, kNoSignal},
                              {WAIT_VID::mrv_id_3, kNoSignal},
                              {WAIT_VID::mrv_id_4, kNoSignal},
                              {WAIT_VID::mrv_id_5, kNoSignal},
                              {WAIT_VID::mrv_id_6, kNoSignal},
                              {WAIT_VID::mrv_id_7, kNoSignal}})
                  .Words(),
              ElementsAre(0x12, 0xFFFFFF05, 0xFFFFFFFF));
  EXPECT_THAT(Make<POOL_FUSE_BL>({}).Words(), ElementsAre(4, 0, 0, 0));
}

// Checks that each bit of the command belongs to exactly one of its fields.
template <typename Command>
void TestBits() {
  const CommandInfo& info = InfoOf(CommandOf(typename Command::Field{}));
  std::vector<uint32_t> usedBits(info.words);  // of the fields so far
  for (size_t i = 0; i < info.fields.size(); ++i) {
    const FieldInfo& field = info.fields[i];
    // Set all bits of this field, and none of the others.
    const auto ones = field.kind == FieldKind::kSigned ? -1 : (int64_t{1} << field.width) - 1;
    OpBuilder<Command> builder;
    builder.Set(Command::op_index, 0).Set(typename Command::Field(i), ones);
    for (size_t word = 0; word < info.words; ++word) {
      EXPECT_EQ(usedBits[word] & builder.Words()[word], 0) << info.name << " " << field.name;
      usedBits[word] |= builder.Words()[word];
    }
  }
  EXPECT_THAT(usedBits, testing::Each(~0u)) << info.name;
}

// Runs TestBits for each command that ZUNA 3.0 has.
TEST(OpBuilderTest, FieldsHaveBitsOfTheirOwn) {
#define COMMAND(name, engine, opcode, words) TestBits<name>();
#include "quiren/proprietary/zuna3/Commands.def"
}

// Fields have few bits. A value that is too large for its field is an error, but the command is
// written all the same.
TEST(OpBuilderTest, TheLogNamesFieldsThatCannotHoldTheirValue) {
  host::TakeLogTexts();  // forget earlier texts

  // A stride of 16 doesn't fit into its 4 bits, and -128 isn't unsigned. But both fields are
  // defined as the low bits of their values, so there is no error: the low bits are 0 and 0xFF80.
  // The first word is the number of the command.
  const auto config = Make<CBLD_CFG>({{CBLD_CFG::stride_x, 16}, {CBLD_CFG::pad_value, -128}});
  EXPECT_TRUE(config.IsSound());
  EXPECT_THAT(config.Words().first(3), ElementsAre(1, 0, 0xFF80));
  EXPECT_THAT(host::TakeLogTexts(), testing::IsEmpty());

  // An address can lie up to INT32_MAX bytes behind the start of its object.
  OpBuilder<SBLD_ACT1> loader;
  EXPECT_TRUE(loader.SetAddress(SBLD_ACT1::addr, /*objectId=*/1, INT32_MAX).IsSound());
  EXPECT_FALSE(
      loader.SetAddress(SBLD_ACT1::addr, /*objectId=*/1, int64_t{INT32_MAX} + 1).IsSound());
  host::TakeLogTexts();

  // The height has 16 bits, so 70,000 is an error. The word has the low bits of the height, and the
  // width.
  CmdStreamAssembler assembler;
  EngineCmdGroup group = assembler.NewGroup(Engine::CFG);
  group.Add<CFG_FLOW>().Set(CFG_FLOW::act_h, 70'000).Set(CFG_FLOW::act_w, 3);
  group.Emit();
  assembler.EndBatch();
  EXPECT_FALSE(assembler.IsSound());
  EXPECT_EQ(assembler.Words()[2], (70'000 & 0xFFFF) | 3 << 16);
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: CFG_FLOW: act_h can't hold 70000"));
}

// --- Streams ---

class CmdStreamAssemblerTest : public testing::Test {
 protected:
  // Adds a packet with these commands, whose fields are all 0.
  template <typename... Commands>
  void AddPacket(Engine engine) {
    EngineCmdGroup group = assembler.NewGroup(engine);
    (group.Add<Commands>(), ...);
    group.Emit();
  }
  // Adds a batch of this size. Its packets have 128 words, the most that they can have, but for the
  // last one.
  void AddBatch(size_t bytes) {
    for (size_t words = bytes / 4; words != 0;) {
      const size_t size = std::min<size_t>(words, 128);
      EngineCmdGroup group = assembler.NewGroup(Engine::CTRL);
      for (size_t i = 1; i < size; ++i) group.Add<RETURN>();
      group.Emit();
      words -= size;
    }
    assembler.EndBatch();
  }
  // Returns a text that lists the commands of the stream.
  std::string Text() const { return ToText(assembler.Words()); }

  CmdStreamAssembler assembler;
};

// The commands of one engine form a packet, which begins with a header word. Several packets form a
// batch, which is filled up to a multiple of 16 bytes.
//
// A header has the mark 0xA5 in its highest bits. Behind it come 12 bits for the packet's position
// in the batch, 5 for the engine, and 7 for the number of words behind the header.
TEST_F(CmdStreamAssemblerTest, PacketsHaveHeadersAndBatchesAreFilledUp) {
  // CFG_FLOW has 9 words. With the header, these are 10, which are filled up to 12.
  AddPacket<CFG_FLOW>(Engine::CFG);
  EXPECT_TRUE(assembler.HasOpenBatch());
  assembler.EndBatch();
  EXPECT_THAT(assembler.Words(), ElementsAre(0xA5000009, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
  EXPECT_FALSE(assembler.HasOpenBatch());

  AddPacket<CFG_FLOW>(Engine::CFG);
  AddPacket<CBLD_CFG>(Engine::CBLD);
  AddPacket<CONV_CFG>(Engine::CONV);
  assembler.EndBatch();
  // The header of the third packet comes after the first batch, with 12 words, and after two
  // packets with 10 and 9 words. The packet has position 2 and 19 words, and CONV is engine 4.
  EXPECT_EQ(assembler.Words()[12 + 10 + 9], 0xA5000000 | 2 << 12 | 4 << 7 | 19);
  EXPECT_EQ(assembler.NumBatches(), 2);
  EXPECT_TRUE(assembler.IsSound());
}

// A batch must not reach across a multiple of 1 MiB, which is 0x100000 bytes. If the second batch
// would, it begins there instead.
TEST_F(CmdStreamAssemblerTest, BatchesDoNotReachAcrossAMebibyte) {
  const struct {
    size_t first, second;  // sizes in bytes
    size_t secondBegin;
  } cases[] = {
      // The second batch also moves if it would end exactly at 1 MiB. It stays if it ends 16 bytes
      // before.
      {0x80000, 0x80000, 0x100000},
      {0x80000, 0x7FFF0, 0x80000},
      {0xFFFF0, 0x10, 0x100000},
      // A batch may have a whole MiB.
      {0x100000, 0x100000, 0x100000},
  };
  for (const auto& c : cases) {
    assembler = {};
    AddBatch(c.first);
    AddBatch(c.second);
    EXPECT_EQ(assembler.Words().size() * 4, c.secondBegin + c.second);
    EXPECT_TRUE(assembler.IsSound());
    EXPECT_THAT(Text(), HasSubstr("batch 1\nCTRL\n"));  // the reader finds the second batch
  }
}

// A packet has at most 128 words with its header, a batch at most 4096 packets.
TEST_F(CmdStreamAssemblerTest, PacketsAndBatchesThatAreTooLargeAreErrors) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CTRL);
  for (int i = 0; i < 127; ++i) group.Add<RETURN>();  // a command of one word
  group.Emit();
  EXPECT_TRUE(assembler.IsSound());
  group.Add<RETURN>();
  group.Emit();
  EXPECT_FALSE(assembler.IsSound());

  assembler = {};
  for (int i = 0; i < 4096; ++i) AddPacket<RETURN>(Engine::CTRL);
  EXPECT_TRUE(assembler.IsSound());
  AddPacket<RETURN>(Engine::CTRL);
  EXPECT_FALSE(assembler.IsSound());
}

// While a stream is made, nobody knows where the objects will be. Bindings tell where in the stream
// their addresses belong.
TEST_F(CmdStreamAssemblerTest, AddressesAreWrittenLater) {
  // Add commands with the addresses of the objects 6 and 7, and with the number of the signal 8.
  AddBatch(/*bytes=*/0x40);
  EngineCmdGroup group = assembler.NewGroup(Engine::CFLD);
  group.Add<CFLD_RQU>();
  group.Add<CFLD_CONV>()
      .SetAddress(CFLD_CONV::mulwt_const_addr, /*objectId=*/6)
      .SetAddress(CFLD_CONV::add_const_addr, /*objectId=*/7, /*addend=*/0x100);
  group.Emit();
  EngineCmdGroup store = assembler.NewGroup(Engine::STE);
  store.Add<STE_CFG>().SetAddress(STE_CFG::wakeup_ste_mrv_id_6, /*objectId=*/8);
  store.Emit();
  assembler.EndBatch();

  // The first address lies behind the first batch, a header, the 4 words of CFLD_RQU, and 2 words
  // of CFLD_CONV.
  ASSERT_EQ(assembler.Bindings().size(), 3);
  EXPECT_EQ(assembler.Bindings()[0].mOffset, 0x40 + 4 * (1 + 4 + 2));

  // Write the addresses, and 0x42 as the number of the signal.
  std::vector<uint32_t> words = assembler.Words();
  for (const dla::Binding& binding : assembler.Bindings()) {
    const uint64_t address = binding.mObjId == 7 ? 0x12340 : 0x42;
    binding.Apply(reinterpret_cast<uint8_t*>(words.data()), address);
  }

  // Commands have addresses in units of 16 bytes: 0x42 / 16 is 4, and (0x12340 + 0x100) / 16 is
  // 4676. The number of the signal, 0x42 or 66, stays as it is.
  EXPECT_THAT(ToText(words), HasSubstr("CFLD_CONV: mulwt_const_addr 4, add_const_addr 4676\n"));
  EXPECT_THAT(ToText(words), HasSubstr("STE_CFG: wakeup_ste_mrv_id_6 66\n"));
}

// --- Reading ---

// Adds a command in which each field has its position in the command as its value, or the largest
// value that fits.
template <typename Command>
void FillIn(EngineCmdGroup& group) {
  OpBuilder<Command>& builder = group.Add<Command>();
  for (size_t i = 1; i < builder.Info().fields.size(); ++i) {
    const FieldInfo& field = builder.Info().fields[i];
    if (field.name.starts_with("rvd")) continue;  // reserved bits
    const int bits = field.width - (field.kind == FieldKind::kSigned);
    builder.Set(typename Command::Field(i), std::min<int64_t>(i, (int64_t{1} << bits) - 1));
  }
}

// The text of a stream shows all fields of all commands by their names, as far as they aren't 0.
TEST_F(CmdStreamAssemblerTest, StreamsAreReadable) {
  // A packet for each engine, with one command of each kind.
  std::optional<EngineCmdGroup> group;
  std::optional<Engine> engineBefore;
#define COMMAND(name, engine, opcode, words)           \
  if (engineBefore != Engine::engine) {                \
    if (group) group->Emit();                          \
    group.emplace(assembler.NewGroup(Engine::engine)); \
    engineBefore = Engine::engine;                     \
  }                                                    \
  FillIn<name>(*group);
#include "quiren/proprietary/zuna3/Commands.def"
  group->Emit();
  assembler.EndBatch();
  EXPECT_TRUE(assembler.IsSound());

  test::ExpectText(Text(), QUIREN_TEST_DATA "/Stream.txt");
}

// The stream has three batches with two packets each. The second batch says that it is the last
// (`flow_end_int_en`), so the reader leaves out the third, but still reads both packets of the
// second.
TEST(StreamReaderTest, EndsWhereTheLastBatchEnds) {
  CmdStreamAssembler assembler;
  for (const int64_t isLast : {0, 1, 0}) {
    EngineCmdGroup group = assembler.NewGroup(Engine::STE);
    group.Add<STE_CFG>().Set(STE_CFG::flow_end_int_en, isLast);
    group.Emit();
    group.Emit();  // the same packet again
    assembler.EndBatch();
  }
  EXPECT_EQ(ToText(assembler.Words()),
            "batch 0\nSTE\n  STE_CFG\nSTE\n  STE_CFG\n"
            "batch 1\nSTE\n  STE_CFG: flow_end_int_en 1\nSTE\n  STE_CFG: flow_end_int_en 1\n");
}

// Each case is a stream that no assembler writes, and the error that the reader gives for it.
//
// The words that begin with 0xA5 are headers of packets. Their last digit is the length of
// the packet without its header. 0xA5001000 is the header of a batch's second packet, and the
// others are headers of first ones.
TEST(StreamReaderTest, SaysWhereAStreamIsBroken) {
  const struct {
    std::vector<uint32_t> words;
    const char* error;
  } cases[] = {
      {{0x12}, "word 0: no header of a packet"},
      {{0xA5001000, 0, 0, 0}, "word 0: a packet is missing before this one"},
      {{0, 0xA5000000}, "word 1: a batch begins at no multiple of 16 bytes"},
      {{0xA5000002, 15}, "word 0: the packet is longer than the stream"},
      {{0xA5000001, 7}, "word 1: no command has this opcode"},
      {{0xA5000001, 1}, "word 1: the command is longer than its packet"},
  };
  for (const auto& c : cases) {
    StreamReader reader(c.words);
    while (reader.Next()) {
    }
    EXPECT_EQ(reader.Error(), c.error);
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
