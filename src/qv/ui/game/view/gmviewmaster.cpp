// What game masters can do: look behind the scenes, fly, be anywhere. Their keys work with Ctrl and Shift.
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "engine/agent/agent.h"
#include "engine/gr/fx/grcloth.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/map.h"
#include "engine/model/model.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcliskill.h"
#include "qv/comm/comm.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/dialog/dlgdev.h"
#include "qv/ui/game/camera/gmwalk.h"
#include "qv/ui/game/view/gmviewint.h"
#include <cstdio>

namespace {

constexpr FrameKeyBits MASTER = FRAME_KEY_PRIORITY | FRAME_KEY_CTRL | FRAME_KEY_SHIFT;
constexpr u32 MODIFIERS = FRAME_MODIFIER_CTRL | FRAME_MODIFIER_SHIFT;
constexpr u32 F2 = 0x21, F3 = 0x22, F5 = 0x24, F6 = 0x25, F7 = 0x26, F8 = 0x27, F9 = 0x28, F10 = 0x29,
              F11 = 0x2A;
constexpr u32 KEYS[] = {
    'A',           'D', 'E', 'F',       'K', 'L', 'O', 'P', 'R', 'S', 'T', 'V',
    'Z',           F2,  F3,  OS_KEY_F4, F5,  F6,  F7,  F8,  F9,  F10, F11, OS_KEY_PAGE_DOWN,
    OS_KEY_PAGE_UP};
constexpr u32 STARTS = 1;

void SendCommand(const char16_t * line) { CommSendChat(line, AvSelectGetTarget()); }

}  // namespace

void CGmView::RegisterMasterKeys() {
    for (const u32 key : KEYS) FrameRegisterKey(Id(), key, MASTER);
}

bool CGmView::TakesMasterKey(const FrameKey & key) {
    constexpr u32 PATH_COLOR = 0x60FF0000;
    if (key.modifiers != MODIFIERS) return false;
    switch (key.key) {
    case OS_KEY_PAGE_DOWN:
    case OS_KEY_PAGE_UP: {
        const i32 count = static_cast<i32>(MapMissionGetStartCount(STARTS));
        if (!count) return true;
        m_location = (m_location + (key.key == OS_KEY_PAGE_UP ? 1 : count - 1)) % count;
        GmWalkMoveToLocation(static_cast<u32>(m_location));
        return true;
    }
    case F2: MapVisToggleVisData(); return true;
    case F3:
        m_isFullDetail = !m_isFullDetail;
        ModelSuppressAnimLod(m_isFullDetail);
        ModelSuppressImpostors(m_isFullDetail);
        return true;
    case OS_KEY_F4: ModelToggleDebug(); return true;
    case F5:
        if (Living(GM_CHILD_DEV_SOUND))
            Drop(GM_CHILD_DEV_SOUND);
        else if (const FrameId frame = Make(DlgDevSoundProc, GM_CHILD_DEV_SOUND, FRAME_STYLE_POPUP))
            FrameSubclass(frame, UiCtlDlgProc, UI_DLG_CLOSE | UI_DLG_TITLE);
        return true;
    case F6:
        if (Living(GM_CHILD_DEV_TEXT)) {
            Drop(GM_CHILD_DEV_TEXT);
        } else {
            Make(DlgDevTextProc, GM_CHILD_DEV_TEXT, FRAME_STYLE_POPUP, nullptr, u"DevText");
            FrameSetForm(Id(), u"GmView-Dialog");
        }
        return true;
    case F7: TogglePostEffect(); return true;
    case F8: MapCyclePropVisMode(); return true;
    case F9:
        m_hasNoCloth = !m_hasNoCloth;
        GrClothSetEnabled(!m_hasNoCloth);
        return true;
    case F10: SendCommand(u"/.write"); return true;
    case F11: ReportProp(); return true;
    case 'A': AvWriteLog(u"AvLog.txt"); return true;
    case 'D':
        if (m_isConcise) return true;
        m_isConcise = true;
        PrefSetFlag(PREF_FLAG_CONCISE_SKILLS, !PrefGetFlag(PREF_FLAG_CONCISE_SKILLS));
        return true;
    case 'F':
        CamSetMode(CAM_MODE_FREE, !CamGetMode(CAM_MODE_FREE));
        RegisterKeys();
        return true;
    case 'K': MapToggleTerrainDebug(); return true;
    case 'L': ToggleEcho(); return true;
    case 'O': MapTogglePathDebugTexture(); return true;
    case 'P': MapTogglePathModel(PATH_COLOR); return true;
    case 'S': AgentResyncAll(); return true;
    case 'T': GmWalkMoveToScreenPoint(m_cursor); return true;
    case 'V':
        MapSetPref(MAP_PREF_VIS_DEBUG, !MapGetPref(MAP_PREF_VIS_DEBUG));
        MapReportOcclusionPlanes();
        return true;
    case 'Z': SendCommand(u"/.hotkey 1 4"); return true;
    default: return false;
    }
}

// The other kind of descriptions is shown as long as the key is down.
void CGmView::EndConcise() {
    if (!m_isConcise) return;
    m_isConcise = false;
    PrefSetFlag(PREF_FLAG_CONCISE_SKILLS, !PrefGetFlag(PREF_FLAG_CONCISE_SKILLS));
}

void CGmView::ToggleEcho() {
    m_echoesSkills = !m_echoesSkills;
    Tell(GM_CHILD_NEWS, GmNewsEchoSkills, m_echoesSkills);
}

void CGmView::TogglePostEffect() {  // one after the other, then none
    const bool isOver = m_postEffect == GM_POST_EFFECTS;
    GmPostEffectShow(m_postEffect, isOver ? 0 : 1);
    m_postEffect = isOver ? 0 : m_postEffect + 1;
}

void CGmView::ReportProp() {
    const Coord3f from = GrTransformViewToWorldPoint(m_cursor.x, m_cursor.y, false);
    f32 length = 0;
    u32 prop = 0;
    if (!MapQueryPropRay(from, GrTransformViewToWorld(m_cursor.x, m_cursor.y), &length, &prop))
        return LogMsg(LOG_NOTICE, "No prop intersection found");
    const char16_t * name = MapGetPropFileName(prop);
    if (const u32 file = name ? ExtractArchiveFileId(name) : 0)
        LogMsg(LOG_NOTICE, "Intersection with prop file 0x%x found", file);
    else
        LogMsgW(LOG_NOTICE, u"Intersection with prop file \"%s\" found", name ? name : u"");
}

void CGmView::Examine() {
    if (!VERIFY(MissionCliIsGameMaster())) return;
    char line[32];
    char16_t wide[ArrayLength(line)];
    std::snprintf(line, sizeof line, "/.examine %u", AvSelectGetTarget());
    std::copy(std::begin(line), std::end(line), wide);
    SendCommand(wide);
    AvCharMonitor(AvSelectGetTarget(), true);
}

void CGmView::ToggleExamine() {
    if (!VERIFY(MissionCliIsGameMaster())) return;
    m_examines = !m_examines;
    TArray<u32> agents;
    if (!m_examines) AvEnumAgents(AV_TYPE_CHAR, &agents);
    for (const u32 agent : agents) AvCharMonitor(agent, false);
    CommPostCodedText(CHAT_NOTICE,
                      TextEncode(TEXT_PLAIN, {{TEXT_STR1, m_examines ? u"Examine mode enabled."
                                                                     : u"Examine mode disabled."}}));
}
