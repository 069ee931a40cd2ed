#pragma once

#include <ostream>
#include <string>

#include "qir/Graph.h"

// Functions that print layers, tensors and graphs as text for logs and tests.

namespace quiren::qir {

// Returns the label by which messages name a layer: "Conv2DLayer<12>{CONV_2D}" is the layer's kind,
// and the number and type of the operation in the caller's model that it was made for, if known.
std::string GetLayerBaseLabel(const Layer& layer);
// Returns the label that GetLayerBaseLabel returns. For a composite, the labels of the layers in it
// follow.
std::string GetLayerLabel(const Layer& layer);

const char* GetTensorKindName(Tensor::Kind kind);
// Prints two lines: the first one names the layer that computes the tensor, or the tensor's kind,
// and the second one has its shape. Scales that differ between channels follow in a line of their
// own, and so do zero points.
std::ostream& PrintTensor(std::ostream& os, const Tensor& tensor);
std::ostream& PrintConstantValues(std::ostream& os, const Constant& constant);

// Prints a layer with its operands, results and parameters.
std::ostream& PrintLayerAttributes(std::ostream& os, const Layer& layer);
// Prints and numbers each layer of a list.
std::ostream& PrintGraphLayers(const LayerList& layers, std::ostream& os);

}  // namespace quiren::qir
