#pragma once

namespace quiren {

struct ModelBuilder;

// Writes the model as a Graphviz graph to the file that the tuning key AdapterGraphDumpPath begins,
// the time of day ends; to the log when the key is empty.
void DumpModel(const ModelBuilder& model);

}  // namespace quiren
