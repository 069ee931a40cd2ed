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

constexpr uint32_t kMaxCores = 2;  // how many ZUNA cores the MicroP can let work together

// The alignment of an image's parts, in bytes.
constexpr uint32_t kRecordAlignment = 8, kEdmaCodeAlignment = 16, kZunaCodeAlignment = 64;
constexpr uint32_t kVpuStreamAlignment = 4096;

// Returns how many ZUNA cores should work together, 1 or 2. The caller's options can ask for other
// numbers, but the MicroP supports at most two cores.
uint32_t GetRequestedCores(Runtime& runtime) {
  const ParsedOptions& options = runtime.GetOptions();
  const uint32_t cores = options.Given("num-zuna") ? *options.Get<uint8_t>("num-zuna")
                                                   : runtime.GetSettings().coreMode;
  return std::clamp(cores, 1u, kMaxCores);
}

// Frees the buffers that only the code for two cores uses, if they have memory. In `map`, they come
// behind the buffers of the compiled result `member`, which the base class of MicroPResult frees.
void ReleaseFurtherBuffers(const dla::MemoryMap& map, const dla::CompiledResult& member,
                           V2_0::KolvexEngine& memory) {
  const size_t ownBuffers = member.mMemoryMap.mBufferMap.size();
  for (const dla::BufferRecord& buffer : std::span(map.mBufferMap).subspan(ownBuffers)) {
    if (buffer.mapped) memory.Release(buffer.handle);
  }
}

// Removes the code for two cores from the result, and frees the buffers that only this code uses.
void RemoveSplitCodes(MicroPResult& result) {
  for (const MicroPResult::SplitCode& split : result.splitCodes) {
    ReleaseFurtherBuffers(split.memoryMap, *split.member, *split.memory);
  }
  result.splitCodes.clear();
}

// Builds the image of a folded result, that is, of several compiled results, its members, that run
// together. The image has a sub-command for each member, and MicroPImage.h describes its parts.
class ImageBuilder {
 public:
  ImageBuilder(Runtime& runtime, const ResultSegment& segment, const SegmentAnalysis& analysis,
               MicroPResult& folded)
      : segment_(segment),
        analysis_(analysis),
        folded_(folded),
        hasTwoCores_(folded.instance->GetCoreCount(DeviceType::kZuna) >= kMaxCores),
        requestedCores_(GetRequestedCores(runtime)) {}

  // Builds the image, copies it to memory that the MicroP can read, and makes the members use the
  // code in it. Returns false if that fails.
  bool Build() {
    constexpr size_t kUnusedBytes = 16;  // behind the offsets of the sub-commands
    const size_t count = folded_.members.size();
    ImageHeader header;
    header.subCommandCount = static_cast<uint32_t>(count);
    image_.Add(sizeof(header), /*alignment=*/1);
    const uint32_t headerOffsets =
        image_.Add(count * sizeof(uint32_t) + kUnusedBytes, /*alignment=*/1);

    // Add the headers of all members to the image, and behind them the code of all members.
    std::vector<Work> works;
    for (size_t i = 0; i < count; ++i) {
      std::optional<Work> work = DescribeMember(i);
      if (!work) {
        const std::string_view name =
            compiler::TargetId::KindName(folded_.members[i].result->GetTargetKind());
        LogError("Failed to build Kolvex {} sub command.", name.substr(0, name.find('_')));
        return false;
      }
      image_.Write(headerOffsets + i * sizeof(uint32_t), work->header);
      folded_.subCommands.push_back(work->header);
      works.push_back(std::move(*work));
    }
    for (size_t i = 0; i < count; ++i) AddCode(i, works[i]);

    header.cores = ChooseCores();
    // A single core runs the image if the code of any ZUNA member couldn't be divided. Then the
    // other members don't need their code for two cores either.
    if (header.cores == ImageHeader::kOneCore) RemoveSplitCodes(folded_);
    AddDependencies(header);
    // The image begins with its header, which is complete now.
    image_.Write(0, header);

    if (!PlaceImage()) return false;
    for (size_t i = 0; i < count; ++i) {
      if (!UseCodeInImage(i, works[i])) return false;
    }
    return true;
  }

