#!/bin/sh
# Makes the file system of an `image` app from any directory, and the command that starts it:
#
#   compute/image/build.sh DIRECTORY FOLDER COMMAND [ARGUMENT...]
#   build/kivo-wasm --compute-app NAME=image:FOLDER ...
#
# The command runs in the directory as if that were the whole machine. It listens on port 8080.
set -eu
here=$(cd "$(dirname "$0")" && pwd)
[ $# -ge 3 ] || { sed -n '2,7s/^# \{0,1\}//p' "$0" >&2; exit 2; }
directory=$1
folder=$2
shift 2
[ -d "$directory" ] || { echo "$directory is no directory" >&2; exit 1; }

node "$here/processor.mjs" "$directory" "$1"
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
install -D "$here/init" "$work/.kivo/init"
install "$(command -v busybox)" "$work/.kivo/sh"
quoted=
for word; do quoted="$quoted '$(printf %s "$word" | sed "s/'/'\\\\''/g")'"; done
echo "launch() { exec$quoted; }" >"$work/.kivo/config"
mkdir -p "$folder"
node "$here/pack.mjs" "$folder" "$directory" "$work"
echo "$folder holds the image"
