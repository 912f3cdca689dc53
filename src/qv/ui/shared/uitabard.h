// uitabard.h - the tabard of a guild: its emblem and colours. Frames with the same tabard share the texture.
#pragma once
#include "engine/frame/frame.h"

struct GuildTabard;

constexpr u32 UI_TABARD_OWN = FRAME_STYLE_EX;         // always the tabard of the player's guild
constexpr u32 UI_TABARD_SMALL = FRAME_STYLE_EX << 1;  // less detail
constexpr u32 UI_TABARD_CLOTH = FRAME_STYLE_EX << 2;  // with folds and a hem

struct UiTabard {
    u32 team = 0;  // adds the team's colour; 0: none
    const GuildTabard * tabard = nullptr;
};
void UiCtlTabardProc(const FrameMsg & msg);  // createParam: const UiTabard *, may be null
void UiCtlTabardSet(FrameId frame, const UiTabard & tabard);

// Draws a material with an emblem or a tabard, whose texture is stored rotated by 90 degrees. The material needs
// GR_TEXFLAG_TRANSFORM.
void UiTabardDrawUpright(FrameId frame, const Rect2f & rect, HGrMaterial material,
                         FrameLayer layer = FRAME_LAYER_IMAGE);
