#!/usr/bin/env bash
# A silent install of a package, and an update of it, against `cp -r` of the same files into an empty
# folder and over the old copy. Times are the best of seven, by the clock.
#   bench/setup.sh [MEGABYTES]    100
set -euo pipefail
megabytes=${1:-100}
bin=$(cd "$(dirname "$0")/.." && pwd)/build/bin
setup=$bin/DORWIN32.EXE
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"
export MACHINE_ROOT=$work/machine

few=(NqWin32.dll Duvokey.sys NQU32.EXE ZoVaV32.exe RaVeDiv.exe)
many=("${few[@]}" NqWin.dll NQDOS.EXE ZOVDEC32.EXE ZOVENC32.EXE NQU.EXE NQSVNW.NLM Duvokey2.sys)
for code in DE FR NL SA DK GR IT HU JP BR ES SE; do
  many+=({NQWIN16,NQWIN32,ZoVaV32,RaVeDiv}.L$code)
done

# package FOLDER MINOR NAME...: random bytes of the version 3.MINOR. Language modules and their
# programs begin as PE files; the others have a version record at their very end.
package() {
  local folder=$1 minor=$2
  shift 2
  rm -rf "$folder" && mkdir "$folder"
  printf '[General]\nSourcePath=Z:%s\n[Files]\n' "$work/$folder" >"$folder/SETUP.INI"
  for name; do
    if [[ $name =~ ^(NqWin|NQWIN|ZoVaV|RaVeDiv) ]]; then
      printf '[Version]\nFileVersion=3.%s\nDuvoLangVersion=3.00\nOriginalFilename=%s\n' "$minor" "$name" >module.ini
      "$bin/duvomodule" module.ini "$folder/$name"
    fi
    head -c $((megabytes * 1000000 / $#)) /dev/urandom >>"$folder/$name"
    printf "\\xF0\\0duvo\\x0F\\0\\1\\0\\1\\0\\1\\0\\3\\0\\$minor\\0\\0\\0\\xF4\\1" >>"$folder/$name"
    echo "$name=1,$name" >>"$folder/SETUP.INI"
  done
}

# best PREPARATION COMMAND: microseconds.
best() {
  for _ in 1 2 3 4 5 6 7; do
    rm -rf machine copy
    eval "$1"
    local start=${EPOCHREALTIME//[.,]/}
    eval "$2"
    echo $((${EPOCHREALTIME//[.,]/} - start))
  done | sort -n | sed -n 1p
}

line() { awk -v n="$1" -v s="$2" -v c="$3" 'BEGIN { printf "%-20s %9.1f %9.1f %7.2f\n", n, s / 1000, c / 1000, s / c }'; }

measure() {
  package old 1 "$@"
  package new 2 "$@"
  line "install, $# files" "$(best : '"$setup" old/SETUP.INI')" "$(best : 'cp -r old copy')"
  line "update, $# files" "$(best '"$setup" old/SETUP.INI' '"$setup" new/SETUP.INI')" \
    "$(best 'cp -r old copy' 'cp -rT new copy')"
}

printf '%-20s %9s %9s %7s\n' "$megabytes MB" "setup, ms" "cp, ms" ratio
measure "${few[@]}"
measure "${many[@]}"
