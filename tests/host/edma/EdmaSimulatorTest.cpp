// Tests the simulator of EDMA, the copy engine, which executes descriptors. Each descriptor copies
// or converts parts of images from one or two sources to one or two destinations, or waits for a
// semaphore.

#include <gmock/gmock.h>

#include <cstring>
#include <random>
#include <sstream>

#include "host/platform/LogRecords.h"
#include "qir/Float16.h"
#include "quiren/proprietary/edma/Descriptor2.h"
#include "quiren/proprietary/kolvex/Metadata.h"
#include "tests/host/SimulatorTest.h"

namespace quiren::host::edma {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;
using State = soc::Job::State;
using Bytes = std::vector<uint8_t>;
using Words = std::vector<uint32_t>;

// Returns a descriptor of EDMA 3.0. `text` lists the words that aren't 0 as "index:value", with a
// decimal index and a hexadecimal value; `more` adds others. These words are used most:
//   0           the kind of descriptor, in the lowest byte, which gives its length: A0, A1 and A2
//               have 16 words, A5 has 32, and AF has 64
//   1           how to convert
//   7, 8        the addresses of source and destination
//   9, 10       the distance from row to row, of source and destination
//   11, 12      the distance from plane to plane, of source and destination
//   13, 14, 15  bytes of a row, rows, and planes: the source's in the low half of the word, the
//               destination's in the high half
//   23 to 31    the same as 7 to 15, for a second source and a second destination
// In kind A0, the lowest byte of word 1 is 0 to copy bytes, 1 to fill memory with word 2, 2 to
// convert to Float32 and 3 to convert to Float16. The next byte is 7 if the source lies in EDMA's
// own memory. For A1, A5 and AF, the words 1, 2, 32, 33, 34 and 38 together tell how to convert. In
// kind A2, word 4 names the semaphore that gets a signal, and word 5 the one to wait for: 10003 is
// semaphore 3. The other words that the tests set don't matter to the simulator.
Words Make(std::string_view text, const std::vector<std::pair<size_t, uint32_t>>& more = {}) {
  Words words(64);
  std::istringstream stream{std::string(text)};
  size_t position;
  char colon;
  uint32_t value;
  while (stream >> std::dec >> position >> colon >> std::hex >> value) words.at(position) = value;
  for (const auto& [position, value] : more) words[position] = value;
  const uint32_t code = words[0] & 0xFF;
  words.resize(code == 0xAF ? 64 : code == 0xA5 ? 32 : 16);
  return words;
}

using enum edma2::Field;
using Fields = std::vector<std::pair<edma2::Field, uint64_t>>;

// The formats of EDMA 2.x, as the fields DespInFormat and DespOutFormat hold them.
constexpr auto kFloat32 = static_cast<uint64_t>(edma2::Format::kFloat32),
               kFloat16 = static_cast<uint64_t>(edma2::Format::kFloat16),
               kPlanes = static_cast<uint64_t>(edma2::Format::kPlanes),
               kThreeBytes = static_cast<uint64_t>(edma2::Format::kThreeBytes),
               kFourBytes = static_cast<uint64_t>(edma2::Format::kFourBytes);

// Returns a descriptor of EDMA 2.x with these fields. Without any, it copies a single byte. Sizes
// are given minus 1: XSizeM1 for the bytes of a row, YSizeM1 for rows and ZSizeM1 for planes.
// XStride is the distance from row to row in bytes, and YStride that from plane to plane.
Words Make2(const Fields& fields) {
  edma2::Descriptor descriptor;
  descriptor.words[16] = 0x10000042;  // tells the simulator that this is a descriptor of EDMA 2.x
  EXPECT_TRUE(descriptor.Set(DespId, 1));
  for (const auto& [field, value] : fields) {
    EXPECT_TRUE(descriptor.Set(field, value)) << edma2::InfoOf(field).name;
  }
  return {descriptor.words.begin(), descriptor.words.end()};
}

// Returns the indices of the words with the addresses of both sources, then of both destinations.
// Descriptors of EDMA 2.x are recognised by their length.
std::array<size_t, 4> FindAddresses(const Words& words) {
  if (words.size() == edma2::Descriptor::kWords) return {11, 12, 13, 14};
  return {7, 23, 8, 24};
}

// A descriptor without its addresses, the contents of its sources x0 and x1, and the contents that
// its destinations y0 and y1 should get. x1 and y1 are empty if there is only one.
struct Move {
  const char* name;
  Words words;
  Bytes x0, x1, y0, y1;
};

class EdmaSimulator : public SimulatorTest {
 protected:
  // Returns `count` numbers from the accelerators' memory.
  template <class T = uint8_t>
  std::vector<T> Read(uint32_t address, size_t count) {
    std::vector<T> values(count);
    std::memcpy(values.data(), memory.At(address, count * sizeof(T)), count * sizeof(T));
    return values;
  }

