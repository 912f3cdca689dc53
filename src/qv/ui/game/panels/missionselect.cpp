// The party's leader chooses which mission they play, and whom they fight there. Either may be left to chance.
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

constexpr u32 ANY_MAP = 0;  // the first row
constexpr TextId TEXT_ANY_MAP{841}, TEXT_ABOUT_ANY_MAP{840};

template <class T>
const T & AnyOf(const std::vector<T> & all) {
    return all[RandomRange(0, static_cast<u32>(all.size()))];
}
TextId NameOf(u32 map) { return map ? ConstMissionGet(map).nameText : TEXT_ANY_MAP; }

// --- a mission: its picture, its name, and what it is about

class CMissionRow final : public GmRow {
    enum ChildCode : u32 {
        CHILD_PICTURE,
        CHILD_NAME,
        CHILD_TEXT,
    };
    static constexpr f32 HEIGHT = 100;

    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<u32>())) return;
        const u32 map = *param.As<u32>();
        const CodedChar * text = TextEncode(map ? ConstMissionGet(map).descriptionText : TEXT_ABOUT_ANY_MAP);
        const CtlViewPage page = {0, CtlTextMlProc, text};
        FrameCreate(Id(), 0, CHILD_PICTURE, UiCtlMapThumbProc, &map);
        FrameSetTextStyle(
            FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc, TextEncode(NameOf(map))),
            CONST_STYLE_HEADER_2);
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_TEXT, UiCtlViewProc, &page);
        for (const FrameId child :
             {Child(CHILD_PICTURE), Child(CHILD_NAME), CtlViewGetPage(Child(CHILD_TEXT))})
            FrameIgnoreMouse(child);
        FrameIgnoreMouse(Child(CHILD_TEXT));
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {std::max(msg.limit.x, 1.0f), HEIGHT}; }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 font = FrameGetFontHeight(Id()), gap = std::ceil(font / 2);
        GmDockLayout place(msg);
        place.Add(Child(CHILD_PICTURE), GM_DOCK_LEFT_TOP, Coord2f{msg.size.y, msg.size.y});
        place.AddSpace(gap, FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP | FRAME_MARGIN_BOTTOM);
        place.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        place.AddSpace(gap, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_TEXT), GM_DOCK_FILL);
    }
};

// --- whom they fight

class CFoes final : public UiCtlInstance {
public:
    void SetMap(u32 map) { CtlTextSetCodedText(Child(CHILD_MISSION), TextEncode(NameOf(map))); }
    u32 Choose() {
        const u32 index = CtlDropListGetSelection(Child(CHILD_LIST));
        return (index && index <= m_foes.size() ? m_foes[index - 1] : AnyOf(m_foes)).value;
    }

private:
    enum ChildCode : u32 {
        CHILD_MISSION,
        CHILD_LABEL,
        CHILD_LIST,
        CHILD_TEXT,
    };
    static constexpr TextId TEXT_ANY_FOE{838}, TEXT_ABOUT_ANY_FOE{839};

    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_FOE{837};
        if (!VERIFY(param.Is<MissionChoice>())) return;
        const MissionChoice & choice = *param.As<MissionChoice>();
        m_foes.assign(choice.foes, choice.foes + choice.foeCount);
        FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_MISSION, CtlTextProc);
        FrameSetTextStyle(Child(CHILD_MISSION), CONST_STYLE_HEADER_2);
        FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_LABEL, CtlTextProc, TextEncode(TEXT_FOE));
        const FrameId list = FrameCreate(Id(), 0, CHILD_LIST, UiCtlDropListProc);
        CtlDropListAddItem(list, TextEncode(TEXT_ANY_FOE));
        for (const MissionFoe & foe : m_foes) CtlDropListAddItem(list, TextEncode(foe.name));
        CtlDropListSetSelection(list, 0);
        const CtlViewPage page = {0, CtlTextMlProc, TextEncode(TEXT_ABOUT_ANY_FOE)};
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_TEXT, UiCtlViewProc, &page);
        HandleChild(CHILD_LIST, &CFoes::OnFoe);
    }
    void OnFoe(const ListSelected & selected) {
        const u32 index = selected.item;
        const bool isAny = !index || !VERIFY(index <= m_foes.size());
        UiCtlViewSetText(Child(CHILD_TEXT),
                         TextEncode(isAny ? TEXT_ABOUT_ANY_FOE : m_foes[index - 1].description));
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 HEIGHT = 120;
        msg.size = {std::max(msg.limit.x, 1.0f), HEIGHT};
    }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 gap = std::ceil(FrameGetFontHeight(Id()) / 2);
        GmDockLayout place(msg);
        place.AddSpace(gap, FRAME_MARGIN_TOP | FRAME_MARGIN_BOTTOM);
        place.Add(Child(CHILD_MISSION), GM_DOCK_TOP_ROW);
        place.AddSpace(gap, FRAME_MARGIN_TOP);
        const f32 top = place.Free().y1, height = FrameCalcSize(Child(CHILD_LIST), {0, 0}).y;
        const Coord2f label = FrameCalcSize(Child(CHILD_LABEL), {0, 0});
        FrameSetRect(Child(CHILD_LABEL), {0, top - (height + label.y) / 2}, label);
        FrameSetRect(Child(CHILD_LIST), {label.x + gap, top - height},
                     {std::max(msg.size.x - label.x - gap, 1.0f), height});
        place.AddSpace(height + gap, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_TEXT), GM_DOCK_FILL);
    }

    std::vector<MissionFoe> m_foes;
};

