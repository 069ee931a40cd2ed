// The entry points of libIMGDNN.so. Its networks run on the CPU, with host/kernels.

#include <atomic>
#include <cstring>
#include <map>
#include <mutex>
#include <new>

#include "host/imgdnn/Failure.h"
#include "host/imgdnn/NetworkBuilder.h"

namespace quiren::img {
namespace {

constexpr Handle kDevice = 1;  // the only one

std::atomic<ReportCallback> errorHandler;

// Tells the caller's error handler what has failed, and returns `error`.
Error Report(Error error, const char* message) {
  if (const ReportCallback handler = errorHandler) {
    handler(ReportSeverity::kError, nullptr, 0, error, message);
  }
  return error;
}

// Calls the body of an entry point. Returns kSuccess, or reports an exception that the body throws
// and returns an error code.
template <class F>
Error Try(F&& body) {
  try {
    body();
    return Error::kSuccess;
  } catch (const Failure& failure) {
    return Report(failure.code, failure.what());
  } catch (const std::bad_alloc&) {
    return Report(Error::kOutOfMemory, "out of memory");
  } catch (const std::exception& failure) {
    return Report(Error::kFailure, failure.what());
  }
}

// Calls the body of an entry point and returns its result, or a value of zeros if it throws an
// exception. Sets `error` to kSuccess or an error code, unless it is nullptr.
template <class F>
auto Try(Error* error, F&& body) {
  decltype(body()) result{};
  const Error code = Try([&] { result = body(); });
  if (error) *error = code;
  return result;
}

// Keeps all objects of one type, which callers only know by a handle. When a handle is removed, its
// object lives on as long as something still uses it.
template <class T>
class Table {
 public:
  // Adds an object and returns its handle.
  Handle Add(std::shared_ptr<T> object) {
    std::lock_guard lock(mutex_);
    objects_[++last_] = std::move(object);
    return last_;
  }
  // Throws a Failure if there is no such handle.
  std::shared_ptr<T> Get(Handle handle) {
    std::lock_guard lock(mutex_);
    const auto object = objects_.find(handle);
    Require(object != objects_.end(), "there is nothing with this handle");
    return object->second;
  }
  Error Remove(Handle handle) {
    return Try([&] {
      std::lock_guard lock(mutex_);
      Require(objects_.erase(handle) == 1, "there is nothing with this handle");
    });
  }

