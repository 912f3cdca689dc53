// uiicon.h - the icons of items and skills, 56 x 56 pixels.
//
// Icons are loaded on first use and cached. The caller must close the handles that it gets. Icons of skills are drawn
// with their frames into image lists.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 UI_ICON_SIZE = 56;

HGrTexture UiIconGetItemTexture(u32 item);
HGrTexture UiIconGetPvpTexture(u32 pvpItem, u32 color);
HGrTexture UiIconGetUnlockTexture(u32 unlock);
void UiIconInvalidateItem(u32 item);  // after a change of its appearance; broadcasts ItemIconChanged
void UiIconForgetItem(u32 item);

void UiIconCreateOverlays();  // before skill icons can be drawn
void UiIconClearAll();        // overlays and icons

HFrameImageList UiIconCreate(u32 imageCount);
enum UiIconFlags : u32 {
    UI_ICON_PLAIN = 0,
    UI_ICON_GREY = 0x1,
    UI_ICON_LOCKED = 0x4,
    UI_ICON_OVERLAY_A = 0x8,
    UI_ICON_OVERLAY_B = 0x10,
};
FRAME_BITS(UiIconFlags)
// skill = 0: an empty slot
void UiIconDrawSkill(HFrameImageList list, u32 image, u32 skill, UiIconFlags flags = UI_ICON_PLAIN);
void UiIconDrawFile(HFrameImageList list, u32 image, const char16_t * filename);

// --- Events

struct ItemIconChanged {
    u32 item;
};
