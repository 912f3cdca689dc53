// Saves skills or equipment under a name: a TemplateBuild that somebody gives, or what the character has.
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/comm/comm.h"
#include "qv/item/itclipvp.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/game/controls/gmplace.h"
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
        CHILD_NAME = CHILD_OWN,
        CHILD_LABEL,
    };
    static constexpr u32 NAME_CHARS = 260;

    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;

    void OnChosen(const TmplSelection & what) override;
    bool CanAct() override { return m_build.type != TEMPLATE_NONE && !Name().empty(); }
    void Act() override;
    void OnEquipment(const PvpItemsReady & event);
    void OnHeroLeft(const HeroDeactivated & event);
    void OnTyped();
    void ShowSummary();
    std::u16string Name() const {
        char16_t name[NAME_CHARS];
        CtlEditGetText(Child(CHILD_NAME), name, NAME_CHARS);
        return name;
    }

    TemplateType m_type = TEMPLATE_NONE;
    TemplateBuild m_build;  // of no type until it is there
    u32 m_agent = 0;
    std::u16string m_owner;  // his name, coded
    bool m_isTyping = false;
};

}  // namespace

void TmplSaveProc(const FrameMsg & msg) { UiCtlInstanceProc<CSave>(msg); }

void CSave::OnCreate(FrameParam param) {
    constexpr TextId TEXT_NAME{50801};
    if (!VERIFY(param.Is<TemplateSave>())) return;
    const auto & save = *param.As<TemplateSave>();
    m_type = static_cast<TemplateType>(save.type);
    m_agent = save.agent;
    if (!VERIFY(m_type < TEMPLATE_NONE && (m_agent || save.build))) return;
    if (const CodedChar * name = m_agent ? CharCliAgentGetName(m_agent) : nullptr)
        m_owner = reinterpret_cast<const char16_t *>(name);
    if (!m_agent)
        m_build = *static_cast<const TemplateBuild *>(save.build);
    else if (m_type == TEMPLATE_SKILLS)
        m_build = TmplCaptureSkills(m_agent);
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
    HandleChild<EditChanged>(CHILD_NAME, &CSave::OnTyped);
    HandleChild<EditEnter>(CHILD_NAME, &CSave::PressAct);
    HandleChild<ListActivated>(CHILD_LIST, &CSave::PressAct);
    Listen<HeroDeactivated>(&CSave::OnHeroLeft);
    Listen<PvpItemsReady>(&CSave::OnEquipment);
    ShowSummary();
    ShowButtons();
    FrameSetFocus(Child(CHILD_NAME));
}

void CSave::OnEquipment(const PvpItemsReady & event) {
    if (m_build.type != TEMPLATE_NONE || !m_agent || event.inventory != GmItemAgentGetInventory(m_agent))
        return;
    TmplCaptureEquipment(m_agent, &m_build);
    ShowSummary();
    ShowButtons();
}

void CSave::OnHeroLeft(const HeroDeactivated & event) {  // what is there already can still be saved
    constexpr TextId TEXT_GONE{55528};
    if (event.agent != m_agent) return;
    m_agent = 0;
    if (m_build.type != TEMPLATE_NONE) return;
    ShowNotice(TextEncode(TEXT_GONE, {{TEXT_CODED1, reinterpret_cast<const CodedChar *>(m_owner.c_str())}}));
    ShowButtons();
}

// The name follows the list, and the list the name.
void CSave::OnChosen(const TmplSelection & what) {
    if (!m_isTyping && what.kind == TmplSelection::TEMPLATE)
        CtlEditSetText(Child(CHILD_NAME), AcctCliTemplateGetName(what.id));
    if (!m_isTyping && (what.kind == TmplSelection::FOLDER || what.kind == TmplSelection::UP))
        CtlEditSetText(Child(CHILD_NAME), u"");
    ShowSummary();
}

