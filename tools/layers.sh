#!/bin/sh
# Names every #include of a later layer, and of a higher floor inside of qv. Each may include itself and those before it.
set -eu
cd "$(dirname "$0")/.."
find src -name '*.h' -o -name '*.cpp' | sort | xargs awk '
    BEGIN {
        split("host base qmix net engine qv", order)
        for (i in order) rank[order[i]] = i + 0
        # All other folders of qv, which know the game and show its people, are the third floor.
        split("const lang param pref alert/net download//ui/main", floors, "/")
        for (i in floors) {
            count = split(floors[i], folders, " ")
            for (j = 1; j <= count; ++j) floor[folders[j]] = i + 0
        }
    }
    function floor_of(folder) { return folder in floor ? floor[folder] : 3 }
    /^[ \t]*#[ \t]*include[ \t]*"/ {
        split($0, quoted, "\"")
        split(quoted[2], target, "/")
        split(FILENAME, source, "/")
        if (!(target[1] in rank)) {
            printf "%s:%d: include \"%s\" by its full path from src/\n", FILENAME, FNR, quoted[2]
            bad = 1
        } else if (rank[target[1]] > rank[source[2]]) {
            printf "%s:%d: %s may not include the later layer %s (%s)\n", FILENAME, FNR, source[2], target[1], quoted[2]
            bad = 1
        } else if (FILENAME ~ /^src\/engine\/gr\/dx9\// && quoted[2] ~ /^engine\// &&
                   quoted[2] !~ /^engine\/gr\/dx9\// && quoted[2] != "engine/gr/ddi.h") {
            printf "%s:%d: the back end knows the graphics core by engine/gr/ddi.h alone (%s)\n", FILENAME, FNR, quoted[2]
            bad = 1
        }
    }
    /^[ \t]*#[ \t]*include[ \t]*"qv\// && FILENAME ~ /^src\/qv\// {
        split($0, quoted, "\"")
        split(quoted[2], target, "/")
        split(FILENAME, source, "/")
        if (floor_of(target[2]) > floor_of(source[3])) {
            printf "%s:%d: qv/%s may not include the higher floor qv/%s\n", FILENAME, FNR, source[3], target[2]
            bad = 1
        }
    }
    /^[ \t]*#[ \t]*include[ \t]*<(unistd|fcntl|pthread|signal|poll|dlfcn|epoxy|SDL|ft2build|jpeglib|sys\/|arpa|netinet|netdb)/ {
        if (FILENAME !~ /^src\/host\//) {
            printf "%s:%d: only src/host includes the headers of the system\n", FILENAME, FNR
            bad = 1
        }
    }
    END { exit bad }'
