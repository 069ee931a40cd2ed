/*
 * Runs short lists of commands as jobs of the ZUNA engine and checks the bytes they leave in
 * memory, the state in which each job ends, and the texts that it logs. A test puts its numbers in
 * memory, takes the record from Copy, overrides some of its fields, and hands it to Start, which
 * wraps the commands in code and metadata. Starting a job computes nothing yet: the work happens
 * in Run, which can be called again after it has returned kWaiting. Jobs of one test share the
 * memory and the signals, which is how two cores can depend on each other.
 */
#include "host/platform/LogRecords.h"
#include "quiren/proprietary/kolvex/Metadata.h"
#include "tests/host/ZunaCommands.h"

namespace quiren::host::zuna {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using State = soc::Job::State;
using enum zuna1::Field;

class ZunaEngine : public EngineTest {
 protected:
  // Reads four numbers at `from` and writes them to `to`.
  static zuna1::CommandRecord Copy(uint32_t from, uint32_t to, const Fields& fields = {}) {
    // This describes a single pixel of four channels, so pitches of 0 do no harm until a test adds
    // rows or columns.
    zuna1::CommandRecord record = MakeRecord({{inputAddress, from},
                                              {outputAddress, to},
                                              {inputBatches, 1},
                                              {inputRows, 1},
                                              {inputColumns, 1},
                                              {inputChannels, 4},
                                              {outputBatches, 1},
                                              {outputRows, 1},
                                              {outputColumns, 1},
                                              {outputChannels, 4},
                                              {endsGroup, 1}});
    // Applied last, so a test's fields replace the defaults above, for example endsGroup.
    Set(record, fields);
    return record;
  }

  std::unique_ptr<soc::Job> Start(std::vector<zuna1::CommandRecord> commands, uint32_t core = 0) {
    // The last command must stop the core. The list is a copy, so the caller's records stay as
    // they are, and the check keeps back() away from an empty list.
    if (!commands.empty()) Set(commands.back(), {{stops, 1}});
    // The commands begin 16 bytes into the code. The copy, the size and firstCommand must agree on
    // this offset.
    const soc::Block code = Allocate(16 + commands.size() * sizeof commands[0]);
    std::memcpy(code.host + 16, commands.data(), code.size - 16);
    kolvex::Zuna1Metadata metadata;
    metadata.codeSize = code.size;
    metadata.firstCommand = 16;
    metadata.commandCount = commands.size();
    return Start(metadata, code, core);
  }

  // Takes metadata and code separately, so that a test can let them contradict each other. The
  // result is null if the engine refuses the job.
  std::unique_ptr<soc::Job> Start(const kolvex::Zuna1Metadata& metadata, const soc::Block& code,
                                  uint32_t core = 0) {
    // The engine gets the metadata as the first buffer and the code as the second, both from the
    // simulated memory.
    const soc::Block block = Allocate(sizeof metadata);
    std::memcpy(block.host, &metadata, sizeof metadata);
    return soc::FindEngine(soc::EngineType::kZuna)
        ->Start({soc::EngineType::kZuna,
                 core,
                 {{block.host, size_t(block.size)}, {code.host, size_t(code.size)}},
                 memory,
                 &signals_});
  }

  // Bytes are read as signed, so 0xFE comes back as -2. Results of unsigned commands compare as
  // expected up to 127.
  std::vector<int> Read(uint32_t address, size_t count = 4) {
    const auto* bytes = reinterpret_cast<int8_t*>(memory.At(address, count));
    return {bytes, bytes + count};
  }

