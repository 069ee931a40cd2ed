// The entry points of the command-list library. A caller records GPU commands as a program, stores
// it, and runs it later. Here, programs are lists of operations, and the CPU computes them with
// host/kernels.

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>

#include "host/platform/StandInLog.h"
#include "host/vexl/Program.h"

namespace quiren::gpu {
namespace {

constexpr char kLibrary[] = "vexl";
constexpr uint32_t kSuccess = 0, kFailure = 1;

// While `isRecording` is true, VexlRecord puts recordings into the last program of `programStack`.
// There is no mutex, since only one thread at a time may record. `programStack` is never destroyed,
// since a thread may still record while the process ends.
bool isRecording = false;
ProgramList& programStack = *new ProgramList;

// Calls the body of an entry point. Returns kSuccess if it returns true, and kFailure if it returns
// false or throws an exception.
template <class F>
uint32_t Guard(F&& body) {
  return host::Guard(kLibrary, kFailure, [&] { return body() ? kSuccess : kFailure; });
}

// Logs an error and returns false.
template <class... Args>
bool Refuse(fmt::format_string<Args...> format, Args&&... args) {
  host::LogError(kLibrary, format, std::forward<Args>(args)...);
  return false;
}

// Remembers where input or output `index` lies while the program is recorded.
void Attach(std::vector<VexlProgram::Tensor>& tensors, uint32_t index, const void* hostPointer) {
  if (index >= tensors.size()) tensors.resize(index + 1);
  tensors[index].hostPointer = hostPointer;
}

// Sets Tensor::value, the index in the recording's graph, for each of a program's inputs or
// outputs. The index comes from the recording's port that has the same `hostPointer` as the tensor.
// Returns false if a tensor has no such port.
bool FindValues(std::vector<VexlProgram::Tensor>& tensors, const Recording& recording) {
  return std::ranges::all_of(tensors, [&](VexlProgram::Tensor& tensor) {
    const auto port =
        std::ranges::find(recording.ports, tensor.hostPointer, &Recording::Port::hostPointer);
    if (port == recording.ports.end()) return false;
    tensor.value = port->value;
    return true;
  });
}

bool WriteFile(const char* path, std::span<const std::byte> bytes) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path, "wb"), std::fclose);
  return file && std::fwrite(bytes.data(), 1, bytes.size(), file.get()) == bytes.size();
}

// Returns a description of a program and its children in JSON.
std::string Describe(const VexlProgram& program) {
  std::string operations, programs;
  if (program.recording) {
    for (const auto& node : program.recording->graph.nodes) {
      operations += fmt::format("{}\"{}\"", operations.empty() ? "" : ", ",
                                kernels::NameOf(node.operation.op));
    }
  }
  for (const auto& child : program.children) {
    programs += (programs.empty() ? "" : ", ") + Describe(*child);
  }
  return fmt::format(
      R"({{"type": {}, "inputs": {}, "outputs": {}, "operations": [{}], "programs": [{}]}})",
      static_cast<uint32_t>(program.phase), program.inputs.size(), program.outputs.size(),
      operations, programs);
}

void DumpJson(const VexlProgram* program, const char* path) {
  Guard([&] {
    if (!program || !path) return false;
    const std::string text = Describe(*program) + "\n";
    return WriteFile(path, std::as_bytes(std::span(text)));
  });
}

}  // namespace

struct VexlHandle {
  ProgramList tree;                    // the root programs that were loaded
  std::atomic<bool> profiles = false;  // whether runs measure each operation
};

struct VexlStream {
  ProgramList programs;
};

VexlProgram* VexlProgram::Find(VexlPhase wanted) const {
  const auto child = std::ranges::find(children, wanted, &VexlProgram::phase);
  return child != children.end() ? child->get() : nullptr;
}

// Creates the networks of a program and its children, so that later runs only compute. Returns
// false if a recording can't be computed.
static bool Prepare(VexlProgram& program) {
  if (program.recording && !program.network) {
    std::string problem;
    program.network = kernels::Network::Create(program.recording->graph, problem);
    if (!program.network) return Refuse("{}", problem);
    // The network has its own copy of the constants. Release ours, and keep only the graph:
    // callers can still ask for the names of its operations and the sizes of its tensors.
    auto recording = std::make_shared<Recording>();
    recording->graph = program.recording->graph;
    program.recording = std::move(recording);
  }
  return std::ranges::all_of(program.children, [](const auto& child) { return Prepare(*child); });
}

