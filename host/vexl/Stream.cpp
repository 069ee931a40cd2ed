// Stores programs as bytes, and reads them again. Serialize visits the fields of a program for both
// purposes.

#include <algorithm>
#include <optional>

#include "host/vexl/Program.h"

namespace quiren::gpu {
namespace {

using kernels::Graph;

constexpr uint32_t kMagic = 0x6C786556;  // "Vexl"
constexpr uint32_t kVersion = 3;
// How deep programs may be nested. Without a limit, damaged bytes could exhaust the stack.
constexpr int kMaxDepth = 4;

// Writes or reads a program and its children. When a program is read, its constants stay where they
// are stored: `bytes` keeps these data alive. `depth` is the number of programs around this one.
template <class Archive>
void Serialize(Archive& archive, VexlProgram& program,
               const std::shared_ptr<const void>& bytes = nullptr, int depth = 0) {
  uint8_t hasRecording = program.recording != nullptr;
  Fields(archive, program.phase, hasRecording);
  for (auto* tensors : {&program.inputs, &program.outputs}) {
    List(archive, *tensors, sizeof(uint32_t),
         [&](VexlProgram::Tensor& tensor) { ValueIndex(archive, tensor.value); });
  }
  if (hasRecording) {
    // The program's own recording is const, so write a copy of its graph, or read a new recording.
    auto recording = std::make_shared<Recording>();
    if (!Archive::kReads) recording->graph = program.recording->graph;
    Serialize(archive, recording->graph);
    if constexpr (Archive::kReads) {
      recording->constants = {bytes};
      program.recording = std::move(recording);
    }
  }
  // Damaged bytes could nest programs so deep that the stack is exhausted.
  if constexpr (Archive::kReads) {
    if (depth == kMaxDepth) return archive.Fail();
  }
  List(archive, program.children, sizeof(program.phase), [&](std::shared_ptr<VexlProgram>& child) {
    if (!child) child = std::make_shared<VexlProgram>();
    Serialize(archive, *child, bytes, depth + 1);
  });
}

// Returns why a program that was read from bytes can't run, or an empty text if it can. Damaged
// bytes can name the wrong values of the graph as inputs and outputs, or describe an impossible
// graph.
std::string FindProblem(const VexlProgram& program) {
  if (program.recording) {
    const Graph& graph = program.recording->graph;
    // Returns a function that tells whether a tensor has this role in the graph.
    const auto isPort = [&](Graph::Role role) {
      return [&graph, role](const VexlProgram::Tensor& tensor) {
        return tensor.value < graph.values.size() && graph.values[tensor.value].role == role;
      };
    };
    if (!std::ranges::all_of(program.inputs, isPort(Graph::Role::kInput)) ||
        !std::ranges::all_of(program.outputs, isPort(Graph::Role::kOutput))) {
      return "an input or output isn't one";
    }
    if (std::string problem = kernels::FindProblem(graph); !problem.empty()) return problem;
  }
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
    List(writer, list, /*minBytes=*/1,
         [&](const std::shared_ptr<VexlProgram>& program) { Serialize(writer, *program); });
  });
}

// Reads the programs, and checks that they can run.
std::optional<ProgramList> ReadStream(std::span<const std::byte> bytes, std::string& problem) {
  // The programs point to their constants in the bytes, so they need a copy that lives as long as
  // they do.
  const auto copy = std::make_shared<std::vector<std::byte>>(bytes.begin(), bytes.end());
  kernels::Reader reader(*copy);
  uint32_t magic, version;
  Fields(reader, magic, version);
  if (magic != kMagic || version != kVersion) {
    problem = "these are no commands of this version";
    return std::nullopt;
  }
  ProgramList programs;
  List(reader, programs, sizeof(VexlPhase), [&](std::shared_ptr<VexlProgram>& program) {
    program = std::make_shared<VexlProgram>();
    Serialize(reader, *program, copy);
  });
  if (reader.failed()) problem = "its commands are damaged";
  for (const auto& program : programs) {
    if (problem.empty()) problem = FindProblem(*program);
  }
  if (!problem.empty()) return std::nullopt;
  return programs;
}

}  // namespace quiren::gpu
