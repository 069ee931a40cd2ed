#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "proprietary/platforms/devices/kolvex/KolvexSession.h"
#include "proprietary/platforms/devices/vpu/XrpStatus.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::platforms::vpu::V3_0 {

namespace xrp = quiren::vpu::xrp;

// The functions of the VPU's driver library, as members of the same names. A function that the
// library lacks can be called, too, but only returns kNotSupported.
struct XrpLibrary {
  template <class Function>
  struct Entry;
  template <class... Args>
  struct Entry<xrp::Status(Args...)> {
    xrp::Status operator()(Args... args) const {
      return function ? function(args...) : kNotSupported;
    }
    xrp::Status (*function)(Args...) = nullptr;
  };

  // Opens the library. Logs each function that it lacks.
  XrpLibrary();

#define CALLED(name, ...) Entry<decltype(quiren::vpu::xrp::name)> name;
#include "quiren/proprietary/vpu/XrpEntryPoints.def"
};

class XrpDevice;

struct FreeXrpMemory {
  void operator()(xrp::BufferDesc* memory) const;
  const XrpDevice* device = nullptr;
  uint64_t handle = 0;  // for the log, see XrpDevice::Allocate
};
// Memory that the driver library has allocated or imported. The library releases it when the
// pointer is destroyed.
using XrpMemory = std::unique_ptr<xrp::BufferDesc, FreeXrpMemory>;

// An open instance of the VPU's driver library. If it couldn't be opened, all functions fail.
class XrpDevice {
 public:
  XrpDevice(const XrpLibrary& library, std::shared_ptr<kolvex::KolvexSession> session);
  ~XrpDevice();
  XrpDevice(const XrpDevice&) = delete;
  XrpDevice& operator=(const XrpDevice&) = delete;

  // Calls a function of the library with the instance as its first argument.
  template <auto XrpLibrary::* function, class... Args>
  xrp::Status Call(Args... args) const {
    return instance_ == 0 ? kNotSupported : (library_.*function)(instance_, args...);
  }

  // Allocates memory, or returns nullptr if that fails. `handle` is only a number by which log
  // messages identify the memory, such as the handle of a buffer.
  XrpMemory Allocate(uint32_t size, uint64_t handle) const;

  // Prepares the command with this number, so that it can run any number of times. `input` is the
  // buffer with its command records. They refer to the `buffers` by their positions. In each
  // run, the DSP writes its status or its answer to `output`.
  bool PrepareCommand(uint64_t command, const xrp::BufferDesc& input, const xrp::BufferDesc& output,
                      std::span<const xrp::BufferDesc> buffers) const;
  // Tells the library to run the command on two cores.
  bool HintMultiCore(uint64_t command) const;

  // Asks the DSP about its library of operations. DspConnection::ask describes the parameters.
  bool Ask(std::span<quiren::vpu::CommandRecord> records, std::span<uint8_t> answer) const;

 private:
  // The session with Kolvex's kernel driver in which `instance_` allocates its memory.
  const std::shared_ptr<kolvex::KolvexSession> session_;
  const XrpLibrary library_;
  xrp::Instance instance_ = 0;
};

}  // namespace quiren::platforms::vpu::V3_0
