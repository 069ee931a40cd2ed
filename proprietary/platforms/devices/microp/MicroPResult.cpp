#include "proprietary/platforms/devices/microp/MicroPResult.h"

#include <algorithm>

#include "common/Log.h"
#include "common/TargetId.h"
#include "proprietary/backends/zuna/v1/multicore/Remap.h"
#include "proprietary/platforms/devices/microp/MicroPDevice.h"
#include "proprietary/platforms/devices/vpu/VPUDevice.h"
#include "proprietary/platforms/devices/zuna/ZUNADevice.h"
#include "quiren/proprietary/kolvex/Metadata.h"
#include "quiren/proprietary/kolvex/TransitDescriptor.h"
#include "runtime/BufferAllocation.h"
#include "runtime/Runtime.h"

namespace quiren::platforms::kolvex::V1_0 {
namespace {

using quiren::kolvex::DeviceType;
namespace multicore = zuna::V1_X::multicore;

// How many ZUNA cores the options ask for. The MicroP knows of two.
uint32_t GetRequestedCores(Runtime& runtime) {
  const ParsedOptions& options = runtime.GetOptions();
  const uint32_t cores = options.Given("num-zuna") ? *options.Get<uint8_t>("num-zuna")
                                                   : runtime.GetSettings().coreMode;
  return std::clamp(cores, 1u, 2u);
}

class ImageBuilder {
 public:
  ImageBuilder(Runtime& runtime, const ResultSegment& segment, const SegmentAnalysis& analysis,
               MicroPResult& folded)
      : segment_(segment),
        analysis_(analysis),
        folded_(folded),
        hasTwoCores_(folded.instance->GetCoreCount(DeviceType::kZuna) >= 2),
        requestedCores_(GetRequestedCores(runtime)) {}

  bool Build() {
    const size_t count = folded_.members.size();
    ImageHeader header;
    header.subCommandCount = static_cast<uint32_t>(count);
    image_.Add(sizeof(header), 1);
    const uint32_t pointers = image_.Add(count * sizeof(uint32_t) + 16, 1);
    std::vector<Work> works;
    for (size_t i = 0; i < count; ++i) {
      std::optional<Work> work = Describe(i);
      if (!work) {
        const std::string_view name =
            compiler::TargetId::KindName(folded_.members[i].result->GetTargetKind());
        LogError("Failed to build Kolvex {} sub command.", name.substr(0, name.find('_')));
        return false;
      }
      image_.Write(pointers + i * sizeof(uint32_t), work->header);
      folded_.subCommands.push_back(work->header);
      works.push_back(std::move(*work));
    }
    for (size_t i = 0; i < count; ++i) AddParts(i, works[i]);
    header.cores = ChooseCores();
    AddDependencies(header);
    image_.Write(0, header);
    if (!PlaceImage()) return false;
    for (size_t i = 0; i < count; ++i) {
      if (!BindCode(i, works[i])) return false;
    }
    return true;
  }

 private:
  struct Work {
    uint32_t header = 0;  // its offset
    DeviceType type = {};
    std::vector<uint8_t> metadata = {};  // what the accelerator itself gets besides its code
    std::span<const uint8_t> code = {};
    std::optional<multicore::TwoCoreCode> split = {};
    uint32_t codeOffset = 0;
  };

