// Common parts of all ciphers: the key derived from a password, and the chaining feedback.

#include "ciphers.h"

#include <string.h>

#include <algorithm>

#include "coding_seed.h"

namespace krv {

// Classes are compared by address. A change drops the old hash object, and InitKey makes the new
// one; a key that is already set stays until then.
void TCipher::SetKeyHashClass(const THashClass& hashClass) {
  if (keyHashClass_ == &hashClass) return;
  keyHashClass_ = &hashClass;
  keyHash_.reset();
}

void TCipher::InitKey(std::string_view password, Vector vector) {
  if (!keyHash_) keyHash_ = keyHashClass_->Create();
  keyHash_->Reset();
  keyHash_->Update(std::as_bytes(std::span(password)));
  keyHash_->Final();
  const std::span digest = keyHash_->Digest();
  Init(digest, vector);
  // Overwrite the digest, so that the hash object doesn't keep the key.
  EncryptBuffer(digest.data(), digest.data(), digest.size());
  // EncryptBuffer has moved the feedback, and the first data must start at the vector.
  ResetFeedback();
}

// A longer key is cut to MaxKeyBytes, so single DES takes the first 8 bytes of a 16-byte digest. A
// given vector must hold BlockBytes bytes. Without one, the vector is the 0xFF bytes from
// WipeState, encrypted with the new key, so WipeState and SetSchedule have to come before.
void TCipher::Init(std::span<const std::byte> key, Vector vector) {
  const Sizes sizes = GetSizes();
  WipeState();
  SetSchedule(key.first(std::min(key.size(), sizes.MaxKeyBytes)));
  if (vector != nullptr) {
    std::copy_n(vector, sizes.BlockBytes, vector_.begin());
  } else {
    EncryptBlock(vector_.data());
  }
  feedback_ = vector_;
  keyed_ = true;
}

void TCipher::ResetFeedback() {
  if (feedback_ == vector_) return;
  work_ = feedback_;
  feedback_ = vector_;
}

void TCipher::WipeState() {
  keyed_ = false;
  WipeSchedule();
  vector_.fill(std::byte{0xFF});
  feedback_ = vector_;
  explicit_bzero(&work_, sizeof work_);
}

void TCipher::RequireKey() const {
  if (keyed_) return;
  throw ECipherException(
      3, std::string(ClassName()) + " is not initialized call Init() or InitKey() before.");
}

void TCipher::EncryptBuffer(const std::byte* source, std::byte* dest, size_t size) {
  RequireKey();
  Encrypt(source, dest, size);
}

void TCipher::DecryptBuffer(const std::byte* source, std::byte* dest, size_t size) {
  RequireKey();
  Decrypt(source, dest, size);
}

void TCipher::EncryptBuffers(std::span<const CodedCopy> buffers, size_t size) {
  RequireKey();
  EncryptEach(buffers, size);
}

// Runs at both ends of a process. actDigest leaves the feedback alone, so a check can go on over
// several processes.
void TCipher::ChangeFeedback(TCodingAction action) {
  if (action == TCodingAction::actWipe) {
    FillFromSeed(TimeOfDaySeed(), std::span(feedback_).first(GetSizes().BlockBytes));
  } else if (action != TCodingAction::actDigest) {
    ResetFeedback();
  }
}

void TCipher::BeginProcess(TCodingAction action) {
  RequireKey();
  ChangeFeedback(action);
  if (Chain()) Chain()->BeginProcess(action);
}

void TCipher::EndProcess(TCodingAction action) {
  if (Chain()) Chain()->EndProcess(action);
  ChangeFeedback(action);
}

// Decoding must undo the steps of encoding in reverse order, so the chain goes first when encoding
// and last when decoding. With DES chained to Blowfish, text passes DES, then Blowfish, and comes
// back through Blowfish, then DES.
void TCipher::ProcessBlock(std::span<std::byte> buffer, TCodingAction action) {
  const bool decodes = action == TCodingAction::actDecode;
  if (Chain() && !decodes) Chain()->ProcessBlock(buffer, action);
  if (Performs(action)) {
    if (decodes) {
      DecryptBuffer(buffer.data(), buffer.data(), buffer.size());
    } else {
      EncryptBuffer(buffer.data(), buffer.data(), buffer.size());
    }
  }
  if (Chain() && decodes) Chain()->ProcessBlock(buffer, action);
}

std::unique_ptr<TCipher> TCipherClass::Create(std::string_view password,
                                              std::shared_ptr<TProtection> chain) const {
  std::unique_ptr<TCipher> cipher = Make();
  cipher->SetChain(std::move(chain));
  // An empty password leaves the cipher without a key until Init or InitKey is called.
  if (!password.empty()) cipher->InitKey(password);
  return cipher;
}

namespace {

std::vector<TCipherEntry>& Entries() {
  // Made on first use, so static initializers elsewhere can register classes, and not destroyed,
  // so the list stays usable while the program ends.
  static auto& entries = *new std::vector<TCipherEntry>{{"Rijndael", "", &TCipher_Rijndael}};
  return entries;
}

}  // namespace

bool RegisterCipherClass(const TCipherClass* cipherClass, std::string_view name,
                         std::string_view description) {
  if (cipherClass == nullptr) return false;
  if (name.find_first_not_of(' ') == name.npos) {
    // TCipher_Blowfish gives Blowfish. Without an underscore, find returns npos, npos + 1 wraps to
    // 0 and the whole name stays.
    name = cipherClass->Name.substr(cipherClass->Name.find('_') + 1);
  }
  TCipherEntry entry{std::string(name), std::string(description), cipherClass};
  // The list holds one entry per class: a second registration replaces name and description.
  const auto old = std::ranges::find(Entries(), cipherClass, &TCipherEntry::Class);
  if (old != Entries().end()) {
    *old = std::move(entry);
  } else {
    Entries().push_back(std::move(entry));
  }
  return true;
}

const std::vector<TCipherEntry>& CipherClassList() { return Entries(); }

}  // namespace krv
