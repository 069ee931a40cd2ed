#pragma once

#include <utility>

#include "common/TargetId.h"
#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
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
};

inline constexpr NNSize kOne{1, 1};

// What a new layer computes.
template <typename T, typename... Parameters>
qir::Tensor* Add(qir::GraphBuilder& builder, const qir::Shape& result,
                 llvm::ArrayRef<qir::Tensor*> inputs, Parameters&&... parameters) {
  return builder.Create<T>(result, inputs, std::forward<Parameters>(parameters)...)->GetOutput();
}

// Axis i of the result is axis order[i] of the tensor.
qir::Tensor* Transpose(qir::GraphBuilder& builder, qir::Tensor* tensor,
                       llvm::ArrayRef<int32_t> order);

// Loads and stores with steps count rows, batches and columns, in this order.
inline NNMultiplier Steps(uint32_t rows, uint32_t columns) {
  return {static_cast<int32_t>(rows), 1, static_cast<int32_t>(columns)};
}

// A part of a tensor, from `offset` on.
inline qir::Tensor* Load(qir::GraphBuilder& builder, const qir::Shape& part, qir::Tensor* source,
                         const NNTesseract& offset, const NNMultiplier& steps = {}) {
  return Add<qir::LoadLayer>(builder, part, source, offset, steps, false);
}

// One tensor out of parts, each written from its offset on with the same steps.
struct StoredPart {
  qir::Tensor* tensor;
  NNTesseract offset;
};
qir::Tensor* Store(qir::GraphBuilder& builder, const qir::Shape& whole,
                   llvm::ArrayRef<StoredPart> parts, const NNMultiplier& steps = {});

// The most pictures that a command computes; ZUNA 3.0 counts further.
inline constexpr uint32_t kMaxBatch = 255;
inline uint32_t GetMaxBatch(compiler::TargetId::Kind target) {
  return target >= compiler::TargetId::ZUNA_3_0 ? 65535 : kMaxBatch;
}

// When there are more pictures, makes `result` in parts: `make` answers that of a part of `input`.
// False when the layer can stay whole, for all that its batch says.
bool SplitBatch(Rewriter& rewriter, qir::Tensor* input, const qir::Shape& result,
                llvm::function_ref<qir::Tensor*(qir::GraphBuilder&, const qir::Shape& result,
                                                qir::Tensor* input)>
                    make);

}  // namespace quiren::zuna
