// uiicon.h - the icons of items and skills, 56 by 56.
//
// An icon is made when somebody first asks for it, and kept while it is among the last that were asked for. Handles are
// the caller's: he closes them. A list of images holds icons of skills with their frames.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 UI_ICON_SIZE = 56;

HGrTexture UiIconGetItemTexture(u32 item);
HGrTexture UiIconGetPvpTexture(u32 pvpItem, u32 variant);
HGrTexture UiIconGetUnlockTexture(u32 unlock);
void UiIconInvalidateItem(u32 item);  // it looks different now: ItemIconChanged
void UiIconForgetItem(u32 item);

// While a screen with skills is open.
void UiIconCreateOverlays();
void UiIconClearAll();  // with all icons

HFrameImageList UiIconCreate(u32 images);
enum UiIconFlags : u32 {
    UI_ICON_PLAIN = 0,
    UI_ICON_GREY = 0x1,
    UI_ICON_LOCKED = 0x4,
    UI_ICON_OVERLAY_A = 0x8,
    UI_ICON_OVERLAY_B = 0x10,
};
FRAME_BITS(UiIconFlags)
// Skill 0: an empty place.
void UiIconDrawSkill(HFrameImageList list, u32 image, u32 skill, UiIconFlags flags = UI_ICON_PLAIN);
void UiIconDrawFile(HFrameImageList list, u32 image, const char16_t * filename);

// --- Events

struct ItemIconChanged {
    u32 item;
};
