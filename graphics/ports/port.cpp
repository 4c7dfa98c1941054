#include "port.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

#include "zev_client.h"

namespace olm {

BasePort::BasePort(PortType type, CallbackDataDestructor* destructor)
    : OLMObject(ObjectClass::Port), type_(type), destructor_(destructor) {}

BasePort::~BasePort() {
  if (destructor_) destructor_(callbackData);
}

void BasePort::RecordError(const CZEVError& error) {
  // "Stop, but there is nothing to tell" leaves no trace.
  if (const auto* errors = zev::GetInterfaceProcs<_t_ZEVErrorInterface>();
      errors && error.Error() && errors->GetID(error.Error()) == ZEVErrorSilent) {
    const auto* strings = zev::GetInterfaceProcs<_t_ZEVStringInterface>();
    const char* component = strings->GetCString(errors->GetComponent(error.Error()));
    if (component && std::strcmp(component, "HVN") == 0) return;
  }
  error_ = error;
}

// ---- Plates ----

void BasePort::DefineSpotColorPlate(Ref<ColorSpace> space) {
  constexpr size_t kMostPlates = 60;
  if (space->GetFamily() < ColorFamily::Separation) return SetProcessColorSpace(std::move(space));
  if (space->GetFamily() > ColorFamily::Separation) throw OLMInternalException();
  if (space->ColorantNames().empty()) return;
  const String& name = space->ColorantNames()[0];
  if (name == "All" || name == "None" || plates_.size() >= kMostPlates) return;
  for (const Ref<ColorSpace>& plate : plates_)
    if (plate->ColorantNames()[0] == name) return;
  plates_.push_back(space->WithAlpha(false));
}

void BasePort::DefineSpotColorPlatesFrom(const BasePort& other) {
  for (const Ref<ColorSpace>& plate : other.plates_) DefineSpotColorPlate(plate);
}

void BasePort::SetProcessColorSpace(Ref<ColorSpace> space) { processSpace_ = std::move(space); }

namespace {

bool HasColorant(const ColorSpace& space, const char* colorant) {
  return std::ranges::count(space.ColorantNames(), colorant) > 0;
}

}  // namespace

bool BasePort::IsSpotColorPlate(const char* colorant, bool) const {
  constexpr uint32_t kAllIsNoPlate = 0x800;
  if (!colorant) return false;
  if (std::strcmp(colorant, "All") == 0) return !(GetPortOptions() & kAllIsNoPlate);
  if (std::strcmp(colorant, "None") == 0) return true;
  return std::ranges::any_of(
      plates_, [&](const Ref<ColorSpace>& plate) { return HasColorant(*plate, colorant); });
}

bool BasePort::IsColorantPlate(const char* colorant, bool isSpot) const {
  if (colorant && processSpace_ && processSpace_->GetFamily() == ColorFamily::CMYK &&
      HasColorant(*processSpace_, colorant))
    return true;
  return IsSpotColorPlate(colorant, isSpot);
}

Ref<ColorSpace> BasePort::GetColorantColorSpace(const char* colorant) const {
  if (processSpace_) {
    const std::span<const String> names = processSpace_->ColorantNames();
    const auto found = std::ranges::find(names, colorant);
    if (found != names.end())
      return ColorSpace::NewSeparation3(processSpace_, static_cast<int>(found - names.begin()),
                                        false);
  }
  for (const Ref<ColorSpace>& plate : plates_)
    if (HasColorant(*plate, colorant)) return plate;
  throw OLMInternalException();
}

bool BasePort::IsSpotColorCs(const ColorSpace& space) const {
  if (space.GetFamily() == ColorFamily::DeviceN) throw OLMInternalException();
  if (space.GetFamily() != ColorFamily::Separation) return false;
  const std::span<const String> names = space.ColorantNames();
  return IsSpotColorPlate(names.empty() ? nullptr : names[0].c_str(), space.IsSpotColor());
}

// ---- Composed of the others ----

void BasePort::Rect(float x0, float y0, float x1, float y1) {
  MoveTo(x0, y0);
  LineTo(x1, y0);
  LineTo(x1, y1);
  LineTo(x0, y1);
  ClosePath();
}

void BasePort::Rotate(float degrees) {
  const double angle = degrees * (std::numbers::pi / 180);
  const float cosine = static_cast<float>(std::cos(angle));
  const float sine = static_cast<float>(std::sin(angle));
  Concat({cosine, sine, -sine, cosine, 0, 0});
}

// Images and text are painted by servers that this library doesn't have yet.
void BasePort::Image(Ref<ImageObj>, const FloatMatrix&, uint32_t) {
  throw HVNException("images can't be painted yet");
}
void BasePort::ShowFloat(const OLMFloatTextRun*, const FloatMatrix&, uint32_t) {
  throw HVNException("text can't be shown yet");
}

}  // namespace olm
