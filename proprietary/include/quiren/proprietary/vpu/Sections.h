// What VPU results keep in sections of their own.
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

// What the commands were made for. The device asks the DSP whether it has as much.
struct VPUCompiledOptions {
  enum Flag : uint64_t {
    kBankContiguous = 1 << 0,
    kFpu = 1 << 1,
    kCvOnly = 1 << 2,  // such a result runs without asking
    kHasCustomLayer = 1 << 3,
    kDualCore = 1 << 4,
  };
  // Places in recordLimits.
  enum Limit { kParameterSize, kInputCount, kOutputCount, kLimitCount = 16 };

  bool Has(Flag flag) const { return flags & flag; }

  uint32_t optionsVersion = 9;
  uint32_t quirenVpuVersion = 21450301;   // of the compiler
  uint32_t minVpuAlgoVersion = 21450301;  // of the DSP's operations
  uint32_t numOpTypes = 63;
  uint32_t optionsWord4 = 4;
  uint32_t xtensaOperationSize = 456;
  uint64_t flags = 0;
  std::vector<uint32_t> bankFreeSpace;  // needed in each bank of local memory
  std::vector<uint32_t> recordLimits;
  QUIREN_STORED(optionsVersion, quirenVpuVersion, minVpuAlgoVersion, numOpTypes, optionsWord4,
                xtensaOperationSize, flags, bankFreeSpace, recordLimits)
};

// The versions of all operations of a result, by OpType.
struct VPUOpInfo {
  std::map<uint16_t, uint16_t> versions;
  QUIREN_STORED(versions)
};

}  // namespace quiren::vpu
