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
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/templates/tmplart.h"
#include "qv/ui/game/templates/tmplrules.h"
#include "qv/ui/game/templates/tmplsummary.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <string>
#include <vector>

namespace {

// --- entry

struct EntryParams {
    TmplSelection selection;
    u32 agent;
};
struct EntryUsabilityChanged {};  // The template fits now, or no longer: its position in the list changes.

class CEntry final : public GmRow {
public:
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

    std::u16string GetName() const {
        if (m_selection.kind == TmplSelection::PARENT_FOLDER) return u"..";
        if (m_selection.kind == TmplSelection::TEMPLATE) return AcctCliTemplateGetName(m_selection.id);
        std::u16string path = AcctCliTemplateFolderGetPath(m_selection.id);
        path.pop_back();
        return path.substr(path.rfind(u'\\') + 1);
    }
    u32 GetSortRank() const {  // position in the list, lowest first
        return m_selection.kind == TmplSelection::PARENT_FOLDER ? 0
               : m_selection.kind == TmplSelection::FOLDER      ? 1
               : m_isDimmed                                     ? 3
                                                                : 2;
    }
    void SetAgent(u32 agent) {
        m_agent = agent;
        RefreshUsability();
    }

private:
    static constexpr u32 CHILD_NAME = 0;

    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<EntryParams>())) return;
        const auto & params = *param.As<EntryParams>();
        m_selection = params.selection;
        FrameIgnoreMouse(FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc));
        CtlTextSetText(Child(CHILD_NAME), GetName().c_str());
        if (m_selection.kind == TmplSelection::TEMPLATE) {
            Listen<TemplateChanged>(&CEntry::OnTemplateChanged);
            Listen<SecondaryChoicesChanged>(&CEntry::OnProfessionsChanged);
        }
        SetAgent(params.agent);
    }
    void OnSelected(bool) override { RefreshColor(); }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 ICON_SIZE = 16, PADDING_LEFT = 2, BASELINE_OFFSET = 3;
        const u32 icon = m_selection.kind == TmplSelection::PARENT_FOLDER ? TMPL_ICON_UP
                         : m_selection.kind == TmplSelection::FOLDER      ? TMPL_ICON_FOLDER
                                                                          : TMPL_ICON_TEMPLATE;
        if (draw.Has(FRAME_LAYER_FACE))
            s_icons.Draw(Id(),
                         {PADDING_LEFT, draw.size.y - BASELINE_OFFSET - ICON_SIZE, PADDING_LEFT + ICON_SIZE,
                          draw.size.y - BASELINE_OFFSET},
                         icon, FRAME_LAYER_FACE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, HEIGHT}; }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 TEXT_X = 22;
        const f32 height = FrameCalcSize(Child(CHILD_NAME)).y;
        FrameSetRect(Child(CHILD_NAME), {TEXT_X, (msg.size.y - height) / 2},
                     {std::max(msg.size.x - TEXT_X, 1.0f), height});
        UpdateTipPlacement(msg.size.x);
    }
    // The tip opens above the entry, and further right if there is space, so that the names of other templates stay
    // visible.
    void UpdateTipPlacement(f32 width) {
        constexpr f32 INDENT_X = 250;
        const bool isIndented = width >= INDENT_X;
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_LEFT,
                             FRAME_TIP_BOTTOM | (isIndented ? FRAME_TIP_LEFT : FRAME_TIP_RIGHT),
                             {isIndented ? INDENT_X : 0, 0});
    }

    void OnTemplateChanged(const TemplateChanged & event) {
        if (event.templateId == m_selection.id) RefreshUsability();
    }
    void OnProfessionsChanged(const SecondaryChoicesChanged & event) {
        if (event.agent == m_agent) RefreshUsability();
    }
    void RefreshUsability() {
        if (m_selection.kind != TmplSelection::TEMPLATE) return RefreshColor();
        const TmplTip tip = {m_selection.id, m_agent};
        FrameSetTip(Id(), FRAME_STYLE_NONE, TmplTipProc, &tip, sizeof(tip));
        TemplateBuild build;
        const bool isDimmed = m_agent && (AcctCliTemplateGet(m_selection.id, &build) != TEMPLATE_DONE ||
                                          TmplCheckBuild(m_agent, build).problemFlags);
        const bool wasDimmed = std::exchange(m_isDimmed, isDimmed);
        RefreshColor();
        if (wasDimmed != isDimmed) Notify(EntryUsabilityChanged{});
    }
    void RefreshColor() {
        constexpr u32 COLORS[2][2] = {{UI_OFF_WHITE, UI_CREAM}, {UI_GREY, 0xFFB4B4B4}};
        CtlTextSetColor(Child(CHILD_NAME), COLORS[m_isDimmed][IsSelected()]);
    }

    static constexpr f32 HEIGHT = 21;
    static inline UiArtList s_icons{TMPL_ART_LIST};

    TmplSelection m_selection;
    u32 m_agent = 0;
    bool m_isDimmed = false;
};

