#pragma once

#include "api/Registrations.h"
#include "proprietary/backends/zuna/v1/target/ZunaBackend.h"
#include "proprietary/backends/zuna/v3/target/ZunaBackend.h"
#include "tests/support/TestTarget.h"

namespace quiren::test {

// For as long as this lives, convolutions of ZUNA leave the conversions behind them alone. They
// round once with them and twice without, and can't take them over where tiles are cut or joined in
// between: only so do networks give the same bytes with tiles and without.
class SeparateConversions {
 public:
  SeparateConversions() {
    using enum compiler::TargetId::Kind;
    for (const auto kind : {ZUNA_1_5, ZUNA_1_7, ZUNA_2_0, ZUNA_2_1}) {
      targets_.Add<Backend<zuna::V1_X::ZunaBackend>>(kind);
    }
    targets_.Add<Backend<zuna::V3_0::ZunaBackend>>(ZUNA_3_0);
    RegisterAll();  // the others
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
