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

// The functions of the driver library, under the same names. One that the library lacks returns
// kNotSupported.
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

  // Loads the library. Logs each function that it lacks.
  XrpLibrary();

#define CALLED(name, ...) Entry<decltype(quiren::vpu::xrp::name)> name;
#include "quiren/proprietary/vpu/XrpEntryPoints.def"
};

class XrpDevice;

struct FreeXrpMemory {
  void operator()(xrp::BufferDesc* memory) const;
  const XrpDevice* device = nullptr;
  uint64_t handle = 0;  // of the buffer that the memory is for, for the log
};
// Memory of the driver library, which is freed at the end. It is null if there was none.
using XrpMemory = std::unique_ptr<xrp::BufferDesc, FreeXrpMemory>;

// An open instance of the driver library. If it couldn't be opened, all functions fail and log an
// error.
class XrpDevice {
 public:
  XrpDevice(const XrpLibrary& library, std::shared_ptr<kolvex::KolvexSession> session);
  ~XrpDevice();
  XrpDevice(const XrpDevice&) = delete;
  XrpDevice& operator=(const XrpDevice&) = delete;

  // Calls a function of the library with the instance as its first argument.
  template <auto XrpLibrary::*function, class... Args>
  xrp::Status Call(Args... args) const {
    return instance_ == 0 ? kNotSupported : (library_.*function)(instance_, args...);
  }

  // Allocates memory for the buffer with this handle.
  XrpMemory Allocate(uint32_t size, uint64_t handle) const;

  // Prepares a command: `input` has its records, `output` gets the DSP's status, and the records
  // refer to `buffers` by their position.
  bool PrepareCommand(uint64_t command, const xrp::BufferDesc& input, const xrp::BufferDesc& output,
                      std::span<const xrp::BufferDesc> buffers) const;
  // Tells the library to run the command on two cores.
  bool HintMultiCore(uint64_t command) const;

  // See DspConnection::ask.
  bool Ask(std::span<quiren::vpu::CommandRecord> records, std::span<uint8_t> answer) const;

 private:
  const std::shared_ptr<kolvex::KolvexSession> session_;  // which the instance uses
  const XrpLibrary library_;
  xrp::Instance instance_ = 0;
};

}  // namespace quiren::platforms::vpu::V3_0
