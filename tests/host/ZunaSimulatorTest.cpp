// Commands on the simulator of ZUNA 1.5 to 2.1, from the buffers of a sub-command to the results in
// memory. A command goes through several stages: convolution, element-wise operation, activation,
// pool.

#include "host/platform/LogRecords.h"
#include "quiren/proprietary/kolvex/Metadata.h"
#include "tests/host/ZunaCommands.h"

namespace quiren::host::zuna {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using State = soc::Job::State;
using zuna1::Activation;
using zuna1::ConvolutionSource;
using zuna1::Function;
using zuna1::PoolFunction;
using enum zuna1::Field;

class ZunaSimulator : public SimulatorTest {
 protected:
  // Returns a command that copies a pixel of four 8-bit channels from address `from` to `to`.
  // `fields` can change any of its fields.
  static zuna1::CommandRecord Copy(uint32_t from, uint32_t to, const Fields& fields = {}) {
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
    Set(record, fields);
    return record;
  }

  // Return a job that executes the commands on core number `core` when it is run, or nullptr if
  // they are refused.
  std::unique_ptr<soc::Job> Start(std::vector<zuna1::CommandRecord> commands, uint32_t core = 0) {
    if (!commands.empty()) Set(commands.back(), {{stops, 1}});
    for (size_t i = 0; i < commands.size(); ++i) {
      // Two commands can form a group, and then need different banks.
      constexpr int64_t kBanksOfCommand = 8;
      SetSchedule(commands[i], /*bank=*/i % 2 * kBanksOfCommand);
    }
    const soc::Block code = Allocate(16 + commands.size() * sizeof commands[0]);
    std::memcpy(code.host + 16, commands.data(), code.size - 16);
    kolvex::Zuna1Metadata metadata;
    metadata.codeSize = code.size;
    metadata.firstCommand = 16;
    metadata.commandCount = commands.size();
    return Start(metadata, code, core);
  }

  std::unique_ptr<soc::Job> Start(const kolvex::Zuna1Metadata& metadata, const soc::Block& code,
                                  uint32_t core = 0) {
    const soc::Block block = Allocate(sizeof metadata);
    std::memcpy(block.host, &metadata, sizeof metadata);
    return soc::FindSimulator(soc::AcceleratorType::kZuna)
        ->Start({soc::AcceleratorType::kZuna,
                 core,
                 {{block.host, size_t(block.size)}, {code.host, size_t(code.size)}},
                 memory,
                 &signals_});
  }

  // Returns the `count` signed bytes at a device address.
  std::vector<int> Read(uint32_t address, size_t count = 4) {
    const auto* bytes = reinterpret_cast<int8_t*>(memory.At(address, count));
    return {bytes, bytes + count};
  }

  soc::Signals signals_;
};

TEST_F(ZunaSimulator, ReadsAndWritesTensorsWithPitches) {
  // Copies 2 x 2 pixels without the first of their three channels, and without the first column of
  // the input. What is left out is 9 or 0 here. The output has its columns in reverse order, and
  // gaps between its rows.
  const uint32_t x = Put<int8_t>({9, 9, 9, 0, 1, 2, 0, 3, 4,  //
                                  9, 9, 9, 0, 5, 6, 0, 7, 8});
  const uint32_t y = Put(std::vector<int8_t>(12));
  const Fields extents = {{inputRows, 2},         {inputColumns, 2},       {outputRows, 2},
                          {outputColumns, 2},     {inputChannels, 3},      {outputChannels, 3},
                          {inputSkipChannels, 1}, {inputSkipColumns, 1},   {inputRowPitch, 9},
                          {inputColumnPitch, 3},  {outputColumnPitch, -2}, {outputRowPitch, 6}};
  // With a column pitch of -2, the first pixel lies behind the second one, so it begins at y + 2.
  EXPECT_EQ(Start({Copy(x, y + 2, extents)})->Run(), State::kDone);
  EXPECT_THAT(Read(y, 12), ElementsAre(3, 4, 1, 2, 0, 0, 7, 8, 5, 6, 0, 0));

  // Writes the same elements as two rows with a single pixel of four channels.
  Fields reshaped = extents;
  reshaped.insert(reshaped.end(), {{reshapes, 1}, {reshapedRows, 2}, {reshapedColumns, 1}});
  EXPECT_EQ(Start({Copy(x, y, reshaped)})->Run(), State::kDone);
  EXPECT_THAT(Read(y, 12), ElementsAre(1, 2, 3, 4, 0, 0, 5, 6, 7, 8, 0, 0));

  // These extents ask for all elements without a gap. The last four bytes stay as they were.
  reshaped.insert(reshaped.end(), {{reshapedRows, 0x8000}, {reshapedColumns, 0x8000}});
  EXPECT_EQ(Start({Copy(x, y, reshaped)})->Run(), State::kDone);
  EXPECT_THAT(Read(y, 12), ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 7, 8, 0, 0));
}

