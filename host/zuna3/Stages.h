// What the engines of a ZUNA 3.0 core compute. Functions such as Convolve take a tensor and return
// a new one. `packet` has the commands for the engine that computes, and can also have commands for
// other engines, such as the one that loads the input. `tables` has the tables of constants that
// were loaded before. Functions throw an exception, normally CommandError, if a command asks for
// something impossible, or for something that the simulator doesn't support.
#pragma once

#include "host/zuna/WindowSums.h"
#include "host/zuna3/Layouts.h"
#include "host/zuna3/Tables.h"

namespace quiren::host::zuna3 {

// --- Convolutions: CBLD loads their input and filter, CONV computes ---

// Applies the convolution, with its filter, its bias and its scaling.
Tensor Convolve(const Packet& packet, const Tables& tables, const Tensor& input);

// Checks that CBLD and CONV agree about the convolution, where both have fields for the same thing.
void CheckLoader(const Packet& packet);

// Returns which windows of the image the filter is multiplied with: their padding, stride, dilation
// and size.
zuna::Windows GetWindows(const Packet& packet);

// Returns the number of channels that the convolution reads.
uint32_t CountInputChannels(const Packet& packet);

// Returns how far apart the addends for neighbouring slices of a transposed convolution lie in
// their table, or 0 if all slices have the same addends.
uint32_t GetAddendsPerSlice(const Packet& packet);

// Returns how many bytes the filter takes in memory.
uint64_t GetFilterSize(const Packet& packet);

// Returns the type that the convolution reads.
Type GetInputType(const Packet& packet);

// --- Element-wise operations and activations: EWE ---

// HasOperation returns whether the packet has an element-wise operation, such as an addition or a
// rescaling. HasActivation returns whether the packet has an activation. A packet can have both.
bool HasOperation(const Packet& packet);
bool HasActivation(const Packet& packet);
// Returns whether the activation comes first, and an element-wise operation follows.
bool ActivatesOperand(const Packet& packet);
// Returns whether the operation reads a second tensor from the share buffer.
bool HasSecondTensor(const Packet& packet);

// Applies the element-wise operation. `second` is its second tensor, or nullptr if HasSecondTensor
// is false. It has the extents of `input`, or an extent of 1 along dimensions where it is repeated.
Tensor Combine(const Packet& packet, const Tables& tables, const Tensor& input,
               const Tensor* second, Type result);

// Returns whether the accelerator looks up the results of the activation in a table. For integers,
// it does so for functions such as tanh. For half precision, it never does.
bool LooksUp(const Packet& packet, Type input);

// Applies the activation function.
Tensor Activate(const Packet& packet, const Tables& tables, const Tensor& input, Type result);

// --- Pools, resizes and transposes: POOL and TNPS ---

// The registers of a core, by number. They hold the scale and the start of a resize when the
// network computes which part of the image is resized.
using Registers = std::map<uint32_t, uint32_t>;

// Pools or resizes `input`.
Tensor Pool(const Packet& packet, const Registers& registers, const Tensor& input);

// Returns how many rows of a resized image lie before row `row` of the source, for a resize that is
// fused with the operation before it. Row i of the resized image lies at i * scale in the source.
// `scale` is a fixed-point number with kPositionFractionBits, and mustn't be 0. For instance, if it
// stands for 0.5, six rows lie before row 3: those at 0, 0.5, 1, 1.5, 2 and 2.5. The same works for
// columns.
uint64_t CountResizedRowsBefore(uint64_t scale, uint32_t row);

// Executes a packet whose only command is CAL_SF, for networks that compute which part of an image
// they resize. The command reads the edges of this part from memory, and computes the scale and the
// start of the resize, for rows or columns.
void ComputeScale(const Packet& packet, const soc::Memory& memory, Registers& registers);

// Exchanges columns and channels.
Tensor Transpose(const Tensor& input);

// --- Stores to memory: STE ---

// How the result of a transposed or dilated convolution is stored, unless STE reshapes it. The
// accelerator computes it as `rows` x `columns` separate grids. For instance, if `rows` and
// `columns` are 2, the first grid has the pixels in even rows and even columns, and the second grid
// has those in even rows and odd columns. A command tells the offsets of the grids in memory.
struct Interleaving {
  uint32_t rows = 0, columns = 0;  // 0 for results that aren't interleaved
  // The unit of the field act_pitch_h: bytes if `countsBytes` is true, and otherwise 16 bytes. An
  // interleaved result is stored as several grids of pixels. For such a result, act_pitch_h holds
  // the distance in memory between two neighbouring grids that have the same rows.
  bool countsBytes = false;
};

// Returns the interleaving of the result of a packet for CONV.
Interleaving GetInterleaving(const Packet& packet);

// Writes a tensor to memory, as the commands for STE say.
void Store(const Packet& packet, const soc::Memory& memory, const Interleaving& interleaving,
           const Tensor& tensor);

// Returns where Store writes a tensor with the given type and extents. The tensor can consist of
// several parts, each with a layout of its own.
std::vector<TensorPlace<STE_CFG::Field>> GetStoredPlaces(const Packet& packet,
                                                         const soc::Memory& memory,
                                                         const Interleaving& interleaving,
                                                         Type type, const Extents& extents);

}  // namespace quiren::host::zuna3
