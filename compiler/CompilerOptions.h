#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "common/Options.h"
#include "common/TargetId.h"

namespace quiren {

// The settings of one compilation.
struct CompilerOptions {
  CompilerOptions() = default;
  explicit CompilerOptions(const ParsedOptions& parsedOptions);

  // False, and an ERROR line, when this machine has no such target or it is among them already.
  bool AddTarget(compiler::TargetId::Kind kind);

  // The target that runs conversions between other targets: of those enabled the one with the
  // highest priority. Without graph bridging there need not be one, and to ask for it then is a
  // mistake.
  compiler::TargetId::Kind GetBridgingDevice() const;
  // Whether 32-bit float graphs run in 16 bits, with conversions at their ends.
  bool RelaxFp32ViaBridging() const { return graphBridging && relaxFp32; }

  ParsedOptions parsed;                           // for options that have no field here
  std::vector<compiler::TargetId::Kind> targets;  // in the order in which they were added

  std::string platform = "default";
  uint32_t l1Size = 0;  // in bytes
  uint32_t l2Size = 0;
  uint32_t zunaFrequency = 960;    // MHz
  uint32_t zunaBandwidth = 10240;  // MB/s, to ordinary memory
  uint32_t l1Bandwidth = 22016;    // MB/s
  float intervalColoringCoverage = 1;
  uint8_t zunaCores = 1;
  uint8_t optimizationLevel = 2;  // up to 3
  uint8_t bufferMapping = 0;  // a compiler::BufferMappingMode that goes before the backends' choice

  bool optimizeForBandwidth = false;
  bool aggressive = false;
  bool relaxFp32 = false;
  bool int8ToUInt8 = false;
  bool suppressInput = false;
  bool suppressOutput = false;
  bool softwareDilatedConv = false;
  bool softwareDeconv = false;
  bool perChannelRequantConv = false;
  bool trimIOAlignment = false;
  bool debugInfo = false;
  bool showExecPlan = false;
  bool showMemorySummary = false;
  bool deadCodeElimination = true;
  bool graphBridging = true;
  bool sequenceOrdering = true;  // steps of one target wait for all of the target before it
};

}  // namespace quiren
