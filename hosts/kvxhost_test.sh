#!/usr/bin/env bash
# Keys the picture of the tour, and checks that kvxhost says what is wrong when something is.
#   kvxhost_test.sh BUILD-FOLDER
set -euo pipefail
export PATH=$1/bin:$PATH
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
"$1/tour/20_keying" "$folder" >/dev/null
cd "$folder"

failed=0
# complains TEXT ARGUMENTS...: kvxhost fails on the arguments, and says TEXT.
complains() {
  local expected=$1 said
  shift
  if said=$(kvxhost "$@" 2>&1) || [[ $said != *"$expected"* ]]; then
    printf 'kvxhost %s\n  should say: %s\n  said:       %s\n' "$*" "$expected" "$said"
    failed=1
  fi
}

shot=keying_shot.png
kvxhost -o small --set CurrBuff=3 "$shot" >/dev/null
printf 'GIF89a, really' >gif.png
printf 'setHue 1\n\nsetFoo 3\nsetHue 2\n' >wrong.settings
complains 'no frames given' -o new
complains '--plate needs a value' -o new "$shot" --plate
complains 'missing.png: No such file' -o new "$shot" missing.png
complains 'gif.png: not a PNG picture' -o new gif.png
complains 'would be overwritten' -o . "$shot"
complains 'would overwrite each other' -o new "$shot" "small/$shot"
# Nor may a result go there through links.
mkdir linked
ln -s "../$shot" "linked/$shot"
complains 'would be overwritten' -o linked "$shot"
ln -sf nowhere.png "linked/$shot"
ln -s nowhere.png linked/second.png
cp "$shot" second.png
complains 'would overwrite each other' -o linked "$shot" second.png
complains "there is no control 'Foo'; there are PixMax" -o new --set Foo=1 "$shot"
complains "there is no control 'hue'; there is Hue" -o new --set hue=1 "$shot"
complains 'BackingColor takes three values' -o new --set BackingColor=1 "$shot"
complains 'Hue takes one value' -o new --set Hue=1,2,3 "$shot"
complains 'is not a list of whole numbers' -o new --backing blue "$shot"
complains 'the numbers go from 0 to 255' -o new --backing 1,2,300 "$shot"
complains 'wrong.settings, line 3 is no setting: setFoo 3' -o new --settings wrong.settings "$shot"
complains "$shot is no settings file" -o new --settings "$shot" "$shot"

# A picture of 16 bits: settings saved with a shot of 8 bits, which had a clean plate, fit it too.
base64 -d >deep.png <<<iVBORw0KGgoAAAANSUhEUgAAAAgAAAAIEAIAAAAb/fWfAAAAIElEQVR42mOQk7OxOXGCeJIBv/SJE9OmRUUhk6MaiCEBm5OmGTE8rJsAAAAASUVORK5CYII=
printf 'setPixMax 255\nsetCleanPlate 1\nsetFlare 0\n' >saved.settings
kvxhost -o plain --set Flare=0 deep.png >/dev/null
kvxhost -o saved --settings saved.settings deep.png >/dev/null
cmp plain/deep.png saved/deep.png || failed=1
# A backing colour in numbers for 8 bits is almost black there. Black is the same in both.
said=$(kvxhost -o dark --backing 30,180,60 deep.png 2>&1)
[[ $said == *'give --backing 7710,46260,15420'* ]] || { echo "Of a colour for 8 bits, kvxhost says: $said" && failed=1; }
said=$(kvxhost -o dark --backing 0,0,0 deep.png 2>&1)
[[ $said != *'almost black'* ]] || { echo "Of a black backing, kvxhost says: $said" && failed=1; }

# The library leaves SIGPIPE to its host: a program whose reader has gone ends quietly.
mkfifo unread
exec 4<>unread 3>unread 4>&- # Only the writing end stays open.
code=0
env --default-signal=PIPE kvxhost --help >&3 2>said || code=$?
[[ $code == 141 && ! -s said ]] || { echo "With nobody reading, kvxhost ends with $code" && failed=1; }
exit $failed
