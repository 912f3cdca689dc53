#include "qv/ui/game/templates/tmpllist.h"
#include "base/os/system/ansi.h"
#include "base/os/system/path.h"
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "host/system/file.h"
#include "qv/char/chcli.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/templates/tmplart.h"
#include "qv/ui/game/templates/tmplrules.h"
#include "qv/ui/game/templates/tmplsummary.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <string>
#include <vector>

namespace {

// --- one line ---------------------------------------------------------------------------------------------------

struct LineParam {
    TmplSelection what;
    u32 agent;
};
struct LineSetAgent {
    static constexpr u32 ID = 72;
    u32 agent;
};
struct LineAsk {
    static constexpr u32 ID = 73;
    TmplSelection what = {};
    std::u16string name = {};
    bool isPale = false;
};
struct LineFits {};  // or no longer: it belongs elsewhere in the list

class CLine final : public GmRow {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    static constexpr u32 CHILD_NAME = 0;

    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<LineParam>())) return;
        const auto & made = *param.As<LineParam>();
        m_what = made.what;
        FrameIgnoreMouse(FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc));
        CtlTextSetText(Child(CHILD_NAME), Name().c_str());
        Handle<LineSetAgent>(&CLine::SetAgent);
        Handle<LineAsk>(&CLine::Ask);
        if (m_what.kind == TmplSelection::TEMPLATE) {
            Listen<TemplateChanged>(&CLine::OnTemplate);
            Listen<SecondariesChanged>(&CLine::OnProfessions);
        }
        SetAgent({made.agent});
    }
    void OnSelected(bool) override { ShowColor(); }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 SIDE = 16, DOWN = 3;
        const u32 icon = m_what.kind == TmplSelection::UP       ? TMPL_ICON_UP
                         : m_what.kind == TmplSelection::FOLDER ? TMPL_ICON_FOLDER
                                                                : TMPL_ICON_TEMPLATE;
        if (draw.Has(FRAME_LAYER_FACE))
            s_art.Draw(Id(), {2, draw.size.y - DOWN - SIDE, 2 + SIDE, draw.size.y - DOWN}, icon,
                       FRAME_LAYER_FACE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, HEIGHT}; }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 TEXT = 22;
        const f32 height = FrameCalcSize(Child(CHILD_NAME), {0, 0}).y;
        FrameSetRect(Child(CHILD_NAME), {TEXT, (msg.size.y - height) / 2},
                     {std::max(msg.size.x - TEXT, 1.0f), height});
    }

    std::u16string Name() const {
        if (m_what.kind == TmplSelection::UP) return u"..";
        if (m_what.kind == TmplSelection::TEMPLATE) return AcctCliTemplateGetName(m_what.id);
        std::u16string path = AcctCliTemplateFolderGetPath(m_what.id);
        path.pop_back();
        return path.substr(path.rfind(u'\\') + 1);
    }
    void Ask(LineAsk & ask) {
        ask.what = m_what;
        ask.name = Name();
        ask.isPale = m_isPale;
    }
    void SetAgent(const LineSetAgent & set) {
        m_agent = set.agent;
        Check();
    }
    void OnTemplate(const TemplateChanged & event) {
        if (event.templateId == m_what.id) Check();
    }
    void OnProfessions(const SecondariesChanged & event) {
        if (event.agent == m_agent) Check();
    }
    void Check() {
        if (m_what.kind != TmplSelection::TEMPLATE) return ShowColor();
        const TmplTip tip = {m_what.id, m_agent};
        FrameSetTip(Id(), 0, TmplTipProc, &tip, sizeof(tip));
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_TOP | FRAME_TIP_LEFT);
        TemplateBuild build;
        const bool isPale = m_agent && (AcctCliTemplateGet(m_what.id, &build) != TEMPLATE_DONE ||
                                        TmplCheck(m_agent, build).faults);
        const bool wasPale = std::exchange(m_isPale, isPale);
        ShowColor();
        if (wasPale != isPale) Notify(LineFits{});
    }
    void ShowColor() {
        constexpr u32 COLORS[2][2] = {{0xFFF0F0F0, 0xFFFFEAB8}, {0xFFA0A0A0, 0xFFB4B4B4}};
        CtlTextSetColor(Child(CHILD_NAME), COLORS[m_isPale][IsSelected()]);
    }

    static constexpr f32 HEIGHT = 21;
    static inline UiArtList s_art{TMPL_ART_LIST};

    TmplSelection m_what;
    u32 m_agent = 0;
    bool m_isPale = false;
};

