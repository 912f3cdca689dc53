// guildrequests.h - what the player asks of his guild, and how he learns what became of it: a line in the chat when it was
// done, a dialog when it was refused.
//
// Whoever asks keeps the number until GuildRequestCompleted tells it: meanwhile his buttons rest.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/guild/gldcli.h"

void GuildRequestsBegin(FrameId window);  // errors lie over it
void GuildRequestsEnd();

// name: whom it is about; number: as GuildCliSendRequest takes it. 0: it is answered already, and the caller's window may be gone.
u32 GuildRequestStart(GuildRequest request, const char16_t * name, u32 number = 0);
void GuildRequestAnswered(const GuildRequestCompleted & answer);

// Asks the player first. His answer comes as DlgYes of the child.
FrameId GuildAskPlayer(FrameId parent, u32 childCode, const CodedChar * question);