void CSave::OnTyped() {
    std::u16string name = Name();
    // Without a name it may only have lost the keyboard, and the folder is still meant.
    if (name.empty() && TmplListGetSelection(List()).kind != TmplSelection::TEMPLATE) return ShowButtons();
    const std::u16string folder = TmplListGetFolder(List());
    TmplSelection found;
    const bool isFolder = !name.empty() && name.back() == '\\';
    if (isFolder) name.pop_back();
    if (isFolder && name == u"..") found = {TmplSelection::UP};
    for (u32 id = 0; isFolder && AcctCliTemplateNextFolder(m_type, folder.c_str(), &id);)
        if (!StrCmpI(AcctCliTemplateFolderGetPath(id), (folder + name + u'\\').c_str()))
            found = {TmplSelection::FOLDER, id};
    const u32 replaced = isFolder ? 0 : AcctCliTemplateFind(m_type, folder.c_str(), name.c_str());
    for (u32 id = 0; replaced && AcctCliTemplateNext(m_type, folder.c_str(), &id);)
        if (id == replaced) found = {TmplSelection::TEMPLATE, id};
    if (isFolder && found.kind == TmplSelection::NOTHING) return ShowButtons();
    if (isFolder) CtlEditSetText(Child(CHILD_NAME), u"");
    m_isTyping = true;
    TmplListSelect(List(), found);
    m_isTyping = false;
    ShowSummary();
    ShowButtons();
}

void CSave::ShowSummary() {
    constexpr TextId TEXT_SKILLS_OF{58904}, TEXT_EQUIPMENT_OF{58903};
    const FrameId summary = Child(CHILD_SUMMARY);
    const std::u16string name = Name();
    if (!summary) return;
    const bool isThere = AcctCliTemplateFind(m_type, TmplListGetFolder(List()), name.c_str()) != 0;
    CtlBtnSetCodedText(Child(CHILD_ACT), TextEncode(isThere ? TEXT_REPLACE : TEXT_SAVE));
    TmplSummarySetTitle(
        summary, !name.empty() ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, name.c_str()}})
                 : !m_owner.empty()
                     ? TextEncode(m_type == TEMPLATE_SKILLS ? TEXT_SKILLS_OF : TEXT_EQUIPMENT_OF,
                                  {{TEXT_CODED1, reinterpret_cast<const CodedChar *>(m_owner.c_str())}})
                     : TextEncode(TEXT_UNKNOWN));
    TmplSummarySetBuild(summary, m_build);
}

void CSave::Act() {
    constexpr TextId TEXT_SUCCESS{50529}, TEXT_BAD_FILE{54103}, TEXT_FAILED{54104};
    const std::u16string name = Name(), folder = TmplListGetFolder(List());
    const TemplateResult result = AcctCliTemplateSave(folder.c_str(), name.c_str(), m_build);
    const TextId text = result == TEMPLATE_DONE       ? TEXT_SUCCESS
                        : result == TEMPLATE_BAD_FILE ? TEXT_BAD_FILE
                                                      : TEXT_FAILED;
    CommPostCodedText(CHAT_NOTICE, TextEncode(text, {{TEXT_CODED1, TmplGetTypeName(m_type)},
                                                     {TEXT_CODED2, TmplGetShownPath(folder + name)}}));
    Leave();
}

void CSave::OnSize(const FrameMsgSize & msg) {
    constexpr f32 GAP = 6;
    GmDockLayout place(msg);
    PlaceButtons(place);
    const Coord2f label = FrameCalcSize(Child(CHILD_LABEL), {0, 0}),
                  name = FrameCalcSize(Child(CHILD_NAME), {0, 0});
    const f32 low = place.Free().y0;
    FrameSetRect(Child(CHILD_LABEL), {0, low + (name.y - label.y) / 2}, label);
    FrameSetRect(Child(CHILD_NAME), {label.x + GAP, low},
                 {std::max(msg.size.x - label.x - GAP, 1.0f), name.y});
    place.AddSpace(name.y + 3, FRAME_MARGIN_BOTTOM);
    PlaceSummaryAndList(place, msg);
}