bool IsBehind(FrameId a, FrameId b) {
    LineAsk one, other;
    FrameSend(a, one);
    FrameSend(b, other);
    const auto rank = [](const LineAsk & line) {
        return line.what.kind == TmplSelection::UP       ? 0
               : line.what.kind == TmplSelection::FOLDER ? 1
               : line.isPale                             ? 3
                                                         : 2;
    };
    if (rank(one) != rank(other)) return rank(one) > rank(other);
    return CtlTextSelectableCompareNatural(one.name.c_str(), other.name.c_str()) > 0;
}

// --- the list ---------------------------------------------------------------------------------------------------

u32 CodeOf(const TmplSelection & what) { return what.id * 2 + (what.kind == TmplSelection::TEMPLATE); }
TmplSelection WhatIs(u32 code) {
    if (code & 1) return {TmplSelection::TEMPLATE, code / 2};
    return code ? TmplSelection{TmplSelection::FOLDER, code / 2} : TmplSelection{TmplSelection::UP};
}

struct ListAsk {
    static constexpr u32 ID = 70;
    TmplSelection what = {};
    const char16_t * folder = u"\\";
};
struct ListSelect {
    static constexpr u32 ID = 71;
    TmplSelection what;
};
struct ListEnter {
    static constexpr u32 ID = 72;
};
struct ListRefresh {
    static constexpr u32 ID = 73;
};
struct ListSetAgent {
    static constexpr u32 ID = 74;
    u32 agent;
};

class CList final : public UiCtlInstance {
    enum : u32 {
        CHILD_LINES,
        CHILD_PATH,
    };

