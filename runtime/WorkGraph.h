#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace quiren {

// Tells which results of a graph must wait for which others, and so which can run at the same time.
// A work is the run of one result, and has the result's position in the graph as its number.
class WorkGraph {
 public:
  static constexpr size_t kMaxWorks = 32766;

  // Work `to` reads what work `from` writes, so it has to wait for it.
  struct Link {
    uint32_t from;
    uint32_t to;
  };
  struct Work {
    std::vector<uint16_t> successors;  // the works that wait for this one, ascending
    int32_t pending = 0;               // how many works this one waits for
    // Whether no other work can run at the same time, so that this one needs no thread of its own.
    bool isInline = true;
  };

  WorkGraph() = default;
  // Creates a graph of `works` works. Since a graph lists its results in the order in which they
  // run, each link must lead to a later work. Returns std::nullopt if one doesn't, or if there are
  // more than kMaxWorks works.
  static std::optional<WorkGraph> Build(size_t works, std::span<const Link> links);

  const std::vector<Work>& GetWorks() const { return works_; }
  // Whether some works can run at the same time.
  bool HasParallelWorks() const { return hasParallelWorks_; }

 private:
  // Sets `isInline` of all works.
  void MarkParallelWorks();

  std::vector<Work> works_;
  bool hasParallelWorks_ = false;
};

}  // namespace quiren
