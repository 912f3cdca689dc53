// gmskillicons.h - the icons of skills, as all windows over the world share them.
//
// Who shows an icon holds it, by its file. What nobody holds stays for a while: a window that is opened again does not load
// its icons anew. There are icons between the first GmSkillIconsOpen and the last GmSkillIconsClose.
#pragma once
#include "engine/gr/grhandle.h"

void GmSkillIconsOpen();
void GmSkillIconsClose();
void GmSkillIconsTrim();                                  // leaves a hundred, and all that somebody holds
void GmSkillIconsPrefetch(u32 count, const u32 * files);  // they are wanted soon

void GmSkillIconHold(u32 file);
void GmSkillIconRelease(u32 file);
HGrTexture GmSkillIconGet(u32 file, bool isGrey = false);  // of one that is held; the caller closes it
