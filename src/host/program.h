// program.h - this process as the user started it.
#pragma once
#include "host/types.h"

u32          HostProgramArgCount();
const char * HostProgramArg(u32 index);  // 0: the program itself
