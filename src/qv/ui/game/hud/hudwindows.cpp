#include "qv/ui/game/hud/hudint.h"
#include "qv/ui/game/view/gmwindows.h"

void HudBindWindows() {
    GmBind(GM_SLOT_START_MENU_BAR, StartMenuBarProc);
    GmBind(GM_SLOT_MISSION_STATUS, HudMissionStatusProc);
    GmBind(GM_SLOT_MISSION_PROGRESS, HudMissionProgressProc);
    GmBind(GM_SLOT_LEVEL_PROGRESS, HudLevelProgressProc);
    GmBind(GM_SLOT_SCENE, HudSceneProc);
    GmBind(GM_SLOT_NOTIFY_ITEM, HudNoticeProc);
    GmBind(GM_SLOT_HINT_ITEM, HudHintProc);
    GmBind(GM_SLOT_SCREEN_FLASH, HudFlashProc);
    GmBind(GM_SLOT_PERFORMANCE, HudPerformanceProc);
}
