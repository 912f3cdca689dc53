// uichrename.h - gives a character another name.
//
// The account pays for it with one of its renames, and so the player types the present name and is asked once more.
// Who must take another name before he can play does it for nothing. Either dialog asks the server itself, keeps what
// was typed when it refuses, and closes when it agrees.
#pragma once
#include "engine/frame/frame.h"

// Both want the frame of a window: put UiCtlDlgProc on top.
void UiCharRenameProc(const FrameMsg & msg);  // createParam of both: const char16_t *, the present name
void UiCharPaidRenameProc(const FrameMsg & msg);

u32 UiCharGetRenamesLeft();  // that the account has paid for
