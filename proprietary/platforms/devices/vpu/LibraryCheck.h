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

// CheckVpuLibraryInfo and CheckVpuOpVersions compare what a compiled result needs with what the
// DSP's library of operations has. They log what doesn't fit, and return false if the result can't
// run because of it.
bool CheckVpuLibraryInfo(const quiren::vpu::xrp::AlgorithmInfo& info,
                         const quiren::vpu::VPUCompiledOptions& options);
bool CheckVpuOpVersions(const quiren::vpu::VPUOpInfo& network,
                        const quiren::vpu::VPUOpInfo& library);

// Returns the name of an operation in the log, such as "RELU", "BUILTIN_CV_OP" or "Unknown_77".
// `type` is a value of OpType.
std::string GetOperationName(uint16_t type);

// Lets CheckVpuLibrary ask the DSP about its library of operations. Each version of the VPU has its
// own way to do that.
struct DspConnection {
  std::string_view source;  // begins the log message if a question fails
  // The end of the log line about an error of the DSP, for example " xrpStatus = 0" in the line
  // "Result = 5 xrpStatus = 0". Here, the DSP has answered with the error code 5, but the driver
  // library has succeeded in asking it.
  std::string_view driverStatusText;
  // Runs `records`, which ask the DSP a question, as one command. The DSP writes to `answer`. If a
  // record asks which version of an operation the DSP has, the DSP writes the version into that
  // record. `name` is the command's name in the log. Returns false if the command can't run.
  llvm::function_ref<bool(std::string_view name, std::span<quiren::vpu::CommandRecord> records,
                          std::span<uint8_t> answer)>
      ask;
};

// Returns whether the DSP can run a compiled result that was made with `options` and uses
// `operations`. A pointer is nullptr if the information wasn't stored with the result, or can't be
// read. Without `options`, returns false. Without `operations`, doesn't check the operations.
bool CheckVpuLibrary(const quiren::vpu::VPUCompiledOptions* options,
                     const quiren::vpu::VPUOpInfo* operations, const DspConnection& dsp);

}  // namespace quiren::platforms::vpu