 private:
  std::mutex mutex_;
  std::map<Handle, std::shared_ptr<T>> objects_;
  Handle last_ = 0;  // the newest handle
};

struct Context {};
struct Memory {
  void* address;
  size_t size;
};
// The memory of a network's inputs and outputs for an execution.
struct Binding {
  std::map<Handle, std::shared_ptr<Memory>> inputs, outputs;  // by their handles in an Object
};

// A network that the caller is building. The handle of a tensor is its position in `tensors`,
// counted from 1.
struct Network {
  // Returns a tensor. Throws a Failure if there is no such handle.
  const NetworkBuilder::Tensor& operator[](Handle tensor) const {
    Require(tensor >= 1 && tensor <= tensors.size(), "there is no such tensor");
    return tensors[tensor - 1];
  }
  std::vector<NetworkBuilder::Tensor> Get(const Handle* handles, uint32_t count) const {
    std::vector<NetworkBuilder::Tensor> result;
    for (uint32_t i = 0; i < count; ++i) result.push_back((*this)[handles[i]]);
    return result;
  }
  NetworkBuilder builder;
  std::vector<NetworkBuilder::Tensor> tensors;
};

// A compiled network that can run. The handle of an input is its position in `inputs`, counted from
// 1, and the same holds for outputs.
struct Object {
  struct Port {
    size_t value;  // its index in the graph
    size_t size;   // in bytes
  };
  std::mutex mutex;
  std::unique_ptr<kernels::Network> network;
  std::vector<Port> inputs, outputs;
};

// All objects that callers have handles for, except the device and tensors. These tables are never
// destroyed, because callers may still release handles while the process ends and destroys static
// objects.
auto& contexts = *new Table<Context>;
auto& networks = *new Table<Network>;
auto& objects = *new Table<Object>;
auto& memories = *new Table<Memory>;
auto& bindings = *new Table<Binding>;

// Does the work of all entry points that add an input, a constant or an operation to a network.
// Calls add(builder, network), which must add it and return the new tensor. Returns the handle of
// this tensor, or 0 if that fails. `add` gets its operands by network[handle].
template <class F>
Handle AddTensor(Handle network, Error* error, F&& add) {
  return Try(error, [&]() -> Handle {
    const auto target = networks.Get(network);
    target->tensors.push_back(add(target->builder, *target));
    return target->tensors.size();
  });
}

// Return the kernel for an operation. Throw a Failure if there is none.
kernels::Op GetOp(UnaryOperation operation) {
  switch (operation) {
    case UnaryOperation::kSigmoid:
      return kernels::Op::kSigmoid;
    case UnaryOperation::kTanh:
      return kernels::Op::kTanh;
    case UnaryOperation::kFloor:
      return kernels::Op::kFloor;
  }
  throw Failure(Error::kUnsupported, "this unary operation");
}

// Returns the kernel for an element-wise operation on two tensors. Throws a Failure if there is
// none.
kernels::Op GetOp(BinaryOperation operation) {
  switch (operation) {
    case BinaryOperation::kAdd:
      return kernels::Op::kAdd;
    case BinaryOperation::kSub:
      return kernels::Op::kSub;
    case BinaryOperation::kMul:
      return kernels::Op::kMul;
    case BinaryOperation::kDiv:
      return kernels::Op::kDiv;
    case BinaryOperation::kMax:
      return kernels::Op::kMaximum;
    case BinaryOperation::kMin:
      return kernels::Op::kMinimum;
    case BinaryOperation::kPRelu:
      return kernels::Op::kPRelu;
    case BinaryOperation::kMatMul:
      break;
  }
  throw Failure(Error::kUnsupported, "this binary operation");
}

kernels::Op GetOp(PoolOperation operation) {
  switch (operation) {
    case PoolOperation::kMax:
      return kernels::Op::kMaxPool;
    case PoolOperation::kAverage:
      return kernels::Op::kAveragePool;
    case PoolOperation::kL2:
      return kernels::Op::kL2Pool;
  }
  throw Failure(Error::kUnsupported, "this pool");
}

// Returns the kernel for a function that clamps numbers to the given bounds. Throws a Failure if
// there is none: only the most common bounds and a `slope` of 0 are supported.
kernels::Op GetReLU(bool hasLower, float lower, bool hasUpper, float upper, float slope) {
  if (hasLower && slope == 0) {
    if (lower == 0 && !hasUpper) return kernels::Op::kRelu;
    if (lower == 0 && upper == 6) return kernels::Op::kRelu6;
    if (lower == -1 && hasUpper && upper == 1) return kernels::Op::kRelu1;
  }
  throw Failure(Error::kUnsupported, "a ReLU with these bounds");
}

// Writes the handles of a network's inputs or outputs to `tensors`, which has room for `capacity`
// of them. Throws a Failure if that isn't enough.
void GetTensors(const std::vector<Object::Port>& ports, uint32_t capacity, Handle* tensors,
                uint32_t* count) {
  Require(ports.size() <= capacity, "there is no room for all tensors");
  for (uint32_t i = 0; i < ports.size(); ++i) tensors[i] = i + 1;
  *count = ports.size();
}

// Gives a network the caller's memory for its inputs, or for its outputs. Throws a Failure if one
// of them has no memory, or memory of another size.
void BindMemory(kernels::Network& network, const std::vector<Object::Port>& ports,
                const std::map<Handle, std::shared_ptr<Memory>>& memoryByTensor) {
  for (uint32_t i = 0; i < ports.size(); ++i) {
    const Handle tensor = i + 1;  // the handles of inputs and of outputs count from 1
    const auto memory = memoryByTensor.find(tensor);
    const bool fits = memory != memoryByTensor.end() && memory->second->size == ports[i].size;
    Require(fits, "an input or output has memory of another size");
    network.Bind(ports[i].value, memory->second->address);
  }
}

}  // namespace

Error imgdnnSetErrorHandler(ReportCallback callback) {
  errorHandler = callback;
  return Error::kSuccess;
}

Error imgdnnGetDevices(uint32_t, uint32_t capacity, Handle* devices, uint32_t* count) {
  if (capacity > 0) *devices = kDevice;
  *count = capacity > 0;
  return Error::kSuccess;
}

Handle imgdnnCreateContext(uint32_t count, const Handle* devices, uint32_t, Error* error) {
  return Try(error, [&] {
    Require(count == 1 && *devices == kDevice, "there is no such device", Error::kInvalidDevice);
    return contexts.Add(std::make_shared<Context>());
  });
}
Error imgdnnContextDestroy(Handle context) { return contexts.Remove(context); }

Handle imgdnnCreateNetwork(Error* error) {
  return Try(error, [&] { return networks.Add(std::make_shared<Network>()); });
}
Error imgdnnNetworkDestroy(Handle network) { return networks.Remove(network); }

Handle imgdnnNetworkInput(Handle network, const TensorDescriptor* descriptor, Error* error) {
  return AddTensor(network, error,
                   [&](auto& builder, auto&) { return builder.Input(*descriptor); });
}

Handle imgdnnNetworkFixedInput(Handle network, const TensorDescriptor* descriptor, const void* data,
                               Error* error) {
  return AddTensor(network, error,
                   [&](auto& builder, auto&) { return builder.Constant(*descriptor, data); });
}

Handle imgdnnNetworkReshapeOp(Handle network, Handle input, const TensorDescriptor* shape,
                              Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Reshape(tensors[input], *shape);
  });
}

