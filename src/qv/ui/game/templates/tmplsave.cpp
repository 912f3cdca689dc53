// Saves a build as a template: a given one, or the character's current skills or equipment.
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/comm/comm.h"
#include "qv/item/itclipvp.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/templates/tmplbrowser.h"
#include "qv/ui/game/templates/tmplrules.h"
#include "qv/ui/game/templates/tmplsummary.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include <string>

constexpr TextId TEXT_SAVE{50492}, TEXT_REPLACE{25413};

namespace {

class CSave final : public CTmplBrowser {
    enum : u32 {
        CHILD_NAME = CHILD_FIRST_DERIVED,
        CHILD_LABEL,
    };
    static constexpr u32 NAME_CHARS = 260;

    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;

    void OnSelectionChanged(const TmplSelection & selection) override;
    bool ValidateInput() override { return m_build.type != TEMPLATE_NONE && !GetTypedName().empty(); }
    void RunAction() override;
    void OnEquipmentReady(const PvpItemsReady & event);
    void OnHeroLeft(const HeroDeactivated & event);
    void OnNameTyped();
    void RefreshSummary();
    std::u16string GetTypedName() const {
        char16_t name[NAME_CHARS];
        CtlEditGetText(Child(CHILD_NAME), name, NAME_CHARS);
        return name;
    }

    TemplateType m_type = TEMPLATE_NONE;
    TemplateBuild m_build;  // type NONE until the equipment has arrived
    u32 m_agent = 0;
    std::u16string m_agentName;          // the character's name, coded
    bool m_isSelectionFromName = false;  // set while a typed name selects its entry
};

}  // namespace

void TmplSaveProc(const FrameMsg & msg) { UiCtlInstanceProc<CSave>(msg); }

void CSave::OnCreate(FrameParam param) {
    constexpr TextId TEXT_NAME{50801};
    if (!VERIFY(param.Is<TemplateSave>())) return;
    const auto & params = *param.As<TemplateSave>();
    m_type = static_cast<TemplateType>(params.type);
    m_agent = params.agent;
    if (!VERIFY(m_type < TEMPLATE_NONE && (m_agent || params.build))) return;
    if (const CodedChar * name = m_agent ? CharCliAgentGetName(m_agent) : nullptr)
        m_agentName = reinterpret_cast<const char16_t *>(name);
    if (!m_agent)
        m_build = *static_cast<const TemplateBuild *>(params.build);
    else if (m_type == TEMPLATE_SKILLS)
        m_build = TmplGetCurrentSkills(m_agent);
    else
        ItemCliPvpRequest(GmItemAgentGetInventory(m_agent));
    CreateBrowser(m_type, TEXT_SAVE);
    CtlTextSetColor(
        FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_LABEL, CtlTextProc, TextEncode(TEXT_NAME)),
        UI_CREAM);
    CtlEditSetMaxChars(FrameCreate(Id(), CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_ENABLE_IME, CHILD_NAME,
                                   GmEditProc, nullptr, u"EdtName"),
                       NAME_CHARS);
    FrameCreate(Id(), TMPL_SUMMARY_CODE, CHILD_SUMMARY, TmplSummaryProc);
    HandleChild<EditChanged>(CHILD_NAME, &CSave::OnNameTyped);
    HandleChild<EditEnter>(CHILD_NAME, &CSave::PressDefaultButton);
    HandleChild<ListActivated>(CHILD_LIST, &CSave::PressDefaultButton);
    Listen<HeroDeactivated>(&CSave::OnHeroLeft);
    Listen<PvpItemsReady>(&CSave::OnEquipmentReady);
    RefreshSummary();
    RefreshButtons();
    FrameSetFocus(Child(CHILD_NAME));
}

void CSave::OnEquipmentReady(const PvpItemsReady & event) {
    if (m_build.type != TEMPLATE_NONE || !m_agent || event.inventory != GmItemAgentGetInventory(m_agent))
        return;
    TmplGetCurrentEquipment(m_agent, &m_build);
    RefreshSummary();
    RefreshButtons();
}

void CSave::OnHeroLeft(const HeroDeactivated & event) {  // A build that has been read can still be saved.
    constexpr TextId TEXT_HERO_LEFT{55528};
    if (event.agent != m_agent) return;
    m_agent = 0;
    if (m_build.type != TEMPLATE_NONE) return;
    ShowNotice(TextEncode(TEXT_HERO_LEFT,
                          {{TEXT_CODED1, reinterpret_cast<const CodedChar *>(m_agentName.c_str())}}));
    RefreshButtons();
}

