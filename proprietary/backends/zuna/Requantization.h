#pragma once

#include "qir/Context.h"

// Layers that can't rescale their data: a RequantizeLayer before or behind them brings the
// quantisations together.

namespace quiren::zuna {

// Every data operand gets the element type and quantisation of the result.
void RequantizeInputsToOutput(qir::Context& context, qir::Layer& layer);

// The layer writes in a quantisation that it can make, and a new layer behind it restores the old
// one: a scale just above all products for a layer with weights, that of the inputs for others.
// Concatenated inputs that differ among themselves are converted instead. Answers the last layer of
// the result.
qir::Layer& RequantizeOutputAfter(qir::Context& context, qir::Layer& layer);

// Whether the result of a layer that averages has finer steps than its input, or numbers that the
// type of the input hasn't. Neither of these would do then: a rewrite makes other layers of it.
bool AveragesBeyondInput(const qir::Layer& layer);

// Whether a depthwise convolution can do what this pool does.
bool HasSmallWindow(const qir::AvgPool2DLayer& pool);

// Whether a layer that passes numbers on can bring them to the quantisation of its result: codes
// are multiplied by less than 2^20, those of 16 bits by less than 2^12. True for layers with other
// factors, or a table.
bool CanRescale(const qir::Layer& layer);

// One of these for a layer that moves, joins, pools or compares data. Answers the last layer of the
// result, and null for all others.
qir::Layer* AlignQuantisation(qir::Context& context, qir::Layer& layer);

// For ElementWiseMaxLayer and ElementWiseMinLayer, whose operands must agree with each other. False
// for other layers.
bool RequantizeMinMaxInputs(qir::Context& context, qir::Layer& layer);

}  // namespace quiren::zuna
