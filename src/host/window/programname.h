// programname.h - the name that the desktop shows for the program, in its window list and its volume control. The
// icon of its windows is the first letter.
#pragma once

// To be called before any other function of the host, because it sets environment variables.
void HostProgramSetName(const char * name);
