// programname.h - what the desktop calls the program where it lists windows, and who makes sounds. The picture of its
// windows is the first letter.
#pragma once

// Before anything else of the host: others read the environment later.
void HostProgramSetName(const char * name);
