#!/bin/sh
# Lists source files that are not formatted according to .clang-format. --mend formats them.
set -eu
cd "$(dirname "$0")/.."
files() { find src tests benchmarks tools sandbox -name '*.h' -o -name '*.cpp' 2>/dev/null; }
[ "${1:-}" = --mend ] && { files | xargs -P 8 -n 40 clang-format-19 -i; exit 0; }
bad=$(files | xargs -P 8 -n 40 clang-format-19 --dry-run -Werror 2>&1 | sed -n 's/^\([^: ]*\):[0-9]*:[0-9]*: error.*/\1/p' | sort -u)
[ -z "$bad" ] && exit 0
echo "$bad"
echo "These files are not formatted. To format them: tools/format.sh --mend"
exit 1
