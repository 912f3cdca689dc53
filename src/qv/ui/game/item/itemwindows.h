// itemwindows.h - the procedures of this folder, which the game view makes by their slots.
#pragma once
#include "engine/frame/frame.h"

void WeaponBarProc(const FrameMsg & msg);         // four sets of weapons to take up
void BundleProc(const FrameMsg & msg);            // a button that puts down what is carried
void WeaponSetsProc(const FrameMsg & msg);        // which of the sets are shown
void DyeProc(const FrameMsg & msg);               // mixes dyes, and shows how it would look
void SalvageProc(const FrameMsg & msg);           // what is to be taken from an item
void UpgradeProc(const FrameMsg & msg);           // one upgrade gives way to another
void StorageProc(const FrameMsg & msg);           // the account's chests
void StorageMaterialsProc(const FrameMsg & msg);  // their page of materials
void TradeProc(const FrameMsg & msg);