  // Each job gets a pointer to these, so the jobs of a test see each other's signals and must not
  // run after the fixture is gone.
  soc::Signals signals_;
};

TEST_F(ZunaEngine, WalksTensorsByTheirPitches) {
  // Columns in reverse, rows interleaved with something else; without the first of three channels.
  const uint32_t x = Put<int8_t>({9, 9, 9, 0, 1, 2, 0, 3, 4, 9, 9, 9, 0, 5, 6, 0, 7, 8});
  // Zeros at first, so that bytes which no command writes can be told apart from results.
  const uint32_t y = Put(std::vector<int8_t>(12));
  // Input pixel (row, column) starts at 9 * row + 3 * (column + 1) + 1: the first is at byte 4 and
  // holds 1, 2. Two channels are left of three, so an output column pitch of -2 puts the second
  // pixel right before the first.
  const Fields extents = {{inputRows, 2},         {inputColumns, 2},       {outputRows, 2},
                          {outputColumns, 2},     {inputChannels, 3},      {outputChannels, 3},
                          {inputSkipChannels, 1}, {inputSkipColumns, 1},   {inputRowPitch, 9},
                          {inputColumnPitch, 3},  {outputColumnPitch, -2}, {outputRowPitch, 6}};
  // Output starts at y + 2 because the second column goes to y + 2 - 2 = y. Starting at y would
  // write before the tensor.
  EXPECT_EQ(Start({Copy(x, y + 2, extents)})->Run(), State::kDone);
  EXPECT_THAT(Read(y, 12), ElementsAre(3, 4, 1, 2, 0, 0, 7, 8, 5, 6, 0, 0));

  // The same results as one column of four channels a row.
  Fields reshaped = extents;
  // Set goes through the fields in order, so entries appended here win over earlier ones for the
  // same field.
  reshaped.insert(reshaped.end(), {{reshapes, 1}, {reshapedRows, 2}, {reshapedColumns, 1}});
  EXPECT_EQ(Start({Copy(x, y, reshaped)})->Run(), State::kDone);
  EXPECT_THAT(Read(y, 12), ElementsAre(1, 2, 3, 4, 0, 0, 5, 6, 7, 8, 0, 0));
  // The product of these two is 2^30, far more than the 8 numbers there are. The numbers then lie
  // without gaps in bytes 0 to 7, and the 7, 8 after them are left from the run before.
  reshaped.insert(reshaped.end(), {{reshapedRows, 0x8000}, {reshapedColumns, 0x8000}});
  EXPECT_EQ(Start({Copy(x, y, reshaped)})->Run(), State::kDone);
  EXPECT_THAT(Read(y, 12), ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 7, 8, 0, 0));
}

TEST_F(ZunaEngine, HandsResultsOnInAGroup) {
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put(std::vector<int8_t>(4));
  // The second command, a pool of one pixel, doesn't look at its own input address.
  const zuna1::CommandRecord first = Copy(x, 0, {{endsGroup, 0}}),
                             second = Copy(0, y,
                                           {{poolFunction, 3},
                                            {windowWidth, 1},
                                            {windowHeight, 1},
                                            {windowStepX, 1},
                                            {windowStepY, 1}});
  EXPECT_EQ(Start({first, second})->Run(), State::kDone);
  EXPECT_THAT(Read(y), ElementsAre(1, 2, 3, 4));

  TakeLogTexts();
  // A group ends with its second command at the latest, so a second one in a row without endsGroup
  // is an error.
  EXPECT_EQ(Start({first, first, second})->Run(), State::kFailed);
  EXPECT_THAT(TakeLogTexts(), ElementsAre(HasSubstr("command 2 of 3: endsGroup is 0x0")));
}

