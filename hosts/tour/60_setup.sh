#!/usr/bin/env bash
# A small package is installed without a window into a machine folder, updated, and removed.
set -euo pipefail
folder=$(realpath "$1")/setup
package=$folder/package
export MACHINE_ROOT=$folder/machine
rm -rf "$folder"
mkdir -p "$package"
id='{5E7C0DE0-0000-4000-8000-000000000001}'
log="$MACHINE_ROOT/C/Program Files/DUVOKEY/Setup/SETUP.LOG"

show() { printf '\n%s\n' "$1"; }
files() { (cd "$MACHINE_ROOT" && find C -type f | sort | sed 's/^/  /'); }

# program NAME MINOR: a file with the version record 3.MINOR.
program() {
  printf "$1\\xF0\\0duvo\\x0F\\0\\1\\0\\x09\\0\\x1B\\0\\3\\0\\x$(printf %02x "$2")\\0\\0\\0\\xF4\\1" >"$package/$1"
}

for name in NqWin32.dll Duvokey.sys ZoVaV32.exe RaVeDiv.exe; do program $name 10; done
cat >"$package/SETUP.INI" <<INI
[General]
AppId=$id
AppName=Tour
SourcePath=Z:$package
[Tools]
Shortcuts=1
ZoVaV32Service=1
[Files]
NqWin32.dll=1,NqWin32.dll
Duvokey.sys=1,Duvokey.sys
ZoVaV32.exe=1,ZoVaV32.exe
RaVeDiv.exe=1,RaVeDiv.exe
INI

show "The package is installed into $MACHINE_ROOT. Its log:"
DORWIN32.EXE "$package/SETUP.INI"
tr -d '\r' <"$log" | sed '/^$/d; s/^/  /'
show "The machine's files:"
files

show "An update brings a newer runtime and an older monitor, which is kept out:"
program NqWin32.dll 11
program RaVeDiv.exe 9
DORWIN32.EXE "$package/SETUP.INI"
tr -d '\r' <"$log" | sed -n '/^Existing/,/^User/s/^/  /p'
cmp "$package/NqWin32.dll" "$MACHINE_ROOT/C/WINDOWS/SYSTEM32/NqWin32.dll"

show "The installed setup removes the package. Left is its temporary copy, until the next start:"
"$MACHINE_ROOT/C/Program Files/DUVOKEY/Setup/DORWIN32.EXE" "/RS:$id"
files
