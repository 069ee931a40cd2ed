#pragma once

#include "qir/Context.h"

// Some layers only move, join or pool data. The accelerator can't rescale their data on the way, so
// their operands and results need the same quantisation. For a maximum or minimum of two tensors,
// only the operands need the same one. Most of these functions put a RequantizeLayer before or
// behind a layer where the quantisations differ.

namespace quiren::zuna {

// Converts every quantised data operand to the element type and quantisation of the result. Does
// nothing if the result isn't quantised.
void RequantizeInputsToOutput(qir::Context& context, qir::Layer& layer);

// Lets the layer write its result with a scale and zero point that it can produce, and inserts a
// RequantizeLayer behind it that converts the result to its old type. For a layer with weights, the
// new scale is just above the product of the input's scale and the largest scale of the weights.
// Other layers keep the element type, scale and zero point of their input.
//
// For a concatenation, this depends on the quantisation of its inputs and its result:
//   - If the inputs differ from each other, or if the result has too many channels for a
//     RequantizeLayer, converts the inputs by RequantizeInputsToOutput.
//   - Otherwise, if the result differs from the inputs, converts the result as above.
//   - If the inputs and the result are all alike, does nothing.
//
// Returns the RequantizeLayer behind `layer`, or `layer` itself if there is none.
qir::Layer& RequantizeOutputAfter(qir::Context& context, qir::Layer& layer);

// Returns whether other layers should replace this one, because they compute its averages more
// precisely. The accelerator writes averages with the scale and zero point of the input. That isn't
// enough if the result has a finer scale, or if an L2 pool can exceed the range of the input.
//
// For an input of 16-bit integers, only returns true for pools that HasSmallWindow accepts. Any
// other layer with such an input is more precise than the layers that could replace it.
bool AveragesBeyondInput(const qir::Layer& layer);

// Returns whether rewrites can compute the averages of this pool by a depthwise convolution.
bool HasSmallWindow(const qir::AvgPool2DLayer& pool);

// Returns whether the accelerator can bring the operands of a layer to the scale of its result. The
// factor for that, operand scale / result scale, must be less than 2^20 for an 8-bit result, and
// less than 2^12 for a 16-bit one. Always returns true for layers that need other factors, or read
// their results from a table.
bool CanRescale(const qir::Layer& layer);

// For a concatenation, load, slice, resize or 2-D pool: gives its data operands and its result the
// same quantisation. Does nothing to layers for which AveragesBeyondInput is true. For a maximum or
// minimum of two tensors, only gives the operands the same quantisation. Returns the
// RequantizeLayer that this has inserted behind `layer`, or `layer` itself if there is none.
// Returns nullptr for all other kinds of layers.
qir::Layer* AlignQuantisation(qir::Context& context, qir::Layer& layer);

// If the two operands of an ElementWiseMaxLayer or ElementWiseMinLayer are quantised differently
// from each other, converts them to the quantisation of the result. Returns false for other kinds
// of layers.
bool RequantizeMinMaxInputs(qir::Context& context, qir::Layer& layer);

}  // namespace quiren::zuna
