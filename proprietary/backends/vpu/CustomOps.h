#pragma once

#include <map>
#include <string>
#include <vector>

#include "qir/Layers.h"
#include "quiren/vpu_plugin.h"

// Operations that plug-ins add to the DSP.

namespace quiren::vpu {

// By the operation's name with the vendor's behind it: the DSP tells them apart by no more.
using CustomOpRegistry = std::map<std::string, CustomOpInfo>;

// What the plug-ins in a folder offer. They stay loaded. One that can't be used leaves a line in
// the log.
CustomOpRegistry LoadCustomOps(const std::string& folder);

// Null when no plug-in has the operation. The first call loads them.
const CustomOpInfo* FindCustomOp(const std::string& opName, const std::string& vendorName);

// As plug-ins see the operands and the first result of a layer.
std::vector<CustomOpTensorDesc> MakeCustomOpInputDescs(const qir::Layer& layer);
std::vector<CustomOpTensorDesc> MakeCustomOpOutputDescs(const qir::Layer& layer);

}  // namespace quiren::vpu
