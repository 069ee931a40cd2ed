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
  // The text that follows an error code of the DSP in the log, for example " xrpStatus = 0". It
  // says that the driver library itself has succeeded.
  std::string_view driverStatusText;
  // Runs `records` as one command. The DSP writes to `answer`, and also into the records if they
  // ask for the versions of operations. `name` is the name of the command in log messages. Returns
  // false if the command can't run.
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
