// uierror.h - error dialogs, and their texts.
//
//     void OnAppEvent(const FrameMsgAppEvent & msg) { ... UiErrorShowEvent(Id(), CHILD_ERROR, msg); ... }
//
// The dialog is a child of the given frame and covers all its other children. When the player closes it, it notifies
// its parent with ErrorDismissed or ErrorRetry. A parent that has disabled something meanwhile enables it on any
// notification of this child, including ChildDestroying.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gcevent.h"

struct ErrorDismissed {};  // the player has read the message, or refuses to retry or to log in again
struct ErrorRetry {};      // the player wants to retry, or has logged in again

// --- Dialogs: the functions return the frame, or FRAME_NONE on failure

constexpr u32 UI_ERROR_IS_WIDE = FRAME_STYLE_EX;
// Replaces a previous dialog with the same child code.
FrameId UiErrorCreateDialog(FrameId parent, u32 childCode, const CodedChar * text, u32 errorStyles = 0);
FrameId UiErrorShowCode(FrameId parent, u32 childCode, u32 code);  // a NetResult
// For a name that the server has refused.
FrameId UiErrorShowName(FrameId parent, u32 childCode, u32 code, const char16_t * name);
FrameId UiErrorShowTravel(FrameId parent, u32 childCode, const TravelFailed & failed);
// event: GC_EVENT_..., record: the event's data
FrameId UiErrorShowEvent(FrameId parent, u32 childCode, u32 event, const void * record);
inline FrameId UiErrorShowEvent(FrameId parent, u32 childCode, const FrameMsgAppEvent & msg) {
    return UiErrorShowEvent(parent, childCode, msg.code, msg.data);
}
FrameId UiAuthDialogCreate(FrameId parent, u32 childCode);  // prompts the player to log in again

// --- Texts

const CodedChar * UiErrorGetCodeText(u32 code);
// code: receives the number to display with the text.
const CodedChar * UiErrorGetEventText(u32 event, const void * record, u32 * code);
const CodedChar * UiErrorGetNameText(u32 code, const char16_t * name);
const CodedChar * UiErrorGetTravelText(const TravelFailed & failed);
const CodedChar * UiErrorGetSuspensionText(u32 minutes, u32 kind);  // minutes = 0: unknown duration
