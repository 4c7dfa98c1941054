// Every change is applied twice: to the snapshot at once, and by Flush to what the file holds then.

#include "registry.h"

#include <fcntl.h>
#include <sys/file.h>

#include <algorithm>
#include <cctype>
#include <filesystem>

#include "file_descriptor.h"
#include "file_replacement.h"
#include "machine_root.h"
#include "registry_text.h"
#include "text_file.h"

namespace platform {
namespace {

constexpr char kFileName[] = "registry.reg";

std::string FilePath() { return MachineRoot() + '/' + kFileName; }

// A missing file reads as an empty text and so gives an empty registry without an error. `keys` is
// assigned only after the whole text has been parsed, so a failure leaves the caller's keys as
// they were.
std::error_code Load(RegistryKeys& keys, size_t& badLine) {
  std::string text;
  if (const std::error_code error = ReadTextFile(FilePath(), text)) return error;
  auto parsed = ParseRegistryText(text, badLine);
  if (!parsed) return std::make_error_code(std::errc::bad_message);
  keys = std::move(*parsed);
  return {};
}

// Expects a normal path: a leading backslash would make the first part empty. A hive alone is
// valid, since without a backslash the whole path is the first part. Control characters are
// refused because a line break would cut the key's line in the file.
bool IsValidKey(std::string_view path) {
  constexpr std::string_view kHives[] = {"HKEY_LOCAL_MACHINE", "HKEY_CURRENT_USER", "HKEY_USERS",
                                         "HKEY_CLASSES_ROOT", "HKEY_CURRENT_CONFIG"};
  const std::string_view first = path.substr(0, path.find('\\'));
  return !HasControlCharacter(path) &&
         std::ranges::any_of(kHives, [&](auto hive) { return EqualIgnoringCase(first, hive); });
}

// Deletes the unfinished files of processes that were killed. The caller holds the lock, so nobody
// is writing one.
void RemoveUnfinishedFiles() {
  // An error only ends the loop and is not reported: leftovers that can't be listed don't keep
  // Flush from saving.
  std::error_code error;
  for (std::filesystem::directory_iterator entry(MachineRoot(), error), end; !error && entry != end;
       entry.increment(error)) {
    if (IsUnfinishedReplacement(entry->path().filename().native(), kFileName))
      unlink(entry->path().c_str());
  }
}

struct KeyRange {
  RegistryKeys::const_iterator first, last;
  auto begin() const { return first; }
  auto end() const { return last; }
};

// The keys at any depth below a key. "]" is the character after the backslash.
KeyRange Descendants(const RegistryKeys& keys, const std::string& path) {
  return {keys.lower_bound(path + '\\'), keys.lower_bound(path + ']')};
}

}  // namespace

std::optional<std::string> RegistryValue::AsText() const {
  if (type != Type::Text && type != Type::ExpandableText && type != Type::TextList)
    return std::nullopt;
  // Stops at the first zero byte, so a list "a\0b\0\0" gives just "a". Without a zero byte, the
  // whole data is the text.
  return data.substr(0, data.find('\0'));
}

std::optional<uint32_t> RegistryValue::AsNumber() const {
  // The size has to be checked because a "hex(...)" list in the file can give this type any number
  // of bytes.
  if (type != Type::Number || data.size() != 4) return std::nullopt;
  uint32_t number = 0;
  // The lowest byte is stored first, so the loop runs from the last one down: 1e 01 00 00 becomes
  // 0x11E.
  for (size_t i = 4; i--;) number = number << 8 | static_cast<uint8_t>(data[i]);
  return number;
}

// Where the name stands in byName_, or would stand.
std::vector<uint32_t>::const_iterator RegistryValues::Place(std::string_view name) const {
  // values_ keeps the order in which values were added; byName_ holds indices into it, sorted by
  // name without regard to case. The projection turns an index into its name for the comparison.
  return std::ranges::lower_bound(byName_, name, LessIgnoringCase(),
                                  [this](uint32_t i) { return std::string_view(values_[i].name); });
}

const RegistryValue* RegistryValues::Find(std::string_view name) const {
  const auto place = Place(name);
  const bool found = place != byName_.end() && EqualIgnoringCase(values_[*place].name, name);
  return found ? &values_[*place] : nullptr;
}

void RegistryValues::Put(RegistryValue value) {
  const auto place = Place(value.name);
  if (place != byName_.end() && EqualIgnoringCase(values_[*place].name, value.name)) {
    // A value that is replaced keeps its old spelling and its place in the order; only type and
    // data change.
    value.name = std::move(values_[*place].name);
    values_[*place] = std::move(value);
    return;
  }
  // The size before push_back is the index that the new value is about to get.
  byName_.insert(place, static_cast<uint32_t>(values_.size()));
  values_.push_back(std::move(value));
}

void RegistryValues::Erase(std::string_view name) {
  const RegistryValue* value = Find(name);
  if (!value) return;
  const auto index = static_cast<uint32_t>(value - values_.data());
  // This must come before the value is erased: Place looks up names through the indices in
  // byName_, which no longer fit values_ afterwards.
  byName_.erase(Place(name));
  values_.erase(values_.begin() + index);
  // Indices behind the gap move down by one, as the comparison counts as 1 or 0. Erasing index 1
  // from {2, 0, 1, 3} leaves {2, 0, 3}, which becomes {1, 0, 2}.
  for (uint32_t& place : byName_) place -= place > index;
}

Registry::Registry() { readError_ = Load(keys_, badLine_); }

bool Registry::HasKey(std::string_view key) const { return keys_.contains(NormalKeyPath(key)); }

std::vector<std::string> Registry::Subkeys(std::string_view key) const {
  const std::string path = NormalKeyPath(key);
  std::vector<std::string> names;
  // Descendants come from any depth. Only a direct child has its last backslash right behind the
  // path: below "H\A", of size 3, "H\A\B" has it at 3 and gives "B", while "H\A\B\C" has it at 5.
  for (const auto& entry : Descendants(keys_, path))
    if (entry.first.rfind('\\') == path.size())
      names.push_back(entry.first.substr(path.size() + 1));
  return names;
}

std::vector<RegistryValue> Registry::Values(std::string_view key) const {
  const auto found = keys_.find(NormalKeyPath(key));
  return found == keys_.end() ? std::vector<RegistryValue>() : found->second.All();
}

// The pointer leads into the snapshot, so it must not be kept across a change or a Flush.
const RegistryValue* Registry::Find(std::string_view key, std::string_view name) const {
  const auto found = keys_.find(NormalKeyPath(key));
  return found == keys_.end() ? nullptr : found->second.Find(name);
}

std::optional<std::string> Registry::GetText(std::string_view key, std::string_view name) const {
  const RegistryValue* value = Find(key, name);
  return value ? value->AsText() : std::nullopt;
}

std::optional<uint32_t> Registry::GetNumber(std::string_view key, std::string_view name) const {
  const RegistryValue* value = Find(key, name);
  return value ? value->AsNumber() : std::nullopt;
}

bool Registry::CreateKey(std::string_view key) {
  const std::string path = NormalKeyPath(key);
  if (!IsValidKey(path)) return false;
  // A key that the snapshot already has adds no change, so Flush may have nothing to do.
  if (!keys_.contains(path)) Apply([path](RegistryKeys& keys) { AddKey(keys, path); });
  return true;
}

bool Registry::Set(std::string_view key, RegistryValue value) {
  const std::string path = NormalKeyPath(key);
  if (!IsValidKey(path) || HasControlCharacter(value.name)) return false;
  // The change runs on the snapshot now and on the file's keys later, so it hands Put a copy of
  // the value each time.
  Apply([path, kept = std::move(value)](RegistryKeys& keys) { AddKey(keys, path).Put(kept); });
  return true;
}

bool Registry::SetText(std::string_view key, std::string_view name, std::string_view text) {
  return Set(key, {std::string(name), RegistryValue::Type::Text, std::string(text)});
}

bool Registry::SetNumber(std::string_view key, std::string_view name, uint32_t number) {
  return Set(key, NumberValue(name, number));
}

bool Registry::EditText(std::string_view key, std::string_view name,
                        std::function<std::string(std::string)> edit) {
  if (HasControlCharacter(name) || !CreateKey(key)) return false;
  // `edit` runs at once on the snapshot's text and again in each Flush on the text that the file
  // holds then. It must therefore depend on its argument alone, and whatever it captures must live
  // until the change is flushed.
  Apply([path = NormalKeyPath(key), edited = std::string(name), edit](RegistryKeys& keys) {
    RegistryValues& values = AddKey(keys, path);
    const RegistryValue* old = values.Find(edited);
    // A missing value and one that isn't text both reach `edit` as "". An empty result removes the
    // value.
    std::string text = edit(old ? old->AsText().value_or("") : "");
    if (text.empty())
      values.Erase(edited);
    else
      values.Put({edited, RegistryValue::Type::Text, std::move(text)});
  });
  return true;
}

bool Registry::DeleteValue(std::string_view key, std::string_view name) {
  if (!Find(key, name)) return false;
  Apply([path = NormalKeyPath(key), doomed = std::string(name)](RegistryKeys& keys) {
    // Another process may have deleted the key before Flush. A plain find, unlike AddKey, doesn't
    // bring it back.
    if (const auto found = keys.find(path); found != keys.end()) found->second.Erase(doomed);
  });
  return true;
}

bool Registry::DeleteKey(std::string_view key) {
  if (!HasKey(key)) return false;
  Apply([path = NormalKeyPath(key)](RegistryKeys& keys) {
    const auto below = Descendants(keys, path);
    keys.erase(below.begin(), below.end());
    keys.erase(path);
  });
  return true;
}

// Reads the file again under the lock and repeats the pending changes on it, so that values which
// others saved meanwhile survive. After an error, the pending changes stay and a later call tries
// them again.
std::error_code Registry::Flush() {
  if (pending_.empty()) return {};
  if (const std::error_code error = CreateMachineRoot()) return error;
  // The lock has a file of its own because the registry's file is replaced under it.
  const FileDescriptor lock(open((MachineRoot() + "/registry.lock").c_str(),
                                 O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
  if (!lock) return {errno, std::generic_category()};
  // A signal may interrupt the wait, which then starts again.
  while (flock(lock.Get(), LOCK_EX) != 0)
    if (errno != EINTR) return {errno, std::generic_category()};
  RemoveUnfinishedFiles();

  RegistryKeys keys;
  // A damaged file ends the call here, before anything is written over it.
  if (const std::error_code error = Load(keys, badLine_)) return error;
  // Kept for comparison: changes that amount to nothing, such as setting a value to what it
  // already is, don't rewrite the file.
  const RegistryKeys stored = keys;
  for (const Change& change : pending_) change(keys);
  if (keys != stored)
    if (const auto error =
            ReplaceFile(FilePath(), FormatRegistryText(keys), FileReplacement::Devices::AreRefused))
      return error;
  // Only now that the file is written does the snapshot take over its keys, including what others
  // have saved.
  keys_ = std::move(keys);
  pending_.clear();
  readError_.clear();
  return {};
}

void Registry::Apply(Change change) {
  change(keys_);
  pending_.push_back(std::move(change));
}

}  // namespace platform
