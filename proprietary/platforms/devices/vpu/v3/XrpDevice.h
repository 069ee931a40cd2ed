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

// The functions of the driver's library, each under its own name. One that is missing isn't
// supported.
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

  // Logs what is missing.
  XrpLibrary();

#define CALLED(name, ...) Entry<decltype(quiren::vpu::xrp::name)> name;
#include "quiren/proprietary/vpu/XrpEntryPoints.def"
};

class XrpDevice;

struct FreeXrpMemory {
  void operator()(xrp::BufferDesc* memory) const;
  const XrpDevice* device = nullptr;
  uint64_t handle = 0;  // of the buffer that it is for
};
// Memory that the library keeps for us, or empty.
using XrpMemory = std::unique_ptr<xrp::BufferDesc, FreeXrpMemory>;

// An open instance of the library. Without one its functions fail, and leave lines in the log.
class XrpDevice {
 public:
  XrpDevice(const XrpLibrary& library, std::shared_ptr<kolvex::KolvexSession> session);
  ~XrpDevice();
  XrpDevice(const XrpDevice&) = delete;
  XrpDevice& operator=(const XrpDevice&) = delete;

  template <auto XrpLibrary::*function, class... Args>
  xrp::Status Call(Args... args) const {
    return instance_ == 0 ? kNotSupported : (library_.*function)(instance_, args...);
  }

  XrpMemory Allocate(uint32_t size, uint64_t handle) const;

  bool PrepareCommand(uint64_t command, const xrp::BufferDesc& input, const xrp::BufferDesc& output,
                      std::span<const xrp::BufferDesc> buffers) const;
  bool HintMultiCore(uint64_t command) const;

  // As DspConnection wants it.
  bool Ask(std::span<quiren::vpu::CommandRecord> records, std::span<uint8_t> answer) const;

 private:
  const std::shared_ptr<kolvex::KolvexSession> session_;  // which the instance uses
  const XrpLibrary library_;
  xrp::Instance instance_ = 0;
};

}  // namespace quiren::platforms::vpu::V3_0