  // Return a job that executes the descriptors when it is run.
  std::unique_ptr<soc::Job> Start(const std::vector<Words>& descriptors) {
    Words code;
    for (const Words& words : descriptors) code.insert(code.end(), words.begin(), words.end());
    return Start(code, descriptors.size());
  }

  // `code` has the words of all descriptors, and `count` says how many descriptors there are.
  std::unique_ptr<soc::Job> Start(const Words& code, uint32_t count) {
    kolvex::EdmaMetadata metadata;
    metadata.descriptorCount = count;
    const soc::Block first = Allocate(sizeof metadata), second = Allocate(code.size() * 4);
    std::memcpy(first.host, &metadata, sizeof metadata);
    std::memcpy(second.host, code.data(), second.size);
    return soc::FindSimulator(soc::AcceleratorType::kEdma)
        ->Start({soc::AcceleratorType::kEdma,
                 0,
                 {{first.host, size_t(first.size)}, {second.host, size_t(second.size)}},
                 {},
                 &signals_});
  }

  // Executes each descriptor and compares what it has written with `y0` and `y1`.
  void ExpectMoves(const std::vector<Move>& moves) {
    for (const auto& [name, given, x0, x1, y0, y1] : moves) {
      SCOPED_TRACE(name);
      Words words = given;
      const auto [source0, source1, destination0, destination1] = FindAddresses(words);
      if (!x0.empty()) words[source0] = Put(x0);
      if (!x1.empty()) words[source1] = Put(x1);
      words[destination0] = Put(Bytes(y0.size()));
      if (!y1.empty()) words[destination1] = Put(Bytes(y1.size()));
      // The second descriptor repeats the first one, so the result should stay the same.
      EXPECT_EQ(Start({words, words})->Run(), State::kDone);
      EXPECT_EQ(Read(words[destination0], y0.size()), y0);
      if (!y1.empty()) {
        EXPECT_EQ(Read(words[destination1], y1.size()), y1);
      }
    }
  }

