// A compiled network for ZUNA has sections with data that only its device needs. Their fields are
// stored in the order in which QUIREN_STORED lists them.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "qir/serialization/StoredFields.h"

namespace quiren::zuna {

enum SectionTag : uint32_t {
  kBandwidthSection = 2000,          // holds a BandwidthHint
  kMultiCoreScheduleSection = 2001,  // holds a MultiCoreSchedule
  kTargetParametersSection = 2002,   // holds a DirectCoupleInfo
  // Holds a DirectCoupleInfo. Only networks for ZUNA 3.0, EDMA and the KIPU have this section.
  kDirectCoupleSection = 3000,
};

// The memory bandwidth for which the network was compiled.
struct BandwidthHint {
  uint32_t mValue = 0;  // in MB/s
  QUIREN_STORED(mValue)
};

// Parameters of a network, by keys. kDirectCoupleSection and kTargetParametersSection both hold
// such a struct, but each of these sections has its own keys.
struct DirectCoupleInfo {
  // Keys of mWords in kDirectCoupleSection. Networks with the same pack group run side by side. 0
  // is no group.
  enum Word : uint32_t { kL1Size, kPackGroup };
  // Keys of mBytes in kDirectCoupleSection. An HSE is a hardware semaphore.
  enum Byte : uint32_t { kDirectCouple, kHseMode };
  // Keys of mWords in kTargetParametersSection.
  enum TargetParameter : uint32_t { kFrequency };  // in MHz

  std::map<uint32_t, uint32_t> mWords;
  std::map<uint32_t, uint8_t> mBytes;
  std::map<uint32_t, std::string> mTexts;
  QUIREN_STORED(mWords, mBytes, mTexts)
};

// Helps the device to divide a program among several cores. The program was compiled for one core.
struct MultiCoreSchedule {
  // How many bytes of a tensor all commands together transfer.
  struct Transfer {
    uint64_t mBytesRead = 0;
    uint64_t mBytesWritten = 0;
    QUIREN_STORED(mBytesRead, mBytesWritten)
  };
  struct TensorTransfers {
    std::map<uint64_t, Transfer> mTransfers;  // by the tensor's id
    QUIREN_STORED(mTransfers)
  };

  // Nothing reads `value`, `flag`, `placementProperties`, `keyedWords` and `wordLists`, but they
  // belong to the stored format.
  uint64_t value = 0;
  uint8_t flag = 0;
  TensorTransfers tensorTransfers = {};
  std::map<uint64_t, uint8_t> placementProperties = {};
  // dependencyRows[i][j] is 1 if command j reads a result of command i, and otherwise 0. The first
  // of two commands that run together stands for both.
  std::vector<std::string> dependencyRows = {};
  std::map<uint64_t, uint32_t> keyedWords = {};
  std::vector<std::vector<uint32_t>> wordLists = {};
  // The positions of the commands before which the program is cut, so that the cores take the
  // pieces in turn. If there are none, the device cuts the program in another way.
  std::vector<uint32_t> splitPoints = {};
  QUIREN_STORED(value, flag, tensorTransfers, placementProperties, dependencyRows, keyedWords,
                wordLists, splitPoints)
};

}  // namespace quiren::zuna
