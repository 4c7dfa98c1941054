// An intrusive doubly linked list: the links are fields of the members, so linking and unlinking
// never allocate.
#pragma once

namespace kerjet {

template <typename T>
struct ListLinks {
  T* previous = nullptr;
  T* next = nullptr;
};

// The list doesn't own its members. `kLinks` names the member of T that holds the links.
template <typename T, ListLinks<T> T::*kLinks>
class LinkedList {
 public:
  // The iterator has already read the next link, so the loop's body may remove the current member
  // (no other).
  class Iterator {
   public:
    explicit Iterator(T* item) : item_(item), next_(item ? Next(item) : nullptr) {}
    T& operator*() const { return *item_; }
    void operator++() { *this = Iterator(next_); }
    bool operator!=(const Iterator& other) const { return item_ != other.item_; }

   private:
    T* item_;
    T* next_;
  };
  Iterator begin() const { return Iterator(head_); }
  Iterator end() const { return Iterator(nullptr); }

  T* Head() const { return head_; }
  T* Tail() const { return tail_; }
  static T* Next(const T* item) { return (item->*kLinks).next; }
  static T* Previous(const T* item) { return (item->*kLinks).previous; }

  void PushFront(T* item) {
    item->*kLinks = {nullptr, head_};
    (head_ ? (head_->*kLinks).previous : tail_) = item;
    head_ = item;
  }

  void Remove(T* item) {
    const auto [previous, next] = item->*kLinks;
    (previous ? (previous->*kLinks).next : head_) = next;
    (next ? (next->*kLinks).previous : tail_) = previous;
  }

 private:
  T* head_ = nullptr;
  T* tail_ = nullptr;
};

}  // namespace kerjet