Handle imgdnnNetworkTransposeOp(Handle network, Handle input, const int32_t* permutation,
                                Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Transpose(tensors[input], permutation);
  });
}

Handle imgdnnNetworkCastOp(Handle network, Handle input, TensorType type, const void*,
                           Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Cast(tensors[input], type);
  });
}

Handle imgdnnNetworkBroadcastOp(Handle network, Handle input, uint32_t axis, uint32_t size,
                                Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Broadcast(tensors[input], axis, size);
  });
}

Handle imgdnnNetworkSubTensor(Handle network, Handle input, const int32_t* start,
                              const int32_t* end, const int32_t* stride, Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.SubTensor(tensors[input], start, end, stride);
  });
}

Handle imgdnnNetworkConcatOp(Handle network, const Handle* inputs, uint32_t axis, uint32_t count,
                             Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Concat(tensors.Get(inputs, count), axis);
  });
}

Handle imgdnnNetworkUnaryOp(Handle network, Handle input, UnaryOperation operation, Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Unary(tensors[input], GetOp(operation));
  });
}

Handle imgdnnNetworkReLUOp(Handle network, Handle input, uint32_t hasLower, float lower,
                           uint32_t hasUpper, float upper, float slope, Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Unary(tensors[input], GetReLU(hasLower, lower, hasUpper, upper, slope));
  });
}

Handle imgdnnNetworkBinaryOp(Handle network, Handle first, Handle second, BinaryOperation operation,
                             Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return operation == BinaryOperation::kMatMul
               ? builder.MatMul(tensors[first], tensors[second])
               : builder.Binary(tensors[first], tensors[second], GetOp(operation));
  });
}

Handle imgdnnNetworkConvolution2dOp_v2(Handle network, Handle input, Handle filter,
                                       const uint32_t* strides, const uint32_t* before,
                                       const uint32_t* behind, const uint32_t* dilations,
                                       Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Convolution(tensors[input], tensors[filter], strides, before, behind, dilations);
  });
}

Handle imgdnnNetworkDepthConvolution2dOp_v2(Handle network, Handle input, Handle filter,
                                            const uint32_t* strides, const uint32_t* before,
                                            const uint32_t* behind, const uint32_t* dilations,
                                            Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.DepthConvolution(tensors[input], tensors[filter], strides, before, behind,
                                    dilations);
  });
}

