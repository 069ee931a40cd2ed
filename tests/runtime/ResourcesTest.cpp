#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <new>

#include "tests/runtime/RuntimeFixture.h"

// How much memory and how many threads an inference takes from the system, and what happens when it
// gets none. The library calls the operator new and the pthread_create that are defined here, which
// count the calls and can refuse them.

namespace {

std::atomic<int> allocations, threads;
std::atomic<bool> noThreads;          // whether pthread_create fails
std::atomic<bool> noMemoryOnThreads;  // whether operator new fails on all but the main thread
const pthread_t mainThread = pthread_self();

}  // namespace

[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
  ++allocations;
  if (noMemoryOnThreads && !pthread_equal(pthread_self(), mainThread)) return nullptr;
  return std::malloc(size > 0 ? size : 1);
}
[[gnu::noinline]] void* operator new(size_t size) {
  if (void* memory = operator new(size, std::nothrow)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes,
                              void* (*start)(void*), void* argument) noexcept {
  ++threads;
  if (noThreads) return EAGAIN;
  static const auto create =
      reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
  return create(thread, attributes, start, argument);
}

namespace quiren::test {
namespace {

class ResourcesTest : public RuntimeTest {
 protected:
  // Loads a network of four compiled results. The first one copies the input to two tensors. The
  // second and the third copy one of these each, and can run at the same time. The last one adds
  // the two copies.
  void LoadDiamond(const char* option) {
    TestNetwork network;
    network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{Transit(0)}, {Transit(1)}});
    network.Add(TargetId::GPU, {{Transit(0)}}, {{Transit(2)}});
    network.Add(TargetId::NEON, {{Transit(1)}}, {{Transit(3)}});
    network.Add(TargetId::QVM, {{Transit(2)}, {Transit(3)}}, {{0}});
    Load(network, {option});
  }
  // Runs an inference, and expects that it succeeds and that its output is twice the input.
  void RunOnce() {
    ASSERT_TRUE(BindInput(0, input_) && BindOutput(0, output_) && runtime->Inference());
    EXPECT_EQ(output_, expected_);
  }

  const Vector input_ = {1, 2, 3, 4}, expected_ = {2, 4, 6, 8};
  Vector output_ = Vector(4);
};

TEST_F(ResourcesTest, OnlyTheFirstInferenceAllocatesMemoryOrStartsThreads) {
  for (const char* mode : {"--parallel", "--no-parallel"}) {
    threads = 0;
    LoadDiamond(mode);
    RunOnce();
    // GPU and NEON have a thread each, since their compiled results can run at the same time.
    EXPECT_EQ(threads, mode == std::string("--parallel") ? 2 : 0);
    allocations = threads = 0;
    for (int i = 0; i < 100; ++i) RunOnce();
    EXPECT_EQ(threads, 0);
    EXPECT_EQ(allocations, 0) << mode;
  }
}

// The network has two chains of two compiled results each. The chains can run at the same time, on
// a worker thread each. These threads get no memory during the inference, because operator new
// fails there. The inference must succeed all the same, which RunOnce checks.
TEST_F(ResourcesTest, WorkerThreadsNeedNoNewMemory) {
  TestNetwork network;
  network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{Transit(0)}, {Transit(1)}});
  network.Add(TargetId::GPU, {{Transit(0)}}, {{Transit(2)}});
  network.Add(TargetId::NEON, {{Transit(1)}}, {{Transit(3)}});
  network.Add(TargetId::GPU, {{Transit(2)}}, {{Transit(4)}});
  network.Add(TargetId::NEON, {{Transit(3)}}, {{Transit(5)}});
  network.Add(TargetId::QVM, {{Transit(4)}, {Transit(5)}}, {{0}});
  Load(network, {"--parallel"});
  noMemoryOnThreads = true;
  RunOnce();
  noMemoryOnThreads = false;
}

// The runtime tries to start threads when it loads the network, and again in each inference as long
// as it has none. Each time that this fails, it logs a warning.
TEST_F(ResourcesTest, ResultsRunInSequenceIfNoThreadCanBeStarted) {
  noThreads = true;
  LoadDiamond("--parallel");
  RunOnce();
  noThreads = false;
  const auto log = host::TakeLogTexts();
  ASSERT_EQ(log.size(), 2u);
  EXPECT_THAT(log, testing::Each(testing::StartsWith("WARNING: ")));

  // Now threads can be started again.
  RunOnce();
  EXPECT_TRUE(host::TakeLogTexts().empty());
}

}  // namespace
}  // namespace quiren::test
