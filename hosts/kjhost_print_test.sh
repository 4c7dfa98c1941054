#!/usr/bin/env bash
# kjhost print and download, judged by Ghostscript and fontTools. The argument is the build folder.
exec "$(dirname "$0")/kjhost/check_postscript.py" "$1/bin/kjhost" "$1/tests/fonts"