  // Adds the header, and finds out what it will lead to.
  std::optional<Work> Describe(size_t i) {
    const auto& [member, device] = folded_.members[i];
    Work work;
    size_t fields = 0;
    if (auto* vpu = dynamic_cast<platforms::vpu::VPUDeviceBase*>(device)) {
      const auto requests = vpu->GetPreparedRequests(*member);
      if (requests.empty() || requests.front().empty()) {
        LogError("VPUCommandMeta: Failed to get prepared VPU Commands");
        return std::nullopt;
      }
      if (requests.size() > 1) LogWarning("Roll back to single VPU solution");
      work.type = DeviceType::kVpu;
      work.code = requests.front();
      fields = sizeof(VpuFields);
    } else {
      auto* source = dynamic_cast<SubCommandSource*>(device);
      if (!source) {
        LogError("Unsupported target kind {}", uint8_t{member->GetTargetKind()});
        return std::nullopt;
      }
      const std::optional<SubCommands> commands =
          source->MakeSubCommands(*member, *folded_.engine.GetSession());
      // Code that was split while compiling is for a later accelerator system.
      if (!commands || commands->buffers.size() != 1) return std::nullopt;
      work.type = commands->type;
      const bool isZuna = work.type == DeviceType::kZuna;
      const uint8_t* metadata = commands->buffers[0][0].memory.get();
      work.metadata.assign(metadata, metadata + (isZuna ? sizeof(quiren::kolvex::Zuna1Metadata)
                                                        : sizeof(quiren::kolvex::EdmaMetadata)));
      const dla::BufferRecord& buffer =
          member->mMemoryMap.GetBufferOfObject(member->GetCodeObjectId(0));
      work.code = {commands->buffers[0][1].memory.get(), static_cast<size_t>(buffer.targetSize)};
      fields = isZuna ? sizeof(ZunaFields) : sizeof(EdmaFields);
      if (isZuna) work.split = Split(*member, device->GetMemoryManager(), work.code);
    }
    const V2_0::KolvexCommand::VlmUse vlm = V2_0::GetVlmUse(*member, i);
    work.header =
        image_.AddRecord(SubCommandHeader{.type = work.type,
                                          .vlmUsage = static_cast<uint32_t>(vlm.size),
                                          .vlmContext = static_cast<uint32_t>(vlm.context)},
                         alignof(uint32_t));
    image_.Add(fields, 1);
    return work;
  }

  std::optional<multicore::TwoCoreCode> Split(dla::CompiledResult& member, MemoryManager& manager,
                                              std::span<const uint8_t> code) {
    if (requestedCores_ == 1 || !hasTwoCores_) return std::nullopt;
    const auto* sections =
        static_cast<const zuna_linux::ZUNALoadedSections*>(member.mTargetData.get());
    const bool hasSchedule = sections && sections->mSchedule;
    auto split = multicore::Remap(code, member.mCodeInfoTable[0].mBindings, member.mMemoryMap,
                                  hasSchedule ? &*sections->mSchedule : nullptr);
    if (!split) return std::nullopt;
    // New buffers stand behind those of the member.
    std::vector<dla::BufferRecord>& buffers = split->memoryMap.mBufferMap;
    for (size_t i = member.mMemoryMap.mBufferMap.size(); i < buffers.size(); ++i) {
      if (AllocateFrom(manager, buffers[i], &member)) continue;
      LogError("Fail to allocate memory in Remapper");
      return std::nullopt;
    }
    return split;
  }

  void AddParts(size_t i, Work& work) {
    const uint32_t fields = work.header + sizeof(SubCommandHeader);
    switch (work.type) {
      case DeviceType::kVpu: {
        constexpr uint32_t kPage = 4096;
        const uint32_t stream = image_.Add(work.code, kPage);
        image_.Write(fields, VpuFields{static_cast<uint32_t>(work.code.size()), stream});
        break;
      }
      case DeviceType::kEdma: {
        const uint32_t record = image_.Add(std::span<const uint8_t>(work.metadata), 8);
        work.codeOffset = image_.Add(work.code, 16);
        image_.WriteAddress(record + kCodeAddress, work.codeOffset);
        image_.Write(fields, EdmaFields{static_cast<uint32_t>(work.metadata.size()), record,
                                        work.codeOffset});
        break;
      }
      default:
        AddZuna(i, work, fields);
    }
  }

  void AddZuna(size_t i, Work& work, uint32_t position) {
    ZunaFields fields = {.recordSize = sizeof(quiren::kolvex::Zuna1Metadata)};
    const auto add = [&](size_t k, std::span<const uint8_t> code) {
      quiren::kolvex::Zuna1Metadata metadata = {
          .codeSize = static_cast<uint32_t>(code.size()),
          .commandCount = static_cast<uint32_t>(code.size() / sizeof(zuna1::CommandRecord))};
      fields.records[k] = image_.AddRecord(metadata, 8);
      fields.codes[k] = image_.Add(code, 64);
      image_.Write(fields.records[k], fields.codes[k]);
      image_.WriteAddress(fields.records[k] + kCodeAddress, fields.codes[k]);
    };
    add(0, work.code);
    work.codeOffset = fields.codes[0];
    for (size_t core = 0; core < 2; ++core) {
      if (!work.split) {
        add(core + 1, {});
        continue;
      }
      add(core + 1, work.split->cores[core].GetBytes());
    }
    image_.Write(position, fields);
    if (!work.split) return;
    auto& [cores, map] = *work.split;
    const auto& [member, device] = folded_.members[i];
    auto* memory = static_cast<V2_0::KolvexEngine*>(&device->GetMemoryManager());
    folded_.splitCodes.push_back({member.get(),
                                  memory,
                                  std::move(map),
                                  {std::move(cores[0].bindings), std::move(cores[1].bindings)},
                                  {fields.codes[1], fields.codes[2]}});
  }

