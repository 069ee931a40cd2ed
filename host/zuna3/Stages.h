// What a core does with its tensors, one function a stage: from plain tensors to a plain one. Each
// reads its fields from a packet, which holds the commands of all engines that take part, and its
// tables from Tables. All throw CommandError.
#pragma once

#include "host/zuna3/Tables.h"

namespace quiren::host::zuna3 {

// --- CBLD and CONV ---

Tensor Convolve(const Packet& packet, const Tables& tables, const Tensor& input);

// Channels that a convolution reads.
uint32_t CountInputChannels(const Packet& packet);

// The type that it reads.
Type GetInputType(const Packet& packet);

// --- EWE ---

bool HasOperation(const Packet& packet);
bool HasActivation(const Packet& packet);
// Whether the activation comes first, and an element-wise operation follows.
bool ActivatesOperand(const Packet& packet);
// Whether the operation reads a second tensor from the shared buffer.
bool HasSecondTensor(const Packet& packet);

// The second tensor is as large as the first, or has one for what is broadcast.
Tensor Combine(const Packet& packet, const Tables& tables, const Tensor& input,
               const Tensor* second, Type result);

Tensor Activate(const Packet& packet, const Tables& tables, const Tensor& input, Type result);

// --- POOL and TNPS ---

// What CAL_SF computes for resizes.
using Registers = std::map<uint32_t, uint32_t>;

Tensor Pool(const Packet& packet, const Registers& registers, const Tensor& input);

void ComputeScale(const Packet& packet, const soc::Memory& memory, Registers& registers);

Tensor Transpose(const Tensor& input);

// --- STE ---

// What comes from a transposed or dilated convolution is interleaved when it is stored.
struct Interleaving {
  uint32_t rows = 0, columns = 0;  // 0: it isn't
  bool countsBytes = false;        // from column to column of the result
};

Interleaving GetInterleaving(const Packet& packet);

void Store(const Packet& packet, const soc::Memory& memory, const Interleaving& interleaving,
           const Tensor& tensor);

}  // namespace quiren::host::zuna3
