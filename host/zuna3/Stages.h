// What the engines of a core compute, one function for each. They take tensors and return a tensor.
// `packet` holds the commands of all engines that take part, and `tables` the tables of constants.
// All functions throw CommandError.
#pragma once

#include "host/zuna3/Tables.h"

namespace quiren::host::zuna3 {

// --- Convolutions: CBLD loads their input and filter, CONV computes ---

Tensor Convolve(const Packet& packet, const Tables& tables, const Tensor& input);

// Returns the number of channels that the convolution reads.
uint32_t CountInputChannels(const Packet& packet);

// Returns the type that the convolution reads.
Type GetInputType(const Packet& packet);

// --- Element-wise operations and activations: EWE ---

// Return whether the packet has an element-wise operation or an activation. It can have both.
bool HasOperation(const Packet& packet);
bool HasActivation(const Packet& packet);
// Returns whether the activation comes first, and an element-wise operation follows.
bool ActivatesOperand(const Packet& packet);
// Returns whether the operation reads a second tensor from the shared buffer.
bool HasSecondTensor(const Packet& packet);

// Applies the element-wise operation. `second` is its second tensor, or nullptr if HasSecondTensor
// is false. Each of its extents is that of `input`, or 1 where the tensor is broadcast.
Tensor Combine(const Packet& packet, const Tables& tables, const Tensor& input,
               const Tensor* second, Type result);

Tensor Activate(const Packet& packet, const Tables& tables, const Tensor& input, Type result);

// --- Pools, resizes and transposes: POOL and TNPS ---

// The registers of a core, by number. They hold the scale and the start of a resize when the
// network computes which part of the image is resized.
using Registers = std::map<uint32_t, uint32_t>;

// Pools or resizes `input`.
Tensor Pool(const Packet& packet, const Registers& registers, const Tensor& input);

// Executes the command CAL_SF: computes the scale and the start of a resize, on one axis, from a
// tensor in memory.
void ComputeScale(const Packet& packet, const soc::Memory& memory, Registers& registers);

// Exchanges columns and channels.
Tensor Transpose(const Tensor& input);

// --- Stores to memory: STE ---

// How the result of a transposed or dilated convolution lies in memory. The accelerator computes it
// as `rows` x `columns` grids: all pixels whose rows and columns leave the same remainders when
// divided by these numbers. A command tells the offsets of the grids.
struct Interleaving {
  uint32_t rows = 0, columns = 0;  // 0 for results that aren't interleaved
  bool countsBytes = false;  // whether the offset to the next column's grid is in bytes, not units
};

// Returns the interleaving of the result of a packet for CONV.
Interleaving GetInterleaving(const Packet& packet);

void Store(const Packet& packet, const soc::Memory& memory, const Interleaving& interleaving,
           const Tensor& tensor);

}  // namespace quiren::host::zuna3
