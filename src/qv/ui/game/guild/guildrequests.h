// guildrequests.h - sends the player's requests about the guild, and reports the result: a notice in the chat, or an
// error dialog.
//
// The caller disables its buttons until GuildRequestCompleted returns the number from GuildRequestStart.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/guild/gldcli.h"

void GuildRequestsBegin(FrameId window);  // window: parent of error dialogs
void GuildRequestsEnd();

// name: the player or guild that the request is about. targetId: see GuildCliSendRequest. Returns 0 if the request has
// already completed; the caller's window may have been destroyed then.
u32 GuildRequestStart(GuildRequest request, const char16_t * name, u32 targetId = 0);
void GuildFinishRequest(const GuildRequestCompleted & answer);

// Opens a dialog with the buttons "Yes" and "No". The parent is notified with DlgYes or DlgNo.
FrameId GuildCreateConfirmDialog(FrameId parent, u32 childCode, const CodedChar * question);
