#include "api/ModelDump.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <ctime>
#include <fstream>
#include <new>

#include "api/Extensions.h"
#include "api/ModelBuilder.h"
#include "api/ModelTypes.h"
#include "common/Log.h"
#include "common/TuningKeys.h"

namespace quiren {
namespace {

// Writes lines to a file, or to the log if `path` is empty. The date and time are added to `path`.
class GraphDumpWriter {
 public:
  explicit GraphDumpWriter(const std::string& path) : toFile_(!path.empty()) {
    if (toFile_) file_.open(path + GetLocalTime());
  }

  template <typename... Args>
  void WriteLine(fmt::format_string<Args...> format, Args&&... args) {
    const std::string line = fmt::format(format, std::forward<Args>(args)...);
    if (toFile_) {
      file_ << line << '\n';
    } else {
      LogInfo("{}", line);
    }
  }

 private:
  static std::string GetLocalTime() {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    char text[64];
    return std::string(text, std::strftime(text, sizeof(text), "%Y_%m_%d_%H_%M_%S", &local));
  }

  const bool toFile_;
  std::ofstream file_;
};

// Returns the part of an operand's label that tells what the operand is. For an input, that is
// " = input[0]", for instance, and for a constant that the model has copied, ": COPY".
std::string DescribeLifetime(const SubgraphRecord& graph, uint32_t index) {
  const auto findPosition = [index](const std::vector<uint32_t>& indexes) {
    return std::ranges::find(indexes, index) - indexes.begin();
  };
  switch (graph.operands[index].lifetime) {
    case OperandLifetime::kTemporary:
      break;
    case OperandLifetime::kInput:
      return fmt::format(" = input[{}]", findPosition(graph.inputIndexes));
    case OperandLifetime::kOutput:
      return fmt::format(" = output[{}]", findPosition(graph.outputIndexes));
    case OperandLifetime::kConstantCopy:
      return ": COPY";
    case OperandLifetime::kConstantReference:
      return ": REF";
    case OperandLifetime::kNoValue:
      return ": NO";
    case OperandLifetime::kSubgraph:
      return ": SUBGRAPH";
  }
  return {};
}

// Writes an operand as a node of a graph that the program Graphviz draws. Inputs and outputs of the
// model are black.
void WriteOperand(GraphDumpWriter& writer, const SubgraphRecord& graph, uint32_t index) {
  const OperandRecord& operand = graph.operands[index];
  const OperandTypeInfo* info = FindOperandType(operand.type);
  std::string dimensions;
  if (!operand.dimensions.empty()) {
    dimensions = fmt::format("({})", fmt::join(operand.dimensions, "x"));
  }
  const char* const style =
      operand.IsInputOrOutput() ? "style=filled fillcolor=black fontcolor=white " : "";
  const std::string_view typeName = info ? info->dumpName : "Unknown";
  writer.WriteLine("    d{} [{}label=\"{}{}\\n{}{}\"]", index, style, index,
                   DescribeLifetime(graph, index), typeName, dimensions);
}

std::string GetDumpName(const OperationRecord& operation) {
  const std::string_view name = GetOperationName(operation.type);
  if (!name.empty() && name != "EXTENSION") return std::string(name);
  if (!operation.name.empty()) return operation.name;
  return fmt::format("{}({})", IsExtensionType(operation.type) ? "Extension" : "Unknown",
                     operation.type);
}

// Writes an operation as a node of a graph that the program Graphviz draws, and the edges from its
// inputs and to its outputs. The edges of several inputs are numbered, and so are those of several
// outputs.
void WriteOperation(GraphDumpWriter& writer, const OperationRecord& operation, size_t index) {
  const size_t inputs = operation.inputs.size();
  const size_t outputs = operation.outputs.size();

  // Let Graphviz draw the edges in the order of their numbers. It can do so for the inputs or for
  // the outputs, so choose the side that has more.
  const char* ordering = "";
  if (std::max(inputs, outputs) > 1) {
    ordering = inputs < outputs ? " ordering=out" : " ordering=in";
  }
  writer.WriteLine("    n{} [shape=box{} label=\"{}: {}\"]", index, ordering, index,
                   GetDumpName(operation));
  const auto label = [](size_t i, size_t count) {
    return count < 2 ? std::string() : fmt::format(" [label={}]", i);
  };
  for (size_t i = 0; i < inputs; ++i) {
    writer.WriteLine("    d{} -> n{}{}", operation.inputs[i], index, label(i, inputs));
  }
  for (size_t i = 0; i < outputs; ++i) {
    writer.WriteLine("    n{} -> d{}{}", index, operation.outputs[i], label(i, outputs));
  }
}

}  // namespace

// Writes a model as a graph that the program Graphviz draws, to a file or to the log. Leaves out
// other models that this one refers to.
void DumpModel(const ModelBuilder& model) try {
  GraphDumpWriter writer(tuning::kAdapterGraphDumpPath.Get());
  writer.WriteLine("// ModelBuilder::finish");
  writer.WriteLine("digraph {{");
  if (!model.subgraphs.empty()) {
    writer.WriteLine("// NOTE: {} subgraphs omitted", model.subgraphs.size());
    writer.WriteLine("// Subgraph is not supported yet");
  }
  for (uint32_t i = 0; i < model.graph.operands.size(); ++i) WriteOperand(writer, model.graph, i);
  for (size_t i = 0; i < model.graph.operations.size(); ++i) {
    WriteOperation(writer, model.graph.operations[i], i);
  }
  writer.WriteLine("}}");
} catch (const std::bad_alloc&) {
  // There isn't enough memory for the dump. Ignore that: the caller, ModelBuilder::Finish, has
  // already changed the model and must not fail any more.
}

}  // namespace quiren