  uint32_t ChooseCores() const {
    if (!hasTwoCores_ || requestedCores_ == 1) return ImageHeader::kOneCore;
    const auto isZuna = [](const auto& member) {
      return member.result->GetTargetKind() >= compiler::TargetId::ZUNA_1_5 &&
             member.result->GetTargetKind() <= compiler::TargetId::ZUNA_2_1;
    };
    const size_t zunas = std::ranges::count_if(folded_.members, isZuna);
    if (zunas == folded_.splitCodes.size()) return ImageHeader::kTwoCores;
    LogWarning("Force dual core mode is cancelled since the model can't be splitted.");
    return ImageHeader::kOneCore;
  }

  void AddDependencies(ImageHeader& header) {
    const std::vector<uint32_t>& members = segment_.results;
    std::vector<uint32_t> successors, counts(members.size());
    for (const uint32_t position : members) {
      const size_t total = successors.size();
      successors.push_back(0);
      for (const uint32_t reader : analysis_.GetReaders(position)) {
        const size_t j = std::ranges::find(members, reader) - members.begin();
        if (j == members.size()) continue;
        successors.push_back(static_cast<uint32_t>(j));
        ++successors[total];
        ++counts[j];
      }
    }
    header.successors = image_.Add(std::span<const uint32_t>(successors), 8);
    header.predecessorCounts = image_.Add(std::span<const uint32_t>(counts), 8);
  }

  bool PlaceImage() {
    folded_.imageSize = image_.bytes.size();
    folded_.image = AllocateImage(folded_.instance, folded_.imageSize);
    if (!folded_.image) return false;
    image_.MoveTo(folded_.image->deviceAddress);
    std::memcpy(folded_.GetImage(), image_.bytes.data(), folded_.imageSize);
    return true;
  }

  // From now on the member's device finds the commands in the image. Those of the VPU stay where
  // its stream looks for them.
  bool BindCode(size_t i, const Work& work) {
    if (work.type == DeviceType::kVpu) return true;
    const auto& [member, device] = folded_.members[i];
    const IoBufferDescriptor descriptor =
        KolvexTransit{.size = static_cast<uint32_t>(work.code.size()),
                      .deviceAddress = folded_.image->deviceAddress + work.codeOffset}
            .ToDescriptor();
    return device->GetMemoryManager().HintFrontendBuffer(
        member->mMemoryMap.GetBufferOfObject(member->GetCodeObjectId(0)).handle,
        folded_.GetImage() + work.codeOffset, &descriptor, sizeof(descriptor));
  }

  // Where metadata has the device address of the code.
  static constexpr uint32_t kCodeAddress = 12;

  const ResultSegment& segment_;
  const SegmentAnalysis& analysis_;
  MicroPResult& folded_;
  const bool hasTwoCores_;
  const uint32_t requestedCores_;
  ImageWriter image_;
};

}  // namespace

MicroPResult::MicroPResult(V2_0::KolvexEngine& memory, MicroPInstance driver)
    : KolvexCompiledResult(compiler::TargetId::KOLVEX_1_0, memory), instance(std::move(driver)) {}

MicroPResult::~MicroPResult() {
  for (const SplitCode& split : splitCodes) {
    const std::vector<dla::BufferRecord>& buffers = split.memoryMap.mBufferMap;
    for (size_t i = split.member->mMemoryMap.mBufferMap.size(); i < buffers.size(); ++i) {
      split.memory->Release(buffers[i].handle);
    }
  }
}

std::unique_ptr<dla::CompiledResult> BuildMicroPResult(Runtime& runtime,
                                                       SegmentAnalysis::Results& results,
                                                       const ResultSegment& segment,
                                                       const SegmentAnalysis& analysis) {
  const auto& device =
      static_cast<const MicroPDevice&>(runtime.GetDevice(compiler::TargetId::KOLVEX_1_0));
  auto folded = std::make_unique<MicroPResult>(device.GetEngine(), device.GetInstance());
  if (FoldSegment(runtime, results, segment, analysis, *folded) &&
      ImageBuilder(runtime, segment, analysis, *folded).Build()) {
    return folded;
  }
  return nullptr;
}

}  // namespace quiren::platforms::kolvex::V1_0
