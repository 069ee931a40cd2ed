#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace quiren {

// Which results of a graph wait for which others.
class WorkGraph {
 public:
  static constexpr size_t kMaxWorks = 32766;

  struct Link {
    uint32_t from;
    uint32_t to;
  };
  struct Work {
    std::vector<uint16_t> successors;
    int32_t pending = 0;  // how many works it waits for
    // Nothing can run beside it.
    bool isInline = true;
  };

  WorkGraph() = default;
  // Results run in the order in which a graph lists them. Nothing when a link leads elsewhere than
  // to a later one, or when there are too many.
  static std::optional<WorkGraph> Build(size_t works, std::span<const Link> links);

  const std::vector<Work>& GetWorks() const { return works_; }
  // Whether some works can run side by side.
  bool HasParallelWorks() const { return hasParallelWorks_; }

 private:
  void MarkParallelWorks();

  std::vector<Work> works_;
  bool hasParallelWorks_ = false;
};

}  // namespace quiren
