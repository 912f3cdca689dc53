// uitabard.h - a guild's tabard: its emblem in its colours. Frames that show the same one share the picture.
#pragma once
#include "engine/frame/frame.h"

struct GuildTabard;

constexpr u32 UI_TABARD_OWN = FRAME_STYLE_EX;         // that of the player's guild, also when it changes
constexpr u32 UI_TABARD_SMALL = FRAME_STYLE_EX << 1;  // painted with less detail
constexpr u32 UI_TABARD_CLOTH = FRAME_STYLE_EX << 2;  // with folds and a hem

struct UiTabard {
    u32 team = 0;  // whose colour it has besides
    const GuildTabard * tabard = nullptr;
};
void UiCtlTabardProc(const FrameMsg & msg);  // createParam: a UiTabard, or null
void UiCtlTabardSet(FrameId frame, const UiTabard & tabard);

// Pictures of emblems and tabards lie on their side, and are turned as they are drawn. Their material has
// GR_TEXFLAG_TRANSFORM.
void UiTabardDrawUpright(FrameId frame, const Rect2f & rect, HGrMaterial picture,
                         FrameLayer layer = FRAME_LAYER_IMAGE);