// --- the window

class CMissionSelect final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_OK,
        CHILD_CANCEL,
        CHILD_MAPS,
        CHILD_FOES,
    };

    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMap(const ListSelected & selected) { CtlCall(Child(CHILD_FOES), &CFoes::SetMap, selected.item); }
    void Confirm();

    std::vector<u32> m_maps;
};

void CMissionSelect::OnCreate(FrameParam param) {
    constexpr TextId TEXT_ENTER{31436};
    const auto * choice = param.As<MissionChoice>();
    if (!VERIFY(choice && choice->missionCount && choice->foeCount)) return;
    m_maps.assign(choice->missions, choice->missions + choice->missionCount);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_OK, UiCtlBtnProc, TextEncode(TEXT_ENTER));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_CANCEL, UiCtlBtnProc, TextEncode(TEXT_CANCEL));
    FrameCreate(Id(), 0, CHILD_FOES, UiCtlInstanceProc<CFoes>, choice);
    const CtlViewPage page = {CTLFRAMELIST_STYLE_AUTO_SELECT | CTLFRAMELIST_STYLE_KEEP_SELECTION,
                              CtlFrameListSelProc};
    const FrameId list = FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_MAPS, UiCtlViewProc, &page);
    FrameSubclass(list, UiCtlPanelSkinProc);
    HandleChild(CHILD_MAPS, &CMissionSelect::OnMap);  // the first row is chosen when it comes
    CtlFrameListAddItem(list, 0, ANY_MAP, UiCtlInstanceProc<CMissionRow>, &ANY_MAP);
    for (const u32 & map : m_maps) CtlFrameListAddItem(list, 0, map, UiCtlInstanceProc<CMissionRow>, &map);
    HandleChild(CHILD_OK, &CMissionSelect::Confirm);
    HandleChild(CHILD_CANCEL, &CMissionSelect::Close);
    HandleChild<ListActivated>(CHILD_MAPS, &CMissionSelect::Confirm);
}

void CMissionSelect::Confirm() {
    u32 map = ANY_MAP;
    if (m_maps.empty()) return;
    CtlFrameListGetSelection(Child(CHILD_MAPS), &map);
    Notify(GmMissionChosen{map ? map : AnyOf(m_maps), CtlCall(Child(CHILD_FOES), &CFoes::Choose)});
    if (!IsDestroyed()) FrameDestroy(Id());
}

void CMissionSelect::OnSize(const FrameMsgSize & msg) {
    constexpr GmDockLayout::Params BUTTON = GmDockLayout::MinWidth(100);
    constexpr f32 BETWEEN = 4;
    const f32 height = FrameCalcSize(Child(CHILD_OK), {0, 0}).y;
    GmDockLayout buttons(FrameMsgSize{{msg.size.x, height}});
    buttons.Add(Child(CHILD_CANCEL), GM_DOCK_RIGHT, BUTTON);
    buttons.AddSpace(BETWEEN, FRAME_MARGIN_RIGHT);
    buttons.Add(Child(CHILD_OK), GM_DOCK_RIGHT, BUTTON);
    GmDockLayout place(msg);
    place.AddSpace(height + BETWEEN, FRAME_MARGIN_BOTTOM);
    place.Add(Child(CHILD_FOES), GM_DOCK_BOTTOM_ROW);
    place.Add(Child(CHILD_MAPS), GM_DOCK_FILL);
}

}  // namespace

void MissionSelectProc(const FrameMsg & msg) { UiCtlInstanceProc<CMissionSelect>(msg); }
