#include "qv/ui/game/templates/tmpllist.h"
#include "base/os/system/path.h"
#include "base/rtl/array.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/char/chcli.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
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
struct LineFits {};  // or no longer: it belongs elsewhere in the list

class CLine final : public GmRow {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

    std::u16string Name() const {
        if (m_what.kind == TmplSelection::UP) return u"..";
        if (m_what.kind == TmplSelection::TEMPLATE) return AcctCliTemplateGetName(m_what.id);
        std::u16string path = AcctCliTemplateFolderGetPath(m_what.id);
        path.pop_back();
        return path.substr(path.rfind(u'\\') + 1);
    }
    u32 Rank() const {  // the higher, the farther behind
        return m_what.kind == TmplSelection::UP       ? 0
               : m_what.kind == TmplSelection::FOLDER ? 1
               : m_isPale                             ? 3
                                                      : 2;
    }
    void SetAgent(u32 agent) {
        m_agent = agent;
        Check();
    }

private:
    static constexpr u32 CHILD_NAME = 0;

    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<LineParam>())) return;
        const auto & made = *param.As<LineParam>();
        m_what = made.what;
        FrameIgnoreMouse(FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc));
        CtlTextSetText(Child(CHILD_NAME), Name().c_str());
        if (m_what.kind == TmplSelection::TEMPLATE) {
            Listen<TemplateChanged>(&CLine::OnTemplate);
            Listen<SecondaryChoicesChanged>(&CLine::OnProfessions);
        }
        SetAgent(made.agent);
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
        PlaceTip(msg.size.x);
    }
    // Above the line. If there is enough space, the tip leaves the names of the other templates visible.
    void PlaceTip(f32 width) {
        constexpr f32 INDENT = 250;
        const bool isWide = width >= INDENT;
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_LEFT,
                             FRAME_TIP_BOTTOM | (isWide ? FRAME_TIP_LEFT : FRAME_TIP_RIGHT),
                             {isWide ? INDENT : 0, 0});
    }

    void OnTemplate(const TemplateChanged & event) {
        if (event.templateId == m_what.id) Check();
    }
    void OnProfessions(const SecondaryChoicesChanged & event) {
        if (event.agent == m_agent) Check();
    }
    void Check() {
        if (m_what.kind != TmplSelection::TEMPLATE) return ShowColor();
        const TmplTip tip = {m_what.id, m_agent};
        FrameSetTip(Id(), 0, TmplTipProc, &tip, sizeof(tip));
        TemplateBuild build;
        const bool isPale = m_agent && (AcctCliTemplateGet(m_what.id, &build) != TEMPLATE_DONE ||
                                        TmplCheck(m_agent, build).faults);
        const bool wasPale = std::exchange(m_isPale, isPale);
        ShowColor();
        if (wasPale != isPale) Notify(LineFits{});
    }
    void ShowColor() {
        constexpr u32 COLORS[2][2] = {{UI_OFF_WHITE, UI_CREAM}, {UI_GREY, 0xFFB4B4B4}};
        CtlTextSetColor(Child(CHILD_NAME), COLORS[m_isPale][IsSelected()]);
    }

    static constexpr f32 HEIGHT = 21;
    static inline UiArtList s_art{TMPL_ART_LIST};

    TmplSelection m_what;
    u32 m_agent = 0;
    bool m_isPale = false;
};

bool IsBehind(FrameId a, FrameId b) {
    const u32 rank = CtlCall(a, &CLine::Rank), other = CtlCall(b, &CLine::Rank);
    if (rank != other) return rank > other;
    return CtlTextSelectableCompareNatural(CtlCall(a, &CLine::Name).c_str(),
                                           CtlCall(b, &CLine::Name).c_str()) > 0;
}

// --- the list ---------------------------------------------------------------------------------------------------

u32 CodeOf(const TmplSelection & what) { return what.id * 2 + (what.kind == TmplSelection::TEMPLATE); }
TmplSelection WhatIs(u32 code) {
    if (code & 1) return {TmplSelection::TEMPLATE, code / 2};
    return code ? TmplSelection{TmplSelection::FOLDER, code / 2} : TmplSelection{TmplSelection::UP};
}

