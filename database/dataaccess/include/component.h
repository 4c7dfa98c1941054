// TComponent: a named object that is destroyed with its owner.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace krv {

class TComponent {
 public:
  // An owned component is made with new and ends, at the latest, with its owner. Without an owner
  // it ends like any other object.
  explicit TComponent(TComponent* owner = nullptr);
  virtual ~TComponent();
  TComponent(const TComponent&) = delete;
  TComponent& operator=(const TComponent&) = delete;

  TComponent* Owner() const { return owner_; }
  std::span<TComponent* const> Components() const { return components_; }  // the owned ones

  const std::string& Name() const { return name_; }
  virtual void SetName(std::string_view name) { name_ = name; }

 protected:
  void DestroyComponents();

 private:
  TComponent* owner_;
  std::vector<TComponent*> components_;
  std::string name_;
};

}  // namespace krv
