/*
 * Turns a system error into an exception whose message suits the cause. The tables replace the
 * caller's general message by a more exact one where they know the error, and a context with the
 * path is added where the message isn't among those that name the file. RaiseFileError is the
 * short way to throw the result.
 */
#include "exceptions.h"

#include <algorithm>

#include "paths.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;
using enum SystemError;

// An error may stand in one of the two tables, not in both, as the second would win. An error in
// neither, such as None or InvalidData, keeps the caller's message.
constexpr std::pair<SystemError, int> kFileMessages[] = {{FileNotFound, kFileNotFound},
                                                         {PathNotFound, kFolderNotFound},
                                                         {TooManyOpenFiles, kTooManyFiles},
                                                         {AccessDenied, kAccessDenied},
                                                         {OutOfMemory, kOutOfMemory},
                                                         {InUse, kFileLocked},
                                                         {Locked, kFileLocked},
                                                         {FileReadOnly, kCannotWrite},
                                                         {AlreadyExists, kFileExists}};

// The messages for these errors name the drive instead of the file.
constexpr std::pair<SystemError, int> kDiskMessages[] = {
    {InvalidDrive, kInvalidDrive},     {UnknownUnit, kInvalidDrive},
    {GeneralFailure, kInvalidDrive},   {WriteProtected, kDiskWriteProtected},
    {NotReady, kDiskNotReady},         {BadChecksum, kCannotRead},
    {ReadFault, kCannotRead},          {SeekFailed, kDiskSeekFailed},
    {SectorNotFound, kDiskSeekFailed}, {UnknownFormat, kDiskFormatInvalid},
    {WriteFault, kCannotWrite},        {WrongDisk, kDiskChanged}};

constexpr int kMessagesThatNameTheFile[] = {kFileNotFound, kFolderNotFound, kCannotOpen,
                                            kCannotCreate, kCannotClose,    kCannotDeleteForUpdate,
                                            kCannotRead,   kCannotWrite,    kAccessDenied,
                                            kFileLocked,   kFileExists};

}  // namespace

// The base class is initialised before the members, so DisplayForm still sees the path that is
// then moved into the member. From there on the body must use path.
CBsrFileException::CBsrFileException(std::string filePath, int messageNumber, SystemError error)
    : CBsrException(messageNumber, DisplayForm(filePath, 0, kRelativeForm)),
      systemError(error),
      path(std::move(filePath)) {
  for (const auto& [known, number] : kFileMessages)
    if (known == error) code = number;
  for (const auto& [known, number] : kDiskMessages) {
    if (known != error) continue;
    code = number;
    // Replaces the file by its drive: NotReady for "D:\a.txt" reports drive D.
    arguments[0] = PathPart(path, kDrive);
  }
  // Tests the final code, after both tables had their say, and not the number that the caller
  // passed.
  if (std::ranges::count(kMessagesThatNameTheFile, code) == 0)
    context = FormatArgs(GetText(kFileContext),
                         std::array{DisplayForm(path, 0, kRelativeForm | kUnquotedForm)});
}

void RaiseFileError(const std::string& path, int messageNumber, SystemError error) {
  throw CBsrFileException(path, messageNumber, error);
}

}  // namespace dorwin
