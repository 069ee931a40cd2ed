#pragma once

#include <map>
#include <string>
#include <vector>

#include "qir/Layers.h"
#include "quiren/vpu_plugin.h"

// Operations that plug-ins add to the DSP. quiren/vpu_plugin.h explains plug-ins.

namespace quiren::vpu {

// The operations of all plug-ins. The key is the operation's name followed by the vendor's, because
// the DSP tells operations apart by a hash of this text.
using CustomOpRegistry = std::map<std::string, CustomOpInfo>;

// Loads the plug-ins in a folder for the rest of the process, and returns their operations. Logs an
// error if there are none or too many, or if it can't use one.
CustomOpRegistry LoadCustomOps(const std::string& folder);

// Returns nullptr if no usable plug-in has the operation. The first call loads the plug-ins.
const CustomOpInfo* FindCustomOp(const std::string& opName, const std::string& vendorName);

// Describe the operands and the first result of a layer to a plug-in.
std::vector<CustomOpTensorDesc> MakeCustomOpInputDescs(const qir::Layer& layer);
std::vector<CustomOpTensorDesc> MakeCustomOpOutputDescs(const qir::Layer& layer);

}  // namespace quiren::vpu
