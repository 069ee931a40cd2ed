// A network that is compiled for the VPU, the vision DSP, has two sections of its own. They tell
// the device which version and features of the DSP the network needs.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "qir/serialization/StoredFields.h"

namespace quiren::vpu {

enum SectionTag : uint32_t {
  kOptionsSection = 2000,     // a VPUCompiledOptions
  kOpVersionsSection = 2001,  // a VPUOpInfo
};

// The version and the features of the DSP that the commands were made for. Before a device runs
// them, it asks the DSP for the same data and checks that the DSP suits.
struct VPUCompiledOptions {
  enum Flag : uint64_t {
    kBankContiguous = 1 << 0,
    kFpu = 1 << 1,
    kCvOnly = 1 << 2,  // all operations work on images: the device skips its check
    kHasCustomLayer = 1 << 3,
    kDualCore = 1 << 4,
  };
  // The indices of `recordLimits`.
  enum Limit { kParameterSize, kInputCount, kOutputCount, kLimitCount = 16 };

  bool Has(Flag flag) const { return flags & flag; }

  uint32_t optionsVersion = 9;            // the version of this struct's layout
  uint32_t quirenVpuVersion = 21450301;   // the version of the compiler
  uint32_t minVpuAlgoVersion = 21450301;  // the oldest recommended version of the DSP's operations
  uint32_t numOpTypes = 63;               // the number of rows of Operations.def
  uint32_t optionsWord4 = 4;              // always 4
  uint32_t xtensaOperationSize = 456;     // bytes of a CommandRecord
  uint64_t flags = 0;                     // Flag values
  std::vector<uint32_t> bankFreeSpace;    // bytes that must be free in each bank of local memory
  std::vector<uint32_t> recordLimits;     // what a CommandRecord has room for, by Limit
  QUIREN_STORED(optionsVersion, quirenVpuVersion, minVpuAlgoVersion, numOpTypes, optionsWord4,
                xtensaOperationSize, flags, bankFreeSpace, recordLimits)
};

// The operations that the commands of a network use, each with its version. To check them, the
// device asks the DSP for its own versions, and collects these in a second VPUOpInfo.
struct VPUOpInfo {
  std::map<uint16_t, uint16_t> versions;  // CommandRecord::opVersion by OpType
  QUIREN_STORED(versions)
};

}  // namespace quiren::vpu
