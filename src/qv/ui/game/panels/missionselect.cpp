// The dialog in which the party's leader selects a mission and an opponent. Either can be random.
#include "base/rtl/random.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/shared/uimapthumb.h"
#include <algorithm>
#include <cmath>
#include <vector>

namespace {

constexpr u32 RANDOM_MAP = 0;  // first row of the list
constexpr TextId TEXT_RANDOM_MAP{841}, TEXT_RANDOM_MAP_DESCRIPTION{840};

template <class T>
const T & PickRandom(const std::vector<T> & items) {
    return items[RandomRange(0, static_cast<u32>(items.size()))];
}
TextId GetMapName(u32 map) { return map ? ConstMissionGet(map).nameText : TEXT_RANDOM_MAP; }

// --- a row of the list: image, name and description of a mission

class CMissionRow final : public GmRow {
    enum ChildCode : u32 {
        CHILD_IMAGE,
        CHILD_NAME,
        CHILD_TEXT,
    };
    static constexpr f32 HEIGHT = 100;

    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<u32>())) return;
        const u32 map = *param.As<u32>();
        const CodedChar * text =
            TextEncode(map ? ConstMissionGet(map).descriptionText : TEXT_RANDOM_MAP_DESCRIPTION);
        const CtlViewPage page = {FRAME_STYLE_NONE, CtlTextMlProc, text};
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_IMAGE, UiCtlMapThumbProc, &map);
        FrameSetTextStyle(FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc,
                                      TextEncode(GetMapName(map))),
                          CONST_STYLE_HEADER_2);
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_TEXT, UiCtlViewProc, &page);
        for (const FrameId child : {Child(CHILD_IMAGE), Child(CHILD_NAME), CtlViewGetPage(Child(CHILD_TEXT))})
            FrameIgnoreMouse(child);
        FrameIgnoreMouse(Child(CHILD_TEXT));
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {std::max(msg.limit.x, 1.0f), HEIGHT}; }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 lineHeight = FrameGetFontHeight(Id()), gap = std::ceil(lineHeight / 2);
        GmDockLayout layout(msg);
        layout.Add(Child(CHILD_IMAGE), GM_DOCK_LEFT_TOP, Coord2f{msg.size.y, msg.size.y});
        layout.AddSpace(gap, FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP | FRAME_MARGIN_BOTTOM);
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        layout.AddSpace(gap, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_TEXT), GM_DOCK_FILL);
    }
};

// --- selection of the opponent

class COpponentPanel final : public UiCtlInstance {
public:
    void SetMap(u32 map) { CtlTextSetCodedText(Child(CHILD_MISSION), TextEncode(GetMapName(map))); }
    u32 GetOpponentId() {
        const u32 index = CtlDropListGetSelection(Child(CHILD_LIST));
        return (index && index <= m_opponents.size() ? m_opponents[index - 1] : PickRandom(m_opponents))
            .opponentId;
    }

private:
    enum ChildCode : u32 {
        CHILD_MISSION,
        CHILD_LABEL,
        CHILD_LIST,
        CHILD_TEXT,
    };
    static constexpr TextId TEXT_ANY_OPPONENT{838}, TEXT_ANY_OPPONENT_DESCRIPTION{839};

    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_OPPONENT{837};
        if (!VERIFY(param.Is<MissionChoice>())) return;
        const MissionChoice & choice = *param.As<MissionChoice>();
        m_opponents.assign(choice.opponents, choice.opponents + choice.opponentCount);
        FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_MISSION, CtlTextProc);
        FrameSetTextStyle(Child(CHILD_MISSION), CONST_STYLE_HEADER_2);
        FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_LABEL, CtlTextProc, TextEncode(TEXT_OPPONENT));
        const FrameId list = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_LIST, UiCtlDropListProc);
        CtlDropListAddItem(list, TextEncode(TEXT_ANY_OPPONENT));
        for (const MissionOpponent & opponent : m_opponents)
            CtlDropListAddItem(list, TextEncode(opponent.name));
        CtlDropListSetSelection(list, 0);
        const CtlViewPage page = {FRAME_STYLE_NONE, CtlTextMlProc, TextEncode(TEXT_ANY_OPPONENT_DESCRIPTION)};
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_TEXT, UiCtlViewProc, &page);
        HandleChild(CHILD_LIST, &COpponentPanel::OnOpponentSelected);
    }
    void OnOpponentSelected(const ListSelected & selected) {
        const u32 index = selected.item;
        const bool isAny = !index || !VERIFY(index <= m_opponents.size());
        UiCtlViewSetText(Child(CHILD_TEXT), TextEncode(isAny ? TEXT_ANY_OPPONENT_DESCRIPTION
                                                             : m_opponents[index - 1].description));
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 HEIGHT = 160;
        msg.size = {std::max(msg.limit.x, 1.0f), HEIGHT};
    }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 gap = std::ceil(FrameGetFontHeight(Id()) / 2);
        GmDockLayout layout(msg);
        layout.AddSpace(gap, FRAME_MARGIN_TOP | FRAME_MARGIN_BOTTOM);
        layout.Add(Child(CHILD_MISSION), GM_DOCK_TOP_ROW);
        layout.AddSpace(gap, FRAME_MARGIN_TOP);
        const f32 top = layout.FreeArea().y1, height = FrameCalcSize(Child(CHILD_LIST)).y;
        const Coord2f labelSize = FrameCalcSize(Child(CHILD_LABEL));
        FrameSetRect(Child(CHILD_LABEL), {0, top - (height + labelSize.y) / 2}, labelSize);
        FrameSetRect(Child(CHILD_LIST), {labelSize.x + gap, top - height},
                     {std::max(msg.size.x - labelSize.x - gap, 1.0f), height});
        layout.AddSpace(height + gap, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_TEXT), GM_DOCK_FILL);
    }

    std::vector<MissionOpponent> m_opponents;
};

