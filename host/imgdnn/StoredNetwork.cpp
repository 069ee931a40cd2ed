#include "host/imgdnn/StoredNetwork.h"

#include "host/imgdnn/Failure.h"

namespace quiren::img {
namespace {

using kernels::Graph;

// Reads or writes all fields of a network: `archive` is a kernels::Reader or a kernels::Writer.
template <class Archive>
void ReadOrWrite(Archive& archive, StoredNetwork& network) {
  Serialize(archive, network.graph);
  ValueIndexes(archive, network.inputs);
  ValueIndexes(archive, network.outputs);
}

}  // namespace

kernels::StoredBytes StoredNetwork::Write() const {
  StoredNetwork network = *this;
  return kernels::Store([&](kernels::Writer& writer) {
    ReadOrWrite(writer, network);
    writer.Data(nullptr, 0);  // pads the bytes to a multiple of 16
  });
}

// Reads a network that StoredNetwork::Write has written. Throws a Failure if the bytes can't be
// read as a network, for instance if an input of the network isn't an input of its graph.
StoredNetwork StoredNetwork::Read(std::span<const std::byte> bytes) {
  Require(reinterpret_cast<uintptr_t>(bytes.data()) % sizeof(uint32_t) == 0,
          "the network binary doesn't lie at a multiple of 4");
  kernels::Reader reader(bytes);
  StoredNetwork network;
  ReadOrWrite(reader, network);

  const auto& values = network.graph.values;
  const auto haveRole = [&](const std::vector<size_t>& ports, Graph::Role role) {
    return std::ranges::all_of(
        ports, [&](size_t value) { return value < values.size() && values[value].role == role; });
  };
  Require(!reader.failed() && haveRole(network.inputs, Graph::Role::kInput) &&
              haveRole(network.outputs, Graph::Role::kOutput),
          "the network binary is damaged");
  return network;
}

}  // namespace quiren::img
