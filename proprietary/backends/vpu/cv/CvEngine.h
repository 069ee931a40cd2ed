#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

// Checks an operation on pictures and makes its record. The rows stand in CvEngines.def.
struct CvEngine {
  CvOpType type;
  // The second function runs when the first one has found nothing.
  void (*checkTensors)(CvChecks& checks);
  void (*checkParameters)(CvChecks& checks);
  // Fills in `operation.params`. False, after a line in the log, when the record can't say it.
  bool (*fill)(const CvLayer& layer, CvOperation& operation);
  std::vector<const char*> mandatoryParameters;
};

// Null, after a line in the log, for a name that has none, or when this device doesn't work on
// pictures.
const CvEngine* FindCvEngine(std::string_view name);

// Logs each parameter that isn't there.
bool HasMandatoryParams(const CvEngine& engine, const CvLayer& layer);

// What is against running the layer, and empty when nothing is. `bank` as for CvLayer.
std::string FindCvError(const qir::CVCommonLayer& layer, uint32_t bank);

}  // namespace quiren::vpu
