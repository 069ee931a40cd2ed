#pragma once

#include <utility>

#include "common/TargetId.h"
#include "proprietary/backends/zuna/legalization/Legalize.h"
#include "qir/Rewrite.h"

namespace quiren::zuna {

// What every rewrite gets. A rewrite is a function `void RewriteX(Rewriter&, const XLayer&)`: it
// puts simpler layers into the expansion, the last of which gives the visited layer's result, or
// none when the layer stays. Whatever it makes is visited again.
class Rewriter : public qir::LayerRewriter {
 public:
  Rewriter(qir::Context& rewriteContext, compiler::TargetId::Kind kind,
           const CompilerOptions& compilerOptions, const BufferQuestions& bufferQuestions,
           qir::Layer& layer)
      : LayerRewriter(rewriteContext),
        target(kind),
        options(compilerOptions),
        questions(bufferQuestions),
        root(layer) {}

  // Behind what this visit has made so far.
  qir::GraphBuilder Builder() { return qir::GraphBuilder(context, expansion->layers); }

  // The layer has a case that the accelerator can't run. The reason goes to the log at ERROR, and
  // Legalize answers nothing.
  void Fail(std::string_view reason);

  const compiler::TargetId::Kind target;
  const CompilerOptions& options;
  const BufferQuestions& questions;
  qir::Layer& root;  // the one that Legalize was asked about
  bool hasFailed = false;
};

}  // namespace quiren::zuna
