#pragma once

#include "common/HwConfig.h"
#include "proprietary/platforms/devices/kolvex/KolvexEngine.h"
#include "proprietary/platforms/devices/vpu/v2/VPUDevice.h"
#include "proprietary/platforms/devices/vpu/v3/VPUDevice.h"
#include "runtime/Runtime.h"

namespace quiren::test {

// Devices for the VPU normally call its driver library. With CreateFaultyVPUDevice, `driverFaults`
// decides which calls fail, and records them:
//
//   driverFaults.failingRuns = 1;  // the next run fails
struct DriverFaults {
  // How many of the next calls fail. After that, calls succeed again.
  int failingRuns = 0;
  int failingAllocations = 0;
  int failingSyncs = 0;
  int failingMoves = 0;  // of buffers to other memory, only in the third generation
  // The calls in their order. "write " and "read " are for the CPU's cache, before and after a run.
  std::string calls;
  vpu::xrp::RunInfo lastRun = {};  // what the last run was called with

  // Adds a synchronisation with the CPU's cache to `calls`.
  void AddSync(vpu::xrp::Direction direction) {
    calls += direction == vpu::xrp::Direction::kToDevice ? "write " : "read ";
  }
  // Returns whether this call has to fail. If so, also reduces `count`, one of the numbers above.
  static bool TakeOne(int& count) { return count > 0 && count-- > 0; }
};
inline DriverFaults driverFaults;

namespace driver_faults {

namespace xrp = vpu::xrp;
using platforms::vpu::V3_0::XrpLibrary;

// What the calls that fail return.
constexpr xrp::Status kMemoryError = 3, kDriverError = 4;

// Returns the library's functions for the third generation of the VPU, some of which can fail.
inline XrpLibrary MakeLibrary() {
  static const XrpLibrary driver;
  XrpLibrary library = driver;
  library.XRP_RunCommand.function = [](xrp::Instance instance, uint64_t command,
                                       xrp::RunInfo* run) {
    driverFaults.lastRun = *run;
    driverFaults.calls += "run ";
    if (DriverFaults::TakeOne(driverFaults.failingRuns)) return kDriverError;
    return driver.XRP_RunCommand(instance, command, run);
  };
  library.XRP_AllocateBuffer.function = [](xrp::Instance instance, uint32_t size,
                                           xrp::BufferDesc* buffer) {
    if (DriverFaults::TakeOne(driverFaults.failingAllocations)) return kMemoryError;
    return driver.XRP_AllocateBuffer(instance, size, buffer);
  };
  library.XRP_BindBuffer.function = [](xrp::Instance instance, const xrp::BufferDesc* buffer) {
    // The error can come when the buffer has moved already.
    const xrp::Status status = driver.XRP_BindBuffer(instance, buffer);
    return DriverFaults::TakeOne(driverFaults.failingMoves) ? kDriverError : status;
  };
  library.XRP_SyncBuffer.function = [](xrp::Instance instance, xrp::Direction direction,
                                       const xrp::BufferDesc* buffer) {
    driverFaults.AddSync(direction);
    if (DriverFaults::TakeOne(driverFaults.failingSyncs)) return kDriverError;
    return driver.XRP_SyncBuffer(instance, direction, buffer);
  };
  return library;
}

// The driver library for the second generation of the VPU, some of whose functions can fail. This
// library has an object with virtual functions.
class Device : public xrp::v2::Device {
 public:
  xrp::Status Open() override { return device_->Open(); }
  xrp::v2::BufferAnswer AllocateBuffer(xrp::v2::BufferKind kind, uint32_t access,
                                       const xrp::v2::BufferDesc& buffer) override {
    return device_->AllocateBuffer(kind, access, buffer);
  }
  xrp::v2::BufferAnswer UpdateBuffer(xrp::v2::BufferKind kind, uint32_t access,
                                     const xrp::v2::BufferDesc& buffer) override {
    if (kind == xrp::v2::BufferKind::kOwn &&
        DriverFaults::TakeOne(driverFaults.failingAllocations)) {
      return {.status = kMemoryError, .buffer = {}};
    }
    return device_->UpdateBuffer(kind, access, buffer);
  }
  xrp::Status SyncBuffer(xrp::Direction direction, const xrp::v2::BufferDesc& buffer) override {
    driverFaults.AddSync(direction);
    if (DriverFaults::TakeOne(driverFaults.failingSyncs)) return kDriverError;
    return device_->SyncBuffer(direction, buffer);
  }
  xrp::Status CreateCommand(uint64_t command) override { return device_->CreateCommand(command); }
  xrp::Status AttachCommandBuffer(uint64_t command, uint64_t buffer) override {
    return device_->AttachCommandBuffer(command, buffer);
  }
  xrp::v2::CommandBuffers GetCommandBuffers(uint32_t parameterSize, uint32_t outputSize) override {
    return device_->GetCommandBuffers(parameterSize, outputSize);
  }
  xrp::Status FinalizeCommand(uint64_t command) override {
    return device_->FinalizeCommand(command);
  }
  xrp::Status RunCommand(uint64_t command, xrp::RunInfo* info) override {
    driverFaults.lastRun = *info;
    driverFaults.calls += "run ";
    if (DriverFaults::TakeOne(driverFaults.failingRuns)) return kDriverError;
    return device_->RunCommand(command, info);
  }
  uint32_t GetPreparedRequestCount(uint64_t command) override {
    return device_->GetPreparedRequestCount(command);
  }
  xrp::PreparedRequest GetPreparedRequest(uint64_t command, uint32_t index) override {
    return device_->GetPreparedRequest(command, index);
  }
  uint32_t GetCommandResult(uint64_t command) override {
    return device_->GetCommandResult(command);
  }
  xrp::v2::BufferAnswer GetBuffer(uint64_t buffer) override { return device_->GetBuffer(buffer); }

 private:
  const platforms::vpu::V2_0::XrpInstance device_ = platforms::vpu::V2_0::OpenXrpInstance();
};

}  // namespace driver_faults

// Creates a device for the machine's VPU whose calls of the driver library can fail.
inline std::unique_ptr<Device> CreateFaultyVPUDevice(Runtime& runtime,
                                                     platforms::vpu::LayerPatcher patcher) {
  const RuntimeSettings* settings = &runtime.GetSettings();
  if (platforms::vpu::IsVpuVersionInHwConfig("VPU", /*version=*/2)) {
    return std::make_unique<platforms::vpu::V2_0::VPUDevice>(
        settings, std::make_shared<driver_faults::Device>(), std::move(patcher));
  }
  if (!runtime.GetOrCreateDevice(compiler::TargetId::KOLVEX_2_0)) return nullptr;
  auto& engine = static_cast<platforms::kolvex::V2_0::KolvexEngine&>(runtime.GetHostDevice());
  return std::make_unique<platforms::vpu::V3_0::VPUDevice>(settings, driver_faults::MakeLibrary(),
                                                           engine.GetSession(), std::move(patcher));
}

}  // namespace quiren::test
