// itemwindows.h - item controls that other folders create. The windows are in gmwindows.h.
#pragma once
#include "engine/frame/frame.h"

void WeaponBarProc(const FrameMsg & msg);         // the four weapon sets (GmWeaponBarSelect)
void BundleProc(const FrameMsg & msg);            // the button to drop a carried bundle
void StorageMaterialsProc(const FrameMsg & msg);  // the storage pane for materials