Handle imgdnnNetworkPooling2dOp_v2(Handle network, Handle input, const uint32_t* window,
                                   const uint32_t* strides, const uint32_t* before,
                                   const uint32_t* behind, PoolOperation operation, Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Pool(tensors[input], GetOp(operation), window, strides, before, behind);
  });
}

Handle imgdnnNetworkReduceOp(Handle network, Handle input, ReduceOperation operation,
                             const int32_t* axes, uint32_t count, Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    Require(operation == ReduceOperation::kMean, "this reduction", Error::kUnsupported);
    return builder.Mean(tensors[input], {axes, count});
  });
}

Handle imgdnnNetworkSoftmaxOp(Handle network, Handle input, float beta, uint32_t axis,
                              Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Softmax(tensors[input], beta, axis);
  });
}

Handle imgdnnNetworkDepthToSpaceOp(Handle network, Handle input, uint32_t blockSize, Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Blocks(tensors[input], kernels::Op::kDepthToSpace, blockSize, blockSize);
  });
}

Handle imgdnnNetworkSpaceToDepthOp(Handle network, Handle input, uint32_t blockSize, Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Blocks(tensors[input], kernels::Op::kSpaceToDepth, blockSize, blockSize);
  });
}

Handle imgdnnNetworkBatchToSpaceNDOp(Handle network, Handle input, Handle blockSizes,
                                     Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    const auto block = builder.ReadConstant(tensors[blockSizes], 2);
    return builder.Blocks(tensors[input], kernels::Op::kBatchToSpace, block[0], block[1]);
  });
}

Handle imgdnnNetworkSpaceToBatchNDOp(Handle network, Handle input, Handle paddings,
                                     Handle blockSizes, Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    const auto block = builder.ReadConstant(tensors[blockSizes], 2);
    const auto padding = builder.ReadConstant(tensors[paddings], 4);
    return builder.Blocks(tensors[input], kernels::Op::kSpaceToBatch, block[0], block[1],
                          {padding[0], padding[1], padding[2], padding[3]});
  });
}

Handle imgdnnNetworkResizeBilinearOp(Handle network, Handle input, uint32_t height, uint32_t width,
                                     uint32_t, Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Resize(tensors[input], kernels::Op::kResizeBilinear, height, width);
  });
}

Handle imgdnnNetworkResizeNearestNeighbourOp(Handle network, Handle input, uint32_t height,
                                             uint32_t width, uint32_t, Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Resize(tensors[input], kernels::Op::kResizeNearest, height, width);
  });
}

Handle imgdnnNetworkPadOp_v2(Handle network, Handle input, const int32_t* before,
                             const int32_t* behind, uint32_t, uint32_t, Error* error) {
  return AddTensor(network, error, [&](auto& builder, auto& tensors) {
    return builder.Pad(tensors[input], before, behind);
  });
}

// Compiles a network to bytes, which the caller can store, and load on a device later.
NetworkBinary imgdnnCreateNetworkBinary(Handle device, Handle context, Handle network,
                                        uint32_t inputCount, const Handle* inputs,
                                        uint32_t outputCount, const Handle* outputs,
                                        uint32_t /*unused*/, const char* /*options*/,
                                        Error* error) {
  return Try(error, [&]() -> NetworkBinary {
    Require(device == kDevice, "there is no such device", Error::kInvalidDevice);
    contexts.Get(context);  // throws a Failure if there is no such context
    const auto source = networks.Get(network);
    const StoredNetwork stored =
        source->builder.Finish(source->Get(inputs, inputCount), source->Get(outputs, outputCount));
    // Refuse a network that couldn't run later.
    const std::string problem = kernels::FindProblem(stored.graph);
    if (!problem.empty()) throw Failure(Error::kUnsupported, problem);
    kernels::StoredBytes bytes = stored.Write();
    return {bytes.size, bytes.data.release()};
  });
}

Error imgdnnNetworkBinaryDestroy(NetworkBinary* binary) {
  std::free(const_cast<void*>(binary->data));
  *binary = {};
  return Error::kSuccess;
}

