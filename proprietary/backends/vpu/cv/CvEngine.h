#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

// The functions that check an operation on images and make its parameter record. CvEngines.def
// lists them for each operation.
struct CvEngine {
  CvOpType type;
  // Checks the number, types and extents of the inputs and outputs.
  void (*checkTensors)(CvChecks& checks);
  // Checks the parameters. Only called if checkTensors() has found no error.
  void (*checkParameters)(CvChecks& checks);
  // Writes the parameters into `operation.params`. Returns false, and logs why, if it can't, for
  // example because of an unsupported type. It lets other mistakes pass, which checkTensors() and
  // checkParameters() find.
  bool (*fill)(const CvLayer& layer, CvOperation& operation);
  std::vector<const char*> mandatoryParameters;
};

// Returns the engine of an operation such as "qcv_Sobel". Returns nullptr, and logs an error, if
// the operation has no engine, or if the DSP of this device doesn't support operations on images.
const CvEngine* FindCvEngine(std::string_view name);

// Returns false if a mandatory parameter is missing. Logs an error for each one.
bool HasMandatoryParams(const CvEngine& engine, const CvLayer& layer);

// Returns why the DSP can't run the layer, or an empty string if no check fails. `bank` is the size
// of the smaller bank of its local memory.
std::string FindCvError(const qir::CVCommonLayer& layer, uint32_t bank);

}  // namespace quiren::vpu
