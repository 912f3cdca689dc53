// The message of the day beside the login dialog: announcements from a file that the publisher can update, yearly
// events, and weekly bonuses.
//
// A section of the file is one announcement, which may be limited to some languages and territories:
//
//     [Maintenance]
//     exact = LocEurope LangGerman      ; all of these
//     partial = LangGerman LangFrench   ; any of these
//     header = "..."
//     text = "..."
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "base/services/profile.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/text/text.h"
#include "qv/const/constaccount.h"
#include "qv/const/consttext.h"
#include "qv/const/constuisound.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/account/actsteps.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/shared/uiartframes.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <chrono>
#include <string>

// --- target audience of announcements

static constexpr u32 INVALID_AUDIENCE_FLAGS = ~0u;

// Returns INVALID_AUDIENCE_FLAGS if the text contains an unknown flag.
static u32 ParseAudienceFlags(const char16_t * text) {
    TArray<char16_t> token;
    u32 flags = 0;
    while (StrTokenArray(&text, &token, u" \t")) {
        const u32 flag = ConstAudienceParseFlag(token.Data());
        if (!flag) {
            LogMsgW(LOG_ERROR, u"Unknown flag token '%s' in MotD file", token.Data());
            return INVALID_AUDIENCE_FLAGS;
        }
        flags |= flag;
        token.Clear();
    }
    return flags;
}

// --- announcement: a header that expands its body

namespace {

struct Announcement {
    const CodedChar * header;
    const CodedChar * body;
    bool isOpen;
};

class CAnnouncement final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

private:
    enum ChildCode : u32 {
        CHILD_ARROW,
        CHILD_HEADER,
        CHILD_BODY,
    };
    static constexpr f32 INDENT = 20, GAP = 10, ARROW_SIZE = 16;

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<Announcement>())) return;
        const auto & announcement = *param.As<Announcement>();
        const UiChild children[] = {
            {CHILD_ARROW, nullptr, UiCtlBtnExpandProc},
            {.code = CHILD_HEADER, .proc = CtlTextMlProc, .param = announcement.header},
            {.code = CHILD_BODY,
             .proc = CtlTextMlProc,
             .styles = announcement.isOpen ? 0 : FRAME_STYLE_HIDDEN,
             .param = announcement.body},
        };
        if (!CreateChildren(children)) return;
        const bool usesPlainHeader = TextGetLanguage() == TEXT_CHINESE_TRADITIONAL;
        FrameSetTextStyle(Child(CHILD_HEADER), usesPlainHeader ? CONST_STYLE_EMPHASIS : CONST_STYLE_HEADER_1);
        CtlTextMlSetColor(Child(CHILD_HEADER), usesPlainHeader ? UI_WHITE : UI_OFF_WHITE);
        CtlTextMlSetTextFlags(Child(CHILD_HEADER), GR_FONT_UNDERLINE | GR_FONT_SHADOW);
        FrameSetMouseFlags(Child(CHILD_HEADER), FRAME_MOUSE_LEFT);
        for (const u32 child : {CHILD_HEADER, CHILD_ARROW}) FrameSetCursor(Child(child), FRAME_CURSOR_HAND);
        CtlBtnSetChecked(Child(CHILD_ARROW), announcement.isOpen);
        HandleChild(CHILD_ARROW, &CAnnouncement::OnArrowToggled);
        HandleChild<ChildPressed>(CHILD_HEADER, &CAnnouncement::ClickArrow);
        HandleChild<TextDecoded>(CHILD_HEADER, &CAnnouncement::Relayout);
        HandleChild<TextDecoded>(CHILD_BODY, &CAnnouncement::Relayout);
        HandleChild(CHILD_BODY, &CAnnouncement::OpenLink);
    }
    void ClickArrow() { CtlBtnClick(Child(CHILD_ARROW)); }
    void OnArrowToggled(const BtnChecked & arrow) {
        UiPlaySound(UI_SOUND_PRESS);
        FrameShow(Child(CHILD_BODY), arrow.isChecked);
        Relayout();
    }
    void Relayout() { FrameRelayout(Id()); }
    void OpenLink(const LinkClicked & link) {
        const std::u16string address = CtlTextMlGetLinkParamText(Child(CHILD_BODY), link.linkId);
        UiOpenUrlW(address.c_str());
    }
    Coord2f CalcChildSize(u32 child, f32 width) const {
        return FrameIsShown(Child(child)) ? FrameCalcSize(Child(child), {.x = width - INDENT})
                                          : Coord2f{0, 0};
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 DEFAULT_WIDTH = 330;
        const f32 width = msg.limit.x > 0 ? msg.limit.x : DEFAULT_WIDTH,
                  bodyHeight = CalcChildSize(CHILD_BODY, width).y;
        msg.size = {width,
                    CalcChildSize(CHILD_HEADER, width).y + 2 * GAP + (bodyHeight > 0 ? bodyHeight + GAP : 0)};
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 ARROW_OFFSET_Y = 3;
        const f32 width = msg.size.x, top = msg.size.y - GAP;
        const f32 headerHeight = CalcChildSize(CHILD_HEADER, width).y,
                  bodyHeight = CalcChildSize(CHILD_BODY, width).y;
        FrameSetRect(Child(CHILD_ARROW), {0, top + ARROW_OFFSET_Y - ARROW_SIZE}, {ARROW_SIZE, ARROW_SIZE});
        FrameSetRect(Child(CHILD_HEADER), {INDENT, top - headerHeight}, {width - INDENT, headerHeight});
        if (bodyHeight > 0) FrameSetRect(Child(CHILD_BODY), {INDENT, GAP}, {width - INDENT, bodyHeight});
    }
};

