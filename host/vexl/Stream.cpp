// How programs are stored. Walk visits the fields of a program, both to write and to read them.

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

// `bytes` keeps the stored data alive when a program is read, since its constants stay there.
template <class Archive>
void Walk(Archive& archive, VexlProgram& program,
          const std::shared_ptr<const void>& bytes = nullptr, int depth = 0) {
  uint8_t hasRecording = program.recording != nullptr;
  Fields(archive, program.phase, hasRecording);
  for (auto* tensors : {&program.inputs, &program.outputs}) {
    List(archive, *tensors, sizeof(uint32_t),
         [&](VexlProgram::Tensor& tensor) { Link(archive, tensor.value); });
  }
  if (hasRecording) {
    auto recording = std::make_shared<Recording>();
    if (!Archive::kReads) recording->graph = program.recording->graph;
    Walk(archive, recording->graph);
    if constexpr (Archive::kReads) {
      recording->constants = {bytes};
      program.recording = std::move(recording);
    }
  }
  if constexpr (Archive::kReads) {
    if (depth == kMaxDepth) return archive.Fail();
  }
  List(archive, program.children, sizeof(program.phase), [&](std::shared_ptr<VexlProgram>& child) {
    if (!child) child = std::make_shared<VexlProgram>();
    Walk(archive, *child, bytes, depth + 1);
  });
}

// Returns why a program that was read can't run, or an empty text.
std::string FindProblem(const VexlProgram& program) {
  if (program.recording) {
    const Graph& graph = program.recording->graph;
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

kernels::StoredBytes WriteStream(const ProgramList& programs) {
  ProgramList list = programs;
  return kernels::Store([&](kernels::Writer& writer) {
    Fields(writer, kMagic, kVersion);
    List(writer, list, /*least=*/1,
         [&](const std::shared_ptr<VexlProgram>& program) { Walk(writer, *program); });
  });
}

std::optional<ProgramList> ReadStream(std::span<const std::byte> bytes, std::string& problem) {
  // Constants stay where they are stored, so they need a copy that lives as long as the programs.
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
    Walk(reader, *program, copy);
  });
  if (reader.failed()) problem = "its commands are damaged";
  for (const auto& program : programs) {
    if (problem.empty()) problem = FindProblem(*program);
  }
  if (!problem.empty()) return std::nullopt;
  return programs;
}

}  // namespace quiren::gpu