// Loads a network from the bytes that imgdnnCreateNetworkBinary has returned, so that it can run.
Handle imgdnnLoadNetworkObject(Handle device, Handle context, size_t size, const void* binary,
                               Error* error) {
  return Try(error, [&] {
    Require(device == kDevice, "there is no such device", Error::kInvalidDevice);
    contexts.Get(context);  // only checks the handle: throws if there is no such context
    const StoredNetwork stored = StoredNetwork::Read({static_cast<const std::byte*>(binary), size});
    auto object = std::make_shared<Object>();
    std::string problem;
    object->network = kernels::Network::Create(stored.graph, problem);
    if (!object->network) throw Failure(Error::kInvalidValue, problem);

    // Remember how large the memory of each input and output must be.
    const auto getPorts = [&](const std::vector<size_t>& values) {
      std::vector<Object::Port> ports;
      for (size_t value : values) {
        ports.push_back({value, stored.graph.values[value].tensor.Bytes()});
      }
      return ports;
    };
    object->inputs = getPorts(stored.inputs);
    object->outputs = getPorts(stored.outputs);
    return objects.Add(std::move(object));
  });
}
Error imgdnnNetworkObjectDestroy(Handle object) { return objects.Remove(object); }

Error imgdnnNetworkObjectGetInputs(Handle object, uint32_t capacity, Handle* tensors,
                                   uint32_t* count) {
  return Try([&] { GetTensors(objects.Get(object)->inputs, capacity, tensors, count); });
}
Error imgdnnNetworkObjectGetOutputs(Handle object, uint32_t capacity, Handle* tensors,
                                    uint32_t* count) {
  return Try([&] { GetTensors(objects.Get(object)->outputs, capacity, tensors, count); });
}

Handle imgdnnImportMemory(Handle context, void* address, size_t size, uint32_t, Error* error) {
  return Try(error, [&] {
    contexts.Get(context);
    Require(address != nullptr, "there is no memory at address 0");
    return memories.Add(std::make_shared<Memory>(Memory{address, size}));
  });
}
Error imgdnnMemoryDestroy(Handle memory) { return memories.Remove(memory); }

void* imgdnnMemoryLock(Handle memory, uint32_t, Error* error) {
  return Try(error, [&] { return memories.Get(memory)->address; });
}
Error imgdnnMemoryUnlock(Handle memory) {
  return Try([&] { memories.Get(memory); });
}

Handle imgdnnCreateBinding(Error* error) {
  return Try(error, [&] { return bindings.Add(std::make_shared<Binding>()); });
}
Error imgdnnBindingDestroy(Handle binding) { return bindings.Remove(binding); }

Error imgdnnBindingAddInput(Handle binding, Handle tensor, Handle memory) {
  return Try([&] { bindings.Get(binding)->inputs[tensor] = memories.Get(memory); });
}
Error imgdnnBindingAddOutput(Handle binding, Handle tensor, Handle memory) {
  return Try([&] { bindings.Get(binding)->outputs[tensor] = memories.Get(memory); });
}

// Runs a network on the memory that the caller has added to `binding`. Always returns after the
// run, and ignores the parameters for runs in the background.
Error imgdnnNetworkObjectExecute(Handle object, Handle binding, uint32_t /*blocking*/,
                                 uint32_t /*eventCount*/, const Handle* /*events*/,
                                 Handle* /*event*/) {
  return Try([&] {
    const auto target = objects.Get(object);
    const auto memory = bindings.Get(binding);

    std::lock_guard lock(target->mutex);
    BindMemory(*target->network, target->inputs, memory->inputs);
    BindMemory(*target->network, target->outputs, memory->outputs);
    const bool hasRun = target->network->Run();
    // Run returns false if an input or output has no memory, but also if XNNPACK fails. The message
    // only names the first reason.
    Require(hasRun, "an input or output isn't bound", Error::kFailure);
  });
}

// The library also exports these functions, which Quiren never calls.
extern "C" {
#define UNUSED(name) \
  __attribute__((visibility("default"))) Error name() { return Error::kUnsupported; }
#include "quiren/proprietary/img/EntryPoints.def"
}

}  // namespace quiren::img