// Selecting a template enters its name; typing a name selects the template.
void CSave::OnSelectionChanged(const TmplSelection & selection) {
    if (!m_isSelectionFromName && selection.kind == TmplSelection::TEMPLATE)
        CtlEditSetText(Child(CHILD_NAME), AcctCliTemplateGetName(selection.id));
    if (!m_isSelectionFromName && selection.IsFolder()) CtlEditSetText(Child(CHILD_NAME), u"");
    RefreshSummary();
}

void CSave::OnNameTyped() {
    std::u16string name = GetTypedName();
    // An empty name can mean that the edit control was cleared when a folder was selected. Then the folder stays
    // selected.
    if (name.empty() && TmplListGetSelection(GetList()).kind != TmplSelection::TEMPLATE)
        return RefreshButtons();
    const std::u16string folder = TmplListGetFolder(GetList());
    TmplSelection matchingEntry;
    const bool isFolder = !name.empty() && name.back() == '\\';
    if (isFolder) name.pop_back();
    if (isFolder && name == u"..") matchingEntry = {TmplSelection::PARENT_FOLDER};
    for (u32 id = 0; isFolder && AcctCliTemplateNextFolder(m_type, folder.c_str(), &id);)
        if (!StrCmpI(AcctCliTemplateFolderGetPath(id), (folder + name + u'\\').c_str()))
            matchingEntry = {TmplSelection::FOLDER, id};
    const u32 existingId = isFolder ? 0 : AcctCliTemplateFind(m_type, folder.c_str(), name.c_str());
    for (u32 id = 0; existingId && AcctCliTemplateNext(m_type, folder.c_str(), &id);)
        if (id == existingId) matchingEntry = {TmplSelection::TEMPLATE, id};
    if (isFolder && matchingEntry.kind == TmplSelection::NOTHING) return RefreshButtons();
    if (isFolder) CtlEditSetText(Child(CHILD_NAME), u"");
    m_isSelectionFromName = true;
    TmplListSelect(GetList(), matchingEntry);
    m_isSelectionFromName = false;
    RefreshSummary();
    RefreshButtons();
}

void CSave::RefreshSummary() {
    constexpr TextId TEXT_SKILLS_OF{58904}, TEXT_EQUIPMENT_OF{58903};
    const FrameId summary = Child(CHILD_SUMMARY);
    const std::u16string name = GetTypedName();
    if (!summary) return;
    const bool isReplacing = AcctCliTemplateFind(m_type, TmplListGetFolder(GetList()), name.c_str()) != 0;
    CtlBtnSetCodedText(Child(CHILD_ACTION), TextEncode(isReplacing ? TEXT_REPLACE : TEXT_SAVE));
    TmplSummarySetTitle(
        summary, !name.empty() ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, name.c_str()}})
                 : !m_agentName.empty()
                     ? TextEncode(m_type == TEMPLATE_SKILLS ? TEXT_SKILLS_OF : TEXT_EQUIPMENT_OF,
                                  {{TEXT_CODED1, reinterpret_cast<const CodedChar *>(m_agentName.c_str())}})
                     : TextEncode(TEXT_UNKNOWN));
    TmplSummarySetBuild(summary, m_build);
}

void CSave::RunAction() {
    constexpr TextId TEXT_SUCCESS{50529}, TEXT_BAD_FILE{54103}, TEXT_FAILED{54104};
    const std::u16string name = GetTypedName(), folder = TmplListGetFolder(GetList());
    const TemplateResult result = AcctCliTemplateSave(folder.c_str(), name.c_str(), m_build);
    const TextId text = result == TEMPLATE_DONE       ? TEXT_SUCCESS
                        : result == TEMPLATE_BAD_FILE ? TEXT_BAD_FILE
                                                      : TEXT_FAILED;
    CommPostCodedText(CHAT_NOTICE, TextEncode(text, {{TEXT_CODED1, TmplGetTypeName(m_type)},
                                                     {TEXT_CODED2, TmplFormatPath(folder + name)}}));
    DestroyWindow();
}

void CSave::OnSize(const FrameMsgSize & msg) {
    constexpr f32 GAP = 6, LIST_GAP = 3;
    GmDockLayout layout(msg);
    LayOutButtons(layout);
    const Coord2f labelSize = FrameCalcSize(Child(CHILD_LABEL)), nameSize = FrameCalcSize(Child(CHILD_NAME));
    const f32 bottom = layout.FreeArea().y0;
    FrameSetRect(Child(CHILD_LABEL), {0, bottom + (nameSize.y - labelSize.y) / 2}, labelSize);
    FrameSetRect(Child(CHILD_NAME), {labelSize.x + GAP, bottom},
                 {std::max(msg.size.x - labelSize.x - GAP, 1.0f), nameSize.y});
    layout.AddSpace(nameSize.y + LIST_GAP, FRAME_MARGIN_BOTTOM);
    LayOutSummaryAndList(layout, msg);
}
