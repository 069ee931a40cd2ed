#pragma once

#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/weights/PackedFilters.h"
#include "qir/serialization/MemoryMap.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::zuna::V1_X {

// Declares the constants that commands read beside their operands: filters, biases and tables. For
// each constant, adds a tensor to `objects`, with a function that writes the constant's bytes. Also
// records in `bindings` which field of the command must get the constant's address.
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

  // Declares the constants of one command. `position` is where it begins in the list of records, in
  // bytes.
  void Add(const ci::CommandInfo& command, uint32_t position);

 private:
  qir::Context& context_;
  const ci::CommandInfoList& commands_;
  const PackedFilters& filters_;
  dla::ObjectDeclTable& objects_;
  dla::BindingList& bindings_;
};

}  // namespace quiren::zuna::V1_X
