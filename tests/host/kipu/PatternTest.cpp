#include <gmock/gmock.h>

#include <numeric>

#include "host/platform/LogRecords.h"
#include "tests/host/kipu/Recording.h"

namespace quiren::host::kipu {
namespace {

using quiren::kipu::BatchEvent;
using quiren::kipu::Buffer;
using quiren::kipu::CopyArgbCommand;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr uint8_t kUnwritten = 0xA5;  // what the KIPU's memory is filled with

Bytes Count(size_t size, uint8_t first = 0) {
  Bytes bytes(size);
  std::iota(bytes.begin(), bytes.end(), first);
  return bytes;
}

TEST(KipuPattern, CopiesPartsOfTensors) {
  Recording recording;
  const Buffer x = recording.Create("x", 80), y = recording.Create("y", 40);
  // Three rows of a picture, from row 5 to row 1.
  EXPECT_TRUE(recording.Copy({x, {1, 10, 4, 2}, {0, 5, 0, 0}}, {y, {1, 5, 4, 2}, {0, 1, 0, 0}},
                             {1, 3, 4, 2}));
  PlayedPattern pattern(recording.Finish());
  pattern.Set("x", Count(80));
  ASSERT_TRUE(pattern.Play());
  Bytes expected(40, kUnwritten);
  std::iota(expected.begin() + 8, expected.begin() + 32, 40);
  EXPECT_EQ(pattern.Get("y"), expected);
}

TEST(KipuPattern, EachRowGetsTheFillFromItsBeginning) {
  Recording recording;
  const Buffer y = recording.Create("y", 36);
  EXPECT_TRUE(recording.Fill({y, {1, 1, 4, 9}, {0, 0, 1, 2}}, {1, 1, 3, 5}, {1, 2}));
  PlayedPattern pattern(recording.Finish());
  ASSERT_TRUE(pattern.Play());
  constexpr uint8_t k = kUnwritten;
  EXPECT_THAT(pattern.Get("y"), ElementsAre(k, k, k, k, k, k, k, k, k,  //
                                            k, k, 1, 2, 1, 2, 1, k, k,  //
                                            k, k, 1, 2, 1, 2, 1, k, k,  //
                                            k, k, 1, 2, 1, 2, 1, k, k));
}

TEST(KipuPattern, PixelsOfThreeElementsBecomePixelsOfFour) {
  Recording recording;
  const Buffer x = recording.Create("x", 24), y = recording.Create("y", 32);
  // The right column of two, of 16-bit elements.
  const uint32_t from[] = {6, 0, 0, 0}, fromRegion[] = {6, 2, 1, 1}, fromPitches[] = {12, 24, 24};
  const uint32_t to[] = {8, 0, 0, 0}, toRegion[] = {8, 2, 1, 1}, toPitches[] = {16, 32, 32};
  CopyArgbCommand copy;
  copy.source = {x.get(), from, fromRegion, fromPitches};
  copy.target = {y.get(), to, toRegion, toPitches};
  copy.elementBytes = 2;
  EXPECT_TRUE(recording.Record(quiren::kipu::kCopyArgb, &copy));
  PlayedPattern pattern(recording.Finish());
  pattern.Set("x", Count(24));
  ASSERT_TRUE(pattern.Play());
  constexpr uint8_t k = kUnwritten;
  EXPECT_THAT(pattern.Get("y"), ElementsAre(k, k, k, k, k, k, k, k, 6, 7, 8, 9, 10, 11, 0, 0,  //
                                            k, k, k, k, k, k, k, k, 18, 19, 20, 21, 22, 23, 0, 0));
}

TEST(KipuPattern, OnlyWaitsOrderWhatRunsOutOfOrder) {
  struct Case {
    bool isOutOfOrder, waits, isRight;
  };
  for (const auto& [isOutOfOrder, waits, isRight] :
       std::vector<Case>{{false, false, true}, {true, false, false}, {true, true, true}}) {
    Recording recording(isOutOfOrder);
    const Buffer a = recording.Create("a", 8), b = recording.Create("b", 8),
                 c = recording.Create("c", 8);
    const BatchEvent first = recording.Copy(a, b);
    recording.Copy(b, c, waits ? std::vector{first} : std::vector<BatchEvent>());
    PlayedPattern pattern(recording.Finish());
    pattern.Set("a", Count(8));
    ASSERT_TRUE(pattern.Play());
    EXPECT_EQ(pattern.Get("b"), Count(8));
    EXPECT_EQ(pattern.Get("c") == Count(8), isRight) << isOutOfOrder << waits;
  }
}

TEST(KipuPattern, ArgumentsAreWhatCommandsNameAndConstantsAreInside) {
  const auto record = [] {
    Recording recording;
    const Buffer arena = recording.Create("arena", 64, quiren::kipu::kL1Buffer);
    const Buffer unused = recording.Create("unused", 64);
    const Buffer constant = recording.CreateConstant(Count(100));
    const Buffer y = recording.Create("y", 8);
    const Buffer part = recording.Carve(arena, 16, 8, 1, "part");
    const Buffer dumped = recording.Carve(arena, 16, 8, 0x1801, "a_DUMP_TILE_0");
    recording.Copy(recording.Carve(constant, 50, 8, 1, ""), part);
    recording.Copy(part, dumped);
    recording.Copy(dumped, y);
    return recording.Finish();
  };
  const Bytes bytes = record();
  EXPECT_EQ(record(), bytes);
  PlayedPattern pattern(bytes);
  EXPECT_THAT(pattern.GetNames(), ElementsAre("arena", "a_DUMP_TILE_0", "y"));
  EXPECT_THAT(pattern.GetList(quiren::kipu::kArgumentSizes), ElementsAre(64, 8, 8));
  ASSERT_TRUE(pattern.Play());
  EXPECT_EQ(pattern.Get("a_DUMP_TILE_0"), Count(8, 50));
  EXPECT_EQ(pattern.Get("y"), Count(8, 50));
}

TEST(KipuPattern, WhatABatchCantDoIsRefused) {
  Recording recording, other;
  const Buffer x = recording.Create("x", 8), y = recording.Create("y", 8);
  const BatchEvent foreign = other.Copy(x, y);
  TakeLogTexts();
  EXPECT_FALSE(recording.Copy(x, recording.CreateConstant(Count(8))));
  EXPECT_FALSE(recording.Copy({x, {1, 1, 1, 8}}, {y, {1, 1, 1, 8}}, {1, 1, 1, 9}));
  EXPECT_FALSE(recording.Copy({x, {1, 1, 1, 8}}, {y, {1, 1, 1, 8}}, {1, 1, 0, 8}));
  EXPECT_FALSE(recording.Copy(x, y, {foreign}));
  EXPECT_FALSE(recording.Fill({y, {1, 1, 1, 8}}, {1, 1, 1, 8}, {}));
  EXPECT_THAT(TakeLogTexts(),
              ElementsAre(HasSubstr("writes a constant"), HasSubstr("reaches beyond a buffer"),
                          HasSubstr("reaches beyond a buffer"), HasSubstr("of another batch"),
                          HasSubstr("fill")));
  EXPECT_TRUE(recording.Copy(x, y));
  EXPECT_FALSE(recording.Finish().empty());
  EXPECT_FALSE(recording.Copy(x, y)) << "the batch is finished";
}

TEST(KipuPattern, RunsOnlyWithMemoryForEveryArgument) {
  Recording recording;
  recording.Copy(recording.Create("x", 8), recording.Create("y", 8));
  PlayedPattern pattern(recording.Finish());
  quiren::kipu::EngineMemoryRecord* small = quiren::kipu::cmm_alloc(nullptr, 7, 256, 0);
  quiren::kipu::kipu_player_setPatternInfo(pattern.Get(), 1, sizeof *small, small);
  TakeLogTexts();
  EXPECT_FALSE(pattern.Play());
  EXPECT_THAT(TakeLogTexts(), ElementsAre(HasSubstr("\"y\") has 7 of 8 bytes")));
  quiren::kipu::cmm_free(nullptr, small);
}

}  // namespace
}  // namespace quiren::host::kipu
