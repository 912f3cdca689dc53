#!/bin/sh
# Installs the packages of the named groups of packages.txt that are missing.
set -eu
cd "$(dirname "$0")"
mkdir -p ../build
exec 9>../build/setup.lock
flock 9 # apt refuses the second of two
missing=
for group in "$@"; do
    for package in $(awk -v group="$group" '$1 == group { print $2 }' packages.txt); do
        status=$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null || true)
        [ "$status" = installed ] || missing="$missing $package"
    done
done
[ -z "$missing" ] && exit 0
echo "Installing:$missing"
as_root=
if [ "$(id -u)" != 0 ]; then
    command -v sudo >/dev/null || { echo "Run as root, or install sudo, to install:$missing" >&2; exit 1; }
    as_root=sudo
fi
log=$(mktemp)
if ! { $as_root apt-get update -q && $as_root env DEBIAN_FRONTEND=noninteractive \
       apt-get install -q -y --no-install-recommends $missing; } >"$log" 2>&1 9>&-; then
    tail -n 20 "$log" >&2
    exit 1
fi
rm -f "$log"