TEST_F(ZunaEngine, GoesThroughStagesInOrder) {
  // Of x = 1, 2, 3, 4 and y = 10, 20, 30, 40: zero points and bounds tell which stage came first.
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put<int8_t>({10, 20, 30, 40}),
                 z = Put(std::vector<int8_t>(4));
  // A multiplier of 2^11 leaves an operand's scale as it is, so the sums are 11, 22, 33 and 44
  // before zero points and bounds apply.
  const Fields unsignedAdd = {{function, 5},
                              {filterAddress, y},
                              {firstMultiplier, 1 << 11},
                              {secondMultiplier, 1 << 11},
                              {activation, 4},
                              {rescalesClamped, 1},
                              {activationMultiplier, 1 << 11},
                              {low, 3},
                              {high, 33}};
  // In the first case, 3 + 30 + 1 = 34 is cut to 33, and 33 - 1 + 5 = 37. In the second, x = 1 is
  // raised to 3 and becomes 3 - 1 + 7 = 9, then 9 - 7 + 10 + 2 = 14. The pool divides by 4 and
  // rounds halves up: pooling first gives 20 + round(2 / 4) = 21, pooling last gives round(22 / 4)
  // = 6.
  const struct {
    Fields fields;
    std::vector<int> results;
  } kCases[] = {
      {{{functionZeroPoint, 1}, {activationZeroPoint, 5}}, {16, 27, 37, 37}},
      {{{activatesFirst, 1}, {firstZeroPoint, 1}, {activationZeroPoint, 7}, {functionZeroPoint, 2}},
       {14, 24, 34, 45}},
      // As the second operand, which is subtracted.
      {{{activatesFirst, 1},
        {function, 6},
        {exchanged, 1},
        {firstZeroPoint, 1},
        {secondZeroPoint, 9},
        {activationZeroPoint, 4}},
       {4, 14, 24, 33}},
      // Over the whole picture, one pixel: before the others, and as if it had 4.
      {{{poolFunction, 1},
        {wholePicture, 1},
        {wholePictureAgain, 1},
        {wholePictureOnceMore, 1},
        {reciprocalHigh, 1},
        {poolsFirst, 1}},
       {10, 21, 31, 33}},
      {{{poolFunction, 1},
        {wholePicture, 1},
        {wholePictureAgain, 1},
        {wholePictureOnceMore, 1},
        {reciprocalHigh, 1}},
       {3, 6, 8, 8}},
  };
  for (const auto& [fields, results] : kCases) {
    zuna1::CommandRecord record = Copy(x, z, unsignedAdd);
    // Replaces fields of the addition where a case names them again, such as function 6 in the
    // third.
    Set(record, fields);
    EXPECT_EQ(Start({record})->Run(), State::kDone);
    EXPECT_EQ(Read(z), results) << record.ToText();
  }
}

TEST_F(ZunaEngine, ConvolvesWhatTheCommandBeforeGives) {
  // The second command's filter has a channel more, whose weight is 0, and adds y at another
  // address.
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put<int8_t>({100}), z = Put<int8_t>({0});
  std::vector<int8_t> filter(64);  // units of two channels, alternately in two halves of 32 bytes
  // Channels 0 and 1 have the weights 1 and 2, channels 2 and 3 have 3 and -4. The fifth channel's
  // weight is in byte 2, which stays 0.
  filter[0] = 1, filter[1] = 2, filter[32] = 3, filter[33] = -4;
  // The filter takes up filterAddress here, so the addition finds its operand through
  // convolvedSecondAddress.
  const Fields convolve = {{convolutionSource, 2},
                           {convolution, 1},
                           {filterAddress, Put(filter)},
                           {filterBlockBytes, 32},
                           {filterOutputs, 1},
                           {filterHeight, 1},
                           {filterWidth, 1},
                           {filterInputs, 5},
                           {inputChannels, 5},
                           {outputChannels, 1},
                           {filterSigned, 1},
                           {stepX, 1},
                           {stepY, 1},
                           {function, 5},
                           {convolvedSecondAddress, y},
                           {firstMultiplier, 1 << 11},
                           {secondMultiplier, 1 << 11}};
  // The convolution gives 1 + 4 + 9 - 16 = -2, which has to stay negative until 100 is added for a
  // result of 98.
  const Fields kSigned = {{inputSigned, 1},
                          {convolvedSigned, 1},
                          {sumsSigned, 1},
                          {operandSigned, 1},
                          {resultSigned, 1}};
  zuna1::CommandRecord second = Copy(0, z, convolve);
  Set(second, kSigned);
  EXPECT_EQ(Start({Copy(x, 0, {{endsGroup, 0}, {inputSigned, 1}}), second})->Run(), State::kDone);
  EXPECT_THAT(Read(z, 1), ElementsAre(1 + 4 + 9 - 16 + 100));
}