// --- panel

class CMotd final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiPanelProc; }

private:
    enum ChildCode : u32 {
        CHILD_TITLE,
        CHILD_LIST,
    };
    void OnCreate(FrameParam) override {
        constexpr CtlViewPage LIST_PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
        const UiChild CHILDREN[] = {
            {CHILD_TITLE, u"Announce", UiCtlLabelProc, TextId{33250}},
            {.code = CHILD_LIST,
             .name = u"List",
             .proc = UiCtlViewProc,
             .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
             .param = &LIST_PAGE},
        };
        if (!CreateChildren(CHILDREN, u"Motd")) return;
        FrameSubscribe<FrameMsgLanguage>(Id());
        FrameSubscribe<FrameMsgAppEvent>(Id());
        FrameSetOpacity(Id(), 0);
        RefreshAnnouncements();
    }
    void OnLanguage(const FrameMsgLanguage &) override { RefreshAnnouncements(); }
    void OnAppEvent(const FrameMsgAppEvent & msg) override {
        if (msg.code == GC_EVENT_TERRITORY || msg.code == GC_EVENT_NEWS) RefreshAnnouncements();
    }

    void RefreshAnnouncements();
    void AddAnnouncement(const CodedChar * header, const CodedChar * body) {
        const Announcement announcement = {.header = header, .body = body, .isOpen = !m_announcementCount};
        CtlFrameListAddItem(CtlViewGetPage(Child(CHILD_LIST)), FRAME_STYLE_NONE, m_announcementCount++,
                            UiCtlInstanceProc<CAnnouncement>, &announcement);
    }
    void AddAnnouncement(TextId header) {  // the body has the next text id
        AddAnnouncement(TextEncode(header), TextEncode(TextId{header + 1}));
    }
    void AddFromFile(u32 playerFlags);
    void AddActiveYearlyEvents();
    void AddActiveWeeklyBonuses();

    u32 m_announcementCount = 0;
};

}  // namespace

void CMotd::RefreshAnnouncements() {
    constexpr f32 FADE_SECONDS = 0.25f;
    FrameFadeOpacity(Id(), 1, 0, FADE_SECONDS);
    i32 territory = 0;
    if (GcGetAuthTerritory(&territory) < 0) return;  // still connecting: GC_EVENT_TERRITORY will follow
    territory = std::clamp(territory, 0, static_cast<i32>(TERRITORIES) - 1);
    CtlFrameListClear(CtlViewGetPage(Child(CHILD_LIST)));
    m_announcementCount = 0;
    AddFromFile(CONST_AUDIENCE_TERRITORY << territory | 1u << UiLanguageGetEffective(UI_LANGUAGE_TEXT));
    AddActiveYearlyEvents();
    AddActiveWeeklyBonuses();
    if (m_announcementCount) FrameFadeOpacity(Id(), 0, 1, FADE_SECONDS);
}

