#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "common/Options.h"
#include "common/TargetId.h"

namespace quiren {

// The settings of one compilation: the options that its caller gave, and the targets that it may
// use.
struct CompilerOptions {
  CompilerOptions() = default;
  explicit CompilerOptions(const ParsedOptions& parsedOptions);

  // Lets the compilation use a target. Returns false and logs an error if this machine has no such
  // target, or if it was added before.
  bool AddTarget(compiler::TargetId::Kind kind);

  // Returns the target that normally converts tensors for the other targets: the one in `targets`
  // with the highest priority in TargetPriority.h. If no target in `targets` can convert tensors,
  // the result depends on `graphBridging`: with `true`, returns the QVM, which every machine has.
  // With `false`, ends the process.
  compiler::TargetId::Kind GetBridgingDevice() const;
  // Returns whether networks of 32-bit floats may be computed in half precision, with conversions
  // at their inputs and outputs.
  bool RelaxFp32ViaBridging() const { return graphBridging && relaxFp32 && !keepsFloat32; }

  ParsedOptions parsed;                           // for options that have no member here
  std::vector<compiler::TargetId::Kind> targets;  // in the order in which they were added

  // The chip's name. Tells the size of the VPU's memory if the device configuration doesn't.
  std::string platform = "default";
  uint32_t l1Size = 0;             // in bytes, of the fast memory that accelerators share
  uint32_t l2Size = 0;             // in bytes
  uint32_t zunaFrequency = 960;    // MHz
  uint32_t zunaBandwidth = 10240;  // MB/s, between ZUNA and DRAM
  uint32_t l1Bandwidth = 22016;    // MB/s, between ZUNA and L1

  // If L1 is too small for all objects, an exhaustive search (see compiler::L1Request) takes one
  // object after the other out of L1. Each time, it compares the objects that it could take out. If
  // there are 100 or more, `intervalColoringCoverage` is the share that it compares: e.g. 0.25 for
  // the 50 largest of 200 objects, or 1 for all objects, which takes longest.
  float intervalColoringCoverage = 1;

  uint8_t zunaCores = 1;
  uint8_t optimizationLevel = 2;  // 0 to 3
  uint8_t bufferMapping = 0;  // a compiler::BufferMappingMode; 0 leaves the choice to the backends

  bool optimizeForBandwidth = false;
  bool aggressive = false;    // lets ZUNA run some layers that may lose accuracy there
  bool relaxFp32 = false;     // allows 32-bit floats to be computed in half precision
  bool keepsFloat32 = false;  // lets only targets use `relaxFp32`, and no pass that changes tensors
  bool int8ToUInt8 = false;
  bool suppressInput = false;   // inputs aren't converted: they come as their reader needs them
  bool suppressOutput = false;  // outputs aren't converted: they leave as their writer stores them

  // These options are for ZUNA 1.5 to 2.1. `softwareDilatedConv` and `softwareDeconv` replace
  // dilated and transposed convolutions by plain ones where that is possible.
  //
  // `perChannelRequantConv` is for convolutions whose filter has a scale for each channel. Some of
  // these convolutions can't convert their result to the right scale themselves. With this option,
  // ZUNA may run them anyway, and another layer converts the result.
  bool softwareDilatedConv = false;
  bool softwareDeconv = false;
  bool perChannelRequantConv = false;

  bool trimIOAlignment = false;  // lets ZUNA 1.5 to 2.1 omit the padding of some inputs and outputs
  bool debugInfo = false;  // results tell which commands belong to which operation, for profiles
  bool showExecPlan = false;
  bool showMemorySummary = false;
  bool deadCodeElimination = true;
  bool graphBridging = true;  // puts conversions where targets store a tensor differently
  // Tells the allocator that a step waits until the steps that it reads from have ended.
  bool sequenceOrdering = true;
};

}  // namespace quiren