TEST_F(ZunaEngine, CoresWaitForEachOther) {
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put(std::vector<int8_t>(4)),
                 z = Put(std::vector<int8_t>(4));
  // Bits of waits and signals are numbers of cores: core 1 waits for core 0, and core 0 signals
  // core 1.
  const auto reader = Start({Copy(y, z, {{waits, 1 << 0}})}, 1);
  const auto writer = Start({Copy(x, y, {{signals, 1 << 1}})}, 0);
  // Run returns instead of blocking, so one thread can take turns between the cores.
  EXPECT_EQ(reader->Run(), State::kWaiting);
  EXPECT_EQ(writer->Run(), State::kDone);
  EXPECT_EQ(reader->Run(), State::kDone);
  EXPECT_THAT(Read(z), ElementsAre(1, 2, 3, 4));
  // The key is the sending core, then the receiving one. A wait uses up its signal, so a later
  // wait needs a new one.
  EXPECT_EQ((signals_[{0, 1}]), 0u) << "taken";
}

TEST_F(ZunaEngine, NamesWhatIsWrong) {
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put(std::vector<int8_t>(4));
  // Among these, four bytes at y + 1 end one byte past the tensor, and 65535 * 65535 * 4 bytes
  // don't fit in 32 bits.
  const struct {
    zuna1::CommandRecord command;
    const char* text;
  } kCases[] = {
      {Copy(0x1000, y), "command 2 of 2: inputAddress is 0x1000"},
      {Copy(x, y + 1), "outputAddress is"},
      {Copy(x, y, {{outputRows, 2}}), "outputRows is 0x2: the stages give 1 x 1 x 1 x 4"},
      {Copy(x, y, {{inputRows, 0}}), "inputAddress is"},
      {Copy(x, y, {{poolFunction, 9}}), "poolFunction is 0x9"},
      {Copy(x, y, {{function, 15}}), "function is 0xf"},
      {Copy(x, y, {{activation, 9}}), "activation is 0x9"},
      {Copy(x, y, {{convolutionSource, 1}, {convolution, 7}, {stepX, 1}, {stepY, 1}}),
       "convolution is 0x7"},
      {Copy(x, y, {{convolutionSource, 2}}), "convolutionSource is 0x2"},
      {Copy(x, y, {{secondBorderEdges, 1}}), "secondBorderEdges is 0x1"},
      {Copy(x, y, {{inputRows, 65535}, {inputColumns, 65535}}), "too large"},
  };
  for (const auto& [command, text] : kCases) {
    TakeLogTexts();
    // A valid command comes first, so the log must name the second of two.
    EXPECT_EQ(Start({Copy(x, y), command})->Run(), State::kFailed);
    EXPECT_THAT(TakeLogTexts(), testing::Contains(HasSubstr(text)));
  }
}

TEST_F(ZunaEngine, RefusesCodeThatIsntThere) {
  const soc::Block code = Allocate(1000);
  kolvex::Zuna1Metadata metadata;
  metadata.codeSize = 1000;
  // A command has at least 112 words of 4 bytes, so three need 1344 bytes or more, and the code
  // has 1000.
  metadata.commandCount = 3;
  EXPECT_EQ(Start(metadata, code), nullptr);
  // Now the metadata claims more code than the block holds, and a count whose size in bytes would
  // wrap around in 32 bits.
  metadata.codeSize = metadata.commandCount = ~0u;
  EXPECT_EQ(Start(metadata, code), nullptr);
}

}  // namespace
}  // namespace quiren::host::zuna
