/*
 * Two kinds of clickable text that open a web page. The first takes its address and its text from
 * one row of a fixed table, picked by the creation parameter or set later. The second keeps an
 * address id and an optional page name, and builds the address from them both when it refreshes
 * its tip and when it is clicked. The free functions at the end check an id or a guild name, turn
 * it into a page name and pass that to SetPage through CtlCall.
 */
#include "qv/ui/controls/uictllink.h"
#include "base/os/system/ansi.h"
#include "base/rtl/str.h"
#include "base/services/url.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

// --- predefined links

static constexpr struct {
    u32 urlId;
    TextId text;
} LINKS[UI_LINKS] = {
    {26, TextId{40153}}, {27, TextId{13}},    {28, TextId{14}},    {29, TextId{16}},    {30, TextId{15}},
    {31, TextId{40153}}, {32, TextId{13}},    {33, TextId{89069}}, {34, TextId{16}},    {35, TextId{15}},
    {36, TextId{15}},    {4, TextId{12}},     {8, TextId{31412}},  {17, TextId{59044}}, {40, TextId{87515}},
    {41, TextId{87516}}, {42, TextId{87517}}, {43, TextId{87518}}, {44, TextId{87519}}, {45, TextId{87520}},
    {46, TextId{87521}}, {47, TextId{87522}}, {48, TextId{87523}}, {49, TextId{87524}}, {50, TextId{87524}},
    {51, TextId{87523}},
};

// UI_LINKS is one past the last row and stands for "no link": with 26 rows, 25 passes and 26 does
// not.
static bool IsLinkValid(u32 link) { return VERIFY(link < UI_LINKS); }

namespace {

class CUrl final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        // If the parameter is missing, ValueOr gives UI_LINKS, which fails the check, so the table
        // is not read beyond its end and the button gets a null text.
        const u32 link = query.createParam.ValueOr<u32>(UI_LINKS);
        query.baseProc = CtlTextBtnProc;
        query.baseParam = IsLinkValid(link) ? TextEncode(LINKS[link].text) : nullptr;
    }
    // Changes the address and the text together. A row that does not exist leaves both as they
    // were.
    void SetLink(u32 link) {
        if (!IsLinkValid(link)) return;
        m_link = link;
        CtlTextBtnSetCodedText(Id(), TextEncode(LINKS[link].text));
    }

private:
    // Reads the parameter a second time, because OnClass is static and has no object to keep it
    // in.
    void OnCreate(FrameParam link) override { m_link = link.ValueOr<u32>(UI_LINKS); }
    // OnCreate stores the row unchecked, so it is checked here before it indexes LINKS: a
    // parameter of 30 stays in m_link until SetLink replaces it.
    void OnNotifyParent(FrameMsgNotify & msg) override {
        if (msg.notify.Is<BtnClicked>() && IsLinkValid(m_link)) UiOpenUrlId(LINKS[m_link].urlId);
    }

    u32 m_link = UI_LINKS;
};

}  // namespace

void UiCtlUrlProc(const FrameMsg & msg) { UiCtlInstanceProc<CUrl>(msg); }
void UiCtlUrlSetLink(FrameId btn, u32 link) { CtlCall(btn, &CUrl::SetLink, link); }

// --- pages about the game

namespace {

constexpr u32 CHILD_TEXT = 0;

class CWebLink final : public UiCtlInstance {
public:
    // m_page holds its own copy, so the caller's buffer is not needed after this has run. The tip
    // depends on both values and is therefore rebuilt last.
    void SetPage(u32 urlId, const char * page) {  // page: of the wiki, URL-encoded; "": none
        m_urlId = urlId;
        m_page = page;
        UpdateTip();
    }

private:
    // Initial value of m_urlId, so the tip made in OnCreate and a click before the first SetPage
    // already have an address.
    static constexpr u32 URL_GAME = 4;
    static constexpr FrameMargins TEXT_MARGINS =
        FRAME_MARGIN_LEFT | FRAME_MARGIN_FILL_HEIGHT | FRAME_MARGIN_CONSUME_WIDTH;

    void OnCreate(FrameParam) override {
        static constexpr UiChild CHILDREN[] = {
            {CHILD_TEXT, nullptr, CtlTextBtnProc, TEXT_UNKNOWN, FRAME_STYLE_SIZED}};
        // The child must exist first: the handlers below are bound to it, and UpdateTip puts the
        // tip on it.
        CreateChildren(CHILDREN);
        HandleChild(CHILD_TEXT, &CWebLink::OpenPage);
        HandleChild(CHILD_TEXT, &CWebLink::OnTextDecoded);
        FrameSubscribe<FrameMsgLanguage>(Id());
        UpdateTip();
    }
    void OnLanguage(const FrameMsgLanguage &) override { UpdateTip(); }  // each language has its own address
    void OnSize(const FrameMsgSize & msg) override {
        Rect2f freeRect = {0, 0, msg.size.x, msg.size.y};
        FrameMarginsPlace(Child(CHILD_TEXT), TEXT_MARGINS, &freeRect);
    }
    // The text decides the size. The padding is added to the height afterwards, so a text 20 high
    // makes a padded link 28 high.
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 BOTTOM_PADDING = 8;
        msg.size = FrameCalcSize(Child(CHILD_TEXT), msg.limit);
        if (FrameTestStyles(Id(), UI_WEB_LINK_PADDED)) msg.size.y += BOTTOM_PADDING;
    }

