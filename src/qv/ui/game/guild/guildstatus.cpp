// The guild's message of the day, which officers can edit, and the history of the guild.
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/guild/guildint.h"

// --- Message of the day -----------------------------------------------------------------------------

namespace {

class CMotdPanel final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_TITLE,
        CHILD_AUTHOR,
        CHILD_MESSAGE,
        CHILD_EDIT,
        CHILD_CANCEL,
        CHILD_SUBMIT
    };

    void OnCreate(FrameParam) override;
    void UpdateMessage();
    void UpdateButtons();
    void SetEditing(bool isEditing);
    void StartEditing() { SetEditing(true), FrameSetFocus(Child(CHILD_MESSAGE)); }
    void CancelEditing() { SetEditing(false); }
    void SubmitMessage();
    void OnMotdChanged() {
        if (!m_isEditing) UpdateMessage();
    }
    void OnGuildRankChanged() {
        if (m_isEditing && GuildCliGetPlayerRank() < GUILD_OFFICER) return CancelEditing();
        UpdateButtons();
    }
    // If the server refuses a new message, shows the previous one again.
    void OnRequestCompleted(const GuildRequestCompleted & completed) {
        if (!completed.transaction && completed.result && !m_isEditing) UpdateMessage();
    }

    bool m_isEditing = false;
};

}  // namespace

void CMotdPanel::OnCreate(FrameParam) {
    constexpr TextId TEXT_TITLE{580}, TEXT_EDIT{18};
    constexpr u32 BUTTON_STYLE = CTLBTN_STYLE_PLAIN;
    static constexpr UiChild CHILDREN[] = {
        {CHILD_TITLE, u"TxtTitle", CtlTextProc, TEXT_TITLE},
        {CHILD_AUTHOR, u"TxtAuthor", CtlTextMlProc},
        {CHILD_MESSAGE, u"EditMessage", GmEditProc, TEXT_EMPTY,
         CTL_EDIT_STYLE_MULTILINE | CTL_EDIT_STYLE_NO_NEWLINE | CTL_EDIT_STYLE_ENABLE_IME},
        {CHILD_EDIT, u"BtnEdit", UiCtlBtnProc, TEXT_EDIT, BUTTON_STYLE},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, BUTTON_STYLE},
        {CHILD_SUBMIT, u"BtnSubmit", UiCtlBtnProc, TEXT_OK, BUTTON_STYLE}};
    if (!CreateChildren(CHILDREN, u"GuildMotd")) return;
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_2);
    CtlEditSetMaxChars(Child(CHILD_MESSAGE), GUILD_MOTD_CHARS);
    HandleChild(CHILD_EDIT, &CMotdPanel::StartEditing);
    HandleChild(CHILD_CANCEL, &CMotdPanel::CancelEditing);
    HandleChild(CHILD_SUBMIT, &CMotdPanel::SubmitMessage);
    HandleChild<EditEnter>(CHILD_MESSAGE, &CMotdPanel::SubmitMessage);
    HandleChild<EditEscape>(CHILD_MESSAGE, &CMotdPanel::CancelEditing);
    Listen<GuildMotdChanged>(&CMotdPanel::OnMotdChanged);
    Listen<GuildRankChanged>(&CMotdPanel::OnGuildRankChanged);
    Listen<GuildRequestCompleted>(&CMotdPanel::OnRequestCompleted);
    SetEditing(false);
}

static const CodedChar * FormatAuthor(const char16_t * name) {
    constexpr TextId TEXT_AUTHOR{579};
    return name && *name ? TextEncode(TEXT_AUTHOR, {{TEXT_CODED1, GmEscapeMarkup(name)}})
                         : TextEncode(TEXT_EMPTY);
}

void CMotdPanel::UpdateMessage() {
    constexpr TextId TEXT_EDITING{578};
    const GuildMotd motd = GuildCliGetMotd();
    CtlEditSetText(Child(CHILD_MESSAGE), motd.text);
    CtlTextMlSetCodedText(Child(CHILD_AUTHOR),
                          m_isEditing ? TextEncode(TEXT_EDITING) : FormatAuthor(motd.author));
}

