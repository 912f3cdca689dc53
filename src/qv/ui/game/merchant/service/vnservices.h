// vnservices.h - tabs of a merchant's window that do not trade in items. createParam: const ServiceOffer *
#pragma once
#include "engine/frame/frame.h"

void VnAccountNameProc(const FrameMsg & msg);
void VnLearnSkillProc(const FrameMsg & msg);
void VnGuildRegisterProc(const FrameMsg & msg);
void VnGuildServicesProc(const FrameMsg & msg);
void VnGuildFactionProc(const FrameMsg & msg);
void VnGuildTabardProc(const FrameMsg & msg);
void VnUnlockHeroProc(const FrameMsg & msg);
void VnUnlockItemProc(const FrameMsg & msg);
void VnUnlockSkillProc(const FrameMsg & msg);
