// What game masters can do: look behind the scenes, fly, be anywhere. Their keys work with Ctrl and Shift, and reach a frame
// without a picture, which nobody else has.
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "engine/agent/agent.h"
#include "engine/gr/fx/grcloth.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/map.h"
#include "engine/model/model.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/comm/comm.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/dialog/dlgdev.h"
#include "qv/ui/game/camera/gmwalk.h"
#include "qv/ui/game/view/gmviewint.h"
#include <cstdio>

namespace {

constexpr FrameKeyBits MASTER = FRAME_KEY_PRIORITY | FRAME_KEY_CTRL | FRAME_KEY_SHIFT;
constexpr u32 F2 = 0x21, F3 = 0x22, F5 = 0x24, F6 = 0x25, F7 = 0x26, F8 = 0x27, F9 = 0x28, F10 = 0x29,
              F11 = 0x2A;
constexpr u32 KEYS[] = {
    'A',           'D', 'E', 'F',       'K', 'L', 'O', 'P', 'R', 'S', 'T', 'V',
    'Z',           F2,  F3,  OS_KEY_F4, F5,  F6,  F7,  F8,  F9,  F10, F11, OS_KEY_PAGE_DOWN,
    OS_KEY_PAGE_UP};
constexpr u32 STARTS = 1;

void SendCommand(const char16_t * line) { CommSendChat(line, AvSelectGetTarget()); }

class CGmMaster final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        FrameSetHideWithUi(Id(), false);  // who takes pictures looks behind the scenes, too
        for (const u32 key : KEYS) FrameRegisterKey(Id(), key, MASTER);
        Handle<FrameMsgKeyUp>(&CGmMaster::OnKeyUp);
        Listen<TargetChanged>(&CGmMaster::OnTargetChanged);
        Listen<ExamineTarget>(&CGmMaster::Examine);
        Listen<ExamineToggle>(&CGmMaster::ToggleExamine);
    }
    void OnDestroy() override {
        if (m_isFullDetail) ToggleDetail();
        EndConcise();
    }
    void OnKeyDown(const FrameMsgKeyDown & msg) override;
    void OnKeyUp(const FrameMsgKeyUp & msg) {
        if (msg.key.key == 'D') EndConcise();
    }
    void OnTargetChanged(const TargetChanged & target) {
        if (target.hasChanged && m_examines) Examine();
    }

    FrameId View() const { return FrameGetParent(Id()); }
    // A window of the view; or none, as it was open until now.
    FrameId Toggle(u32 code, FrameProc proc, const char16_t * name = nullptr) {
        const FrameId open = FrameGetChild(View(), code);
        if (!open) return FrameCreate(View(), FRAME_STYLE_POPUP, code, proc, nullptr, name);
        FrameDestroy(open);
        return FRAME_NONE;
    }
    void ToggleDetail() {
        m_isFullDetail = !m_isFullDetail;
        ModelSuppressAnimLod(m_isFullDetail);
        ModelSuppressImpostors(m_isFullDetail);
    }
    void GoToNextLocation(i32 step);
    void EndConcise();
    void TogglePostEffect();
    void ReportProp();
    void Examine();
    void ToggleExamine();

    bool m_echoesSkills = false;
    bool m_examines = false;
    bool m_isConcise = false;
    bool m_isFullDetail = false;
    bool m_hasNoCloth = false;
    i32 m_location = 0;
    u32 m_postEffect = 0;
};

}  // namespace

void GmMasterProc(const FrameMsg & msg) { UiCtlInstanceProc<CGmMaster>(msg); }

void CGmMaster::GoToNextLocation(i32 step) {
    const i32 count = static_cast<i32>(MapMissionGetStartCount(STARTS));
    if (!count) return;
    m_location = (m_location + step + count) % count;
    GmWalkMoveToLocation(static_cast<u32>(m_location));
}