void CMotdPanel::UpdateButtons() {
    const bool canEdit = GuildCliGetPlayerRank() >= GUILD_OFFICER;
    for (const u32 button : {CHILD_EDIT, CHILD_CANCEL, CHILD_SUBMIT}) FrameShow(Child(button), canEdit);
    FrameEnable(Child(CHILD_EDIT), canEdit && !m_isEditing);
    FrameEnable(Child(CHILD_CANCEL), m_isEditing), FrameEnable(Child(CHILD_SUBMIT), m_isEditing);
}

void CMotdPanel::SetEditing(bool isEditing) {
    m_isEditing = isEditing;
    CtlEditSetReadOnly(Child(CHILD_MESSAGE), !isEditing);
    UpdateMessage(), UpdateButtons();
}

void CMotdPanel::SubmitMessage() {
    if (!m_isEditing) return;
    char16_t text[GUILD_MOTD_CHARS];
    CtlEditGetText(Child(CHILD_MESSAGE), text, GUILD_MOTD_CHARS);
    SetEditing(false);
    CtlEditSetText(Child(CHILD_MESSAGE), text);  // until the server confirms the message and its author
    CtlTextMlSetCodedText(Child(CHILD_AUTHOR), FormatAuthor(*text ? MissionCliGetCharacterName() : nullptr));
    GuildCliSetMotd(text);
}

// --- History ----------------------------------------------------------------------------------------

namespace {

void HistoryLineProc(const FrameMsg & msg) {
    if (msg.Is<FrameMsgClassQuery>())
        msg.Data<FrameMsgClassQuery>().baseProc = CtlTextMlProc;
    else if (msg.Is<FrameMsgInsets>())
        msg.Data<FrameMsgInsets>().insets = {.bottom = 4, .top = 4};
    else
        FrameCallBaseProc(msg);
}

class CHistoryPanel final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_TITLE,
        CHILD_EVENTS
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_TITLE{577};
        static constexpr CtlViewPage PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
        static constexpr UiChild CHILDREN[] = {{CHILD_TITLE, u"TxtTitle", CtlTextProc, TEXT_TITLE},
                                               {.code = CHILD_EVENTS,
                                                .name = u"ListEvents",
                                                .proc = UiCtlViewProc,
                                                .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
                                                .param = &PAGE}};
        if (!CreateChildren(CHILDREN, u"GuildHistory")) return;
        FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_2);
        FrameSubclass(Child(CHILD_EVENTS), UiCtlPanelSkinProc);
        u64 time = 0;
        for (u32 i = 0; const CodedChar * text = GuildCliGetHistoryEntry(i, &time); ++i) AddEntry(time, text);
        Listen<GuildHistoryAdded>(&CHistoryPanel::OnHistoryAdded);
    }
    void OnHistoryAdded(const GuildHistoryAdded & added) { AddEntry(added.time, added.text); }
    void AddEntry(u64 time, const CodedChar * text) {  // at the top
        constexpr TextId TEXT_ENTRY{31279};
        const CodedChar * line = TextEncode(
            TEXT_ENTRY, {{TEXT_CODED1, ConstTimeFormatDate(time, CONST_DATE_LONG)}, {TEXT_CODED2, text}});
        const u32 code = m_addedCount++;
        CtlFrameListAddItem(Child(CHILD_EVENTS), FRAME_STYLE_NONE, code, HistoryLineProc, line);
        CtlFrameListMoveItem(Child(CHILD_EVENTS), code, CTLFRAMELIST_FIRST);
        constexpr u32 MAX_ENTRIES = 1024;  // as in GuildCliGetHistoryEntry
        if (code >= MAX_ENTRIES) CtlFrameListRemoveItem(Child(CHILD_EVENTS), code - MAX_ENTRIES);
    }

    u32 m_addedCount = 0;
};

class CStatusPage final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_MOTD,
        CHILD_HISTORY
    };

    void OnCreate(FrameParam) override {
        static constexpr UiChild CHILDREN[] = {{CHILD_MOTD, u"MOTD", UiCtlInstanceProc<CMotdPanel>},
                                               {CHILD_HISTORY, u"History", UiCtlInstanceProc<CHistoryPanel>}};
        CreateChildren(CHILDREN, u"GuildStatus");
    }
};

}  // namespace

void GuildStatusProc(const FrameMsg & msg) { UiCtlInstanceProc<CStatusPage>(msg); }
