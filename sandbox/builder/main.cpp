// TOPIC SOURCES OUT [OTHER...] - writes a topic's files into the folder OUT, and their list into OUT.list.
// OTHER: output folders of topics whose files this one may read.
#include "sandbox/builder/content.h"
#include <cstdio>

int main(int argumentCount, char ** arguments) {
    if (argumentCount < 3) {
        std::fputs("usage: TOPIC SOURCES OUT [OTHER...]\n", stderr);
        return 2;
    }
    // source folder, output folder, output folders of topics that were built earlier
    ContentPrepareOutput(arguments[1], arguments[2], {arguments + 3, arguments + argumentCount});
    ContentWriteAll();
    ContentWriteList();
}
