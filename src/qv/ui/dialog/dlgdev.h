// dlgdev.h - windows for those who make the game; game masters open them in the world.
#pragma once
#include "engine/frame/frame.h"

void DlgDevSoundProc(const FrameMsg & msg);  // how sounds fade with their distance. One at a time
void DlgDevTextProc(const FrameMsg & msg);   // every text style, and the named colours
