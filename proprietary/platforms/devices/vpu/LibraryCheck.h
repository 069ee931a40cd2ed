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

// Both log whatever doesn't fit, and answer false when the result can't run for it.
bool CheckVpuLibraryInfo(const quiren::vpu::xrp::AlgorithmInfo& info,
                         const quiren::vpu::VPUCompiledOptions& options);
bool CheckVpuOpVersions(const quiren::vpu::VPUOpInfo& network,
                        const quiren::vpu::VPUOpInfo& library);

// How the log calls an operation: "RELU", "BUILTIN_CV_OP" or "Unknown_77".
std::string GetOperationName(uint16_t type);

// How a generation of the driver carries questions to the DSP.
struct DspConnection {
  std::string_view source;   // as the log calls it
  std::string_view success;  // likewise, the status of a question that was answered
  // Runs the records as one command of this name. What the DSP writes into them comes back in them,
  // and its answer in the last argument. False, and a line in the log, when it can't be asked.
  llvm::function_ref<bool(std::string_view name, std::span<quiren::vpu::CommandRecord> records,
                          std::span<uint8_t> answer)>
      ask;
};

// Whether the DSP can run a result with these sections; null stands for none.
bool CheckVpuLibrary(const quiren::vpu::VPUCompiledOptions* options,
                     const quiren::vpu::VPUOpInfo* operations, const DspConnection& dsp);

}  // namespace quiren::platforms::vpu