bool IsEntryAfter(FrameId a, FrameId b) {
    const u32 rankA = CtlCall(a, &CEntry::GetSortRank), rankB = CtlCall(b, &CEntry::GetSortRank);
    if (rankA != rankB) return rankA > rankB;
    return CtlTextSelectableCompareNatural(CtlCall(a, &CEntry::GetName).c_str(),
                                           CtlCall(b, &CEntry::GetName).c_str()) > 0;
}

// --- list

u32 ToItemCode(const TmplSelection & selection) {
    return selection.id * 2 + (selection.kind == TmplSelection::TEMPLATE);
}
TmplSelection ToSelection(u32 itemCode) {
    if (itemCode & 1) return {TmplSelection::TEMPLATE, itemCode / 2};  // folders have even codes
    return itemCode ? TmplSelection{TmplSelection::FOLDER, itemCode / 2}
                    : TmplSelection{TmplSelection::PARENT_FOLDER};
}

class CList final : public UiCtlInstance {
public:
    TmplSelection GetSelection() const {
        u32 itemCode = 0;
        return CtlFrameListGetSelection(GetEntryList(), &itemCode) ? ToSelection(itemCode) : TmplSelection();
    }
    const char16_t * GetFolder() const { return m_folder.c_str(); }
    void SelectEntry(const TmplSelection & selection) {
        const u32 itemCode = ToItemCode(selection);
        if (selection.kind == TmplSelection::NOTHING || !CtlFrameListGetItemFrameId(GetEntryList(), itemCode))
            return CtlFrameListClearSelection(GetEntryList());
        CtlFrameListSetSelection(GetEntryList(), itemCode);
    }
    void OpenFolder();
    void ReloadTemplates() {
        AcctCliTemplateInvalidate(m_type);
        AcctCliTemplateLoad(m_type);
    }
    void SetAgent(u32 agent);

private:
    enum : u32 {
        CHILD_ENTRIES,
        CHILD_PATH,
    };

