// TOPIC SOURCES OUT - writes a topic's streams into the folder OUT, and what they are into OUT.list.
#include "sandbox/builder/content.h"
#include <cstdio>

int main(int count, char ** arguments) {
    if (count != 3) {
        std::fputs("usage: TOPIC SOURCES OUT\n", stderr);
        return 2;
    }
    ContentBegin(arguments[1], arguments[2]);
    ContentMake();
    ContentEnd();
}
