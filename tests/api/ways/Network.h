#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

#include "tests/api/SmallModels.h"

// Networks as plain data, which the test draws, changes, prints, and passes to the C interface.

namespace quiren::test {

struct Network;

using Extents = std::vector<uint32_t>;

// A tensor or a scalar, or a model that a QUIREN_IF or a QUIREN_WHILE runs.
struct Operand {
  int32_t type;  // a QuirenOperandCode
  Extents dims = {};
  float scale = 0;
  int32_t zeroPoint = 0;
  std::vector<uint8_t> value = {};            // the bytes of a constant
  std::vector<float> channelScales = {};      // of a QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL
  uint32_t channelDim = 0;                    // the dimension that `channelScales` belong to
  std::shared_ptr<const Network> model = {};  // of a QUIREN_SUBGRAPH
  // The range of the random numbers that the operand gets if it is an input of the network.
  float low = -1, high = 1;

  bool IsConstant() const { return !value.empty() || model; }
};

struct Operation {
  // A QuirenOperationCode, or kExtension if `name` says which operation it is.
  int32_t type;
  std::vector<uint32_t> inputs = {}, outputs = {};  // indexes of operands
  // The name of an operation of the general-operation extension, such as "VYKEXT_SQUARE". If there
  // is a `vendor`, it is the name of one of the vendor's operations, which are added by
  // QuirenModel_addOperationExtension.
  std::string name = {}, vendor = {};

  static constexpr int32_t kExtension = -1;
};

struct Network {
  std::vector<Operand> operands;
  std::vector<Operation> operations;
  std::vector<uint32_t> inputs, outputs;  // indexes of operands
  bool isRelaxed = true;                  // whether floats may be computed in half precision
  bool hasMistakes = false;               // whether MakeMistakes has changed it

  // Returns a text with a line for each operation. README.md explains its notation.
  std::string Print() const;
};

// Returns the operand's type for the C interface. It refers to `operand.dims`.
QuirenOperandType MakeOperandType(const Operand& operand);

// A finished model, and the models that its QUIREN_IF and QUIREN_WHILE operations run.
struct Model {
  ModelPtr model;
  std::vector<std::shared_ptr<const Model>> parts;

  QuirenModel* get() const { return model.get(); }
};

// Passes the network to the C interface. The model refers to the constants of `network`, which must
// outlive it.
Model MakeModel(const Network& network);

// Returns whether an operation reads the operand.
bool IsRead(const Network& network, uint32_t operand);

// Removes the models that no operation refers to. The library would compile them, too.
void RemoveUnreadModels(Network& network);

// Returns the network without operation `index`. The results of this operation become inputs of the
// network if other operations read them.
Network RemoveOperation(Network network, size_t index);

// Returns one list with the operands of all `lists`, in this order.
std::vector<uint32_t> Join(std::initializer_list<std::vector<uint32_t>> lists);

// Returns the number of elements, or of bytes, of an operand without dynamic dimensions.
size_t CountElements(const Operand& operand);
size_t CountBytes(const Operand& operand);

// Convert real numbers to elements of the operand's type, and elements to real numbers.
std::vector<uint8_t> Encode(const Operand& operand, const std::vector<float>& numbers);
std::vector<float> Decode(const Operand& operand, const std::vector<uint8_t>& bytes);

// Returns random inputs for the network, which only depend on the network and `seed`.
Buffers MakeInputs(const Network& network, uint32_t seed);

}  // namespace quiren::test