    void OnCreate(FrameParam param) override {
        static const CtlViewPage ENTRIES_PAGE = {FRAME_STYLE_NONE, CtlFrameListSelProc};
        if (!VERIFY(param.Is<TemplateType>())) return;
        m_type = *param.As<TemplateType>();
        FrameSetTextStyle(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_SINGLE_LINE,
                                      CHILD_PATH, CtlTextProc),
                          CONST_STYLE_LABEL);
        const FrameId entries =
            FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ENTRIES, UiCtlViewProc, &ENTRIES_PAGE);
        FrameSubclass(entries, UiCtlPanelSkinProc);
        HandleChild<ListSelected>(CHILD_ENTRIES, &CList::NotifyChanged);
        HandleChild<ListDeselected>(CHILD_ENTRIES, &CList::NotifyChanged);
        HandleChild(CHILD_ENTRIES, &CList::OnEntryNotified);
        HandleChild(CHILD_ENTRIES, &CList::OnActivated);
        Listen<TemplateAdded>(&CList::RefillList);  // its folder may be new, too
        Listen<TemplateRemoved>(&CList::OnTemplateRemoved);
        Listen<TemplatesReady>(&CList::OnTemplatesReady);
        ReloadTemplates();
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout layout(msg);
        layout.Add(Child(CHILD_PATH), GM_DOCK_TOP_ROW);
        layout.AddSpace(FrameGetFontHeight(Id()) / 2, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_ENTRIES), GM_DOCK_FILL);
    }

    FrameId GetEntryList() const { return Child(CHILD_ENTRIES); }
    void NotifyChanged() { Notify(TmplListChanged{}); }
    void OnEntryNotified(const ItemNotified & notified) {
        if (notified.notification.Is<EntryUsabilityChanged>())
            CtlFrameListResortItem(GetEntryList(), notified.item);
    }
    void OnActivated(const ListActivated & activated) {
        ToSelection(activated.item).kind == TmplSelection::TEMPLATE ? Notify(activated) : OpenFolder();
    }
    void OnTemplatesReady(const TemplatesReady & ready) {
        if (ready.type == m_type) RefillList();
    }
    void RefreshPath() {
        const std::u16string path = AcctCliTemplateGetRoot(m_type) + m_folder;
        const TArray<char16_t> nativePath = PathGetNative(path.c_str());
        std::u16string label;
        for (const char16_t c :
             nativePath[0] ? std::u16string_view(nativePath.Data()) : std::u16string_view(path))
            label.append(c == u'_' ? 2 : 1, c);  // In a label, a single underscore marks a shortcut key.
        CtlTextSetText(Child(CHILD_PATH), label.c_str());
    }
    // Keeps entries that remain, and with them the selection. Sorting is off while entries are added, to sort only
    // once.
    void RefillList() {
        std::vector<u32> expectedCodes, removedCodes;
        if (m_folder.size() > 1) expectedCodes.push_back(ToItemCode({TmplSelection::PARENT_FOLDER}));
        for (u32 id = 0; AcctCliTemplateNextFolder(m_type, m_folder.c_str(), &id);)
            expectedCodes.push_back(ToItemCode({TmplSelection::FOLDER, id}));
        for (u32 id = 0; AcctCliTemplateNext(m_type, m_folder.c_str(), &id);)
            expectedCodes.push_back(ToItemCode({TmplSelection::TEMPLATE, id}));
        std::ranges::sort(expectedCodes);
        for (CtlFrameListItem entry = CtlFrameListGetItem(GetEntryList(), CTLFRAMELIST_FIRST); entry.frame;
             entry = CtlFrameListGetItem(GetEntryList(), CTLFRAMELIST_AFTER, entry.code))
            if (!std::ranges::binary_search(expectedCodes, entry.code)) removedCodes.push_back(entry.code);
        RefreshPath();
        for (const u32 itemCode : removedCodes) CtlFrameListRemoveItem(GetEntryList(), itemCode);
        CtlFrameListSetSortHandler(GetEntryList(), nullptr);
        for (const u32 itemCode : expectedCodes)
            if (!CtlFrameListGetItemFrameId(GetEntryList(), itemCode)) AddEntry(ToSelection(itemCode));
        CtlFrameListSetSortHandler(GetEntryList(), IsEntryAfter);
    }
    void AddEntry(const TmplSelection & selection) {
        const EntryParams params = {selection, m_agent};
        CtlFrameListAddItem(GetEntryList(), FRAME_STYLE_NONE, ToItemCode(selection),
                            UiCtlInstanceProc<CEntry>, &params);
    }
    void OnTemplateRemoved(const TemplateRemoved & event) {
        const u32 itemCode = ToItemCode({TmplSelection::TEMPLATE, event.templateId});
        if (CtlFrameListGetItemFrameId(GetEntryList(), itemCode))
            CtlFrameListRemoveItem(GetEntryList(), itemCode);
    }

    TemplateType m_type = TEMPLATE_NONE;
    u32 m_agent = 0;
    std::u16string m_folder = u"\\";
};

void CList::OpenFolder() {
    const TmplSelection selection = GetSelection();
    if (selection.kind == TmplSelection::FOLDER) {
        m_folder = AcctCliTemplateFolderGetPath(selection.id);
    } else if (selection.kind == TmplSelection::PARENT_FOLDER) {
        m_folder.pop_back();
        m_folder.resize(m_folder.rfind(u'\\') + 1);
    } else {
        return;
    }
    RefillList();
    Notify(TmplListChanged{});
}

void CList::SetAgent(u32 agent) {
    if (!CtlSetIfChanged(&m_agent, agent)) return;
    CtlFrameListItem entry = CtlFrameListGetItem(GetEntryList(), CTLFRAMELIST_FIRST);
    std::vector<FrameId> entries;  // Sorting is off meanwhile, to sort only once.
    for (; entry.frame; entry = CtlFrameListGetItem(GetEntryList(), CTLFRAMELIST_AFTER, entry.code))
        entries.push_back(entry.frame);
    CtlFrameListSetSortHandler(GetEntryList(), nullptr);
    for (const FrameId entryFrame : entries) CtlCall(entryFrame, &CEntry::SetAgent, m_agent);
    CtlFrameListSetSortHandler(GetEntryList(), IsEntryAfter);
}

}  // namespace

void TmplListProc(const FrameMsg & msg) { UiCtlInstanceProc<CList>(msg); }

TmplSelection TmplListGetSelection(FrameId list) { return CtlCall(list, &CList::GetSelection); }
const char16_t * TmplListGetFolder(FrameId list) { return CtlCallOr(u"\\", list, &CList::GetFolder); }
void TmplListSelect(FrameId list, const TmplSelection & selection) {
    CtlCall(list, &CList::SelectEntry, selection);
}
void TmplListOpenFolder(FrameId list) { CtlCall(list, &CList::OpenFolder); }
void TmplListRefresh(FrameId list) { CtlCall(list, &CList::ReloadTemplates); }
void TmplListSetAgent(FrameId list, u32 agent) { CtlCall(list, &CList::SetAgent, agent); }
