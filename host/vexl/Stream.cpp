// The stored form of programs. Each record lists its fields once, for writing and for reading.

#include <algorithm>
#include <cstring>
#include <limits>
#include <optional>

#include "host/vexl/Program.h"

namespace quiren::gpu {
namespace {

using kernels::Graph;
using kernels::Tensor;
using kernels::Type;

constexpr uint32_t kMagic = 0x6C786556;  // "Vexl"
constexpr uint32_t kVersion = 2;
constexpr size_t kAlignment = 16;
constexpr int kMaxDepth = 4;

class Writer {
 public:
  static constexpr bool kReads = false;

  template <class T>
  void Field(const T& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    std::memcpy(Extend(sizeof(value)), &value, sizeof(value));
  }
  // Aligned, so that it can be used where it lies.
  void Data(const void* data, size_t size) {
    const size_t gap = (kAlignment - bytes.size % kAlignment) % kAlignment;
    std::memset(Extend(gap), 0, gap);
    if (size > 0) std::memcpy(Extend(size), data, size);
  }

  StreamBytes bytes;

 private:
  std::byte* Extend(size_t size) {
    const size_t begin = bytes.size;
    bytes.size += size;
    if (bytes.size > capacity_) {
      capacity_ = std::max(2 * capacity_, bytes.size + 4096);
      void* larger = std::realloc(bytes.data.get(), capacity_);
      if (!larger) throw std::bad_alloc();
      (void)bytes.data.release();
      bytes.data.reset(static_cast<std::byte*>(larger));
    }
    return bytes.data.get() + begin;
  }

  size_t capacity_ = 0;
};

// Reads a copy of the bytes, in which the data can stay. Once it runs out of them everything else
// is zero.
class Reader {
 public:
  static constexpr bool kReads = true;

  explicit Reader(std::span<const std::byte> bytes)
      : bytes_(std::make_shared<std::vector<std::byte>>(bytes.begin(), bytes.end())) {}

  template <class T>
  void Field(T& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    if (const std::byte* data = Take(sizeof(value))) {
      std::memcpy(static_cast<void*>(&value), data, sizeof(value));
    } else {
      value = T();
    }
  }
  const std::byte* Data(size_t size) {
    position_ = std::min((position_ + kAlignment - 1) / kAlignment * kAlignment, bytes_->size());
    return Take(size);
  }

  size_t Left() const { return bytes_->size() - position_; }
  void Fail() { failed_ = true; }
  bool failed() const { return failed_; }
  std::shared_ptr<const void> bytes() const { return bytes_; }

 private:
  const std::byte* Take(size_t size) {
    if (size > Left()) failed_ = true;
    if (failed_) return nullptr;
    position_ += size;
    return bytes_->data() + position_ - size;
  }