class CList final : public UiCtlInstance {
public:
    TmplSelection Selected() const {
        u32 code = 0;
        return CtlFrameListGetSelection(Lines(), &code) ? WhatIs(code) : TmplSelection();
    }
    const char16_t * Folder() const { return m_folder.c_str(); }
    void Select(const TmplSelection & what) {
        const u32 code = CodeOf(what);
        if (what.kind == TmplSelection::NOTHING || !CtlFrameListGetItemFrameId(Lines(), code))
            return CtlFrameListClearSelection(Lines());
        CtlFrameListSetSelection(Lines(), code);
    }
    void Enter();
    void Refresh() {
        AcctCliTemplateClear(m_type);
        AcctCliTemplateLoad(m_type);
    }
    void SetAgent(u32 agent);

private:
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
                          CONST_STYLE_LABEL);
        const FrameId lines =
            FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LINES, UiCtlViewProc, &LINES);
        FrameSubclass(lines, UiCtlPanelSkinProc);
        HandleChild<ListSelected>(CHILD_LINES, &CList::OnChanged);
        HandleChild<ListDeselected>(CHILD_LINES, &CList::OnChanged);
        HandleChild(CHILD_LINES, &CList::OnLine);
        HandleChild(CHILD_LINES, &CList::OnActed);
        Listen<TemplateAdded>(&CList::Fill);  // its folder may be new, too
        Listen<TemplateRemoved>(&CList::OnRemoved);
        Listen<TemplatesReady>(&CList::OnReady);
        Refresh();
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout place(msg);
        place.Add(Child(CHILD_PATH), GM_DOCK_TOP_ROW);
        place.AddSpace(FrameGetFontHeight(Id()) / 2, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_LINES), GM_DOCK_FILL);
    }

    FrameId Lines() const { return Child(CHILD_LINES); }
    void OnChanged() { Notify(TmplListChanged{}); }
    void OnLine(const ItemNotified & line) {
        if (line.what.Is<LineFits>()) CtlFrameListResortItem(Lines(), line.item);
    }
    void OnActed(const ListActivated & line) {
        WhatIs(line.item).kind == TmplSelection::TEMPLATE ? Notify(line) : Enter();
    }
    void OnReady(const TemplatesReady & ready) {
        if (ready.type == m_type) Fill();
    }
    void ShowPath() {
        const std::u16string path = AcctCliTemplateGetRoot(m_type) + m_folder;
        const TArray<char16_t> native = PathGetNative(path.c_str());
        std::u16string shown;
        for (const char16_t c : native[0] ? std::u16string_view(native.Data()) : std::u16string_view(path))
            shown.append(c == u'_' ? 2 : 1, c);  // in a label one alone marks a key
        CtlTextSetText(Child(CHILD_PATH), shown.c_str());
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

    TemplateType m_type = TEMPLATE_NONE;
    u32 m_agent = 0;
    std::u16string m_folder = u"\\";
};

void CList::Enter() {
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

void CList::SetAgent(u32 agent) {
    if (!CtlSetIfChanged(&m_agent, agent)) return;
    CtlFrameListItem line = CtlFrameListGetItem(Lines(), CTLFRAMELIST_FIRST);
    std::vector<FrameId> lines;  // all of them are sorted at once
    for (; line.frame; line = CtlFrameListGetItem(Lines(), CTLFRAMELIST_AFTER, line.code))
        lines.push_back(line.frame);
    CtlFrameListSetSortHandler(Lines(), nullptr);
    for (const FrameId one : lines) CtlCall(one, &CLine::SetAgent, m_agent);
    CtlFrameListSetSortHandler(Lines(), IsBehind);
}

}  // namespace

void TmplListProc(const FrameMsg & msg) { UiCtlInstanceProc<CList>(msg); }

TmplSelection TmplListGetSelection(FrameId list) { return CtlCall(list, &CList::Selected); }
const char16_t * TmplListGetFolder(FrameId list) { return CtlCallOr(u"\\", list, &CList::Folder); }
void TmplListSelect(FrameId list, const TmplSelection & what) { CtlCall(list, &CList::Select, what); }
void TmplListEnter(FrameId list) { CtlCall(list, &CList::Enter); }
void TmplListRefresh(FrameId list) { CtlCall(list, &CList::Refresh); }
void TmplListSetAgent(FrameId list, u32 agent) { CtlCall(list, &CList::SetAgent, agent); }
