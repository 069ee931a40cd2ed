#pragma once

#include <utility>

#include "common/TargetId.h"
#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "qir/Rewrite.h"

namespace quiren::zuna {

// Replaces layers that the accelerator has no command for by simpler ones. This is the base of the
// visitors that do so, and what every rewrite gets as its first parameter.
//
// A rewrite is a function `void RewriteX(Rewriter&, const XLayer&)`. It adds layers to `expansion`,
// the last of which computes the result of the visited layer. If it adds none, the visited layer
// stays as it is. The new layers are visited in turn, and can be replaced by still simpler ones.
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

  // Returns a builder that adds layers behind those that `expansion` has already.
  qir::GraphBuilder Builder() { return qir::GraphBuilder(context, expansion->layers); }

  // Reports that the accelerator can't run the layer. Logs `reason` as an error. Legalize, which
  // started the visit, then returns std::nullopt.
  void Fail(std::string_view reason);

  const compiler::TargetId::Kind target;
  const CompilerOptions& options;
  const BufferQuestions& questions;
  qir::Layer& root;  // the layer of the graph from which all visited layers come
};

inline constexpr NNSize kOne{1, 1};  // a window, stride or dilation of one pixel

// Adds a layer, and returns its result.
template <typename T, typename... Parameters>
qir::Tensor* Add(qir::GraphBuilder& builder, const qir::Shape& result,
                 llvm::ArrayRef<qir::Tensor*> inputs, Parameters&&... parameters) {
  return builder.Create<T>(result, inputs, std::forward<Parameters>(parameters)...)->GetOutput();
}

// Adds a transpose. Axis i of its result is axis order[i] of `tensor`.
qir::Tensor* Transpose(qir::GraphBuilder& builder, qir::Tensor* tensor,
                       llvm::ArrayRef<int32_t> order);

// Returns the steps of a load or store that reads or writes every `rows`-th row and `columns`-th
// column. Their fields have other names than what they count: `width` counts rows, `height` the
// batch, and `channel` columns.
inline NNMultiplier Steps(uint32_t rows, uint32_t columns) {
  return {static_cast<int32_t>(rows), 1, static_cast<int32_t>(columns)};
}

// Adds a load. Its result has the shape `part`, and is read from `source` from `offset` on.
inline qir::Tensor* Load(qir::GraphBuilder& builder, const qir::Shape& part, qir::Tensor* source,
                         const NNTesseract& offset, const NNMultiplier& steps = {}) {
  return Add<qir::LoadLayer>(builder, part, source, offset, steps, false);
}

// Adds a store, which writes each part into a tensor of the shape `whole`, from the part's offset
// on. The parts share `steps`, so they can be interleaved.
struct StoredPart {
  qir::Tensor* tensor;
  NNTesseract offset;
};
qir::Tensor* Store(qir::GraphBuilder& builder, const qir::Shape& whole,
                   llvm::ArrayRef<StoredPart> parts, const NNMultiplier& steps = {});

// The largest batch that a command of ZUNA 1.5 to 2.1 can compute. ZUNA 3.0 takes larger ones.
inline constexpr uint32_t kMaxBatch = 255;
inline uint32_t GetMaxBatch(compiler::TargetId::Kind target) {
  return target >= compiler::TargetId::ZUNA_3_0 ? 65535 : kMaxBatch;
}

// Cuts a layer whose batch is too large for a command into several layers, and concatenates their
// results. `make` gets a part of `input` and the shape of its result, and returns that result.
// Returns false, and does nothing, if the batch of `input` is small enough or dynamic.
bool SplitBatch(Rewriter& rewriter, qir::Tensor* input, const qir::Shape& result,
                llvm::function_ref<qir::Tensor*(qir::GraphBuilder&, const qir::Shape& result,
                                                qir::Tensor* input)>
                    make);

}  // namespace quiren::zuna
