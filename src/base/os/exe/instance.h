// instance.h - one running program at a time, for each user.
#pragma once
#include "host/types.h"

// False when this process is the first, which it stays until it ends. Otherwise the other one is asked to
// bring its window to the front, that with the name before others; without any this waits up to a minute for the
// other process to end, and takes its place. When it does not end, the result is true and timedOut set.
// When this program is asked to quit meanwhile, it waits no longer.
bool OsSingleInstance(const char16_t * name, bool * timedOut);
