// Tests the stand-in for the driver library of the VPU, a DSP for images. It has an interface for
// each of two generations. The tests run a network of two operations: t is x, limited to the range
// from 10 to 130, and y = |t - c|.

#include <gmock/gmock.h>
#include <sys/mman.h>
#include <unistd.h>

#include "host/soc/Soc.h"
#include "quiren/proprietary/vpu/Xrp.h"
#include "tests/api/Surroundings.h"
#include "tests/host/xrp/Dsp.h"

namespace quiren::vpu::xrp {
namespace {

using host::xrp::Bytes;
using host::xrp::kInvalidArgument, host::xrp::kMissingOperation, host::xrp::kNoVariant,
    host::xrp::kOtherVersion, host::xrp::kOutsideOfBuffer;
namespace soc = host::soc;

// The size of x, t, c and y in bytes: 16 x 8 x 8 elements for the first operation, and 32 x 32
// pixels for the second one.
constexpr uint32_t kSize = 1024;

// Returns the records of the network, where x, t, c and y are the numbers of their buffers.
std::vector<CommandRecord> MakeRecords(uint16_t x, uint16_t t, uint16_t c, uint16_t y) {
  std::vector<CommandRecord> records(2);
  records[0].opType = OpType::RELU;
  records[0].Set(ReluParams{.structSize = sizeof(ReluParams),
                            .input = {16, 8, 8},
                            .tile = {16, 8, 8},
                            .batch = 1,
                            .reluMin = 10,
                            .reluMax = 130,
                            .memTileSize = 2048});
  records[0].inputIndexes[0] = x;
  records[0].outputIndexes[0] = t;
  CvOperation head = {.type = static_cast<uint32_t>(CvOpType::qcv_Absdiff), .version = 0x100};
  const AbsdiffParams params = {.structSize = sizeof params,
                                .width = 32,
                                .height = 32,
                                .src0_pitch = 32,
                                .src1_pitch = 32,
                                .dstPitch = 32,
                                .elemSize = 1};
  std::memcpy(head.params, &params, sizeof params);
  records[1].opType = OpType::BUILTIN_CV_OP;
  records[1].Set(head);
  records[1].inputIndexes[0] = t;
  records[1].inputIndexes[1] = c;
  records[1].outputIndexes[0] = y;
  return records;
}

// Write and read the start of a buffer. `Read` returns only three bytes by default, as many as the
// tests write to x.
template <class T>
void Write(void* to, const std::vector<T>& from) {
  std::memcpy(to, from.data(), from.size() * sizeof(T));
}
Bytes Read(const void* from, size_t count = 3) {
  const auto* bytes = static_cast<const uint8_t*>(from);
  return {bytes, bytes + count};
}

// The start of x and y, if c is 100: t is 10, 50, 130, because it is limited.
const Bytes kInput = {5, 50, 200}, kOutput = {90, 50, 30};

// Memory that the caller shares with the driver by a file descriptor.
struct SharedFile {
  explicit SharedFile(size_t size) : fd(memfd_create("shared", 0)) {
    EXPECT_EQ(ftruncate(fd, size), 0);
    bytes = static_cast<uint8_t*>(mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    length = size;
  }
  ~SharedFile() {
    munmap(bytes, length);
    close(fd);
  }
  int fd;
  uint8_t* bytes;
  size_t length;
};

constexpr uint64_t kCommand = 7;  // the id of the command that runs the network; any number will do
constexpr uint32_t kCodeSize = sizeof(uint32_t);  // an output with room for nothing but the code

// Uses the interface of the third generation, which consists of functions.
class ThirdGenerationTest : public testing::Test {
 protected:
  ThirdGenerationTest() {
    const CreateConfig config;
    EXPECT_EQ(XRP_Create(&config, &instance), 0u);
  }
  ~ThirdGenerationTest() override { EXPECT_EQ(XRP_Release(&instance), 0u); }

