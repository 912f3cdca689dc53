// maincli.h - start, main loop and end of the program.
//
// The main thread prepares the base services, reads switches and preferences, checks the installation, opens the
// content, and passes a start record to the event loop. Then it waits for the request to quit. All other work runs on
// worker threads, most of it in the event loop, whose first event starts texts, models, network, user interface and
// sound (MainCreateHandler).
//
// If start-up cannot continue (another instance is running, or the installer has started another copy), it requests
// to quit, and the program ends as usual.
#pragma once
#include "qv/param/startrecord.h"

i32 MainRun();  // runs the whole program; returns its exit code
void MainStartup();
void MainShutdown();
void MainFillStartRecord(StartRecord * record);

// False: the program must end, because another copy was started or the player cancelled.
bool MainInstallCheck(bool downloadsAll = false);
bool MainIsInstalled();  // true if the program is in its registered folder, or in a folder with content
