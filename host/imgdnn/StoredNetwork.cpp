#include "host/imgdnn/StoredNetwork.h"

#include "host/imgdnn/Failure.h"

namespace quiren::img {
namespace {

using kernels::Graph;

// Visits all fields, both to write and to read them.
template <class Archive>
void Walk(Archive& archive, StoredNetwork& network) {
  Walk(archive, network.graph);
  Links(archive, network.inputs);
  Links(archive, network.outputs);
}

}  // namespace

kernels::StoredBytes StoredNetwork::Write() const {
  StoredNetwork network = *this;
  return kernels::Store([&](kernels::Writer& writer) {
    Walk(writer, network);
    writer.Data(nullptr, 0);  // pads the bytes to a multiple of 16
  });
}

StoredNetwork StoredNetwork::Read(std::span<const std::byte> bytes) {
  Require(reinterpret_cast<uintptr_t>(bytes.data()) % sizeof(uint32_t) == 0,
          "the network binary doesn't lie at a multiple of 4");
  kernels::Reader reader(bytes);
  StoredNetwork network;
  Walk(reader, network);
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