    // Builds the address at the click instead of keeping one, so it fits the language of that
    // moment.
    void OpenPage() {
        char url[URL_CHARS];
        UrlGetPage(m_urlId, m_page.c_str(), ArrayLength(url), url);
        UiOpenUrl(url);
    }
    // Passes the child's message on, so that the owner of the link learns when UiCtlWebLinkGetText
    // has a text to return.
    void OnTextDecoded(const TextDecoded & decoded) { Notify(decoded); }
    void UpdateTip();

    u32 m_urlId = URL_GAME;
    std::string m_page;
};

}  // namespace

// Shows the address without its scheme; of the wiki only the host.
void CWebLink::UpdateTip() {
    constexpr usize SEPARATOR_CHARS = 3;
    char url[URL_CHARS];
    char16_t tip[URL_CHARS];
    UrlGetPage(m_urlId, m_page.c_str(), ArrayLength(url), url);
    std::string_view address = url;
    if (const usize separator = address.find("://"); separator != address.npos)
        address.remove_prefix(separator + SEPARATOR_CHARS);
    // Tests the full url, not the shortened one. "host/page" becomes "host"; without a '/', find
    // gives npos and substr keeps everything.
    if (UiUrlIsWiki(url)) address = address.substr(0, address.find('/'));
    // The view may end in the middle of url, where no terminator stands, so it is copied into a
    // string for c_str.
    StrFromUtf8(tip, std::string(address).c_str(), ArrayLength(tip));
    UiTipSet(Child(CHILD_TEXT), TextEncode(TEXT_PLAIN, {{TEXT_STR1, tip}}), UI_TIP_WIDE);
}

void UiCtlWebLinkProc(const FrameMsg & msg) { UiCtlInstanceProc<CWebLink>(msg); }

// Quest 7 gives "Game_link:Quest_7". The longest prefix used below has 32 characters, which with
// 10 digits and the terminator makes 43, so 64 are enough.
static void SetWikiPage(FrameId link, const char * prefix, u32 id) {
    char page[64];
    StrPrintfA(page, ArrayLength(page), "%s%u", prefix, id);
    CtlCall(link, &CWebLink::SetPage, URL_ID_WIKI_SEARCH, page);
}

void UiCtlWebLinkSetUrl(FrameId link, u32 urlId) {
    if (VERIFY(urlId != URL_ID_NONE && urlId < URL_ID_COUNT)) CtlCall(link, &CWebLink::SetPage, urlId, "");
}
void UiCtlWebLinkSetQuest(FrameId link, u32 quest) {
    if (VERIFY(quest < QUESTS)) SetWikiPage(link, "Game_link:Quest_", quest);
}
// The range is checked before ConstMissionGet looks the map up. isOutpost takes precedence over
// the map's type, so an explorable map with isOutpost set still gets the outpost prefix.
void UiCtlWebLinkSetMission(FrameId link, u32 mission, bool isOutpost) {
    if (!VERIFY(mission < MAP_COUNT)) return;
    const bool isExplorable = ConstMissionGet(mission).type == MISSION_TYPE_EXPLORABLE;
    SetWikiPage(link,
                isOutpost      ? "Game_link:Outpost_"
                : isExplorable ? "Game_link:Explorable_"
                               : "Game_link:Mission_",
                mission);
}
void UiCtlWebLinkSetSkill(FrameId link, u32 skill) {
    if (VERIFY(skill < SKILLS)) SetWikiPage(link, "Game_link:Skill_", skill);
}
void UiCtlWebLinkSetProfession(FrameId link, u32 profession) {
    if (VERIFY(profession < CHAR_PROFESSIONS))
        SetWikiPage(link, "Game_link:Skills_for_profession_", profession);
}

void UiCtlWebLinkSetGuild(FrameId link, const char16_t * name) {
    if (!VERIFY(name && *name)) return;
    constexpr char PREFIX[] = "Guild:";
    // sizeof counts the terminator too, hence 7 - 1 = 6. Encoding starts there and overwrites the
    // terminator that StrCopyA wrote.
    constexpr u32 PREFIX_CHARS = sizeof PREFIX - 1;
    char utf8[URL_CHARS], page[URL_CHARS];
    StrWideToAnsi(utf8, name, ArrayLength(utf8));
    // Done before encoding, so that spaces become underscores and not escapes: "My Guild" gives
    // the page "Guild:My_Guild".
    std::replace(utf8, utf8 + std::strlen(utf8), ' ', '_');
    StrCopyA(page, PREFIX, ArrayLength(page));
    UrlEncode(page + PREFIX_CHARS, utf8, ArrayLength(page) - PREFIX_CHARS);
    CtlCall(link, &CWebLink::SetPage, URL_ID_WIKI_SEARCH, page);
}

void UiCtlWebLinkSetText(FrameId link, const CodedChar * text) {
    CtlTextBtnSetCodedText(FrameGetChild(link, CHILD_TEXT), text);
}
const char16_t * UiCtlWebLinkGetText(FrameId link) {
    return CtlTextBtnGetText(FrameGetChild(link, CHILD_TEXT));
}