  std::shared_ptr<const std::vector<std::byte>> bytes_;
  size_t position_ = 0;
  bool failed_ = false;
};

template <class Archive, class... T>
void Fields(Archive& archive, T&... values) {
  (archive.Field(values), ...);
}

// Each element takes `least` bytes or more, so there can't be more of them than that allows.
template <class Archive, class T, class F>
void List(Archive& archive, std::vector<T>& list, size_t least, F&& element) {
  auto count = static_cast<uint32_t>(list.size());
  archive.Field(count);
  if constexpr (Archive::kReads) {
    if (count > archive.Left() / least) return archive.Fail();
    list.resize(count);
  }
  for (T& value : list) element(value);
}
template <class Archive, class T>
void List(Archive& archive, std::vector<T>& list) {
  List(archive, list, sizeof(T), [&](T& value) { archive.Field(value); });
}

// The index of a value, or kAbsent: 32 bits on every machine.
template <class Archive>
void Link(Archive& archive, size_t& value) {
  constexpr uint32_t kAbsent = ~0u;
  auto link = static_cast<uint32_t>(value);
  archive.Field(link);
  if constexpr (Archive::kReads) value = link == kAbsent ? Graph::kAbsent : link;
}
template <class Archive>
void Links(Archive& archive, std::vector<size_t>& values) {
  List(archive, values, sizeof(uint32_t), [&](size_t& value) { Link(archive, value); });
}

// Bytes that a tensor takes; nothing for impossible extents.
std::optional<size_t> GetSize(const Tensor& tensor) {
  constexpr int64_t kMost = std::numeric_limits<int32_t>::max();
  if (tensor.shape.rank() > kernels::kMaxRank || tensor.type > Type::kBool) return std::nullopt;
  auto size = static_cast<int64_t>(SizeOf(tensor.type));
  for (int32_t extent : tensor.shape) {
    if (extent <= 0 || (size *= extent) > kMost) return std::nullopt;
  }
  return size;
}

template <class Archive>
void Walk(Archive& archive, Graph::Value& value) {
  Tensor& tensor = value.tensor;
  auto scales = static_cast<uint32_t>(tensor.scales.size());
  Fields(archive, value.role, tensor.type, tensor.shape, tensor.scale, tensor.zeroPoint, scales);
  const size_t size = value.role == Graph::Role::kConstant ? GetSize(tensor).value_or(0) : 0;
  if constexpr (Archive::kReads) {
    const auto role = static_cast<uint32_t>(value.role);  // signed, it could be below all roles
    if (role > static_cast<uint32_t>(Graph::Role::kConstant) || !GetSize(tensor)) {
      return archive.Fail();
    }
    if (const std::byte* data = archive.Data(scales * sizeof(float)); data && scales > 0) {
      tensor.scales = {reinterpret_cast<const float*>(data), scales};
    }
    if (size > 0) tensor.data = const_cast<std::byte*>(archive.Data(size));
  } else {
    archive.Data(tensor.scales.data(), tensor.scales.size_bytes());
    if (size > 0) archive.Data(tensor.data, size);
  }
}

template <class Archive>
void Walk(Archive& archive, Graph::Node& node) {
  auto& [op, attributes] = node.operation;
  Fields(archive, op, attributes.padding, attributes.stride, attributes.dilation, attributes.window,
         attributes.groups, attributes.block, attributes.axis, attributes.alpha, attributes.beta,
         attributes.epsilon, attributes.padValue, attributes.activation, attributes.low,
         attributes.high);
  List(archive, attributes.dimensions);
  List(archive, attributes.steps);
  Links(archive, node.inputs);
  Links(archive, node.outputs);
}

template <class Archive>
void Walk(Archive& archive, Graph& graph) {
  List(archive, graph.values, sizeof(Tensor::shape),
       [&](Graph::Value& value) { Walk(archive, value); });
  List(archive, graph.nodes, sizeof(kernels::Padding),
       [&](Graph::Node& node) { Walk(archive, node); });
}

// Whether everything that refers to a value finds one.
bool HasValidLinks(const Graph& graph) {
  return std::ranges::all_of(graph.nodes, [&](const Graph::Node& node) {
    const auto exists = [&](size_t value) { return value < graph.values.size(); };
    return node.operation.op <= kernels::kLastOp && std::ranges::all_of(node.outputs, exists) &&
           std::ranges::all_of(
               node.inputs, [&](size_t value) { return exists(value) || value == Graph::kAbsent; });
  });
}

template <class Archive>
void Walk(Archive& archive, VexlProgram& program, int depth = 0) {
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
      recording->constants = {archive.bytes()};
      program.recording = std::move(recording);
    }
  }
  if constexpr (Archive::kReads) {
    if (depth == kMaxDepth) return archive.Fail();
  }
  List(archive, program.children, sizeof(program.phase), [&](std::shared_ptr<VexlProgram>& child) {
    if (!child) child = std::make_shared<VexlProgram>();
    Walk(archive, *child, depth + 1);
  });
}

std::string FindProblem(const VexlProgram& program) {
  if (program.recording) {
    const Graph& graph = program.recording->graph;
    if (!HasValidLinks(graph)) return "an operation refers to nothing";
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

StreamBytes WriteStream(const ProgramList& programs) {
  Writer writer;
  Fields(writer, kMagic, kVersion);
  ProgramList list = programs;
  List(writer, list, 1,
       [&](const std::shared_ptr<VexlProgram>& program) { Walk(writer, *program); });
  return std::move(writer.bytes);
}

std::optional<ProgramList> ReadStream(std::span<const std::byte> bytes, std::string& problem) {
  Reader reader(bytes);
  uint32_t magic, version;
  Fields(reader, magic, version);
  if (magic != kMagic || version != kVersion) {
    problem = "these are no commands of this version";
    return std::nullopt;
  }
  ProgramList programs;
  List(reader, programs, sizeof(VexlPhase), [&](std::shared_ptr<VexlProgram>& program) {
    program = std::make_shared<VexlProgram>();
    Walk(reader, *program);
  });
  if (reader.failed()) problem = "its commands are damaged";
  for (const auto& program : programs) {
    if (problem.empty()) problem = FindProblem(*program);
  }
  if (!problem.empty()) return std::nullopt;
  return programs;
}

}  // namespace quiren::gpu
