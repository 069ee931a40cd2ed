#include "qir/LayerVisitor.h"

namespace quiren::qir {

void LayerVisitor::Visit(const Layer& layer) {
  switch (layer.GetKind()) {
#define LAYER(id, name, family, inputs, results, params) \
  case LayerKind::name:                                  \
    return Visit##name(static_cast<const name&>(layer));
#include "qir/LayerKinds.def"
  }
}

void GraphVisitor::VisitGraph() {
  OnGraphBegin();
  for (const Layer& layer : graph) Visit(layer);
  OnGraphEnd();
}

}  // namespace quiren::qir
