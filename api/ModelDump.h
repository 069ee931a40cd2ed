#pragma once

namespace quiren {

struct ModelBuilder;

// Writes the model as a Graphviz graph to a file. Its path is the value of the tuning key
// AdapterGraphDumpPath, followed by the date and time. If the key is empty, writes to the log.
// Leaves out other models that this one refers to, such as the body of a loop.
void DumpModel(const ModelBuilder& model);

}  // namespace quiren