 private:
  // Describes what this class writes into the image for one member of the folded result. The image
  // is a block of memory that the MicroP reads.
  struct Work {
    uint32_t header = 0;  // the offset of its SubCommandHeader
    DeviceType type = {};
    std::vector<uint8_t> metadata = {};  // the record from Metadata.h, if the accelerator has one
    std::span<const uint8_t> code = {};
    std::optional<multicore::TwoCoreCode> split = {};  // the same work for two ZUNA cores
    uint32_t codeOffset = 0;                           // of `code` in the image; 0 for the VPU
  };

  // Adds the header of member `i`, and room for the fields that follow it, which depend on the type
  // of accelerator. Returns what AddCode has to add later, or std::nullopt if the member can't run.
  std::optional<Work> DescribeMember(size_t i) {
    const auto& [member, device] = folded_.members[i];
    Work work;
    size_t fields = 0;
    if (auto* vpu = dynamic_cast<platforms::vpu::VPUDeviceBase*>(device)) {
      // Get the commands that the VPU's driver library has prepared for this member. IsPrepared
      // returns false if the library no longer has them.
      if (!vpu->IsPrepared(*member)) return std::nullopt;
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
      // For ZUNA and the copy engine, the device provides the code and a record that describes it.
      auto* source = dynamic_cast<SubCommandSource*>(device);
      if (!source) {
        LogError("Unsupported target kind {}", uint8_t{member->GetTargetKind()});
        return std::nullopt;
      }
      const std::optional<SubCommands> commands =
          source->MakeSubCommands(*member, *folded_.engine.GetSession());
      // `commands->buffers` has an element for each core that the compiler has made code for. If
      // there are several, only the second generation of Kolvex can run the code.
      if (!commands || commands->buffers.size() != 1) return std::nullopt;

      work.type = commands->type;
      const bool isZuna = work.type == DeviceType::kZuna;
      const uint8_t* metadata = commands->buffers[0][kMetadataBuffer].memory.get();
      work.metadata.assign(metadata, metadata + (isZuna ? sizeof(quiren::kolvex::Zuna1Metadata)
                                                        : sizeof(quiren::kolvex::EdmaMetadata)));
      const dla::BufferRecord& buffer =
          member->mMemoryMap.GetBufferOfObject(member->GetCodeObjectId(0));
      work.code = {commands->buffers[0][kCodeBuffer].memory.get(),
                   static_cast<size_t>(buffer.targetSize)};
      fields = isZuna ? sizeof(ZunaFields) : sizeof(EdmaFields);
      if (isZuna) {
        auto& memory = static_cast<V2_0::KolvexEngine&>(device->GetMemoryManager());
        work.split = SplitForTwoCores(*member, memory, work.code);
      }
    }

    const V2_0::KolvexCommand::L1Use l1 = V2_0::GetL1Use(*member, i);
    work.header = image_.AddRecord(SubCommandHeader{.type = work.type,
                                                    .l1Usage = static_cast<uint32_t>(l1.size),
                                                    .l1Context = static_cast<uint32_t>(l1.context)},
                                   alignof(uint32_t));
    image_.Add(fields, /*alignment=*/1);
    return work;
  }