// Runs the network that was recorded in a program, if there is one. If `profiles` is true, measures
// how long each operation takes.
static bool Execute(VexlProgram& program, bool profiles) {
  if (!program.recording) return true;
  if (!program.network) return Refuse("a program runs before its INIT run");
  program.times.assign(profiles ? program.recording->graph.nodes.size() : 0, 0);
  return program.network->Run(program.times) || Refuse("an input or output has no memory");
}

// Returns the name of operation `i` in profiles, such as "3_Conv2D".
static std::string NameOperation(const VexlProgram& program, size_t i) {
  return fmt::format("{}_{}", i, kernels::NameOf(program.recording->graph.nodes[i].operation.op));
}

// Returns the child of a root program for the phase kExecute, or nullptr if there is none. Only
// this child has inputs, outputs and times.
static const VexlProgram* FindExecuteProgram(const VexlProgram* root) {
  return root ? root->Find(VexlPhase::kExecute) : nullptr;
}

// Puts a recording into the last program of `programStack`, which must have none yet. The ArmNN
// wrapper calls this before it runs a network, and runs it only if this returns kNotRecording: see
// kRecordEntryPoint.
extern "C" __attribute__((visibility("default"))) RecordResult
VexlRecord(std::shared_ptr<const Recording> recording) {
  if (!isRecording) return RecordResult::kNotRecording;
  if (programStack.empty()) return RecordResult::kFailed;
  VexlProgram& program = *programStack.back();
  if (program.recording || !FindValues(program.inputs, *recording) ||
      !FindValues(program.outputs, *recording)) {
    return RecordResult::kFailed;
  }
  program.recording = std::move(recording);
  return RecordResult::kRecorded;
}

void QJConfig_EnableRecord(uint32_t flag) { isRecording = flag != 0; }

VexlStream* QJStream_Create() { return new (std::nothrow) VexlStream; }
void QJStream_Release(VexlStream* stream) { delete stream; }
void QJStream_Insert(VexlStream* stream, VexlProgram* program) {
  if (stream && program) stream->programs.push_back(program->handle);
}

// Stores the programs of a stream in memory that the caller must free.
uint32_t QJStream_SaveToBuffer(VexlStream* stream, void** data, uint32_t* size) {
  return Guard([&] {
    if (!stream || !data || !size) return false;
    kernels::StoredBytes bytes = WriteStream(stream->programs);
    if (!std::in_range<uint32_t>(bytes.size)) return Refuse("a stream is too large");
    *data = bytes.data.release();
    *size = static_cast<uint32_t>(bytes.size);
    return true;
  });
}

uint32_t QJStream_SaveToFile(VexlStream* stream, const char* path) {
  return Guard([&] {
    if (!stream || !path) return false;
    const kernels::StoredBytes bytes = WriteStream(stream->programs);
    return WriteFile(path, bytes.Get());
  });
}

VexlProgram* QJProgram_Create(VexlPhase phase) {
  return host::Guard<VexlProgram*>(kLibrary, nullptr, [&] {
    auto program = std::make_shared<VexlProgram>();
    program->phase = phase;
    program->handle = program;
    return program.get();
  });
}
void QJProgram_Release(VexlProgram* program) {
  if (program) std::shared_ptr(std::move(program->handle)).reset();
}
void QJProgram_AttachProgram(VexlProgram* parent, VexlProgram* child) {
  if (parent && child) parent->children.push_back(child->handle);
}
void QJProgramStack_Push(VexlProgram* program) {
  if (program) programStack.push_back(program->handle);
}
void QJProgramStack_Pop() {
  if (!programStack.empty()) programStack.pop_back();
}
void QJProgram_AttachInputTensor(VexlProgram* program, uint32_t index, void* data, uint32_t) {
  if (program) Attach(program->inputs, index, data);
}
void QJProgram_AttachOutputTensor(VexlProgram* program, uint32_t index, void* data, uint32_t) {
  if (program) Attach(program->outputs, index, data);
}
void QJProgram_DumpJsonFile(VexlProgram* program, const char* path) { DumpJson(program, path); }

uint32_t Vexl_CreateHandle(VexlHandle** handle) {
  return Guard([&] { return handle && (*handle = new VexlHandle); });
}
uint32_t Vexl_ReleaseHandle(VexlHandle* handle) {
  if (!handle) return kFailure;
  for (const auto& program : handle->tree) program->handle.reset();
  delete handle;
  return kSuccess;
}

