#!/bin/sh
# Installs the packages of the named groups of packages.txt that are missing.
set -eu
cd "$(dirname "$0")"
mkdir -p ../build
exec 9>../build/setup.lock
flock 9 # apt refuses the second of two
if ! command -v dpkg-query >/dev/null; then
    echo "This system has no Debian packages. If something is missing below, install what Debian calls:"
    for group in "$@"; do awk -v group="$group" '$1 == group { printf " %s", $2 }' packages.txt; done
    echo
    exit 0
fi
missing=
for group in "$@"; do
    for package in $(awk -v group="$group" '$1 == group { print $2 }' packages.txt); do
        status=$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null || true)
        [ "$status" = installed ] || missing="$missing $package"
    done
done
[ -z "$missing" ] && exit 0
echo "Installing:$missing"
# Root's password, where there is no sudo or it refuses: what root has built himself, nobody else could play.
as_root() {
    if [ "$(id -u)" = 0 ]; then
        sh -c "$1"
    elif command -v sudo >/dev/null && sudo true; then
        sudo sh -c "$1"
    else
        echo "Please type root's password for it." >&2
        su -c "$1"
    fi
}
log=$(mktemp)
# What a power cut has left half installed comes first: apt refuses all else. The system may be fetching its lists itself just
# now. A source of packages that has gone is no harm, if others have them.
if ! as_root "exec 2>&1; export DEBIAN_FRONTEND=noninteractive
    PATH=\$PATH:/usr/sbin:/sbin dpkg --force-confold --configure -a
    for second in \$(seq 600); do LC_ALL=C apt-get update -q 2>&1 | sed '/get lock/q1' && break; sleep 1; done
    apt-get install -o DPkg::Lock::Timeout=600 -q -y --no-install-recommends$missing" >"$log" 9>&-; then
    tail -n 20 "$log" >&2
    exit 1
fi
rm -f "$log"