  // Divides the code of a ZUNA member between two cores. Returns std::nullopt if two cores aren't
  // wanted or don't exist, if the code can't be divided, or if there isn't enough memory.
  std::optional<multicore::TwoCoreCode> SplitForTwoCores(dla::CompiledResult& member,
                                                         V2_0::KolvexEngine& memory,
                                                         std::span<const uint8_t> code) {
    if (requestedCores_ == 1 || !hasTwoCores_) return std::nullopt;
    const auto* sections =
        static_cast<const zuna_linux::ZUNALoadedSections*>(member.mTargetData.get());
    const bool hasSchedule = sections && sections->mSchedule;
    auto split = multicore::Remap(code, member.mCodeInfoTable[0].mBindings, member.mMemoryMap,
                                  hasSchedule ? &*sections->mSchedule : nullptr);
    if (!split) return std::nullopt;
    // `buffers` begins with the buffers of `member`, which already have memory. The buffers behind
    // them are only for the code that runs on two cores. Allocate these.
    std::vector<dla::BufferRecord>& buffers = split->memoryMap.mBufferMap;
    for (size_t i = member.mMemoryMap.mBufferMap.size(); i < buffers.size(); ++i) {
      if (AllocateFrom(memory, buffers[i], &member)) continue;
      LogError("Fail to allocate memory in Remapper");
      ReleaseFurtherBuffers(split->memoryMap, member, memory);
      return std::nullopt;
    }
    return split;
  }

  // Adds the code of member `i` to the image. The image already has a SubCommandHeader for this
  // member, and behind it room for fields that describe the code. Fills in these fields.
  void AddCode(size_t i, Work& work) {
    const uint32_t fields = work.header + sizeof(SubCommandHeader);
    switch (work.type) {
      case DeviceType::kVpu: {
        const uint32_t stream = image_.Add(work.code, kVpuStreamAlignment);
        image_.Write(fields, VpuFields{static_cast<uint32_t>(work.code.size()), stream});
        break;
      }
      case DeviceType::kEdma: {
        const uint32_t record =
            image_.Add(std::span<const uint8_t>(work.metadata), kRecordAlignment);
        work.codeOffset = image_.Add(work.code, kEdmaCodeAlignment);
        image_.WriteAddress(record + kCodeAddressOffset, work.codeOffset);
        image_.Write(fields, EdmaFields{static_cast<uint32_t>(work.metadata.size()), record,
                                        work.codeOffset});
        break;
      }
      default:
        AddZunaCode(i, work, fields);
    }
  }

  // Adds the code of a ZUNA member for a single core and that for two cores, and writes ZunaFields
  // to `fieldsOffset`.
  void AddZunaCode(size_t i, Work& work, uint32_t fieldsOffset) {
    ZunaFields fields = {.recordSize = sizeof(quiren::kolvex::Zuna1Metadata)};
    const auto addPiece = [&](size_t k, std::span<const uint8_t> code) {
      quiren::kolvex::Zuna1Metadata metadata = {
          .codeSize = static_cast<uint32_t>(code.size()),
          .commandCount = static_cast<uint32_t>(code.size() / sizeof(zuna1::CommandRecord))};
      fields.records[k] = image_.AddRecord(metadata, kRecordAlignment);
      fields.codes[k] = image_.Add(code, kZunaCodeAlignment);
      // The record begins with the code's offset in the image. At kCodeAddressOffset, it has the
      // code's device address.
      image_.Write(fields.records[k], fields.codes[k]);
      image_.WriteAddress(fields.records[k] + kCodeAddressOffset, fields.codes[k]);
    };
    addPiece(0, work.code);
    work.codeOffset = fields.codes[0];
    for (size_t core = 0; core < kMaxCores; ++core) {
      if (work.split) {
        addPiece(core + 1, work.split->cores[core].GetBytes());
      } else {
        addPiece(core + 1, /*code=*/{});
      }
    }
    image_.Write(fieldsOffset, fields);
    if (!work.split) return;

    // Keep what MicroPDevice needs to write the addresses of buffers into the code for two cores.
    auto& [cores, map] = *work.split;
    const auto& [member, device] = folded_.members[i];
    auto* memory = static_cast<V2_0::KolvexEngine*>(&device->GetMemoryManager());
    folded_.splitCodes.push_back({member.get(),
                                  memory,
                                  std::move(map),
                                  {std::move(cores[0].bindings), std::move(cores[1].bindings)},
                                  {fields.codes[1], fields.codes[2]}});
  }

