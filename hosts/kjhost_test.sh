#!/usr/bin/env bash
# kjhost glyphs, outline and draw: their failures, and their answers beside fontTools' for installed
# fonts. The argument is the build folder.
set -euo pipefail
kjhost=$1/bin/kjhost
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
export XDG_CACHE_HOME=$work
dejavu=/usr/share/fonts/truetype/dejavu

refused() {
  local status=0
  "$kjhost" --folder $dejavu "$@" >/dev/null 2>"$work/error" || status=$?
  [[ $status == 1 && $(<"$work/error") == "kjhost: "* ]] || {
    echo "Not refused as it should be: $*" >&2
    exit 1
  }
}
refused glyphs DejaVuSans $'\xC3('
refused glyphs DejaVuSans $'\xED\xA0\x80'
refused glyphs DejaVuSans A --feature toolong
refused glyphs DejaVuSans A --script
refused download Missing -o "$work/a.ps"
refused outline DejaVuSans 36x
refused outline DejaVuSans 70000
refused draw DejaVuSans 0 A -o "$work/a.png"
refused draw DejaVuSans nan A -o "$work/a.png"
refused draw DejaVuSans 9000 WWWW -o "$work/a.png"
refused draw DejaVuSans 12 A -o "$work/no/a.png"

"$kjhost" --folder $dejavu draw DejaVuSans 20 AV -o "$work/a.png"
size=$(od -An -tu4 --endian=big -j16 -N8 "$work/a.png" | xargs)
[[ $size == "68 60" ]] || { echo "The picture measures $size." >&2 && exit 1; }

# A font isn't overwritten by its own picture, nor by its PostScript, under whatever name.
mkdir "$work/fonts"
cp $dejavu/DejaVuSans.ttf "$work/fonts/"
ln -s fonts/DejaVuSans.ttf "$work/picture.png"
for verb in 'draw DejaVuSans 20 A' 'print DejaVuSans 20 A' 'download DejaVuSans'; do
  for output in fonts/DejaVuSans.ttf picture.png; do
    if "$kjhost" --folder "$work/fonts" $verb -o "$work/$output" 2>"$work/error"; then
      echo "Overwrites the font: $verb -o $output" >&2 && exit 1
    fi
  done
done
cmp $dejavu/DejaVuSans.ttf "$work/fonts/DejaVuSans.ttf"

# A link or a pipe is written through, not replaced.
ln -s linked.png "$work/link"
"$kjhost" --folder $dejavu draw DejaVuSans 20 AV -o "$work/link"
cmp "$work/a.png" "$work/linked.png"
"$kjhost" --folder $dejavu draw DejaVuSans 20 AV -o /proc/self/fd/1 | cmp - "$work/a.png"

# A damaged glyph fails alone, and is named.
mkdir "$work/damaged"
LC_ALL=C sed 's/\xF9\x50\x04/\x0C\x0C\x0C/' "$1/tests/fonts/bare.cff" >"$work/damaged/bare.cff"
damaged() { "$kjhost" --folder "$work/damaged" draw TestBare 20 "$1" -o "$work/$1.png"; }
damaged AA
[[ $(damaged AVA 2>&1 || echo "status $?") == *"can't draw glyph 3 of TestBare"$'\nstatus 1' ]]
cmp "$work/AA.png" "$work/AVA.png"

"$kjhost" --folder $dejavu glyphs Missing A >/dev/null 2>"$work/error"
[[ $(<"$work/error") == "kjhost: Missing not found, using DejaVuSerif" ]]

# A missing font is replaced by one that has the letters of the text; otherwise the missing ones are named.
cp /usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf "$work/fonts/"
"$kjhost" --folder "$work/fonts" draw Helvetica 20 "Tiếng Việt" -o "$work/a.png" 2>"$work/error"
[[ $(<"$work/error") == "kjhost: Helvetica not found, using DejaVuSans" ]]
"$kjhost" --folder "$work/fonts" print Helvetica 20 "A語語" -o "$work/a.ps" 2>"$work/error"
[[ $(<"$work/error") == *"NimbusSans-Regular"*" has no glyph for 語" ]]
"$kjhost" --folder /usr/share/fonts/opentype/noto glyphs STSong-Light 你好 >/dev/null 2>"$work/error"
[[ $(<"$work/error") == "kjhost: STSong-Light not found, using NotoSerifCJKsc-Regular" ]]

[[ $("$kjhost" --help) == "usage: kjhost"*"glyphs FONT TEXT"*"--tt-download"* ]]

# A ligature makes one glyph of two, and kerning draws the V nearer.
shaped() { "$kjhost" --folder $dejavu glyphs DejaVuSans "$@" --script latn; }
[[ $(shaped fi | wc -l) == 2 && $(shaped fi --feature liga | wc -l) == 1 ]]
[[ $(shaped AV) == *"57|684."* && $(shaped AV --feature kern) == *"57|620."* ]]

# The list is long enough for a purge on the way.
"$kjhost" --folder /usr/share/fonts/opentype/urw-base35 list >"$work/list"
[[ $(grep -c '|[1-9][0-9]*$' "$work/list") == 35 ]]

"$(dirname "$0")/kjhost/compare_with_fonttools.py" "$kjhost" $dejavu/DejaVuSerif.ttf \
  /usr/share/fonts/opentype/urw-base35/P052-Italic.otf