// Loads the programs of a stored stream, and adds them to `handle->tree`, the list of loaded
// programs. The caller can then ask for pointers to them, and run them.
uint32_t Vexl_LoadByBuffer(VexlHandle* handle, const void* data, uint32_t size) {
  // Guard returns kSuccess if the function below returns true, and kFailure if it returns false.
  return Guard([&] {
    if (!handle || !data) return false;
    std::string problem;
    const auto programs = ReadStream({static_cast<const std::byte*>(data), size}, problem);
    if (!programs) return Refuse("a stream can't be loaded: {}", problem);

    for (const auto& program : *programs) {
      // Callers only have plain pointers. So VexlProgram::handle, a shared pointer to the program
      // itself, keeps it alive for them.
      program->handle = program;
      handle->tree.push_back(program);
    }
    return true;
  });
}

uint32_t Vexl_GetTreeNodeCount(VexlHandle* handle, uint32_t* count) {
  if (!handle || !count) return kFailure;
  *count = static_cast<uint32_t>(handle->tree.size());
  return kSuccess;
}
uint32_t Vexl_GetTreeNode(VexlHandle* handle, uint32_t index, VexlProgram** program) {
  if (!handle || !program || index >= handle->tree.size()) return kFailure;
  *program = handle->tree[index].get();
  return kSuccess;
}
uint32_t Vexl_RemoveTreeNode(VexlHandle* handle, VexlProgram* program) {
  if (!handle || !program) return kFailure;
  return std::erase(handle->tree, program->handle) != 0 ? kSuccess : kFailure;
}
uint32_t Vexl_TreeNodeRelease(VexlProgram* program) {
  if (!program) return kFailure;
  QJProgram_Release(program);
  return kSuccess;
}
void Vexl_TreeNodeDumpJsonFile(VexlProgram* program, const char* path) { DumpJson(program, path); }

uint32_t Vexl_Run(VexlHandle* handle, VexlPhase phase, VexlProgram* root) {
  return Guard([&] {
    if (!handle || !root) return false;
    if (phase == VexlPhase::kInit && !Prepare(*root)) return false;
    VexlProgram* program = root->Find(phase);
    return program && Execute(*program, handle->profiles);
  });
}

uint32_t Vexl_SetHostPtr(VexlHandle*, VexlProgram* root, VexlDirection direction, uint32_t index,
                         void* data) {
  return Guard([&] {
    const VexlProgram* program = FindExecuteProgram(root);
    if (!program || !program->network || !data) return false;
    const auto& tensors = program->GetTensors(direction);
    return index < tensors.size() && program->network->Bind(tensors[index].value, data);
  });
}

uint32_t Vexl_GetHostPtrSize(VexlHandle*, VexlProgram* root, VexlDirection direction,
                             uint32_t index, uint64_t* size) {
  return Guard([&] {
    const VexlProgram* program = FindExecuteProgram(root);
    if (!program || !program->recording || !size) return false;
    const auto& tensors = program->GetTensors(direction);
    if (index >= tensors.size()) return false;
    *size = program->recording->graph.values[tensors[index].value].tensor.Bytes();
    return true;
  });
}

void Vexl_SetControl(VexlHandle* handle, VexlControl control, uint32_t value) {
  // kClFinish and kClProfile are for the GPU's driver, which this stand-in doesn't use.
  if (handle && control == VexlControl::kPerOpProfile) handle->profiles = value != 0;
}

uint32_t Vexl_GetProfiledOpSize(VexlHandle*, VexlProgram* root, uint32_t* count) {
  const VexlProgram* program = FindExecuteProgram(root);
  if (!program || !count) return kFailure;
  *count = static_cast<uint32_t>(program->times.size());
  return kSuccess;
}
uint32_t Vexl_GetProfiledOpNameSize(VexlHandle*, VexlProgram* root, uint32_t* lengths) {
  return Guard([&] {
    const VexlProgram* program = FindExecuteProgram(root);
    if (!program || !lengths) return false;
    for (size_t i = 0; i < program->times.size(); ++i) {
      lengths[i] = static_cast<uint32_t>(NameOperation(*program, i).size());
    }
    return true;
  });
}
uint32_t Vexl_GetProfiledOpResult(VexlHandle*, VexlProgram* root, char** names, double* times) {
  return Guard([&] {
    const VexlProgram* program = FindExecuteProgram(root);
    if (!program || !names || !times) return false;
    for (size_t i = 0; i < program->times.size(); ++i) {
      std::strcpy(names[i], NameOperation(*program, i).c_str());
      times[i] = program->times[i];
    }
    return true;
  });
}

uint32_t Vexl_CheckDriverCompatibility(VexlHandle* handle, VexlProgram* program) {
  // This stand-in runs programs on the CPU. So there is no GPU driver that a program could be
  // incompatible with.
  return handle && program ? kSuccess : kFailure;
}

}  // namespace quiren::gpu