  // Returns whether one or two ZUNA cores run the image, as a value of ImageHeader::cores. Two
  // cores can only run it if the code of all ZUNA members could be divided.
  uint32_t ChooseCores() const {
    if (!hasTwoCores_ || requestedCores_ == 1) return ImageHeader::kOneCore;
    const auto isZuna = [](const auto& member) {
      return member.result->GetTargetKind() >= compiler::TargetId::ZUNA_1_5 &&
             member.result->GetTargetKind() <= compiler::TargetId::ZUNA_2_1;
    };
    const size_t zunaMembers = std::ranges::count_if(folded_.members, isZuna);
    if (zunaMembers == folded_.splitCodes.size()) return ImageHeader::kTwoCores;
    LogWarning("Force dual core mode is cancelled since the model can't be splitted.");
    return ImageHeader::kOneCore;
  }

  // Adds two tables that tell the MicroP which members have to wait for others, because they read
  // their outputs. ImageHeader describes these tables.
  void AddDependencies(ImageHeader& header) {
    const std::vector<uint32_t>& members = segment_.results;
    std::vector<uint32_t> successors, predecessorCounts(members.size());
    for (const uint32_t position : members) {
      // Each member has a list in `successors`, which begins with its length.
      const size_t countPosition = successors.size();
      successors.push_back(0);
      for (const uint32_t reader : analysis_.GetReaders(position)) {
        const size_t successor = std::ranges::find(members, reader) - members.begin();
        if (successor == members.size()) continue;  // it belongs to another segment
        successors.push_back(static_cast<uint32_t>(successor));
        ++successors[countPosition];
        ++predecessorCounts[successor];
      }
    }
    header.successors = image_.Add(std::span<const uint32_t>(successors), kRecordAlignment);
    header.predecessorCounts =
        image_.Add(std::span<const uint32_t>(predecessorCounts), kRecordAlignment);
  }

  // Copies the finished image into memory that the MicroP can read.
  bool PlaceImage() {
    folded_.imageSize = image_.bytes.size();
    folded_.image = AllocateImage(folded_.instance, folded_.imageSize);
    if (!folded_.image) return false;
    image_.MoveTo(folded_.image->deviceAddress);
    std::memcpy(folded_.GetImage(), image_.bytes.data(), folded_.imageSize);
    return true;
  }

  // The image is the block of memory from which the MicroP reads its commands. Makes the code
  // buffer of member `i` use the part of the image that has the member's code. So when the
  // member's device later writes addresses of tensors into the code buffer, the MicroP finds these
  // addresses in the image. Does nothing for a VPU member, because the command stream in the image
  // refers to the member's code buffer.
  bool UseCodeInImage(size_t i, const Work& work) {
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

  // The positions of the two buffers that KolvexEngineDevice::DescribeCode makes for a sub-command.
  static constexpr size_t kMetadataBuffer = 0, kCodeBuffer = 1;
  // The offset of the code's device address in a Zuna1Metadata or an EdmaMetadata.
  static constexpr uint32_t kCodeAddressOffset = 12;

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

MicroPResult::~MicroPResult() { RemoveSplitCodes(*this); }

// Returns one result that replaces all compiled results of `segment`. Its image, a block of memory,
// has the commands of all of them. The MicroP, the processor that controls the accelerators, runs
// them in one go. Returns nullptr if that fails. Then the network can't be loaded.
std::unique_ptr<dla::CompiledResult> BuildMicroPResult(Runtime& runtime,
                                                       SegmentAnalysis::Results& results,
                                                       const ResultSegment& segment,
                                                       const SegmentAnalysis& analysis) {
  const auto& device =
      static_cast<const MicroPDevice&>(runtime.GetDevice(compiler::TargetId::KOLVEX_1_0));
  auto folded = std::make_unique<MicroPResult>(device.GetEngine(), device.GetInstance());
  // Move the segment's results into `folded`, connect their memory, and build the image.
  if (FoldSegment(runtime, results, segment, analysis, *folded) &&
      ImageBuilder(runtime, segment, analysis, *folded).Build()) {
    return folded;
  }
  return nullptr;
}

}  // namespace quiren::platforms::kolvex::V1_0
