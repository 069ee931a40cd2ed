#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "qir/Graph.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/LoadedSections.h"

// A partition's graph travels with its compiled result when shapes are known only at run time. Its
// constants come without their data.

namespace quiren::qir {

// The graph's section. Nothing, and the reason in the log, for a graph with If or While layers.
std::optional<SectionRecord> StoreGraph(const Graph& graph);

// Adds it to the result, unless that has one. False when there is none.
[[nodiscard]] bool SerializeGraph(dla::CompiledResult& result, const Graph& graph);

// Takes the sections that every device knows: the graph and the origins of commands. Other tags are
// left alone. A section that can't be read clears what an earlier one gave.
void DeserializeGraph(platforms::LoadedSections& sections, const SectionRecord& section);

// One record each, as the section holds them.
[[nodiscard]] bool SerializeLayer(const Layer& layer, std::vector<uint8_t>& out);
void SerializeTensor(const Tensor& tensor, std::vector<uint8_t>& out);

}  // namespace quiren::qir