  soc::Signals signals_;
};

// Returns the bytes 0, 1, 2 and so on.
Bytes CountTo(size_t count) {
  Bytes bytes(count);
  for (size_t i = 0; i < count; ++i) bytes[i] = i;
  return bytes;
}

TEST_F(EdmaSimulator, CopiesAPartOfAnImage) {
  // Copies 2 x 4 pixels of 3 bytes. They begin at row 1, column 2 of an image with 4 x 8 pixels,
  // which is byte 1 * 24 + 2 * 3 = 30. Each byte of the image is its own index. The destination has
  // one byte more at each end, which must stay 0.
  const uint32_t x = Put(CountTo(96)), y = Put(Bytes(26));
  const Words slice = Make("0:A0 1:100 9:18 10:C 11:60 12:18 13:C000C 14:20002 15:10001",
                           {{7, x + 30}, {8, y + 1}});
  EXPECT_EQ(Start({slice})->Run(), State::kDone);
  EXPECT_THAT(Read(y, 26), ElementsAre(0, 30, 31, 32, 33, 34, 35, 36, 37, 38, 39, 40, 41, 54, 55,
                                       56, 57, 58, 59, 60, 61, 62, 63, 64, 65, 0));
}

TEST_F(EdmaSimulator, SourceAndDestinationCanHaveDifferentRows) {
  // Reads 2 rows of 3 pixels, with 2 bytes each, from the last pixel to the first. Writes the bytes
  // in this order, as 4 rows of 3 bytes. A gap of one byte follows each row, and stays 0.
  const uint32_t x = Put(CountTo(12)), y = Put(Bytes(16));
  const Words flip = Make("0:A0 10:4 13:30002 14:40003 15:10002",
                          {{7, x + 10}, {8, y}, {9, uint32_t(-2)}, {11, uint32_t(-6)}});
  EXPECT_EQ(Start({flip})->Run(), State::kDone);
  EXPECT_THAT(Read(y, 16), ElementsAre(10, 11, 8, 0, 9, 6, 7, 0, 4, 5, 2, 0, 3, 0, 1, 0));
}

TEST_F(EdmaSimulator, ConvertsBetweenFloat32AndFloat16) {
  // 4 x 5 pixels of 3 channels. Each pixel of the Float16 image has room for a fourth one, which
  // must keep its value, 7. The last number is a NaN.
  std::vector<float> floats(60);
  for (size_t i = 0; i < floats.size(); ++i) floats[i] = i < 59 ? 0.1f * i - 1 : NAN;
  std::vector<uint16_t> halves(80, 7);
  for (size_t i = 0; i < floats.size(); ++i) {
    halves[i / 3 * 4 + i % 3] = Float16::FromFloat(floats[i]);
  }

  // `there` converts the floats at x to Float16 at y, and `back` converts these to floats at z.
  Words there = Make("0:A0 1:3 9:C 10:8 11:3C 12:28 13:6000C 14:50005 15:40004");
  Words back = Make("0:A0 1:2 9:8 10:C 11:28 12:3C 13:C0006 14:50005 15:40004");
  // Addresses needn't be aligned.
  for (const uint32_t offset : {0, 1, 2}) {
    const uint32_t x = Put(Bytes(300)) + offset, y = Put(std::vector<uint16_t>(90, 7)) + offset,
                   z = Put(Bytes(300)) + offset;
    std::memcpy(memory.At(x, 240), floats.data(), 240);
    std::memcpy(memory.At(y, 160), std::vector<uint16_t>(80, 7).data(), 160);
    there[7] = x;
    there[8] = back[7] = y;
    back[8] = z;
    EXPECT_EQ(Start({there, back})->Run(), State::kDone);
    EXPECT_EQ(Read<uint16_t>(y, 80), halves);
    const std::vector<float> again = Read<float>(z, 60);
    for (size_t i = 0; i < 59; ++i) EXPECT_EQ(again[i], float(Float16(floats[i]))) << i;
    EXPECT_TRUE(std::isnan(again[59]));
  }
}

TEST_F(EdmaSimulator, ConvertsLongRowsWithGaps) {
  // 7 rows of 10,000 Float32 numbers, with a gap of one number between them, become Float16 numbers
  // without gaps. The number behind the last one must stay 0.
  std::vector<float> floats(70007);
  for (size_t i = 0; i < floats.size(); ++i) floats[i] = i % 2000;
  const uint32_t x = Put(floats), y = Put(std::vector<uint16_t>(70001));
  EXPECT_EQ(Start({Make("0:A0 1:3 9:9C44 10:4E20 14:70007 15:10001",
                        {{7, x}, {8, y}, {13, 20000 << 16 | 40000}})})
                ->Run(),
            State::kDone);
  const auto halves = Read<uint16_t>(y, 70001);
  for (size_t i = 0; i < 70000; ++i) {
    // Number i comes from i + i / 10000, since a gap of one number follows each row.
    ASSERT_EQ(Float16::ToFloat(halves[i]), (i + i / 10000) % 2000) << i;
  }
  EXPECT_EQ(halves[70000], 0);
}

TEST_F(EdmaSimulator, ConvertsBytesInEveryKnownWay) {
  // Each case has a name, a descriptor, two sources and two results. {} stands for none.
  ExpectMoves({
      {"three to four channels",
       Make("0:5A1 1:7 2:84218421 13:80006 14:10001 15:10001"),
       {1, 2, 3, 4, 5, 6},
       {},
       {1, 2, 3, 0, 4, 5, 6, 0},
       {}},
      // The first plane has one pair of bytes for 2 x 2 pixels, the second one a byte for each
      // pixel. A pixel of the result has its own byte, the pair and a 0.
      {"two planes to four channels",
       Make("0:A5 1:8 2:84218142 9:2 10:8 13:80002 14:20001 15:10001 17:400 19:4000000 22:400 25:2 "
            "29:2 30:2 31:1"),
       {8, 9},
       {1, 2, 3, 4},
       {1, 8, 9, 0, 2, 8, 9, 0, 3, 8, 9, 0, 4, 8, 9, 0},
       {}},
      {"four to three channels",
       Make("0:AF 13:60008 14:10001 15:10001 34:600000 36:F0001 37:B0002 38:11000011"),
       {1, 2, 3, 4, 5, 6, 7, 8},
       {},
       {1, 2, 3, 5, 6, 7},
       {}},
      // Each row of 4 bytes becomes a block of 2 x 2 bytes. The blocks lie side by side.
      {"blocks",
       Make("0:AF 9:4 10:4 12:2 13:20004 14:20002 15:20001 36:10001 37:10002 38:11000011"),
       {1, 2, 3, 4, 5, 6, 7, 8},
       {},
       {1, 2, 5, 6, 3, 4, 7, 8},
       {}},
      // Two bytes go to the first destination, the next two to the second one, and so on. With 16
      // bits, four bytes go to each in turn.
      {"depth to space",
       Make("0:AF 13:40008 14:10001 15:10001 29:40000 30:10000 31:10000 32:110000 33:1 34:400 "
            "36:B0001 37:550022 38:31000021"),
       {1, 2, 3, 4, 5, 6, 7, 8},
       {},
       {1, 2, 5, 6},
       {3, 4, 7, 8}},
      {"depth to space, 16 bits",
       Make("0:AF 13:80010 14:10001 15:10001 29:80000 30:10000 31:10000 34:600 36:F0001 37:770022 "
            "38:31000021"),
       {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16},
       {},
       {1, 2, 3, 4, 9, 10, 11, 12},
       {5, 6, 7, 8, 13, 14, 15, 16}},
      // The opposite: takes two bytes from each source in turn, or four with 16 bits.
      {"space to depth",
       Make("0:AF 13:80004 14:10001 15:10001 29:4 30:1 31:1 34:30 36:110011 37:30002 38:13000012"),
       {1, 2, 5, 6},
       {3, 4, 7, 8},
       {1, 2, 3, 4, 5, 6, 7, 8},
       {}},
      {"space to depth, 16 bits",
       Make("0:AF 13:80004 14:10001 15:10001 29:4 30:1 31:1 34:60 36:330011 37:70002 38:13000012"),
       {1, 2, 3, 4},
       {5, 6, 7, 8},
       {1, 2, 3, 4, 5, 6, 7, 8},
       {}},
      // RGGB is an image of a camera's sensor. Its samples have 16 bits: two of an even row, two of
      // the odd row below, the next two of the even row, and so on. Here each source has the packed
      // samples of one row: 1, 2, 3, 4 and 5, 6, 7, 8. They are packed from the lowest bit on, so
      // the first four are 0x100300801.
      {"10 bits to RGGB",
       Make("0:AF 13:100005 14:10001 15:10001 29:5 30:1 31:1 33:77 34:60 36:440011 37:F0002 "
            "38:13000012"),
       {0x01, 0x08, 0x30, 0x00, 0x01},
       {0x05, 0x18, 0x70, 0x00, 0x02},
       {1, 0, 2, 0, 5, 0, 6, 0, 3, 0, 4, 0, 7, 0, 8, 0},
       {}},
      // The samples are 1, 2 and 5, 0xFFF.
      {"12 bits to RGGB",
       Make("0:AF 13:80003 14:10001 15:10001 29:3 30:1 31:1 33:BB 34:60 36:550011 37:F0002 "
            "38:13000012"),
       {0x01, 0x20, 0x00},
       {0x05, 0xF0, 0xFF},
       {1, 0, 2, 0, 5, 0, 0xFF, 0x0F},
       {}},
      {"RGGB to 10 bits",
       Make("0:AF 2:84218142 13:50010 14:10001 15:10001 17:400 19:4000000 21:400 29:50000 30:10000 "
            "31:10000 32:220000 34:600 36:F0001 37:440022 38:31000021"),
       {1, 0, 2, 0, 5, 0, 6, 0, 3, 0, 4, 0, 7, 0, 8, 0},
       {},
       {0x01, 0x08, 0x30, 0x00, 0x01},
       {0x05, 0x18, 0x70, 0x00, 0x02}},
      {"RGGB to 12 bits",
       Make("0:AF 2:84218142 13:30008 14:10001 15:10001 17:400 19:4000000 21:400 29:30000 30:10000 "
            "31:10000 32:440000 34:600 36:F0001 37:550022 38:31000021"),
       {1, 0, 2, 0, 5, 0, 0xFF, 0x0F},
       {},
       {0x01, 0x20, 0x00},
       {0x05, 0xF0, 0xFF}},
      // Repeats the bytes 1, 2, 3, 4 over two rows of 6 bytes, with a gap of 2 bytes between them.
      {"a constant",
       Make("0:3A0 1:101 2:4030201 10:8 13:60000 14:20000 15:10000"),
       {},
       {},
       {1, 2, 3, 4, 1, 2, 0, 0, 3, 4, 1, 2, 3, 4},
       {}},
      // These two values of word 1 ask for no copy, so the destination stays 0.
      {"nothing", Make("0:A0 1:F00 13:10001 14:10001 15:10001"), {1}, {}, {0}, {}},
      {"nothing, at the end", Make("0:A0 1:D00 13:10001 14:10001 15:10001"), {1}, {}, {0}, {}},
  });
}

TEST_F(EdmaSimulator, RotatesImages) {
  // The first descriptor writes 2 x 3 pixels of 4 bytes to EDMA's own memory, and the second one
  // reads them from there. The first one already writes each pixel to its place in the rotated
  // image: word 8 is the offset of the first pixel, word 10 the distance from pixel to pixel, and
  // word 12 that from row to row. The cases rotate by 90, 180 and 270 degrees clockwise.
  const struct {
    const char *in, *out;          // the first and the second descriptor
    std::vector<uint32_t> result;  // the pixels of the rotated image, row by row
  } kCases[] = {
      {"0:AF 1:B00 8:4 9:C 10:8 12:FFFFFFFC 13:4000C 14:30002 15:20001 36:30001 37:30002 "
       "38:11000011",
       "0:A0 1:700 9:8 10:8 13:80008 14:30003 15:10001",
       {4, 1, 5, 2, 6, 3}},
      {"0:AF 1:B00 8:14 9:C 10:FFFFFFFC 12:FFFFFFF4 13:4000C 14:30002 15:20001 36:30001 37:30002 "
       "38:11000011",
       "0:A0 1:700 9:C 10:C 13:C000C 14:20002 15:10001",
       {6, 5, 4, 3, 2, 1}},
      {"0:AF 1:B00 8:10 9:C 10:FFFFFFF8 12:4 13:4000C 14:30002 15:20001 36:30001 37:30002 "
       "38:11000011",
       "0:A0 1:700 9:8 10:8 13:80008 14:30003 15:10001",
       {3, 6, 2, 5, 1, 4}},
  };
  const uint32_t x = Put<uint32_t>({1, 2, 3, 4, 5, 6});
  for (const auto& [in, out, result] : kCases) {
    const uint32_t y = Put(Bytes(24));
    EXPECT_EQ(Start({Make(in, {{7, x}}), Make(out, {{8, y}})})->Run(), State::kDone);
    EXPECT_EQ(Read<uint32_t>(y, 6), result);
  }
}

TEST_F(EdmaSimulator, PadsWithTheEdgesOfAnImage) {
  // An image of 2 x 2 bytes gets two columns on the left, one on the right and one row above, so
  // the result has 3 rows of 5 bytes. The descriptors
  // - copy the image to row 1, column 2,
  // - repeat its left column, column 2, in columns 0 and 1,
  // - repeat its right column, column 3, in column 4,
  // - repeat row 1 in row 0,
  // - do nothing.
  const uint32_t x = Put<uint8_t>({1, 2, 3, 4}), y = Put(Bytes(15));
  const std::vector<Words> descriptors = {
      Make("0:0A0 1:300 9:2 10:5 11:4 12:F 13:20002 14:20002 15:10001", {{7, x}, {8, y + 7}}),
      Make("0:1A0 1:300 9:5 10:5 12:1 13:10001 14:30003 15:20002", {{7, y + 2}, {8, y}}),
      Make("0:2A0 1:300 9:5 10:5 12:1 13:10001 14:30003 15:10001", {{7, y + 3}, {8, y + 4}}),
      Make("0:3A0 1:300 9:1 10:1 12:5 13:50005 14:10001 15:10001", {{7, y + 5}, {8, y}}),
      Make("0:4A0 1:D00 13:10001 14:10001 15:10001", {{7, y + 10}, {8, y + 15}}),
  };
  EXPECT_EQ(Start(descriptors)->Run(), State::kDone);
  EXPECT_THAT(Read(y, 15), ElementsAre(1, 1, 1, 2, 2, 1, 1, 1, 2, 2, 3, 3, 3, 4, 4));
}

TEST_F(EdmaSimulator, EachWaitTakesOneSignalOfASemaphore) {
  // `wake` sends a signal to semaphore 3, and `wait` waits for one and takes it.
  const Words wake = Make("0:A2 4:10003"), wait = Make("0:A2 5:10003 6:1");
  const std::unique_ptr<soc::Job> waiting = Start({wait, wait});
  EXPECT_EQ(waiting->Run(), State::kWaiting);
  EXPECT_EQ(Start({wake})->Run(), State::kDone);
  EXPECT_EQ(waiting->Run(), State::kWaiting) << "the second wait needs another signal";
  EXPECT_EQ(Start({wake})->Run(), State::kDone);
  EXPECT_EQ(waiting->Run(), State::kDone);
}

TEST_F(EdmaSimulator, ConvertsInEveryFormatOfVersion2) {
  // Each case has a name, a descriptor, two sources and two results. {} stands for none.
  ExpectMoves({
      // Two planes with two rows of 2 bytes. At the destination a row has room for 3 bytes.
      {"bytes",
       Make2({{DespSrcXSizeM1, 1},
              {DespSrcYSizeM1, 1},
              {DespSrcZSizeM1, 1},
              {DespSrcXStride0, 2},
              {DespSrcYStride0, 4},
              {DespDstXSizeM1, 1},
              {DespDstYSizeM1, 1},
              {DespDstXStride0, 3},
              {DespDstYStride0, 6}}),
       {1, 2, 3, 4, 5, 6, 7, 8},
       {},
       {1, 2, 0, 3, 4, 0, 5, 6, 0, 7, 8, 0},
       {}},
      {"Float32 to Float16",
       Make2({{DespInFormat, kFloat32},
              {DespOutFormat, kFloat16},
              {DespSrcXSizeM1, 7},
              {DespDstXSizeM1, 3}}),
       {0, 0, 0x80, 0x3F, 0, 0, 0, 0xC0},  // 1 and -2
       {},
       {0, 0x3C, 0, 0xC0},
       {}},
      {"Float16 to Float32",
       Make2({{DespInFormat, kFloat16},
              {DespOutFormat, kFloat32},
              {DespSrcXSizeM1, 3},
              {DespDstXSizeM1, 7}}),
       {0, 0x3C, 0, 0xC0},
       {},
       {0, 0, 0x80, 0x3F, 0, 0, 0, 0xC0},
       {}},
      {"three to four channels",
       Make2({{DespInFormat, kThreeBytes},
              {DespOutFormat, kFourBytes},
              {DespSrcXSizeM1, 5},
              {DespDstXSizeM1, 7}}),
       {1, 2, 3, 4, 5, 6},
       {},
       {1, 2, 3, 0, 4, 5, 6, 0},
       {}},
      // The first plane has a byte for each of the 2 x 2 pixels, and the second one a pair of bytes
      // for all four. A pixel of the result has its own byte, the pair and a 0.
      {"two planes to four channels",
       Make2({{DespInFormat, kPlanes},
              {DespOutFormat, kFourBytes},
              {DespSrcXSizeM1, 1},
              {DespSrcYSizeM1, 1},
              {DespSrcXStride0, 2},
              {DespDstXSizeM1, 7},
              {DespDstYSizeM1, 1},
              {DespDstXStride0, 8}}),
       {1, 2, 3, 4},
       {8, 9},
       {1, 8, 9, 0, 2, 8, 9, 0, 3, 8, 9, 0, 4, 8, 9, 0},
       {}},
      // The pair is taken from the first of the four pixels.
      {"four channels to two planes",
       Make2({{DespInFormat, kFourBytes},
              {DespOutFormat, kPlanes},
              {DespSrcXSizeM1, 7},
              {DespSrcYSizeM1, 1},
              {DespSrcXStride0, 8},
              {DespDstXSizeM1, 1},
              {DespDstYSizeM1, 1},
              {DespDstXStride0, 2}}),
       {1, 8, 9, 0, 2, 7, 7, 7, 3, 6, 6, 6, 4, 5, 5, 5},
       {},
       {1, 2, 3, 4},
       {8, 9}},
  });
}

// A damaged file can have any words. The simulator must neither crash nor work for long.
TEST_F(EdmaSimulator, SurvivesDamagedDescriptors) {
  const soc::Block block = Allocate(1 << 16);
  std::mt19937 random(1);
  const Words kValidDescriptors[] = {
      Make("0:A0 1:3 9:C 10:8 11:3C 12:28 13:6000C 14:50005 15:40004"),
      Make("0:A0 1:700 9:8 10:8 13:80008 14:30003 15:10001"),
      Make("0:A1 1:7 2:84218421 9:6 10:8 13:80006 14:20002 15:10001"),
      Make("0:A2 4:10003 5:10003 6:1"),
      Make("0:A5 1:8 2:84218142 9:2 10:8 13:80002 14:20001 15:10001 25:2 29:2 30:2 31:1"),
      Make("0:AF 1:B00 8:4 9:C 10:8 12:FFFFFFFC 13:4000C 14:30002 15:20001 38:11000011"),
      Make("0:AF 13:40008 14:10001 15:10001 29:40000 30:10000 31:10000 34:600 38:31000021"),
      Make("0:AF 13:100005 14:10001 15:10001 29:5 30:1 31:1 33:77 34:60 38:13000012"),
      Make2({{DespInFormat, kPlanes},
             {DespOutFormat, kFourBytes},
             {DespSrcXSizeM1, 1},
             {DespSrcYSizeM1, 1},
             {DespSrcXStride0, 2},
             {DespDstXSizeM1, 7},
             {DespDstYSizeM1, 1},
             {DespDstXStride0, 8}}),
      Make2({{DespInFormat, kFourBytes},
             {DespOutFormat, kPlanes},
             {DespSrcXSizeM1, 7},
             {DespSrcYSizeM1, 1},
             {DespSrcXStride0, 8},
             {DespDstXSizeM1, 1},
             {DespDstYSizeM1, 1},
             {DespDstXStride0, 2}}),
  };
  size_t done = 0;
  for (int i = 0; i < 5000; ++i) {
    // Take a valid descriptor with random addresses, and change up to three words.
    Words words = kValidDescriptors[random() % std::size(kValidDescriptors)];
    for (const size_t position : FindAddresses(words)) {
      if (position < words.size() && words[position] == 0) {
        words[position] = block.address + random() % block.size;
      }
    }
    for (int changes = random() % 4; changes > 0; --changes) {
      uint32_t& word = words[random() % words.size()];
      switch (random() % 3) {
        case 0:
          word ^= 1u << random() % 32;
          break;
        case 1:
          word += random() % 64 - 32;
          break;
        case 2:
          word = random();
      }
    }
    std::vector<std::span<uint8_t>> buffers;
    kolvex::EdmaMetadata metadata;
    metadata.descriptorCount = random() % 4;
    buffers.emplace_back(reinterpret_cast<uint8_t*>(&metadata), sizeof metadata);
    buffers.emplace_back(reinterpret_cast<uint8_t*>(words.data()), words.size() * 4);
    const auto job = soc::FindSimulator(soc::AcceleratorType::kEdma)
                         ->Start({soc::AcceleratorType::kEdma, 0, buffers, {}, &signals_});
    done += job->Run() == State::kDone;
  }
  // Some must run and some must be refused, or the test would show little: more than 5 % each.
  EXPECT_GT(done, 250);
  EXPECT_LT(done, 4750);
  TakeLogTexts();
}

TEST_F(EdmaSimulator, RefusesImpossibleDescriptorsAndLogsWhy) {
  // Each case has a descriptor and a part of the reason that the simulator should log. Source and
  // destination have 16 bytes.
  const uint32_t x = Put(CountTo(16)), y = Put(Bytes(16));
  const std::pair<Words, const char*> kCases[] = {
      {Make("0:A0 13:110011 14:10001 15:10001"), "17 bytes"},
      // The second row of the source lies before its memory.
      {Make("0:A0 9:FFFFFFFF 10:1 13:10001 14:20002 15:10001"), "leave the memory"},
      // The second row of the destination lies far behind its memory.
      {Make("0:A0 9:1 10:7FFFFFFF 13:10001 14:20002 15:10001"), "leave the memory"},
      {Make("0:A0 13:FFFFFFFF 14:FFFFFFFF 15:FFFFFFFF"), "leave the memory"},
      // These two would write the same byte 65,535 * 65,535 times.
      {Make("0:A0 13:10001 14:FFFFFFFF 15:FFFFFFFF"), "don't fit"},
      {Make("0:A0 1:1 13:10000 14:FFFF0000 15:FFFF0000"), "don't fit"},
      // The source has no rows.
      {Make("0:A0 13:40004 14:10000 15:10001"), "are none"},
      // What is read doesn't fill the destination exactly.
      {Make("0:A0 13:30004 14:10001 15:10001"), "4 bytes, 1 of which make 1, don't fill 3"},
      {Make("0:A0 1:3 13:30006 14:10001 15:10001"), "6 bytes, 4 of which make 2, don't fill 3"},
      // The simulator doesn't know these values of word 1.
      {Make("0:A0 1:4 13:10001 14:10001 15:10001"), "word 1 is 0x4"},
      {Make("0:A0 1:200 13:10001 14:10001 15:10001"), "word 1 is 0x200"},
      // The source is in the copy engine's own memory, which has only 0x4000 bytes.
      {Make("0:A0 1:700 7:4000 13:10001 14:10001 15:10001"), "leave the engine's memory"},
      // The words that tell how to convert belong to no known conversion.
      {Make("0:A5 1:26 2:84218421 13:40000 14:10000 15:10000 16:6"), "code 0xa5 with 0x26"},
      {Make("0:AF 13:80004 14:20001 15:10001 25:4 32:10000 35:11 38:11000011"), "is unknown"},
      {Make("0:AF"), "is unknown"},
      // There is no such kind of descriptor.
      {Make("0:42"), "code 0x42 is unknown"},
      // The number of a semaphore must come with 0x10000.
      {Make("0:A2 4:20001"), "semaphore 0x20001"},
      // Pixels of three bytes can only become pixels of four.
      {Make2({{DespInFormat, kThreeBytes}, {DespOutFormat, kThreeBytes}}), "formats 8 and 8"},
      {Make2({{DespRawEnable, 1}}), "word 17"},
      // An image in two planes needs even numbers of rows and columns. This one has one pixel.
      {Make2({{DespInFormat, kPlanes}, {DespOutFormat, kFourBytes}, {DespDstXSizeM1, 3}}),
       "make no picture"},
  };
  for (const auto& [given, reason] : kCases) {
    SCOPED_TRACE(reason);
    Words words = given;
    const auto addresses = FindAddresses(words);
    // With 0x700 in word 1, the source's address belongs to the copy engine's own memory.
    words[addresses[0]] += words[1] == 0x700 ? 0 : x;
    words[addresses[2]] += y;
    TakeLogTexts();
    EXPECT_EQ(Start({words})->Run(), State::kFailed);
    EXPECT_THAT(TakeLogTexts().back(), AllOf(HasSubstr("descriptor 1 of 1: "), HasSubstr(reason)));
  }
  EXPECT_EQ(Read(y, 16), Bytes(16)) << "a refused descriptor has written something";

  // A job may move 4 GB at most: this one fills 1 MB 4,097 times.
  const Words fill =
      Make("0:A0 1:1 10:8000 13:80000000 14:200000 15:10000", {{8, Allocate(1 << 20).address}});
  EXPECT_EQ(Start(std::vector<Words>(4097, fill))->Run(), State::kFailed);
  EXPECT_THAT(TakeLogTexts().back(), HasSubstr("descriptor 4097 of 4097: it moves more bytes"));

  // The job should have two descriptors, but its command buffer has only one.
  const Words nothing = Make("0:A0 1:F00");
  EXPECT_EQ(Start(nothing, 2)->Run(), State::kFailed);
  EXPECT_THAT(TakeLogTexts().back(), HasSubstr("descriptor 2 of 2: the command buffer ends"));
}

}  // namespace
}  // namespace quiren::host::edma