// playerFlags: the player's territory and language, as audience flags
void CMotd::AddFromFile(u32 playerFlags) {
    constexpr u32 NEWS_FILE_ID = 10;
    const HProfile newsFile = ProfileCreate();
    ProfileAddFile(newsFile, FilePath(NEWS_FILE_ID));
    const HProfSectionEnum sections = ProfileEnumSections(newsFile);
    while (const char16_t * section = sections ? ProfileEnumNext(sections) : nullptr) {
        if (!StrCmpI(section, u"ChatFilter")) continue;  // words for the chat filter
        const u32 requiredFlags = ParseAudienceFlags(ProfileGetString(newsFile, section, u"exact", u""));
        const u32 alternativeFlags = ParseAudienceFlags(ProfileGetString(newsFile, section, u"partial", u""));
        if (requiredFlags == INVALID_AUDIENCE_FLAGS || alternativeFlags == INVALID_AUDIENCE_FLAGS ||
            (requiredFlags & playerFlags) != requiredFlags ||
            (alternativeFlags && !(alternativeFlags & playerFlags)))
            continue;
        const auto EncodeValue = [&](const char16_t * key) {
            return TextEncode(TEXT_PLAIN, {{TEXT_STR1, ProfileGetString(newsFile, section, key, u"")}});
        };
        AddAnnouncement(EncodeValue(u"header"), EncodeValue(u"text"));
    }
    if (sections) HandleClose(sections);
    HandleClose(newsFile);
}

// --- yearly events, in UTC

void CMotd::AddActiveYearlyEvents() {
    using namespace std::chrono;
    struct Moment {
        u8 month, day, hour;
    };
    static constexpr struct {
        Moment start, end;
        TextId header;
        i32 endYearOffset = 0;
    } EVENTS[] = {
        // start and end as {month, day, hour}, header. The event at the turn of the year has two entries.
        {{1, 24, 20}, {2, 7, 20}, TextId{99835}},   {{6, 20, 19}, {7, 4, 19}, TextId{99845}},
        {{10, 11, 19}, {11, 2, 20}, TextId{99855}}, {{12, 12, 20}, {1, 2, 20}, TextId{99859}, 1},
        {{1, 1, 0}, {1, 2, 20}, TextId{99859}},     {{3, 7, 19}, {3, 21, 19}, TextId{99837}},
        {{4, 1, 7}, {4, 2, 7}, TextId{99839}},      {{4, 3, 19}, {4, 17, 19}, TextId{99841}},
        {{4, 15, 19}, {5, 6, 19}, TextId{99843}},   {{7, 17, 19}, {7, 31, 19}, TextId{99847}},
        {{8, 18, 19}, {9, 1, 19}, TextId{99849}},   {{9, 6, 19}, {9, 20, 19}, TextId{99851}},
        {{10, 1, 7}, {11, 1, 8}, TextId{99853}},    {{11, 14, 20}, {11, 28, 20}, TextId{99857}},
    };
    constexpr sys_days EPOCH = year{2001} / January / 1;
    const sys_seconds now = EPOCH + seconds(TimeGetSeconds());
    const year thisYear = year_month_day(floor<days>(now)).year();
    const auto ToTime = [](year eventYear, const Moment & moment) {
        return sys_days(eventYear / month{moment.month} / day{moment.day}) + hours(moment.hour);
    };
    for (const auto & event : EVENTS)
        if (ToTime(thisYear, event.start) < now &&
            now < ToTime(thisYear + years(event.endYearOffset), event.end))
            AddAnnouncement(event.header);
}

void CMotd::AddActiveWeeklyBonuses() {
    static constexpr struct {
        u32 rotationId;
        TextId header;
    } BONUSES_A[] = {{24, TextId{100075}},  {12, TextId{100069}},  {25, TextId{100073}},
                     {23, TextId{100081}},  {128, TextId{100085}}, {129, TextId{100079}},
                     {130, TextId{100071}}, {131, TextId{100077}}, {132, TextId{100083}}},
      BONUSES_B[] = {{28, TextId{100057}}, {9, TextId{100065}}, {14, TextId{100063}},
                     {92, TextId{100067}}, {6, TextId{100059}}, {30, TextId{100061}}};
    for (const auto & bonus : BONUSES_A)
        if (bonus.rotationId == ConstWeeklyRotationA()) AddAnnouncement(bonus.header);
    for (const auto & bonus : BONUSES_B)
        if (bonus.rotationId == ConstWeeklyRotationB()) AddAnnouncement(bonus.header);
}

void ActMotdProc(const FrameMsg & msg) { UiCtlInstanceProc<CMotd>(msg); }
