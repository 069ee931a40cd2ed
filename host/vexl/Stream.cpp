// Stores programs as bytes, and reads them again. WriteProgram and ReadProgram have the same steps,
// so change both, and kVersion, if the format changes.

#include <algorithm>
#include <optional>

#include "host/vexl/Program.h"

namespace quiren::gpu {
namespace {

using kernels::Graph;

constexpr uint32_t kMagic = 0x6C786556;  // "Vexl"
constexpr uint32_t kVersion = 3;
// How deep programs may be nested.
constexpr int kMaxDepth = 4;
// Each stored program takes at least this number of bytes, because it begins with its phase. The
// function List refuses a list with more programs than the rest of the stream can hold.
constexpr size_t kMinProgramBytes = sizeof(VexlPhase);

void WriteRecording(kernels::Writer& writer, const Recording& recording) {
  Graph graph = recording.graph;  // a copy, since Serialize doesn't take a const graph
  Serialize(writer, graph);
}

// Reads a recording. The constants of its graph stay where they are stored, in `bytes`, so the
// recording keeps these alive.
std::shared_ptr<const Recording> ReadRecording(kernels::Reader& reader,
                                               const std::shared_ptr<const void>& bytes) {
  auto recording = std::make_shared<Recording>();
  Serialize(reader, recording->graph);
  recording->constants = {bytes};
  return recording;
}

// Reads the inputs or outputs of a program if `archive` is a Reader, and writes them if it is a
// Writer. Only their places in the graph are stored.
template <class Archive>
void ReadOrWriteTensors(Archive& archive, std::vector<VexlProgram::Tensor>& tensors) {
  List(archive, tensors, /*minBytes=*/sizeof(uint32_t),
       [&](VexlProgram::Tensor& tensor) { ValueIndex(archive, tensor.value); });
}

// Writes a program and its children in the form that ReadProgram reads.
void WriteProgram(kernels::Writer& writer, VexlProgram& program) {
  const uint8_t hasRecording = program.recording != nullptr;
  Fields(writer, program.phase, hasRecording);
  ReadOrWriteTensors(writer, program.inputs);
  ReadOrWriteTensors(writer, program.outputs);
  if (hasRecording) WriteRecording(writer, *program.recording);
  List(writer, program.children, kMinProgramBytes,
       [&](const std::shared_ptr<VexlProgram>& child) { WriteProgram(writer, *child); });
}

// Reads a program and its children. Their constants stay in `bytes`, which hold all stored
// programs. `depth` is the number of programs around this one.
std::shared_ptr<VexlProgram> ReadProgram(kernels::Reader& reader,
                                         const std::shared_ptr<const void>& bytes, int depth = 0) {
  auto program = std::make_shared<VexlProgram>();
  // Damaged bytes could nest programs so deep that the stack is exhausted.
  if (depth == kMaxDepth) {
    reader.Fail();
    return program;
  }

  uint8_t hasRecording;
  Fields(reader, program->phase, hasRecording);
  ReadOrWriteTensors(reader, program->inputs);
  ReadOrWriteTensors(reader, program->outputs);
  if (hasRecording) program->recording = ReadRecording(reader, bytes);
  List(reader, program->children, kMinProgramBytes,
       [&](std::shared_ptr<VexlProgram>& child) { child = ReadProgram(reader, bytes, depth + 1); });
  return program;
}

// Returns why a program that was read from bytes can't run, or an empty text if no reason is found.
// Damaged bytes can name the wrong values of the graph as inputs and outputs, or describe an
// impossible graph.
std::string FindProblem(const VexlProgram& program) {
  // Check the graph that was recorded for this program, if there is one.
  if (program.recording) {
    const Graph& graph = program.recording->graph;
    const auto hasRole = [&](const VexlProgram::Tensor& tensor, Graph::Role role) {
      return tensor.value < graph.values.size() && graph.values[tensor.value].role == role;
    };
    const auto isInput = [&](const auto& tensor) { return hasRole(tensor, Graph::Role::kInput); };
    const auto isOutput = [&](const auto& tensor) { return hasRole(tensor, Graph::Role::kOutput); };
    if (!std::ranges::all_of(program.inputs, isInput) ||
        !std::ranges::all_of(program.outputs, isOutput)) {
      return "an input or output isn't one";
    }
    if (std::string problem = kernels::FindProblem(graph); !problem.empty()) return problem;
  }

  // Check the program's children, too. For example, a root program has a child for the phase kInit,
  // and another one for kExecute.
  for (const auto& child : program.children) {
    if (std::string problem = FindProblem(*child); !problem.empty()) return problem;
  }
  return "";
}

}  // namespace

// Writes programs to bytes, which ReadStream can read again. They begin with a magic number and a
// version, by which ReadStream recognises the format.
kernels::StoredBytes WriteStream(const ProgramList& programs) {
  ProgramList list = programs;
  return kernels::Store([&](kernels::Writer& writer) {
    Fields(writer, kMagic, kVersion);
    List(writer, list, kMinProgramBytes,
         [&](const std::shared_ptr<VexlProgram>& program) { WriteProgram(writer, *program); });
  });
}

// Reads programs that WriteStream has written, and checks them. Returns std::nullopt if either
// fails, with the reason in `problem`, which must be empty before.
std::optional<ProgramList> ReadStream(std::span<const std::byte> bytes, std::string& problem) {
  // The programs point to their constants in the bytes, so they need a copy that lives as long as
  // they do.
  const auto copy = std::make_shared<std::vector<std::byte>>(bytes.begin(), bytes.end());
  kernels::Reader reader(*copy);
  uint32_t magic, version;
  reader.Field(magic);
  reader.Field(version);
  if (magic != kMagic || version != kVersion) {
    problem = "these are no commands of this version";
    return std::nullopt;
  }

  // List reads how many programs there are, and calls the lambda to read each of them.
  ProgramList programs;
  List(reader, programs, kMinProgramBytes,
       [&](std::shared_ptr<VexlProgram>& program) { program = ReadProgram(reader, copy); });

  if (reader.failed()) problem = "its commands are damaged";
  for (const auto& program : programs) {
    if (problem.empty()) problem = FindProblem(*program);
  }
  if (!problem.empty()) return std::nullopt;
  return programs;
}

}  // namespace quiren::gpu
