#include <gmock/gmock.h>

#include "api/HmpTimeInfo.h"
#include "api/QoSHints.h"
#include "common/TargetId.h"
#include "host/platform/LogRecords.h"
#include "runtime/QoSInfo.h"

namespace quiren {
namespace {

using compiler::TargetId;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

// Returns the measurements of a sub-command, which is a part of the network that runs on one
// target. `boost` says how far the target may raise its clock, in percent.
SubCmdQoSInfo SubCommand(uint8_t kind, uint64_t microseconds, uint8_t boost, uint32_t bandwidth) {
  return {.executionTime = microseconds, .bandwidth = bandwidth, .boostValue = boost, .kind = kind};
}

// Checks which values the accelerators' driver gets for each preference of the caller. At first,
// the driver's preference and power policy are 9, which no preference sets, and the boost value
// is 70.
TEST(QoSHints, TellTheAcceleratorsWhatTheCallerPrefers) {
  const struct {
    int32_t preference;
    uint8_t boostHint;               // percent, or 0 for no hint
    std::vector<uint32_t> expected;  // a DriverPreference, the power policy, the boost value
  } cases[] = {
      // Without a hint, the boost value stays as it is.
      {QUIREN_PREFER_LOW_POWER, 0, {1, 3, 70}},
      {QUIREN_PREFER_LOW_POWER, 40, {1, 3, 40}},
      {QUIREN_PREFER_SUSTAINED_SPEED, 40, {1, 1, 40}},
      // These two always ask for the full boost, whatever the hint is.
      {QUIREN_PREFER_FAST_SINGLE_ANSWER, 40, {0, 2, 100}},
      {QUIREN_PREFER_TOP_SPEED, 40, {2, 2, 100}},
      // An unknown preference changes nothing.
      {-1, 40, {9, 9, 70}},
  };
  for (const auto& [preference, boostHint, expected] : cases) {
    QoSInfo qos;
    qos.Preference = qos.PowerPolicy = 9;
    DeviceQoSInfo& gpu = qos.GetOrCreateDeviceQoS(TargetId::GPU);
    qos.SetBoostValue(70);
    QoSHints hints;
    hints.preference = preference;
    hints.boostHint = boostHint;
    hints.Apply(qos);
    EXPECT_EQ((std::vector<uint32_t>{qos.Preference, qos.PowerPolicy, qos.BoostValue}), expected);
    EXPECT_EQ(gpu.boostValue, expected[2]);
  }
}

// Checks the sums for the whole network after an inference, and the shortest time of each device
// after two inferences.
TEST(HmpTimeInfo, SumsUpWhatTheSubCommandsMeasured) {
  // Only devices with a record count. NEON has none, so its sub-command below is left out.
  QoSInfo qos;
  for (uint8_t kind : {TargetId::GPU, TargetId::ZUNA_2_0, TargetId::EDMA_3_0}) {
    qos.GetOrCreateDeviceQoS(kind);
  }
  qos.subgraphs = {{{SubCommand(TargetId::GPU, 300, 50, 7), SubCommand(TargetId::NEON, 900, 9, 9)}},
                   {{SubCommand(TargetId::ZUNA_2_0, 100, 100, 3)}}};
  HmpTimeInfo times(/*owner=*/nullptr, /*isEnabled=*/true);
  times.CollectQoSData(qos);
  // The mean, weighted by time: 50 * 300 / 400 + 100 * 100 / 400, both rounded down.
  EXPECT_EQ(qos.ExecBoostValue, 62);
  EXPECT_EQ(qos.ExecTime, 400'000u);  // nanoseconds: 300 us on the GPU and 100 us on ZUNA
  EXPECT_EQ(qos.Bandwidth, 7u);       // the largest one
  EXPECT_EQ(qos.GetDeviceQoS(TargetId::GPU)->boostValue, 50);
  EXPECT_EQ(qos.GetDeviceQoS(TargetId::ZUNA_2_0)->boostValue, 100);

  // The second inference is faster on the GPU, and slower on ZUNA, whose best time stays that of
  // the first one. The best times are in seconds. Those of EDMA, the copy engine, aren't kept.
  qos.subgraphs = {{{SubCommand(TargetId::GPU, 200, 50, 7), SubCommand(TargetId::EDMA_3_0, 5, 1, 1),
                     SubCommand(TargetId::ZUNA_2_0, 150, 100, 3)}}};
  times.CollectQoSData(qos);
  EXPECT_THAT(times.GetBestTimes(),
              ElementsAre(Pair(TargetId::GPU, 0.0002), Pair(TargetId::ZUNA_2_0, 0.0001)));
}

// After an inference, a device's boost value is what it has measured: 0 if it measures no times.
// The next inference must ask for the same boost value as the first one.
TEST(QoSHints, AskForTheSameBoostInEachInference) {
  QoSInfo qos;
  const DeviceQoSInfo& zuna = qos.GetOrCreateDeviceQoS(TargetId::ZUNA_2_0);
  qos.subgraphs = {{{SubCommand(TargetId::ZUNA_2_0, /*microseconds=*/0, /*boost=*/100,
                                /*bandwidth=*/0)}}};
  QoSHints hints;
  hints.SetPreference(QUIREN_PREFER_LOW_POWER);
  hints.Apply(qos);
  EXPECT_EQ(zuna.boostValue, 100);
  HmpTimeInfo(/*owner=*/nullptr, /*isEnabled=*/true).CollectQoSData(qos);
  EXPECT_EQ(zuna.boostValue, 0);
  hints.Apply(qos);
  EXPECT_EQ(zuna.boostValue, 100);
}

TEST(QoSHints, AreReportedOnlyIfShowReportIsSet) {
  QoSInfo qos;
  qos.GetOrCreateDeviceQoS(TargetId::NEON);
  qos.subgraphs = {
      {{SubCommand(TargetId::NEON, /*microseconds=*/5, /*boost=*/6, /*bandwidth=*/7)}}};
  QoSHints hints;
  host::TakeLogTexts();  // drops earlier texts
  hints.PrintQoSInfo(qos);
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre());

  hints.showReport = true;
  hints.PrintQoSInfo(qos);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre(HasSubstr("numSubgraph = 1\n"
                                    "subgraph[0]->GetNumSubCmd() = 1\n"
                                    "sub-command[0] = [kind = NEON, suggested time = 0, execution "
                                    "time = 5, boost value = 6, max boost value = 100, min boost "
                                    "value = 100, bandwidth = 7]\n"
                                    "=============== Device QoSInfo ================\n"
                                    "Device NEON = [suggested time = 0, execution time = 0, ")));
}

}  // namespace
}  // namespace quiren
