#pragma once

#include <mutex>
#include <unordered_map>

namespace quiren::zuna {

// Remembers the latest answers to expensive questions, for several threads. Two threads that ask
// the same new question at once both compute its answer.
template <typename Question, typename Answer, typename Hash = std::hash<Question>>
class AnswerCache {
 public:
  // Returns the answer to `question`. Calls find() to compute the answer if it isn't known.
  template <typename F>
  Answer Get(const Question& question, F&& find) {
    {
      const std::lock_guard lock(mutex_);
      for (Answers* answers : {&recent_, &old_}) {
        const auto known = answers->find(question);
        if (known != answers->end()) return known->second;
      }
    }
    Answer answer = find();
    // When the newer half of the cache is full, the older half is dropped.
    const std::lock_guard lock(mutex_);
    if (recent_.size() >= kCapacity / 2) {
      old_ = std::move(recent_);
      recent_.clear();
    }
    recent_.emplace(question, answer);
    return answer;
  }

 private:
  static constexpr size_t kCapacity = 1024;
  using Answers = std::unordered_map<Question, Answer, Hash>;

  std::mutex mutex_;
  Answers recent_, old_;
};

}  // namespace quiren::zuna
