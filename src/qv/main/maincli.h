// maincli.h - the program's spine: it starts, waits, and ends.
//
// The main thread prepares the base services, reads switches and preferences, checks where the program
// runs from, opens the content, and hands a start record to the event loop. Then it only waits until
// somebody asks the program to quit. All other work runs on the workers, most of it in the event loop,
// whose first event brings up text, models, network, user interface and sound (MainCreateHandler).
//
// Whoever refuses to go on (another instance runs, the installer starts another copy) asks to quit, and
// the orderly end is the same as always.
#pragma once
#include "qv/param/startrecord.h"

i32 MainRun();  // the whole life of the program; gives its exit code
void MainStartup();
void MainShutdown();
void MainFillStartRecord(StartRecord * record);

// False: the program shall end, another copy was started or there is nothing to run.
bool MainInstallCheck(bool imageFlag);
bool MainIsInstalled();  // runs from its registered place, or beside its content
