#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "quiren/proprietary/vpu/CommandRecord.h"
#include "quiren/proprietary/vpu/Sections.h"
#include "quiren/proprietary/vpu/Xrp.h"

namespace quiren::platforms::vpu {

// These compare what a result needs with what the DSP's library of operations has. They log every
// difference, and return false if the result can't run because of one.
bool CheckVpuLibraryInfo(const quiren::vpu::xrp::AlgorithmInfo& info,
                         const quiren::vpu::VPUCompiledOptions& options);
bool CheckVpuOpVersions(const quiren::vpu::VPUOpInfo& network,
                        const quiren::vpu::VPUOpInfo& library);

// Returns the name of an operation for the log: "RELU", "BUILTIN_CV_OP" or "Unknown_77".
std::string GetOperationName(uint16_t type);

// How to ask the DSP about its library. Each generation of the driver has its own way.
struct DspConnection {
  std::string_view source;   // the beginning of log messages
  std::string_view success;  // the end of a message if the driver has succeeded but the DSP hasn't
  // Runs the records as one command. The DSP can change the records, and it writes its answer to
  // `answer`. `name` is that of the command in log messages. Returns false and logs an error if the
  // command can't run.
  llvm::function_ref<bool(std::string_view name, std::span<quiren::vpu::CommandRecord> records,
                          std::span<uint8_t> answer)>
      ask;
};

// Returns whether the DSP can run a result with these sections. A pointer is null if the result
// lacks the section.
bool CheckVpuLibrary(const quiren::vpu::VPUCompiledOptions* options,
                     const quiren::vpu::VPUOpInfo* operations, const DspConnection& dsp);

}  // namespace quiren::platforms::vpu
