// dlgdev.h - windows for developers, which game masters can open in the world.
#pragma once
#include "engine/frame/frame.h"

void DlgDevSoundProc(
    const FrameMsg & msg);                  // attenuation of sounds by distance. Only one may exist at a time
void DlgDevTextProc(const FrameMsg & msg);  // every text style, and the named colours
