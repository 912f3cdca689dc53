// socialwindows.h - the procedures of this folder, which the game view makes by their slots.
#pragma once
#include "engine/frame/frame.h"

void TalkProc(const FrameMsg & msg);         // what somebody says, and the player's answers
void SpeechProc(const FrameMsg & msg);       // what somebody says by himself
void NoticesProc(const FrameMsg & msg);      // of the server
void VoteProc(const FrameMsg & msg);         // why somebody shall go
void FriendsProc(const FrameMsg & msg);      // all lists of friends
void CreditsProc(const FrameMsg & msg);      //
void AnimMonitorProc(const FrameMsg & msg);  // for developers
