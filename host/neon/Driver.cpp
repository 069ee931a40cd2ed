// The entry points of the NEON driver library, which runs networks on the CPU. This stand-in for
// the library computes the networks with host/kernels.

#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "host/neon/Operations.h"
#include "host/platform/StandInLog.h"

namespace quiren::neon {
namespace {

// A network that a caller has prepared.
struct Model {
  std::unique_ptr<kernels::Network> network;
  // For each input and output: its index in the network's graph, by the id that the caller has
  // given it.
  std::unordered_map<uint64_t, size_t> ports;
  // An array of the caller, to which the next run writes how long each operation took. Empty if the
  // caller doesn't want to know these times.
  std::span<double> times;
};

constexpr char kLibrary[] = "neon driver";

template <class... Args>
void LogError(fmt::format_string<Args...> format, Args&&... args) {
  host::LogError(kLibrary, format, std::forward<Args>(args)...);
}

// Calls the body of an entry point and returns its result, or 0 if it throws an exception.
template <class F>
int Guard(F&& body) {
  return host::Guard(kLibrary, 0, std::forward<F>(body));
}

}  // namespace

struct NeonDriver {
  std::mutex mutex;
  std::vector<std::unique_ptr<Model>> models;  // The first one has id 1.

  // Returns the model, or nullptr after logging that `caller` asked for one that doesn't exist.
  Model* FindModel(const char* caller, uint32_t id) {
    std::lock_guard lock(mutex);
    if (id >= 1 && id <= models.size()) return models[id - 1].get();
    LogError("{}: there is no model {}", caller, id);
    return nullptr;
  }
};

}  // namespace quiren::neon

using quiren::neon::Guard;
using quiren::neon::LogError;
using quiren::neon::Model;
using quiren::neon::NeonDriver;
using quiren::neon::NeonLifetime;
using quiren::neon::NeonOperation;
using quiren::neon::NeonOpParams;
using quiren::neon::NeonTensorDesc;

NeonDriver* NeonDriverCreate() { return new (std::nothrow) NeonDriver; }

void NeonDriverDelete(NeonDriver* driver) { delete driver; }

int NeonIsSupport(NeonDriver*, uint32_t inputCount, const NeonTensorDesc* inputs,
                  uint32_t outputCount, const NeonTensorDesc* outputs, NeonOpParams params) {
  return quiren::neon::IsSupported(params.code, {inputs, inputCount}, {outputs, outputCount});
}

// Builds a network from the caller's records, so that it can run many times. Returns 1 and sets
// `modelId`, or returns 0 if that fails. If the records are refused, logs why.
int NeonPrepareModel(NeonDriver* driver, uint32_t operationCount, const NeonOperation* operations,
                     uint32_t tensorCount, const NeonTensorDesc* tensors, bool /*relaxFp32*/,
                     uint32_t* modelId) {
  return Guard([&] {
    if (driver == nullptr || modelId == nullptr) return 0;
    quiren::neon::GraphReader reader({tensors, tensorCount});
    std::string problem;

    auto model = std::make_unique<Model>();
    if (reader.Read({operations, operationCount}, problem)) {
      model->network = quiren::kernels::Network::Create(reader.graph(), problem);
    }
    if (!model->network) {
      LogError("NeonPrepareModel: {}", problem);
      return 0;
    }

    // Remember which tensors the caller can give memory for. The graph has the tensors in the same
    // order.
    for (uint32_t i = 0; i < tensorCount; ++i) {
      const NeonTensorDesc& tensor = tensors[i];
      if (tensor.lifetime == NeonLifetime::INPUT || tensor.lifetime == NeonLifetime::OUTPUT) {
        model->ports.emplace(tensor.id, i);
      }
    }

    std::lock_guard lock(driver->mutex);
    driver->models.push_back(std::move(model));
    *modelId = static_cast<uint32_t>(driver->models.size());
    return 1;
  });
}

int NeonIsUidPrepareModelExist(NeonDriver* driver, uint32_t modelId) {
  if (driver == nullptr) return 0;
  std::lock_guard lock(driver->mutex);
  return modelId >= 1 && modelId <= driver->models.size();
}

// Sets the memory of an input or output for the next runs. Returns 1, or 0 if there is no such
// model or tensor, or if `hostAddress` is nullptr.
int NeonSetModelIOBuffer(NeonDriver* driver, uint32_t modelId, uint64_t tensorId, void* hostAddress,
                         uint32_t) {
  return Guard([&] {
    Model* model = driver != nullptr ? driver->FindModel("NeonSetModelIOBuffer", modelId) : nullptr;
    if (model == nullptr || hostAddress == nullptr) return 0;
    const auto port = model->ports.find(tensorId);
    return port != model->ports.end() && model->network->Bind(port->second, hostAddress) ? 1 : 0;
  });
}

// Runs a network on the memory that NeonSetModelIOBuffer has set. Returns 1, or 0 if that failed.
int NeonExecuteUidPrepareModel(NeonDriver* driver, uint32_t modelId) {
  return Guard([&] {
    Model* model =
        driver != nullptr ? driver->FindModel("NeonExecuteUidPrepareModel", modelId) : nullptr;
    if (model == nullptr) return 0;
    // The memory that NeonSetProfiler has set is used for one run only: by the next run, the caller
    // may have freed it.
    const std::span<double> times = std::exchange(model->times, {});
    std::fill(times.begin(), times.end(), 0.0);
    if (model->network->Run(times)) return 1;
    LogError("NeonExecuteUidPrepareModel: an input or output of model {} isn't bound", modelId);
    return 0;
  });
}

int NeonSetProfiler(NeonDriver* driver, uint32_t modelId, double* times, uint32_t count) {
  Model* model = driver != nullptr ? driver->FindModel("NeonSetProfiler", modelId) : nullptr;
  if (model == nullptr) return 0;
  model->times = times != nullptr ? std::span<double>(times, count) : std::span<double>();
  return 1;
}

int NeonValidateCompatibility(NeonDriver*, uint64_t dlaVersion, uint64_t* libraryVersion) {
  if (libraryVersion != nullptr) *libraryVersion = quiren::neon::kDlaVersion;
  return dlaVersion == quiren::neon::kDlaVersion;
}
