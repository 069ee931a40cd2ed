#pragma once

#include "qir/Context.h"

// Some layers only move, join or pool data. The accelerator can't rescale their data on the way, so
// their operands and results need the same quantisation. For a maximum or minimum of two tensors,
// only the operands need the same one. Most of these functions put a RequantizeLayer before or
// behind a layer where the quantisations differ.

namespace quiren::zuna {

// Converts every data operand to the element type and quantisation of the result.
void RequantizeInputsToOutput(qir::Context& context, qir::Layer& layer);

// Lets the layer write a quantisation that it can produce, and adds a RequantizeLayer behind it
// that restores the old one. For a layer with weights, the new scale is just above the product of
// the input's scale and the largest scale of the weights. Other layers keep the quantisation of
// their input. If the inputs of a concatenation differ from each other, converts these instead, as
// RequantizeInputsToOutput does.
//
// Returns the layer that now computes the result.
qir::Layer& RequantizeOutputAfter(qir::Context& context, qir::Layer& layer);

// Returns whether a layer that averages has a result that the quantisation of its input can't hold:
// averages between two of the input's steps, or numbers outside the input type's range.
// Requantizing doesn't help then. A rewrite replaces the layer by others. For 16-bit integers, this
// only returns true for average pools with a small window: other rewrites would be less precise.
bool AveragesBeyondInput(const qir::Layer& layer);

// Returns whether a depthwise convolution can compute the same as this pool.
bool HasSmallWindow(const qir::AvgPool2DLayer& pool);

// Returns whether the accelerator can bring the operands of a layer to the scale of its result. The
// factor for that, operand scale / result scale, must be less than 2^20 for an 8-bit result, and
// less than 2^12 for a 16-bit one. Returns true for layers that work with other factors, or read
// their results from a table.
bool CanRescale(const qir::Layer& layer);

// Gives a layer that moves, joins or pools data operands and results of one quantisation, by the
// functions above. Leaves a maximum or minimum alone if its operands have the same one already.
// Returns the layer that now computes the result, or nullptr for other layers, which stay as they
// are.
qir::Layer* AlignQuantisation(qir::Context& context, qir::Layer& layer);

// Gives both operands of an ElementWiseMaxLayer or ElementWiseMinLayer the quantisation of the
// result, if they differ from each other. Returns false for other layers.
bool RequantizeMinMaxInputs(qir::Context& context, qir::Layer& layer);

}  // namespace quiren::zuna
