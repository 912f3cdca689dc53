// TOPIC SOURCES OUT [OTHER...] - writes a topic's streams into the folder OUT, and what they are into OUT.list. The others
// are folders of topics that it may look into.
#include "sandbox/builder/content.h"
#include <cstdio>

int main(int count, char ** arguments) {
    if (count < 3) {
        std::fputs("usage: TOPIC SOURCES OUT [OTHER...]\n", stderr);
        return 2;
    }
    ContentBegin(arguments[1], arguments[2], {arguments + 3, arguments + count});
    ContentMake();
    ContentEnd();
}
