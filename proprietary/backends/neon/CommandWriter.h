#pragma once

#include "proprietary/backends/neon/CommandContent.h"
#include "qir/Layers.h"
#include "qir/serialization/ObjectDeclTable.h"
#include "qir/serialization/OpOriginMap.h"

namespace quiren::neon {

// Turns layers into operations of a command buffer.
class CommandWriter {
 public:
  // `relaxFp32` allows the driver library to compute 32-bit floats in half precision.
  explicit CommandWriter(bool relaxFp32) : content(relaxFp32) {}

  // Returns false, and logs an error, if MakeOperation has no operation for the layer. Other errors
  // only make `content.Generate` fail.
  bool Write(const qir::Layer& layer);

  CommandContent content;
  // The tensors that need memory outside of the driver library: graph inputs, graph outputs and
  // constants.
  dla::ObjectDeclTable objects;
  // Where in the model each operation comes from, by its index in the command buffer.
  platforms::OpOriginMap origins;

 private:
  void DeclareObjects(const qir::Layer& layer);
};

}  // namespace quiren::neon