// --- window

class CMissionSelect final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_OK,
        CHILD_CANCEL,
        CHILD_MAPS,
        CHILD_OPPONENT,
    };

    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMapSelected(const ListSelected & selected) {
        CtlCall(Child(CHILD_OPPONENT), &COpponentPanel::SetMap, selected.item);
    }
    void ConfirmSelection();

    std::vector<u32> m_maps;
};

void CMissionSelect::OnCreate(FrameParam param) {
    constexpr TextId TEXT_ENTER{31436};
    const auto * choice = param.As<MissionChoice>();
    if (!VERIFY(choice && choice->missionCount && choice->opponentCount)) return;
    m_maps.assign(choice->missions, choice->missions + choice->missionCount);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_OK, UiCtlBtnProc, TextEncode(TEXT_ENTER));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_CANCEL, UiCtlBtnProc, TextEncode(TEXT_CANCEL));
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_OPPONENT, UiCtlInstanceProc<COpponentPanel>, choice);
    const CtlViewPage page = {CTLFRAMELIST_STYLE_AUTO_SELECT | CTLFRAMELIST_STYLE_KEEP_SELECTION,
                              CtlFrameListSelProc};
    const FrameId list = FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_MAPS, UiCtlViewProc, &page);
    FrameSubclass(list, UiCtlPanelSkinProc);
    // must come before the first row, which is selected when it is added
    HandleChild(CHILD_MAPS, &CMissionSelect::OnMapSelected);
    CtlFrameListAddItem(list, FRAME_STYLE_NONE, RANDOM_MAP, UiCtlInstanceProc<CMissionRow>, &RANDOM_MAP);
    for (const u32 & map : m_maps)
        CtlFrameListAddItem(list, FRAME_STYLE_NONE, map, UiCtlInstanceProc<CMissionRow>, &map);
    HandleChild(CHILD_OK, &CMissionSelect::ConfirmSelection);
    HandleChild(CHILD_CANCEL, &CMissionSelect::Close);
    HandleChild<ListActivated>(CHILD_MAPS, &CMissionSelect::ConfirmSelection);
}

void CMissionSelect::ConfirmSelection() {
    u32 map = RANDOM_MAP;
    if (m_maps.empty()) return;
    CtlFrameListGetSelection(Child(CHILD_MAPS), &map);
    Notify(GmMissionChosen{map ? map : PickRandom(m_maps),
                           CtlCall(Child(CHILD_OPPONENT), &COpponentPanel::GetOpponentId)});
    if (!IsDestroyed()) FrameDestroy(Id());
}

void CMissionSelect::OnSize(const FrameMsgSize & msg) {
    constexpr GmDockLayout::Params BUTTON_SIZE = GmDockLayout::MinWidth(100);
    constexpr f32 SPACING = 4;
    const f32 height = FrameCalcSize(Child(CHILD_OK)).y;
    GmDockLayout buttons(FrameMsgSize{{msg.size.x, height}});
    buttons.Add(Child(CHILD_CANCEL), GM_DOCK_RIGHT, BUTTON_SIZE);
    buttons.AddSpace(SPACING, FRAME_MARGIN_RIGHT);
    buttons.Add(Child(CHILD_OK), GM_DOCK_RIGHT, BUTTON_SIZE);
    GmDockLayout layout(msg);
    layout.AddSpace(height + SPACING, FRAME_MARGIN_BOTTOM);
    layout.Add(Child(CHILD_OPPONENT), GM_DOCK_BOTTOM_ROW);
    layout.Add(Child(CHILD_MAPS), GM_DOCK_FILL);
}

}  // namespace

void MissionSelectProc(const FrameMsg & msg) { UiCtlInstanceProc<CMissionSelect>(msg); }
