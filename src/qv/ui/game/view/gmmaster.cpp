// Tools for game masters: debug displays, free camera, teleport. An invisible frame, created only for them, receives
// their keys, all with Ctrl and Shift.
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

constexpr FrameKeyBits MASTER_KEY_FLAGS = FRAME_KEY_PRIORITY | FRAME_KEY_CTRL | FRAME_KEY_SHIFT;
constexpr u32 F2 = 0x21, F3 = 0x22, F5 = 0x24, F6 = 0x25, F7 = 0x26, F8 = 0x27, F9 = 0x28, F10 = 0x29,
              F11 = 0x2A;
constexpr u32 MASTER_KEYS[] = {
    'A',           'D', 'E', 'F',       'K', 'L', 'O', 'P', 'R', 'S', 'T', 'V',
    'Z',           F2,  F3,  OS_KEY_F4, F5,  F6,  F7,  F8,  F9,  F10, F11, OS_KEY_PAGE_DOWN,
    OS_KEY_PAGE_UP};
constexpr u32 SPAWN_POINT_TYPE = 1;

void SendChatCommand(const char16_t * line) { CommSendChat(line, AvSelectGetTarget()); }

class CGmMaster final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        FrameSetHideWithUi(Id(), false);  // the keys also work while the interface is hidden for screenshots
        for (const u32 key : MASTER_KEYS) FrameRegisterKey(Id(), key, MASTER_KEY_FLAGS);
        Handle<FrameMsgKeyUp>(&CGmMaster::OnKeyUp);
        Listen<TargetChanged>(&CGmMaster::OnTargetChanged);
        Listen<ExamineTarget>(&CGmMaster::ExamineSelectedAgent);
        Listen<ExamineToggle>(&CGmMaster::ToggleExamineMode);
    }
    void OnDestroy() override {
        if (m_isFullDetail) ToggleFullDetail();
        RestoreSkillDescriptions();
    }
    void OnKeyDown(const FrameMsgKeyDown & msg) override;
    void OnKeyUp(const FrameMsgKeyUp & msg) {
        if (msg.key.key == 'D') RestoreSkillDescriptions();
    }
    void OnTargetChanged(const TargetChanged & target) {
        if (target.hasChanged && m_isExamining) ExamineSelectedAgent();
    }

    FrameId GetView() const { return FrameGetParent(Id()); }
    // Closes the window and returns FRAME_NONE, or opens it and returns its frame.
    FrameId ToggleWindow(u32 childCode, FrameProc proc, const char16_t * name = nullptr) {
        const FrameId openWindow = FrameGetChild(GetView(), childCode);
        if (!openWindow) return FrameCreate(GetView(), FRAME_STYLE_POPUP, childCode, proc, nullptr, name);
        FrameDestroy(openWindow);
        return FRAME_NONE;
    }
    void ToggleFullDetail() {
        m_isFullDetail = !m_isFullDetail;
        ModelSuppressAnimLod(m_isFullDetail);
        ModelSuppressImpostors(m_isFullDetail);
    }
    void TeleportToNextLocation(i32 step);
    void RestoreSkillDescriptions();
    void ShowNextPostEffect();
    void LogPropUnderCursor();
    void ExamineSelectedAgent();
    void ToggleExamineMode();

    bool m_isEchoingSkills = false;
    bool m_isExamining = false;
    bool m_areDescriptionsSwitched = false;
    bool m_isFullDetail = false;
    bool m_isClothDisabled = false;
    i32 m_locationIndex = 0;
    u32 m_nextPostEffect = 0;
};

}  // namespace

void GmMasterProc(const FrameMsg & msg) { UiCtlInstanceProc<CGmMaster>(msg); }

void CGmMaster::TeleportToNextLocation(i32 step) {
    const i32 locationCount = static_cast<i32>(MapMissionGetStartCount(SPAWN_POINT_TYPE));
    if (!locationCount) return;
    m_locationIndex = (m_locationIndex + step + locationCount) % locationCount;
    GmWalkMoveToLocation(static_cast<u32>(m_locationIndex));
}

