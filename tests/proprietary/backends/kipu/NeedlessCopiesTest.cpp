#include <gmock/gmock.h>

#include <deque>

#include "proprietary/backends/kipu/NeedlessCopies.h"
#include "proprietary/backends/kipu/tiles/TileJobs.h"

namespace quiren::kipu {
namespace {

using testing::ElementsAre;

// The ids of buffers. The tests copy kTensor to kSecond and kThird.
constexpr Id kTensor = 1, kSecond = 2, kThird = 3, kResult = 4, kInput = 9;

class NeedlessCopiesTest : public testing::Test {
 protected:
  // Appends a tile operation to `ops`. It has to wait for those in `deps`.
  template <class Op>
  Op* Add(TileOps deps) {
    auto op = std::make_unique<Op>();
    op->deps = std::move(deps);
    Op* added = op.get();
    ops.push_back(std::move(op));
    return added;
  }
  KernelOp* AddKernel(Id input, Id output, TileOps deps) {
    KernelOp* kernel = Add<KernelOp>(std::move(deps));
    kernel->job = &jobs.emplace_back();
    kernel->job->inputs.emplace_back().buffer = input;
    kernel->job->outputs.emplace_back().buffer = output;
    return kernel;
  }
  // Adds a preload: a copy of a whole tensor, to a buffer that should lie on the chip. Both buffers
  // are as large as the tensor.
  DmaCopyOp* AddCopy(Id from, Id to, TileOps deps) {
    DmaCopyOp* copy = Add<DmaCopyOp>(std::move(deps));
    copy->copyKind = DmaCopyOp::kPreload;
    copy->srcHandle = from;
    copy->dstHandle = to;
    copy->srcShape = copy->srcPitch = copy->dstShape = copy->dstPitch = {1, 4, 4, 2};
    return copy;
  }
  // Puts the buffer `id` in this kind of memory.
  void Place(Id id, MemoryObject::Level level) {
    memory.SetMemoryObject(id, {level, /*size=*/32, /*size2=*/32, {}, {}});
  }

  const NetworkInfo network;
  const KIPURuntimeConfig config;
  MemCtrl memory{network, config};
  std::vector<std::unique_ptr<TileOp>> ops;
  std::deque<TileJob> jobs;
};

// A preload should bring a tensor to the chip, so it is needless if its target lies in DRAM. Here,
// this holds for the copies to kSecond and kThird. They are removed, and the tile operations that
// read them read kTensor instead.
TEST_F(NeedlessCopiesTest, ReadersOfACopyReadTheOriginal) {
  Place(kSecond, MemoryObject::kDram);
  Place(kThird, MemoryObject::kDram);
  KernelOp* writer = AddKernel(kInput, kTensor, {});
  DmaCopyOp* copy = AddCopy(kTensor, kSecond, {writer});
  DmaCopyOp* next = AddCopy(kSecond, kThird, {copy});
  KernelOp* kernel = AddKernel(kThird, kResult, {next, copy});
  // This copy stays, because it isn't a preload: it writes an output of the graph.
  DmaCopyOp* store = AddCopy(kSecond, kResult, {copy});
  store->copyKind = DmaCopyOp::kStore;

  EXPECT_THAT(RemoveNeedlessCopies(ops, memory), ElementsAre(writer, kernel, store));
  EXPECT_EQ(kernel->job->inputs[0].buffer, kTensor);
  EXPECT_EQ(store->srcHandle, kTensor);
  // Instead of the removed copies, both wait for the kernel that computes kTensor.
  EXPECT_THAT(kernel->deps, ElementsAre(writer));
  EXPECT_THAT(store->deps, ElementsAre(writer));
}

TEST_F(NeedlessCopiesTest, CopiesThatChangeMemoryPitchOrShapeStay) {
  Place(kSecond, MemoryObject::kL2);
  Place(kThird, MemoryObject::kDram);
  // A copy to L2, which is on the chip.
  AddCopy(kTensor, kSecond, {});
  // Copies to DRAM. Rows have 4 columns, so a pitch of 6 leaves a gap behind each row. The first
  // copy removes such gaps, and the second one adds them.
  AddCopy(kTensor, kThird, {})->srcPitch = {1, 4, 6, 2};
  AddCopy(kTensor, kThird, {})->dstPitch = {1, 4, 6, 2};
  // A copy whose target has only 2 of the 4 rows.
  AddCopy(kTensor, kThird, {})->dstShape = {1, 2, 4, 2};
  EXPECT_EQ(RemoveNeedlessCopies(ops, memory).size(), 4);
}

}  // namespace
}  // namespace quiren::kipu