// Two commands can form a group. The second one then reads the result of the first, not memory.
TEST_F(ZunaSimulator, TheSecondCommandOfAGroupReadsTheResultOfTheFirst) {
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put(std::vector<int8_t>(4));
  // The second command, a pool with a window of one pixel, has no input address.
  const zuna1::CommandRecord first = Copy(x, 0, {{endsGroup, 0}}),
                             second = Copy(0, y,
                                           {{poolFunction, PoolFunction::kLargest},
                                            {windowWidth, 1},
                                            {windowHeight, 1},
                                            {windowStepX, 1},
                                            {windowStepY, 1}});
  EXPECT_EQ(Start({first, second})->Run(), State::kDone);
  EXPECT_THAT(Read(y), ElementsAre(1, 2, 3, 4));

  // A group can't have three commands, so its second one must have the mark `endsGroup`.
  TakeLogTexts();
  EXPECT_EQ(Start({first, first, second})->Run(), State::kFailed);
  EXPECT_THAT(TakeLogTexts(), ElementsAre(HasSubstr("command 2 of 3: endsGroup is 0x0")));
}

TEST_F(ZunaSimulator, StagesRunInTheOrderThatTheCommandAsksFor) {
  // Adds x = 1, 2, 3, 4 and y = 10, 20, 30, 40, and clamps to 3 ... 33. Zero points and bounds
  // change the result in a way that shows which stage came first. The multipliers of 2^11
  // stand for the factor 1.
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put<int8_t>({10, 20, 30, 40}),
                 z = Put(std::vector<int8_t>(4));
  const Fields unsignedAdd = {{function, Function::kAdd},
                              {filterAddress, y},
                              {firstMultiplier, 1 << 11},
                              {secondMultiplier, 1 << 11},
                              {activation, Activation::kClampReLU1},
                              {rescalesClamped, 1},
                              {activationMultiplier, 1 << 11},
                              {low, 3},
                              {high, 33}};
  const struct {
    Fields fields;
    std::vector<int> results;
  } kCases[] = {
      // Adds first. With the zero point 1, the sums are 12, 23, 34, 45, and clamped to 12, 23, 33,
      // 33. Then the zero point changes from 1 to 5.
      {{{functionZeroPoint, 1}, {activationZeroPoint, 5}}, {16, 27, 37, 37}},
      // Clamps first: x becomes 3, 3, 3, 4, or 2, 2, 2, 3 without its zero point 1. Then adds y
      // and the zero point 2.
      {{{activatesFirst, 1}, {firstZeroPoint, 1}, {activationZeroPoint, 7}, {functionZeroPoint, 2}},
       {14, 24, 34, 45}},
      // Clamps x first, to 2, 2, 2, 3 without its zero point. Here, this is the second operand: it
      // is subtracted from y, which has the zero point 4.
      {{{activatesFirst, 1},
        {function, Function::kSubtract},
        {exchanged, 1},
        {firstZeroPoint, 1},
        {secondZeroPoint, 9},
        {activationZeroPoint, 4}},
       {4, 14, 24, 33}},
      // The pool takes the average of a single pixel, but divides by 4, so that it changes the
      // result. Here it runs first, and makes 0, 1, 1, 1 of x. Then y is added, and the sum
      // clamped.
      {{{poolFunction, PoolFunction::kAverage},
        {poolsWholeImage1, 1},
        {poolsWholeImage2, 1},
        {poolsWholeImage3, 1},
        {reciprocalHigh, 1},
        {poolsFirst, 1}},
       {10, 21, 31, 33}},
      // Here it runs last, and divides the clamped sums 11, 22, 33, 33.
      {{{poolFunction, PoolFunction::kAverage},
        {poolsWholeImage1, 1},
        {poolsWholeImage2, 1},
        {poolsWholeImage3, 1},
        {reciprocalHigh, 1}},
       {3, 6, 8, 8}},
  };
  for (const auto& [fields, results] : kCases) {
    zuna1::CommandRecord record = Copy(x, z, unsignedAdd);
    Set(record, fields);
    EXPECT_EQ(Start({record})->Run(), State::kDone);
    EXPECT_EQ(Read(z), results) << record.ToText();
  }
}