  BufferDesc Allocate(uint32_t size) {
    BufferDesc buffer;
    EXPECT_EQ(XRP_AllocateBuffer(instance, size, &buffer), 0u);
    return buffer;
  }
  // Creates a command with the id `command`, which runs these records on these buffers. The DSP
  // writes its answer into `output`.
  void Prepare(uint64_t command, const std::vector<CommandRecord>& records, uint32_t outputSize,
               std::vector<BufferDesc> buffers = {}) {
    input = Allocate(records.size() * sizeof(CommandRecord));
    output = Allocate(outputSize);
    Write(input.hostAddress, records);
    EXPECT_EQ(XRP_CreateCommand(instance, command), 0u);
    EXPECT_EQ(XRP_UseInputBuffer(instance, command, &input), 0u);
    EXPECT_EQ(XRP_UseOutputBuffer(instance, command, &output), 0u);
    EXPECT_EQ(XRP_FinalizeCommand(instance, command, buffers.data(), buffers.size()), 0u);
  }
  // Returns the code that the DSP answers.
  uint32_t Run(uint64_t command) {
    RunInfo info;
    EXPECT_EQ(XRP_RunCommand(instance, command, &info), 0u);
    EXPECT_GT(info.nanoseconds, 0u);
    uint32_t code = ~0u;
    EXPECT_EQ(XRP_GetDeviceStatus(instance, command, &code), 0u);
    return code;
  }
  // Returns the records of the network for the buffers that MakeBuffers returns.
  static std::vector<CommandRecord> MakeNumberedRecords() {
    return MakeRecords(/*x=*/1, /*t=*/2, /*c=*/3, /*y=*/4);
  }
  // Returns the buffers 1 to 4 of the network: x, t, c and y. There is no buffer 0.
  std::vector<BufferDesc> MakeBuffers() {
    std::vector<BufferDesc> buffers(5);
    for (uint32_t i = 1; i < buffers.size(); ++i) {
      memory.push_back(Allocate(kSize));
      buffers[i].id = i;
      buffers[i].size = kSize;
      buffers[i].deviceAddress = memory.back().deviceAddress;
    }
    Write(memory[kX].hostAddress, kInput);
    std::memset(memory[kC].hostAddress, 100, kSize);
    return buffers;
  }

