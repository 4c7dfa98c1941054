#include "component.h"

#include "database_error.h"

namespace krv {

TComponent::TComponent(TComponent* owner) : owner_(owner) {
  if (owner_) owner_->components_.push_back(this);
}

TComponent::~TComponent() {
  DestroyComponents();
  if (owner_) std::erase(owner_->components_, this);
}

void TComponent::DestroyComponents() {
  while (!components_.empty()) delete components_.back();
}

std::string WithName(std::string_view message, const TComponent* component) {
  std::string text;
  if (component && !component->Name().empty()) text = component->Name() + ": ";
  return text.append(message);
}

void DatabaseError(std::string_view message, const TComponent* component) {
  throw EDatabaseError(WithName(message, component));
}

}  // namespace krv
