// gmskillicons.h - the cache of skill icons, shared by all game windows.
//
// Each user of an icon acquires it by its file id. Icons without users stay cached for a while, so that a reopened
// window need not load them again. The cache exists between the first GmSkillIconsOpen and the last
// GmSkillIconsClose.
#pragma once
#include "engine/gr/grhandle.h"

void GmSkillIconsOpen();
void GmSkillIconsClose();
void GmSkillIconsTrim();  // frees unused icons beyond the 100 most recent ones
void GmSkillIconsPrefetch(u32 count, const u32 * files);  // loads icons that will be shown soon

void GmSkillIconAcquire(u32 file);
void GmSkillIconRelease(u32 file);
// The icon must be acquired. The caller closes the texture.
HGrTexture GmSkillIconGet(u32 file, bool isGrey = false);
