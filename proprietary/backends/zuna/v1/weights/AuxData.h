#pragma once

#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/weights/PackedFilters.h"
#include "qir/serialization/MemoryMap.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::zuna::V1_X {

// Declares the constants that commands read beside their operands: filters, biases, tables. Each
// gets a tensor that stands for it, a place in the command that takes its address, and a function
// that writes it once it has its memory.
class AuxDataBuilder {
 public:
  AuxDataBuilder(qir::Context& context, const ci::CommandInfoList& commands,
                 const PackedFilters& filters, dla::ObjectDeclTable& objects,
                 dla::BindingList& bindings)
      : context_(context),
        commands_(commands),
        filters_(filters),
        objects_(objects),
        bindings_(bindings) {}

  // `position` is that of the command in the buffer, in bytes.
  void Add(const ci::CommandInfo& command, uint32_t position);

 private:
  qir::Context& context_;
  const ci::CommandInfoList& commands_;
  const PackedFilters& filters_;
  dla::ObjectDeclTable& objects_;
  dla::BindingList& bindings_;
};

}  // namespace quiren::zuna::V1_X
