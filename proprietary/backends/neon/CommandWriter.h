#pragma once

#include "proprietary/backends/neon/CommandContent.h"
#include "qir/Layers.h"
#include "qir/serialization/ObjectDeclTable.h"
#include "qir/serialization/OpOriginMap.h"

namespace quiren::neon {

// Turns layers into the operations of a command buffer, one each, and collects what goes with them.
class CommandWriter {
 public:
  explicit CommandWriter(bool relaxFp32) : content(relaxFp32) {}

  // False, and a line in the log, for a layer that has no operation.
  bool Write(const qir::Layer& layer);

  CommandContent content;
  dla::ObjectDeclTable objects;    // graph inputs and outputs, and constants
  platforms::OpOriginMap origins;  // by the position of the operation

 private:
  void DeclareObjects(const qir::Layer& layer);
};

}  // namespace quiren::neon
