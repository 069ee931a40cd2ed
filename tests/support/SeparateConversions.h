#pragma once

#include "api/Registrations.h"
#include "proprietary/backends/zuna/v1/target/ZunaBackend.h"
#include "proprietary/backends/zuna/v3/target/ZunaBackend.h"
#include "tests/support/TestTarget.h"

namespace quiren::test {

// Until the end of the scope, ZUNA's convolutions aren't merged with the conversions that follow
// them.
//
// Tests need this to compare a network that is cut into tiles with the same network as a whole. A
// merged convolution rounds its results once, a separate one twice, and the two can't be merged if
// tiles are cut or joined between them. Without merging, both networks give the same bytes.
class SeparateConversions {
 public:
  SeparateConversions() {
    using enum compiler::TargetId::Kind;
    for (const auto kind : {ZUNA_1_5, ZUNA_1_7, ZUNA_2_0, ZUNA_2_1}) {
      targets_.Add<Backend<zuna::V1_X::ZunaBackend>>(kind);
    }
    targets_.Add<Backend<zuna::V3_0::ZunaBackend>>(ZUNA_3_0);
    RegisterAll();  // the other targets
  }

 private:
  template <typename T>
  struct Backend : T {
    using T::T;

    qir::PassPipeline BuildQirPipeline() const override {
      qir::PassPipeline pipeline = T::BuildQirPipeline();
      llvm::erase_if(pipeline.passes, [](const auto& pass) {
        return pass->name == "MergeQuantizationRelatedOpsIntoConvPass";
      });
      return pipeline;
    }
  };

  TestTargets targets_;
};

}  // namespace quiren::test
