// What ZUNA results keep in sections of their own.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "qir/serialization/StoredFields.h"

namespace quiren::zuna {

enum SectionTag : uint32_t {
  kBandwidthSection = 2000,          // a BandwidthHint
  kMultiCoreScheduleSection = 2001,  // a MultiCoreSchedule
  kTargetParametersSection = 2002,   // a DirectCoupleInfo, with TargetParameter for keys
  // A DirectCoupleInfo. Results of the accelerators that run beside ZUNA have one, too.
  kDirectCoupleSection = 3000,
};

struct BandwidthHint {
  uint32_t mValue = 0;
  QUIREN_STORED(mValue)
};

// Parameters by key.
struct DirectCoupleInfo {
  // Of mWords in section 3000. Results of one pack group other than 0 run side by side.
  enum Word : uint32_t { kL1Size, kPackGroup };
  // Of mBytes in section 3000.
  enum Byte : uint32_t { kDirectCouple, kHseMode };
  // Of mWords in section 2002.
  enum TargetParameter : uint32_t { kFrequency };

  std::map<uint32_t, uint32_t> mWords;
  std::map<uint32_t, uint8_t> mBytes;
  std::map<uint32_t, std::string> mTexts;
  QUIREN_STORED(mWords, mBytes, mTexts)
};

// What is known of a command stream for one core when it has to be cut for several.
struct MultiCoreSchedule {
  struct Transfer {
    uint64_t mFirst = 0;
    uint64_t mSecond = 0;
    QUIREN_STORED(mFirst, mSecond)
  };
  struct TensorTransfers {
    std::map<uint64_t, Transfer> mTransfers;
    QUIREN_STORED(mTransfers)
  };

  uint64_t value = 0;
  uint8_t flag = 0;
  TensorTransfers tensorTransfers = {};
  std::map<uint64_t, uint8_t> placementProperties = {};
  // A byte for each pair of commands: 1 where the row's command writes what the column's reads.
  std::vector<std::string> dependencyRows = {};
  std::map<uint64_t, uint32_t> keyedWords = {};
  std::vector<std::vector<uint32_t>> wordLists = {};
  std::vector<uint32_t> splitPoints = {};  // commands before which the stream may be cut
  QUIREN_STORED(value, flag, tensorTransfers, placementProperties, dependencyRows, keyedWords,
                wordLists, splitPoints)
};

}  // namespace quiren::zuna
