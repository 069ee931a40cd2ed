#pragma once

#include <ostream>
#include <string>

#include "qir/Graph.h"

// The text form of the intermediate representation, for people: logs, dumps and tests.

namespace quiren::qir {

// "Conv2DLayer<12>{conv_3}": kind, operation and name that it comes from. Every message about a
// layer names it like this; GetLayerLabel also lists what a composite is made of.
std::string GetLayerBaseLabel(const Layer& layer);
std::string GetLayerLabel(const Layer& layer);

const char* GetTensorKindName(Tensor::Kind kind);
// Two lines: who made it, and what it is.
std::ostream& PrintTensor(std::ostream& os, const Tensor& tensor);
std::ostream& PrintConstantValues(std::ostream& os, const Constant& constant);

// A layer with its operands, results and parameters.
std::ostream& PrintLayerAttributes(std::ostream& os, const Layer& layer);
// The same for each layer of a graph, numbered.
std::ostream& PrintGraphLayers(const LayerList& layers, std::ostream& os);

}  // namespace quiren::qir
