// uierror.h - says what went wrong, in a sentence, and goes away with the player's answer.
//
//     void OnAppEvent(const FrameMsgAppEvent & msg) { ... UiErrorShowEvent(Id(), CHILD_ERROR, msg); ... }
//
// The dialog is a child of the given frame, and covers all others. When it ends, it tells ErrorDone as a rule.
// Whoever has disabled something until then enables it on whatever that child tells, ChildDestroying included.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gcevent.h"

struct ErrorDone {};   // he has read it, or does not want to try or to log in again
struct ErrorRetry {};  // he wants to try again, or has logged in again

// --- Dialogs. Each gives the frame, or none when it could not be made.

// Takes the place of a previous one with the same code.
FrameId UiErrorCreateDialog(FrameId parent, u32 childCode, const CodedChar * text, bool hasLinks = false,
                            bool isWide = false);
FrameId UiErrorShowCode(FrameId parent, u32 childCode, u32 code);  // a NetResult
// Of a name that was refused.
FrameId UiErrorShowName(FrameId parent, u32 childCode, u32 code, const char16_t * name);
FrameId UiErrorShowTravel(FrameId parent, u32 childCode, const TravelFailed & failed);
// GC_EVENT_..., its record.
FrameId UiErrorShowEvent(FrameId parent, u32 childCode, u32 event, const void * record);
inline FrameId UiErrorShowEvent(FrameId parent, u32 childCode, const FrameMsgAppEvent & msg) {
    return UiErrorShowEvent(parent, childCode, msg.code, msg.data);
}
FrameId UiAuthDialogCreate(FrameId parent, u32 childCode);  // asks him to log in again

// --- The sentences alone

const CodedChar * UiErrorGetCodeText(u32 code);
// code: as it is to be shown.
const CodedChar * UiErrorGetEventText(u32 event, const void * record, u32 * code);
const CodedChar * UiErrorGetNameText(u32 code, const char16_t * name);
const CodedChar * UiErrorGetTravelText(const TravelFailed & failed);
const CodedChar * UiErrorGetSuspensionText(u32 minutes, u32 kind);  // 0: nobody says how long