  Instance instance = 0;
  BufferDesc input, output;
  enum { kX, kT, kC, kY };         // indices in `memory`
  std::vector<BufferDesc> memory;  // of x, t, c and y
};

// A command can run several times. Each time, the DSP reads the records anew.
TEST_F(ThirdGenerationTest, RunsRecordsWithTheirCurrentContents) {
  // The output has room for the outcome, and for the clock cycles of both operations.
  const uint32_t outputSize = sizeof(Outcome) + 2 * sizeof(uint32_t);
  Prepare(kCommand, MakeNumberedRecords(), outputSize, MakeBuffers());
  EXPECT_EQ(Run(kCommand), 0u);
  EXPECT_EQ(Read(memory[kY].hostAddress), kOutput);

  Outcome outcome;
  std::memcpy(&outcome, output.hostAddress, sizeof outcome);
  EXPECT_EQ(outcome.result, 0u);
  EXPECT_EQ(outcome.hasCycles, 1);
  for (uint32_t i = 0; i < 2; ++i) {
    uint32_t cycles = 0;
    std::memcpy(
        &cycles,
        static_cast<uint8_t*>(output.hostAddress) + outcome.cyclesOffset + i * outcome.cyclesStride,
        sizeof cycles);
    EXPECT_GT(cycles, 0u);
  }

  // Change the second record of the finished command, so that it subtracts c from itself: replace
  // its first input, t, by buffer 3, which is c. Then y is 0.
  const uint16_t constant = 3;
  std::memcpy(static_cast<uint8_t*>(input.hostAddress) + sizeof(CommandRecord) +
                  offsetof(CommandRecord, inputIndexes),
              &constant, sizeof constant);
  EXPECT_EQ(Run(kCommand), 0u);
  EXPECT_EQ(Read(memory[kY].hostAddress), Bytes(3));
}

// x is first in a file of shared memory, then in its own memory again.
TEST_F(ThirdGenerationTest, ABufferCanGetSharedMemoryAndItsOwnMemoryBack) {
  Prepare(kCommand, MakeNumberedRecords(), kCodeSize, MakeBuffers());

  // Import the middle third of a file. Only imported memory can be synchronised, so that fails for
  // the memory that the driver has allocated for x.
  SharedFile file(3 * kSize);
  Write(file.bytes + kSize, Bytes{60, 61, 62});
  BufferDesc shared;
  ASSERT_EQ(XRP_ImportBuffer(instance, file.fd, kSize, kSize, &shared), 0u);
  EXPECT_EQ(XRP_SyncBuffer(instance, Direction::kToDevice, &shared), 0u);
  EXPECT_NE(XRP_SyncBuffer(instance, Direction::kToDevice, &memory[kX]), 0u);

  // Bind buffer number 1, which is x, to the file. |t - c| is now 100 - 60 and so on.
  BufferDesc bound = shared;
  bound.id = 1;
  EXPECT_EQ(XRP_BindBuffer(instance, &bound), 0u);
  EXPECT_EQ(Run(kCommand), 0u);
  EXPECT_EQ(Read(memory[kY].hostAddress), Bytes({40, 39, 38}));

  // Bind x to its own memory again. Then the file isn't needed any more.
  bound.deviceAddress = memory[kX].deviceAddress;
  EXPECT_EQ(XRP_BindBuffer(instance, &bound), 0u);
  EXPECT_EQ(XRP_FreeBuffer(instance, &shared), 0u);
  EXPECT_EQ(Run(kCommand), 0u);
  EXPECT_EQ(Read(memory[kY].hostAddress), kOutput);

  // Memory behind the end of the file can't be imported, and neither can a file that isn't open.
  EXPECT_NE(XRP_ImportBuffer(instance, file.fd, 3 * kSize, kSize, &shared), 0u);
  EXPECT_NE(XRP_ImportBuffer(instance, -1, 0, kSize, &shared), 0u);
}

// A request is what the driver hands to the DSP. Another driver may copy it, and start the command
// itself.
TEST_F(ThirdGenerationTest, ACopyOfARequestCanBeStartedByAnotherDriver) {
  Prepare(kCommand, MakeNumberedRecords(), kCodeSize, MakeBuffers());

  // A command has one request for each core that it uses. That is one core, unless a hint asks for
  // two.
  PreparedRequest requests[2];
  EXPECT_NE(XRP_GetPreparedRequests(instance, kCommand, requests, 2), 0u);
  EXPECT_EQ(XRP_HintMultiCoreInference(instance, kCommand, 2), 0u);
  ASSERT_EQ(XRP_GetPreparedRequests(instance, kCommand, requests, 2), 0u);

  // Start copies of both requests, as another driver would. The first one does all the work, and
  // the second one has nothing to do.
  for (uint32_t core = 0; core < 2; ++core) {
    EXPECT_EQ(requests[core].index, core);
    const auto* data = static_cast<const uint8_t*>(requests[core].data);
    Bytes copy(data, data + requests[core].size);
    soc::Signals signals;
    const auto job = soc::FindSimulator(soc::AcceleratorType::kVpu)
                         ->Start({soc::AcceleratorType::kVpu, core, {copy}, {}, &signals});
    ASSERT_NE(job, nullptr);
    EXPECT_EQ(job->Run(), soc::Job::State::kDone);
    EXPECT_EQ(Read(memory[kY].hostAddress), kOutput);
  }
}

// Some records are questions about the DSP's library instead of operations.
TEST_F(ThirdGenerationTest, TellsWhichOperationsItHasInWhichVersions) {
  // Ask for the version of the whole library, and for the format of its records.
  std::vector<CommandRecord> question(1);
  question[0].opType = OpType::GET_ALGO_INFO;
  Prepare(0, question, sizeof(AlgorithmInfo));
  EXPECT_EQ(Run(0), 0u);
  AlgorithmInfo info;
  std::memcpy(&info, output.hostAddress, sizeof info);
  EXPECT_EQ(info.format, 9);
  EXPECT_EQ(info.version, 21450301u);  // the one that the compiler asks for
  EXPECT_EQ(info.operationSize, sizeof(CommandRecord));

  // Ask for the versions of three operations at once. Each answer is written into its record.
  question.resize(3, question[0]);
  const OpType types[] = {OpType::RELU, OpType::DIV, OpType::BUILTIN_CV_OP};
  for (size_t i = 0; i < question.size(); ++i) {
    question[i].opType = OpType::GET_DETAILED_OP_INFO;
    question[i].Set(OperationInfo{static_cast<uint16_t>(types[i])});
  }
  Prepare(0, question, kCodeSize);
  EXPECT_EQ(Run(0), kNoVariant) << "there is no DIV";
  std::vector<uint16_t> versions;
  for (size_t i = 0; i < question.size(); ++i) {
    std::memcpy(&question[i], static_cast<uint8_t*>(input.hostAddress) + i * sizeof question[i],
                sizeof question[i]);
    versions.push_back(question[i].Get<OperationInfo>().version);
  }
  // Versions 1.0 and 2.0. 0xFFFF stands for an operation that is missing.
  EXPECT_THAT(versions, testing::ElementsAre(0x100, 0xFFFF, 0x200));
}

TEST_F(ThirdGenerationTest, ADamagedRecordEndsTheRunWithACode) {
  // Damage the first record of the network, a ReLU.
  struct Case {
    void (*damage)(CommandRecord&);
    uint32_t code;
  };
  const Case cases[] = {
      // Buffers 0 and 65534 have no memory.
      {[](CommandRecord& record) { record.inputIndexes[0] = 0; }, kOutsideOfBuffer},
      {[](CommandRecord& record) { record.outputIndexes[0] = 65534; }, kOutsideOfBuffer},
      {[](CommandRecord& record) { record.opType = OpType::DIV; }, kMissingOperation},
      // An input of 16 x 8 x 9 bytes is larger than its buffer.
      {[](CommandRecord& record) {
         auto params = record.Get<ReluParams>();
         params.input.h = 9;
         record.Set(params);
       },
       kOutsideOfBuffer},
      // The size of this input doesn't fit into 64 bits.
      {[](CommandRecord& record) {
         auto params = record.Get<ReluParams>();
         params.input = {~0u, ~0u, ~0u};
         record.Set(params);
       },
       kOutsideOfBuffer},
      // The DSP can't work with empty tiles.
      {[](CommandRecord& record) {
         auto params = record.Get<ReluParams>();
         params.tile.w = 0;
         record.Set(params);
       },
       kInvalidArgument},
      // The parameters begin with their size, `structSize`, which is wrong now.
      {[](CommandRecord& record) { ++record.params[0]; }, kInvalidArgument},
  };
  const auto buffers = MakeBuffers();
  for (const Case& damaged : cases) {
    auto records = MakeNumberedRecords();
    damaged.damage(records[0]);
    Prepare(kCommand, records, kCodeSize, buffers);
    EXPECT_EQ(Run(kCommand), damaged.code) << &damaged - cases;
  }

  // Damage the second record, an image operation: the DSP has no operation 21, and number 23 is the
  // right one, but the DSP has it in version 1.0 instead of 2.0.
  auto records = MakeNumberedRecords();
  for (const auto& [type, version, code] :
       {std::tuple(21u, 0x100u, kMissingOperation), {23u, 0x200u, kOtherVersion}}) {
    auto head = records[1].Get<CvOperation>();
    head.type = type;
    head.version = version;
    records[1].Set(head);
    Prepare(kCommand, records, kCodeSize, buffers);
    EXPECT_EQ(Run(kCommand), code);
  }
}

// Returns what the DSP answers to a command that asks about itself. The command has the id 0.
AlgorithmInfo AskAboutDsp(v2::Device& device) {
  EXPECT_EQ(device.CreateCommand(0), 0u);
  const v2::CommandBuffers question =
      device.GetCommandBuffers(sizeof(CommandRecord), sizeof(AlgorithmInfo));
  CommandRecord record;
  record.opType = OpType::GET_ALGO_INFO;
  Write(question.parameters.hostAddress, std::vector{record});
  EXPECT_EQ(device.FinalizeCommand(0), 0u);
  RunInfo info;
  EXPECT_EQ(device.RunCommand(0, &info), 0u);
  AlgorithmInfo answer;
  std::memcpy(&answer, question.output.hostAddress, sizeof answer);
  return answer;
}

// In the second generation, the interface is a class with virtual functions. Records refer to
// buffers by their ids. So x can get its memory late, and other memory for each run.
TEST(SecondGenerationTest, ABufferKeepsItsIdWhenItGetsOtherMemory) {
  v2::Device* device = createXrpInstanceInternal(/*one=*/1);
  ASSERT_EQ(device->Open(), 0u);
  const auto allocate = [&](uint32_t size) {
    const v2::BufferAnswer answer =
        device->AllocateBuffer(v2::BufferKind::kOwn, v2::kReadWrite, {.size = size});
    EXPECT_EQ(answer.status, 0u);
    return answer.buffer;
  };
  v2::BufferDesc x = allocate(0);  // gets its memory later
  const v2::BufferDesc t = allocate(kSize), c = allocate(kSize), y = allocate(kSize);

  // Create a command that runs the network.
  const v2::BufferDesc records = allocate(2 * sizeof(CommandRecord));
  Write(records.hostAddress, MakeRecords(x.id, t.id, c.id, y.id));
  std::memset(c.hostAddress, 100, kSize);
  ASSERT_EQ(device->CreateCommand(kCommand), 0u);
  ASSERT_EQ(device->AttachCommandBuffer(kCommand, records.id), 0u);
  ASSERT_EQ(device->FinalizeCommand(kCommand), 0u);
  EXPECT_EQ(device->GetPreparedRequestCount(kCommand), 1u);

  // Runs the command, and returns the code that the DSP answers.
  const auto run = [&] {
    RunInfo info;
    EXPECT_EQ(device->RunCommand(kCommand, &info), 0u);
    return device->GetCommandResult(kCommand);
  };
  EXPECT_EQ(run(), kOutsideOfBuffer) << "x has no memory yet";

  // Gives x other memory, and returns its new description.
  const auto update = [&](v2::BufferKind kind, v2::BufferDesc wanted) {
    wanted.id = x.id;
    wanted.size = kSize;
    const v2::BufferAnswer answer = device->UpdateBuffer(kind, v2::kReadWrite, wanted);
    EXPECT_EQ(answer.status, 0u);
    return answer.buffer;
  };

  // First, x gets memory of the driver.
  Write(update(v2::BufferKind::kOwn, {}).hostAddress, kInput);
  EXPECT_EQ(run(), 0u);
  EXPECT_EQ(Read(y.hostAddress), kOutput);

  // Then it gets memory of the caller, which both share by a file descriptor.
  SharedFile file(kSize);
  Write(file.bytes, Bytes{60, 61, 62});
  const uint32_t fd = file.fd;
  const v2::BufferDesc shared{
      .size2 = kSize, .region = fd, .regionAgain = fd, .hostAddress = file.bytes};
  EXPECT_EQ(update(v2::BufferKind::kShared, shared).hostAddress, file.bytes);
  EXPECT_EQ(device->SyncBuffer(Direction::kToDevice, {.id = x.id}), 0u);
  EXPECT_EQ(run(), 0u);
  EXPECT_EQ(Read(y.hostAddress), Bytes({40, 39, 38}));

  // Then it gets memory at a device address, such as another accelerator's.
  const soc::Block block = soc::Allocate(kSize);
  std::memset(block.host, 90, kSize);
  EXPECT_EQ(update(v2::BufferKind::kMapped, {.regionAgain = block.address}).hostAddress,
            block.host);
  EXPECT_EQ(device->GetBuffer(x.id).buffer.region, block.address);
  EXPECT_EQ(run(), 0u);
  EXPECT_EQ(Read(y.hostAddress), Bytes({10, 10, 10}));

  // At last, it gets memory of the driver again.
  Write(update(v2::BufferKind::kRestored, {}).hostAddress, kInput);
  EXPECT_EQ(run(), 0u);
  EXPECT_EQ(Read(y.hostAddress), kOutput);
  soc::Release(block.host);

  EXPECT_EQ(AskAboutDsp(*device).bankCount, 2u);
  deleteXrpInstanceInternal(device);
}

TEST(SecondGenerationTest, TheMachineTellsHowLargeTheMemoryBanksAre) {
  const test::Machine machine(
      R"({"devices": {"VPU": {"attributes": {"memory": {"bank0": 5000, "bank1": 6000}}}}})");
  v2::Device* device = createXrpInstanceInternal(/*one=*/1);
  EXPECT_THAT(AskAboutDsp(*device).freeBytes, testing::ElementsAre(5000, 6000, 0, 0));
  deleteXrpInstanceInternal(device);
}

}  // namespace
}  // namespace quiren::vpu::xrp