    void OnCreate(FrameParam param) override {
        static const CtlViewPage LINES = {0, CtlFrameListSelProc};
        if (!VERIFY(param.Is<TemplateType>())) return;
        m_type = *param.As<TemplateType>();
        FrameSetTextStyle(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_SINGLE_LINE,
                                      CHILD_PATH, CtlTextProc),
                          CONST_STYLE_DEEMPHASIS);
        const FrameId lines =
            FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LINES, UiCtlViewProc, &LINES);
        FrameSubclass(lines, UiCtlPanelSkinProc);
        Handle<ListAsk>(&CList::Ask);
        Handle<ListSelect>(&CList::Select);
        Handle<ListEnter>(&CList::Enter);
        Handle<ListRefresh>(&CList::Refresh);
        Handle<ListSetAgent>(&CList::SetAgent);
        When<ListSelected>(CHILD_LINES, &CList::OnChanged);
        When<ListDeselected>(CHILD_LINES, &CList::OnChanged);
        When(CHILD_LINES, &CList::OnLine);
        When(CHILD_LINES, &CList::OnActed);
        Listen<TemplateAdded>(&CList::Fill);  // its folder may be new, too
        Listen<TemplateRemoved>(&CList::OnRemoved);
        Listen<TemplatesReady>(&CList::OnReady);
        Refresh();
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmPlace place(msg);
        place.Add(Child(CHILD_PATH), GM_PLACE_TOP_ROW);
        place.AddSpace(FrameGetFontHeight(Id()) / 4, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_LINES), GM_PLACE_REST);
    }

    FrameId Lines() const { return Child(CHILD_LINES); }
    TmplSelection Selected() const {
        u32 code = 0;
        return CtlFrameListGetSelection(Lines(), &code) ? WhatIs(code) : TmplSelection();
    }
    void Ask(ListAsk & ask) {
        ask.what = Selected();
        ask.folder = m_folder.c_str();
    }
    void Select(const ListSelect & select) {
        const u32 code = CodeOf(select.what);
        if (select.what.kind == TmplSelection::NOTHING || !CtlFrameListGetItemFrameId(Lines(), code))
            return CtlFrameListClearSelection(Lines());
        CtlFrameListSetSelection(Lines(), code);
    }
    void OnChanged() { Notify(TmplListChanged{}); }
    void OnLine(const ItemNotified & line) {
        if (line.what.Is<LineFits>()) CtlFrameListResortItem(Lines(), line.item);
    }
    void OnActed(const ListActed & line) {
        WhatIs(line.item).kind == TmplSelection::TEMPLATE ? Notify(line) : Enter();
    }
    void Enter() {
        const TmplSelection what = Selected();
        if (what.kind == TmplSelection::FOLDER) {
            m_folder = AcctCliTemplateFolderGetPath(what.id);
        } else if (what.kind == TmplSelection::UP) {
            m_folder.pop_back();
            m_folder.resize(m_folder.rfind(u'\\') + 1);
        } else {
            return;
        }
        Fill();
        Notify(TmplListChanged{});
    }

    void Refresh() {
        AcctCliTemplateClear(m_type);
        AcctCliTemplateLoad(m_type);
    }
    void OnReady(const TemplatesReady & ready) {
        if (ready.type == m_type) Fill();
    }
    void ShowPath() {  // as the player knows it from his system
        const std::u16string path = AcctCliTemplateGetRoot(m_type) + m_folder;
        char native[4 * MAX_PATH];
        const bool isKnown = HostPathToSystem(native, sizeof(native), path.c_str());
        CtlTextSetText(Child(CHILD_PATH), isKnown ? &StrAnsiToWide(native)[0] : path.c_str());
    }
    // Lines that belong here stay, and so does the selection. All are sorted at once.
    void Fill() {
        std::vector<u32> wanted, gone;
        if (m_folder.size() > 1) wanted.push_back(CodeOf({TmplSelection::UP}));
        for (u32 id = 0; AcctCliTemplateNextFolder(m_type, m_folder.c_str(), &id);)
            wanted.push_back(CodeOf({TmplSelection::FOLDER, id}));
        for (u32 id = 0; AcctCliTemplateNext(m_type, m_folder.c_str(), &id);)
            wanted.push_back(CodeOf({TmplSelection::TEMPLATE, id}));
        std::ranges::sort(wanted);
        for (CtlFrameListItem line = CtlFrameListGetItem(Lines(), CTLFRAMELIST_FIRST); line.frame;
             line = CtlFrameListGetItem(Lines(), CTLFRAMELIST_AFTER, line.code))
            if (!std::ranges::binary_search(wanted, line.code)) gone.push_back(line.code);
        ShowPath();
        for (const u32 code : gone) CtlFrameListRemoveItem(Lines(), code);
        CtlFrameListSetSortHandler(Lines(), nullptr);
        for (const u32 code : wanted)
            if (!CtlFrameListGetItemFrameId(Lines(), code)) Add(WhatIs(code));
        CtlFrameListSetSortHandler(Lines(), IsBehind);
    }
    void Add(const TmplSelection & what) {
        const LineParam made = {what, m_agent};
        CtlFrameListAddItem(Lines(), 0, CodeOf(what), UiCtlInstanceProc<CLine>, &made);
    }
    void OnRemoved(const TemplateRemoved & event) {
        const u32 code = CodeOf({TmplSelection::TEMPLATE, event.templateId});
        if (CtlFrameListGetItemFrameId(Lines(), code)) CtlFrameListRemoveItem(Lines(), code);
    }
    void SetAgent(const ListSetAgent & set) {
        if (std::exchange(m_agent, set.agent) == set.agent) return;
        CtlFrameListItem line = CtlFrameListGetItem(Lines(), CTLFRAMELIST_FIRST);
        std::vector<FrameId> lines;  // all of them are sorted at once
        for (; line.frame; line = CtlFrameListGetItem(Lines(), CTLFRAMELIST_AFTER, line.code))
            lines.push_back(line.frame);
        CtlFrameListSetSortHandler(Lines(), nullptr);
        for (const FrameId one : lines) FrameSend(one, LineSetAgent{m_agent});
        CtlFrameListSetSortHandler(Lines(), IsBehind);
    }

    TemplateType m_type = TEMPLATE_NONE;
    u32 m_agent = 0;
    std::u16string m_folder = u"\\";
};

}  // namespace

void TmplListProc(const FrameMsg & msg) { UiCtlInstanceProc<CList>(msg); }

static ListAsk Ask(FrameId list) { return FrameAsk<ListAsk>(list); }
TmplSelection TmplListGetSelection(FrameId list) { return Ask(list).what; }
const char16_t * TmplListGetFolder(FrameId list) { return Ask(list).folder; }
void TmplListSelect(FrameId list, const TmplSelection & what) { FrameSend(list, ListSelect{what}); }
void TmplListEnter(FrameId list) { FrameSend(list, ListEnter{}); }
void TmplListRefresh(FrameId list) { FrameSend(list, ListRefresh{}); }
void TmplListSetAgent(FrameId list, u32 agent) { FrameSend(list, ListSetAgent{agent}); }
