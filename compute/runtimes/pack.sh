#!/bin/sh
# Packs the file system of `deno` apps into the archive from which the application installs the runtime of edge
# functions, and tells the application which one it may take. The same content gives the same bytes.
#
#   compute/runtimes/pack.sh FOLDER/deno FILE.tar FILE.json
set -eu
# Other trees link to the same files, by which these change for tar.
files=$(mktemp -d "$2.XXXXXX")
trap 'rm -rf "$files"' EXIT
cp -r "$1/." "$files"
tar --format=ustar --sort=name --mtime=@0 --owner=0 --group=0 --numeric-owner --mode=0700 -cf "$2.part" -C "$files" .
mv "$2.part" "$2"
version=$(node -p 'Object.values(require(process.argv[1]).dependencies)[0]' "$(cd "$(dirname "$0")" && pwd)/deno/package.json")
cat >"$3" <<END
{"size":$(stat -c %s "$2"),"sha256":"$(sha256sum "$2" | cut -d' ' -f1)","source":"$(basename "$2")","processor":"$(uname -m)","version":"$version"}
END
