// person.h - who has come or gone of the player's friends and his guild. The game view reports it.
#pragma once
#include "host/types.h"

void PersonNoticeFriend(bool hasCome, const char16_t * friendName, const char16_t * character);
void PersonNoticeGuildMember(bool hasCome, const char16_t * member, const char16_t * character);
void PersonNoticesUpdate(f32 seconds);
void PersonNoticesClear();