// The first command of a group copies x, and the second one convolves its result with the filter
// 1, 2, 3, -4, and adds y.
TEST_F(ZunaSimulator, ConvolvesTheResultOfThePreviousCommand) {
  // The second command's filter has five channels, but there are only four, so the fifth one counts
  // as 0. The address of y is in another field than without a convolution.
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put<int8_t>({100}), z = Put<int8_t>({0});
  std::vector<int8_t> filter(64);  // units of two channels, alternately in two halves of 32 bytes
  filter[0] = 1, filter[1] = 2, filter[32] = 3, filter[33] = -4;
  const Fields convolve = {{convolutionSource, ConvolutionSource::kCommandBefore},
                           {convolution, zuna1::Convolution::kPlain},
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
                           {function, Function::kAdd},
                           {convolvedSecondAddress, y},
                           {firstMultiplier, 1 << 11},
                           {secondMultiplier, 1 << 11}};
  const Fields kSigned = {{inputSigned, 1},
                          {convolvedSigned, 1},
                          {sumsSigned, 1},
                          {operandSigned, 1},
                          {resultSigned, 1}};
  zuna1::CommandRecord second = Copy(0, z, convolve);
  Set(second, kSigned);
  EXPECT_EQ(Start({Copy(x, 0, {{endsGroup, 0}, {inputSigned, 1}}), second})->Run(), State::kDone);
  EXPECT_THAT(Read(z, 1), ElementsAre(1 * 1 + 2 * 2 + 3 * 3 - 4 * 4 + 100));
}

TEST_F(ZunaSimulator, ACommandWaitsForTheSignalOfAnotherCore) {
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put(std::vector<int8_t>(4)),
                 z = Put(std::vector<int8_t>(4));
  // The reader on core 1 waits until the writer on core 0 has written y. The fields `waits` and
  // `signals` have a bit for each core.
  const auto reader = Start({Copy(y, z, {{waits, 1 << 0}})}, /*core=*/1);
  const auto writer = Start({Copy(x, y, {{signals, 1 << 1}})}, /*core=*/0);
  EXPECT_EQ(reader->Run(), State::kWaiting);
  EXPECT_EQ(writer->Run(), State::kDone);
  EXPECT_EQ(reader->Run(), State::kDone);
  EXPECT_THAT(Read(z), ElementsAre(1, 2, 3, 4));
  EXPECT_EQ((signals_[{0, 1}]), 0u) << "waiting takes the signal";
}

// Runs a valid command, and then one with a wrong field. The log must name the command and the
// field.
TEST_F(ZunaSimulator, LogsTheFieldThatIsWrong) {
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put(std::vector<int8_t>(4));
  const struct {
    zuna1::CommandRecord command;
    const char* text;
  } kCases[] = {
      // No block of memory is there.
      {Copy(0x1000, y), "command 2 of 2: inputAddress is 0x1000"},
      // The last of four elements would lie behind the block.
      {Copy(x, y + 1), "outputAddress is"},
      // The command copies a single row.
      {Copy(x, y, {{outputRows, 2}}), "outputRows is 0x2: the stages give 1 x 1 x 1 x 4"},
      // The tensor at this address would be empty.
      {Copy(x, y, {{inputRows, 0}}), "inputAddress is"},
      // These numbers stand for no function or activation.
      {Copy(x, y, {{poolFunction, 9}}), "poolFunction is 0x9"},
      {Copy(x, y, {{function, 15}}), "function is 0xf"},
      {Copy(x, y, {{activation, 9}}), "activation is 0x9"},
      // There is no convolution 7. The filter would be valid for a plain convolution.
      {Copy(x, y,
            {{convolutionSource, ConvolutionSource::kInput},
             {convolution, 7},
             {filterAddress, Put(std::vector<int8_t>(64))},
             {filterBlockBytes, 32},
             {filterOutputs, 4},
             {filterHeight, 1},
             {filterWidth, 1},
             {filterInputs, 4},
             {stepX, 1},
             {stepY, 1}}),
       "convolution is 0x7"},
      // The command before belongs to another group, so its result can't be read.
      {Copy(x, y, {{convolutionSource, ConvolutionSource::kCommandBefore}}),
       "convolutionSource is 0x2"},
      // The simulator doesn't support a border around the second operand.
      {Copy(x, y, {{secondBorderEdges, 1}}), "secondBorderEdges is 0x1"},
      {Copy(x, y, {{inputRows, 65535}, {inputColumns, 65535}}), "too large"},
  };
  for (const auto& [command, text] : kCases) {
    TakeLogTexts();
    EXPECT_EQ(Start({Copy(x, y), command})->Run(), State::kFailed);
    EXPECT_THAT(TakeLogTexts(), testing::Contains(HasSubstr(text)));
  }
}

TEST_F(ZunaSimulator, RefusesMoreCommandsThanTheCodeHas) {
  // A command takes 448 bytes, so the code has room for two.
  const soc::Block code = Allocate(1000);
  kolvex::Zuna1Metadata metadata;
  metadata.codeSize = 1000;
  metadata.commandCount = 3;
  EXPECT_EQ(Start(metadata, code), nullptr);

  // The metadata can also name a larger size than the code has.
  metadata.codeSize = ~0u;
  EXPECT_EQ(Start(metadata, code), nullptr);

  // The size of 2^26 commands is 7 * 2^32 bytes, which would be 0 in 32 bits.
  metadata.codeSize = 1000;
  metadata.commandCount = 1 << 26;
  EXPECT_EQ(Start(metadata, code), nullptr);
}

}  // namespace
}  // namespace quiren::host::zuna
