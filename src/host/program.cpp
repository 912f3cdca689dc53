#include "host/program.h"

// The system hands its arguments also to initialisers, so that nobody has to pass them down from main.
static char ** s_args;

__attribute__((constructor)) static void KeepArgs(int, char ** args, char **) { s_args = args; }

u32 HostProgramArgCount() {
    u32 count = 0;
    while (s_args[count]) ++count;
    return count;
}

const char * HostProgramArg(u32 index) { return s_args[index]; }
