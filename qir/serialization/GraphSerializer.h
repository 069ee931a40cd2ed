#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "qir/Graph.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/LoadedSections.h"

// A compiled result whose extents are known only in an inference is stored together with its graph,
// from which the runtime derives the extents. The constants of this graph have no data.

namespace quiren::qir {

// Returns a section that contains the graph. If the graph has If or While layers, which can't be
// stored, logs an error and returns std::nullopt.
std::optional<SectionRecord> StoreGraph(const Graph& graph);

// Adds the graph's section to the result, unless it has one already. Returns false if the graph
// can't be stored.
[[nodiscard]] bool SerializeGraph(dla::CompiledResult& result, const Graph& graph);

// Reads a section that holds a graph into `sections.mGraph`, or one that holds the origins of
// commands into `sections.mOpOrigins`. If the section can't be read, this member is empty
// afterwards. Ignores sections that hold anything else.
void DeserializeGraph(platforms::LoadedSections& sections, const SectionRecord& section);

// Append a layer or a tensor to `out`, in the form that it has in the section that StoreGraph
// returns.
[[nodiscard]] bool SerializeLayer(const Layer& layer, std::vector<uint8_t>& out);
void SerializeTensor(const Tensor& tensor, std::vector<uint8_t>& out);

}  // namespace quiren::qir
