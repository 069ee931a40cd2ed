#pragma once

#include <map>
#include <tuple>
#include <utility>

#include "common/TargetId.h"
#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "qir/Rewrite.h"

namespace quiren::zuna {

// Replaces layers by simpler ones, normally because the accelerator can't run them as they are.
// This is the base of the visitors that do so, and what every rewrite gets as its first parameter.
//
// A rewrite is a function `void RewriteX(Rewriter&, const XLayer&)`. It adds layers to `expansion`.
// The last of them must compute the result of the visited layer, unless the rewrite lists the
// tensors that replace the layer's results in `expansion->results`. If a rewrite adds no layers,
// the visited layer stays as it is. The new layers are visited in turn, and can be replaced by
// still simpler ones.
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

  // Returns `count` input channels of a convolution's filter, from `first` on. Always returns the
  // same constant for the same part of a constant filter: hundreds of the layers that replace
  // `root` can read this part, and it should only be stored once.
  qir::Tensor* SliceFilter(qir::Tensor* filter, uint32_t first, uint32_t count);

  // Reports that the accelerator can't run the layer. Logs `reason` as an error. Legalize, which
  // started the visit, then returns std::nullopt.
  void Fail(std::string_view reason);

  const compiler::TargetId::Kind target;
  const CompilerOptions& options;
  const BufferQuestions& questions;
  qir::Layer& root;  // the layer of the graph from which all visited layers come

 private:
  // The constants that SliceFilter has made, by its arguments: the filter, `first` and `count`.
  std::map<std::tuple<const qir::Tensor*, uint32_t, uint32_t>, qir::Tensor*> filterSlices_;
};

inline constexpr NNSize kOne{1, 1};  // a window, stride or dilation of one pixel

// Adds a layer, and returns its result.
template <typename T, typename... Parameters>
qir::Tensor* Add(qir::GraphBuilder& builder, const qir::Shape& result,
                 llvm::ArrayRef<qir::Tensor*> inputs, Parameters&&... parameters) {
  return builder.Create<T>(result, inputs, std::forward<Parameters>(parameters)...)->GetOutput();
}

// Converts the number of an axis of a tensor with `rank` axes to its number in NHWC, where N is 0,
// and C is 3. The last axis becomes C, the one before it W, and so on: for a matrix, 0 becomes 2. A
// negative `axis` counts from the end, where -1 is the last one.
inline int32_t GetAxisIn4D(int32_t axis, int32_t rank) {
  return axis < 0 ? axis + 4 : axis + 4 - rank;
}

// Adds a transpose. Axis i of its result is axis order[i] of `tensor`.
qir::Tensor* Transpose(qir::GraphBuilder& builder, qir::Tensor* tensor,
                       llvm::ArrayRef<int32_t> order);

// Returns the strides of a load or store that reads or writes every `rows`-th row and `columns`-th
// column. A load can also read rows or columns backwards, beginning at its offset: pass -1 for
// that, although the parameters are unsigned. The names of NNMultiplier's fields are misleading:
// `width` is for rows, `height` for the batch, and `channel` for columns.
inline NNMultiplier MakeStrides(uint32_t rows, uint32_t columns) {
  return {static_cast<int32_t>(rows), 1, static_cast<int32_t>(columns)};
}

// Adds a layer that copies a part of `source`. The part has the shape `part`, begins at `offset`,
// and can leave out rows and columns, see MakeStrides.
inline qir::Tensor* Load(qir::GraphBuilder& builder, const qir::Shape& part, qir::Tensor* source,
                         const NNTesseract& offset, NNMultiplier strides = {}) {
  // The stride has no effect along an axis where the part has a single element. Use 1 there, since
  // a command can't hold a huge stride.
  if (part.GetRank() == 4) {
    if (part[qir::Dimensions::N] == 1) strides.height = 1;
    if (part[qir::Dimensions::H] == 1) strides.width = 1;
    if (part[qir::Dimensions::W] == 1) strides.channel = 1;
  }
  return Add<qir::LoadLayer>(builder, part, source, offset, strides, /*volatility=*/false);
}

// A tensor that Store writes into a larger one, from `offset` on.
struct StoredPart {
  qir::Tensor* tensor;
  NNTesseract offset;
};
// Adds a layer that puts a tensor of the shape `whole` together from its parts. With `strides`, the
// rows and columns of the parts are interleaved.
qir::Tensor* Store(qir::GraphBuilder& builder, const qir::Shape& whole,
                   llvm::ArrayRef<StoredPart> parts, const NNMultiplier& strides = {});

// The largest batch that a command of ZUNA 1.5 to 2.1 can compute. ZUNA 3.0 takes larger ones.
inline constexpr uint32_t kMaxBatch = 255;
inline uint32_t GetMaxBatch(compiler::TargetId::Kind target) {
  return target >= compiler::TargetId::ZUNA_3_0 ? 65535 : kMaxBatch;
}

// Cuts a layer whose batch is too large for a command into several layers, and concatenates their
// results. `makeLayer` adds the layer for a part of `input`, and returns its result. Returns false,
// and does nothing, if the batch of `input` is small enough, or any of its extents is dynamic.
bool SplitBatch(Rewriter& rewriter, qir::Tensor* input, const qir::Shape& result,
                llvm::function_ref<qir::Tensor*(qir::GraphBuilder&, const qir::Shape& result,
                                                qir::Tensor* input)>
                    makeLayer);

}  // namespace quiren::zuna
