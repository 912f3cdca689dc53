#!/bin/sh
# moved.sh PRESET - resets the CMake configuration if the project was moved or copied, because CMake stores absolute paths. Keeps
# built files and the players' data.
set -eu
cd "$(dirname "$0")/.."
folder=build/$1
previous=$(sed -n 's/^CMAKE_CACHEFILE_DIR:INTERNAL=//p' "$folder/CMakeCache.txt" 2>/dev/null || true)
[ "$previous" -ef "$folder" ] || # also true for symbolic links
    rm -f "$folder/CMakeCache.txt" "$folder/build.ninja"
