// itemwindows.h - what others make of this folder besides its windows.
#pragma once
#include "engine/frame/frame.h"

void WeaponBarProc(const FrameMsg & msg);         // four sets of weapons to take up; hears GmWeaponBar...
void BundleProc(const FrameMsg & msg);            // a button that puts down what is carried
void StorageMaterialsProc(const FrameMsg & msg);  // the storage's page of materials
