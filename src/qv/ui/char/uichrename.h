// uichrename.h - two dialogs for renaming a character.
//
// The paid one uses up one of the account's renames, so the player must type the current name and confirm the change.
// The other one is free, for characters that the server requires to be renamed. Both send the request themselves.
// They close when the server accepts it, and keep the input when it refuses.
#pragma once
#include "engine/frame/frame.h"

// createParam: const char16_t *, the current name. Add UiCtlDlgProc by FrameSubclass for a window frame.
void UiCharRenameProc(const FrameMsg & msg);
void UiCharPaidRenameProc(const FrameMsg & msg);

u32 UiCharCountRemainingRenames();  // paid renames
