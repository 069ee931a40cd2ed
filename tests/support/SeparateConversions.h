#pragma once

#include "api/Registrations.h"
#include "proprietary/backends/zuna/v3/target/ZunaBackend.h"
#include "tests/support/TestTarget.h"

namespace quiren::test {

// For as long as this lives, convolutions of ZUNA 3.0 leave the conversions behind them alone. They
// round once with them and twice without, and can't take them over where tiles are cut or joined in
// between: only so do networks give the same bytes with tiles and without.
class SeparateConversions {
 public:
  SeparateConversions() {
    targets_.Add<Backend>(compiler::TargetId::ZUNA_3_0);
    RegisterAll();  // the others
  }

 private:
  struct Backend : zuna::V3_0::ZunaBackend {
    using ZunaBackend::ZunaBackend;

    qir::PassPipeline BuildQirPipeline() const override {
      qir::PassPipeline pipeline = ZunaBackend::BuildQirPipeline();
      llvm::erase_if(pipeline.passes, [](const auto& pass) {
        return pass->GetName() == std::string("MergeQuantizationRelatedOpsIntoConvPass");
      });
      return pipeline;
    }
  };

  TestTargets targets_;
};

}  // namespace quiren::test
