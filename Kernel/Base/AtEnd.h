#pragma once
#include <utility>

/// Does something when its scope ends, whether it is left by an error or not; only a crash inside jumps over it:
///
///   const QORAtEnd release([&] { tree.reset(); });
template <class Action>
class [[nodiscard]] QORAtEnd {
 public:
  explicit QORAtEnd(Action iAction) : _action(std::move(iAction)) {}
  QORAtEnd(const QORAtEnd&) = delete;
  ~QORAtEnd() { _action(); }

 private:
  Action _action;
};
