#include <gmock/gmock.h>

#include <deque>

#include "proprietary/backends/kipu/NeedlessCopies.h"
#include "proprietary/backends/kipu/tiles/TileJobs.h"

namespace quiren::kipu {
namespace {

using testing::ElementsAre;

constexpr Id kTensor = 1, kSecond = 2, kThird = 3, kResult = 4;

class NeedlessCopiesTest : public testing::Test {
 protected:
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
  DmaCopyOp* AddCopy(Id from, Id to, TileOps deps) {
    DmaCopyOp* copy = Add<DmaCopyOp>(std::move(deps));
    copy->copyKind = DmaCopyOp::kPreload;
    copy->srcHandle = from;
    copy->dstHandle = to;
    copy->srcShape = copy->srcPitch = copy->dstShape = copy->dstPitch = {1, 4, 4, 2};
    return copy;
  }
  void Place(Id id, MemoryObject::Level level) {
    memory.SetMemoryObject(id, {level, 32, 32, {}, {}});
  }

  const NetworkInfo network;
  const KIPURuntimeConfig config;
  MemCtrl memory{network, config};
  std::vector<std::unique_ptr<TileOp>> ops;
  std::deque<TileJob> jobs;
};

TEST_F(NeedlessCopiesTest, ReadersOfACopyReadTheOriginal) {
  Place(kSecond, MemoryObject::kDram);
  Place(kThird, MemoryObject::kDram);
  KernelOp* writer = AddKernel(9, kTensor, {});
  DmaCopyOp* copy = AddCopy(kTensor, kSecond, {writer});
  DmaCopyOp* next = AddCopy(kSecond, kThird, {copy});
  KernelOp* kernel = AddKernel(kThird, kResult, {next, copy});
  DmaCopyOp* store = AddCopy(kSecond, kResult, {copy});
  store->copyKind = DmaCopyOp::kStore;
  EXPECT_THAT(RemoveNeedlessCopies(ops, memory), ElementsAre(writer, kernel, store));
  EXPECT_EQ(kernel->job->inputs[0].buffer, kTensor);
  EXPECT_EQ(store->srcHandle, kTensor);
  EXPECT_THAT(kernel->deps, ElementsAre(writer));
  EXPECT_THAT(store->deps, ElementsAre(writer));
}

TEST_F(NeedlessCopiesTest, CopiesThatChangeMemoryOrPitchStay) {
  Place(kSecond, MemoryObject::kL2);
  Place(kThird, MemoryObject::kDram);
  AddCopy(kTensor, kSecond, {});                          // nearer to the kernels
  AddCopy(kTensor, kThird, {})->srcPitch = {1, 4, 6, 2};  // without the gaps
  AddCopy(kTensor, kThird, {})->dstPitch = {1, 4, 6, 2};  // with gaps
  AddCopy(kTensor, kThird, {})->dstShape = {1, 2, 4, 2};  // a part
  EXPECT_EQ(RemoveNeedlessCopies(ops, memory).size(), 4);
}

}  // namespace
}  // namespace quiren::kipu