void CGmMaster::OnKeyDown(const FrameMsgKeyDown & msg) {
    constexpr u32 PATH_COLOR = 0x60FF0000;
    switch (msg.key.key) {
    case OS_KEY_PAGE_DOWN: return TeleportToNextLocation(-1);
    case OS_KEY_PAGE_UP: return TeleportToNextLocation(1);
    case F2: return MapVisToggleVisData();
    case F3: return ToggleFullDetail();
    case OS_KEY_F4: return ModelToggleDebug();
    case F5:
        if (const FrameId frame = ToggleWindow(GM_CHILD_DEV_SOUND, DlgDevSoundProc))
            FrameSubclass(frame, UiCtlDlgProc, UI_DLG_CLOSE | UI_DLG_TITLE);
        return;
    case F6:
        if (ToggleWindow(GM_CHILD_DEV_TEXT, DlgDevTextProc, u"DevText"))
            FrameSetForm(GetView(), u"GmView-Dialog");
        return;
    case F7: return ShowNextPostEffect();
    case F8: return MapCyclePropVisMode();
    case F9:
        m_isClothDisabled = !m_isClothDisabled;
        GrClothSetEnabled(!m_isClothDisabled);
        return;
    case F10: return SendChatCommand(u"/.write");
    case F11: return LogPropUnderCursor();
    case 'A': return AvWriteLog(u"AvLog.txt");
    case 'D':
        if (m_areDescriptionsSwitched) return;
        m_areDescriptionsSwitched = true;
        PrefSetFlag(PREF_FLAG_CONCISE_SKILLS, !PrefGetFlag(PREF_FLAG_CONCISE_SKILLS));
        return;
    case 'F':
        CamSetMode(CAM_MODE_FREE, !CamGetMode(CAM_MODE_FREE));
        GmViewRegisterKeys(GetView());
        return;
    case 'K': return MapToggleTerrainDebug();
    case 'L':
        m_isEchoingSkills = !m_isEchoingSkills;
        return GmChatNoticesEchoSkills(FrameGetChild(GetView(), GM_CHILD_CHAT_NOTICES), m_isEchoingSkills);
    case 'O': return MapTogglePathDebugTexture();
    case 'P': return MapTogglePathModel(PATH_COLOR);
    case 'S': return AgentResyncAll();
    case 'T': return GmWalkMoveToScreenPoint(GmViewPrepareCursorRay(GetView()));
    case 'V':
        MapSetPref(MAP_PREF_VIS_DEBUG, !MapGetPref(MAP_PREF_VIS_DEBUG));
        MapReportOcclusionPlanes();
        return;
    case 'Z': return SendChatCommand(u"/.hotkey 1 4");
    }
}

// Holding D switches between concise and full skill descriptions.
void CGmMaster::RestoreSkillDescriptions() {
    if (!m_areDescriptionsSwitched) return;
    m_areDescriptionsSwitched = false;
    PrefSetFlag(PREF_FLAG_CONCISE_SKILLS, !PrefGetFlag(PREF_FLAG_CONCISE_SKILLS));
}

// Shows each effect in turn, then none.
void CGmMaster::ShowNextPostEffect() {
    const bool hasShownAll = m_nextPostEffect == GM_POST_EFFECTS;
    constexpr f32 FULL_AMOUNT = 1;
    GmPostEffectShow(m_nextPostEffect, hasShownAll ? 0 : FULL_AMOUNT);
    m_nextPostEffect = hasShownAll ? 0 : m_nextPostEffect + 1;
}

void CGmMaster::LogPropUnderCursor() {
    const Coord2f cursor = GmViewPrepareCursorRay(GetView());
    const Coord3f rayOrigin = GrTransformViewToWorldPoint(cursor.x, cursor.y, GR_NEAR_PLANE);
    f32 distance = 25000;  // maximum distance
    u32 propIndex = 0;
    if (!MapQueryPropRay(rayOrigin, GrTransformViewToWorld(cursor.x, cursor.y), &distance, &propIndex))
        return LogMsg(LOG_NOTICE, "No prop intersection found");
    const char16_t * fileName = MapGetPropFileName(propIndex);
    if (const u32 fileId = fileName ? ExtractArchiveFileId(fileName) : 0)
        LogMsg(LOG_NOTICE, "Intersection with prop file 0x%x found", fileId);
    else
        LogMsgW(LOG_NOTICE, u"Intersection with prop file \"%s\" found", fileName ? fileName : u"");
}

void CGmMaster::ExamineSelectedAgent() {
    char command[32];
    char16_t wideCommand[ArrayLength(command)];
    std::snprintf(command, sizeof command, "/.examine %u", AvSelectGetTarget());
    std::copy(std::begin(command), std::end(command), wideCommand);
    SendChatCommand(wideCommand);
    AvCharMonitor(AvSelectGetTarget(), true);
}

void CGmMaster::ToggleExamineMode() {
    m_isExamining = !m_isExamining;
    TArray<u32> characters;
    if (!m_isExamining) AvEnumAgents(AV_TYPE_CHAR, &characters);
    for (const u32 agent : characters) AvCharMonitor(agent, false);
    CommPostCodedText(CHAT_NOTICE,
                      TextEncode(TEXT_PLAIN, {{TEXT_STR1, m_isExamining ? u"Examine mode enabled."
                                                                        : u"Examine mode disabled."}}));
}
