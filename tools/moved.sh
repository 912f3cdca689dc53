#!/bin/sh
# moved.sh PRESET - CMake keeps the project's place. Where it was moved or copied, its build is configured anew; what was
# built, and what players have, stays.
set -eu
cd "$(dirname "$0")/.."
folder=build/$1
previous=$(sed -n 's/^CMAKE_CACHEFILE_DIR:INTERNAL=//p' "$folder/CMakeCache.txt" 2>/dev/null || true)
[ "$previous" -ef "$folder" ] || # also by a link
    rm -f "$folder/CMakeCache.txt" "$folder/build.ninja"