void CGmMaster::OnKeyDown(const FrameMsgKeyDown & msg) {
    constexpr u32 PATH_COLOR = 0x60FF0000;
    switch (msg.key.key) {
    case OS_KEY_PAGE_DOWN: return GoToNextLocation(-1);
    case OS_KEY_PAGE_UP: return GoToNextLocation(1);
    case F2: return MapVisToggleVisData();
    case F3: return ToggleDetail();
    case OS_KEY_F4: return ModelToggleDebug();
    case F5:
        if (const FrameId frame = Toggle(GM_CHILD_DEV_SOUND, DlgDevSoundProc))
            FrameSubclass(frame, UiCtlDlgProc, UI_DLG_CLOSE | UI_DLG_TITLE);
        return;
    case F6:
        if (Toggle(GM_CHILD_DEV_TEXT, DlgDevTextProc, u"DevText")) FrameSetForm(View(), u"GmView-Dialog");
        return;
    case F7: return TogglePostEffect();
    case F8: return MapCyclePropVisMode();
    case F9:
        m_hasNoCloth = !m_hasNoCloth;
        GrClothSetEnabled(!m_hasNoCloth);
        return;
    case F10: return SendCommand(u"/.write");
    case F11: return ReportProp();
    case 'A': return AvWriteLog(u"AvLog.txt");
    case 'D':
        if (m_isConcise) return;
        m_isConcise = true;
        PrefSetFlag(PREF_FLAG_CONCISE_SKILLS, !PrefGetFlag(PREF_FLAG_CONCISE_SKILLS));
        return;
    case 'F':
        CamSetMode(CAM_MODE_FREE, !CamGetMode(CAM_MODE_FREE));
        GmViewRegisterKeys(View());
        return;
    case 'K': return MapToggleTerrainDebug();
    case 'L':
        m_echoesSkills = !m_echoesSkills;
        return GmNewsEchoSkills(FrameGetChild(View(), GM_CHILD_NEWS), m_echoesSkills);
    case 'O': return MapTogglePathDebugTexture();
    case 'P': return MapTogglePathModel(PATH_COLOR);
    case 'S': return AgentResyncAll();
    case 'T': return GmWalkMoveToScreenPoint(GmViewGetCursor(View()));
    case 'V':
        MapSetPref(MAP_PREF_VIS_DEBUG, !MapGetPref(MAP_PREF_VIS_DEBUG));
        MapReportOcclusionPlanes();
        return;
    case 'Z': return SendCommand(u"/.hotkey 1 4");
    }
}

// The other kind of descriptions is shown as long as the key is down.
void CGmMaster::EndConcise() {
    if (!m_isConcise) return;
    m_isConcise = false;
    PrefSetFlag(PREF_FLAG_CONCISE_SKILLS, !PrefGetFlag(PREF_FLAG_CONCISE_SKILLS));
}

void CGmMaster::TogglePostEffect() {  // one after the other, then none
    const bool isOver = m_postEffect == GM_POST_EFFECTS;
    GmPostEffectShow(m_postEffect, isOver ? 0 : 1);
    m_postEffect = isOver ? 0 : m_postEffect + 1;
}

void CGmMaster::ReportProp() {
    const Coord2f cursor = GmViewGetCursor(View());
    const Coord3f from = GrTransformViewToWorldPoint(cursor.x, cursor.y, false);
    f32 length = 25000;  // how far he looks
    u32 prop = 0;
    if (!MapQueryPropRay(from, GrTransformViewToWorld(cursor.x, cursor.y), &length, &prop))
        return LogMsg(LOG_NOTICE, "No prop intersection found");
    const char16_t * name = MapGetPropFileName(prop);
    if (const u32 file = name ? ExtractArchiveFileId(name) : 0)
        LogMsg(LOG_NOTICE, "Intersection with prop file 0x%x found", file);
    else
        LogMsgW(LOG_NOTICE, u"Intersection with prop file \"%s\" found", name ? name : u"");
}

void CGmMaster::Examine() {
    char line[32];
    char16_t wide[ArrayLength(line)];
    std::snprintf(line, sizeof line, "/.examine %u", AvSelectGetTarget());
    std::copy(std::begin(line), std::end(line), wide);
    SendCommand(wide);
    AvCharMonitor(AvSelectGetTarget(), true);
}

void CGmMaster::ToggleExamine() {
    m_examines = !m_examines;
    TArray<u32> agents;
    if (!m_examines) AvEnumAgents(AV_TYPE_CHAR, &agents);
    for (const u32 agent : agents) AvCharMonitor(agent, false);
    CommPostCodedText(CHAT_NOTICE,
                      TextEncode(TEXT_PLAIN, {{TEXT_STR1, m_examines ? u"Examine mode enabled."
                                                                     : u"Examine mode disabled."}}));
}
