/*
 * Provides small services for windows: web pages, sounds, window placement, districts, warnings
 * before leaving a map, and skill icons. The functions keep no state of their own; they combine
 * preferences, mission data and constants, and pass the result to the caller or the engine. The
 * variants for opening a page convert their argument and meet in UiOpenUrl, which only broadcasts
 * a request.
 */
#include "qv/ui/uiapi.h"
#include "base/archive/filepath.h"
#include "base/os/system/ansi.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "base/services/url.h"
#include "engine/sound/sound.h"
#include "net/gamelib/gmterritory.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mscliscore.h"
#include "qv/net/cli/gc.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/menu/uidistrict.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>

// --- web pages

void UiOpenUrl(const char * url) {
    // The request carries just the pointer, and the functions below pass buffers that end with
    // their call. A receiver that needs the address later must copy it.
    if (VERIFY(url && *url)) FrameBroadcast(UiOpenUrlRequest{url});
}

void UiOpenUrlId(u32 urlId) {
    char url[URL_CHARS];
    if (!VERIFY(urlId != URL_ID_NONE && urlId < URL_ID_COUNT)) return;
    UrlGet(urlId, ArrayLength(url), url);
    UiOpenUrl(url);
}

void UiOpenUrlW(const char16_t * url) {
    constexpr u32 MAX_BYTES_PER_CHAR = 3;
    if (!VERIFY(url && *url)) return;
    // Reserves the largest size for each character plus the terminator: 10 characters get 3 * 10 +
    // 1 = 31 bytes.
    std::string narrowUrl(MAX_BYTES_PER_CHAR * StrLen(url) + 1, 0);
    StrWideToAnsi(narrowUrl.data(), url, static_cast<u32>(narrowUrl.size()));
    UiOpenUrl(narrowUrl.c_str());
}

// The result is a view into the argument, so it must not outlive that string.
static std::string_view GetHostName(std::string_view url) {
    constexpr std::string_view SEPARATOR = "://";
    const usize separatorIndex = url.find(SEPARATOR);
    if (separatorIndex != url.npos) url.remove_prefix(separatorIndex + SEPARATOR.size());
    return url.substr(0, url.find_first_of("/?#"));
}

// Compares the complete host name, because any address may contain the wiki's name somewhere.
bool UiUrlIsWiki(const char * url) {
    if (!VERIFY(url)) return false;
    const std::string_view host = GetHostName(url), wikiHost = GetHostName(ProductGetSite(PRODUCT_SITE_WIKI));
    constexpr int TO_LOWER = 'a' - 'A';
    // The sizes must be compared first, because std::equal reads as many characters from the
    // second range as the first one has.
    return host.size() == wikiHost.size() &&
           std::equal(host.begin(), host.end(), wikiHost.begin(), [](char a, char b) {
               // Folds only the ASCII letters, so the result does not depend on the locale.
               return (a >= 'A' && a <= 'Z' ? a + TO_LOWER : a) == (b >= 'A' && b <= 'Z' ? b + TO_LOWER : b);
           });
}

// --- sounds

void UiPlaySound(u32 fileId, bool isUnique) {
    SndPlay(FilePath(fileId),
            SND_TYPE_UI | SND_FLAG_NO_HANDLE | SND_FLAG_IMPORTANT | (isUnique ? SND_FLAG_UNIQUE : 0));
}

// --- placement of windows

static FrameAnchors FindNearestAnchor(f32 position, f32 size, f32 containerSize, bool neverCentred,
                                      FrameAnchors startAnchor, FrameAnchors endAnchor) {
    // For a window at 700 with size 200 in a container of 1000, the distances are 700 to the
    // start, 100 to the end and 300 between the centres, so it is anchored to the end. At 380 they
    // are 380, 420 and 20, and it gets no anchor.
    const f32 startDistance = std::abs(position), endDistance = std::abs(position + size - containerSize);
    const f32 centreDistance = std::abs(position + size / 2 - containerSize / 2);
    if (!neverCentred && centreDistance < std::min(startDistance, endDistance)) return FRAME_ANCHOR_NONE;
    // A tie goes to the start. It occurs when the window fills the container exactly, or when it
    // is centred and neverCentred is set.
    return startDistance > endDistance ? endAnchor : startAnchor;
}

void UiApplyPlacement(FrameId frame, PrefWindow window) {
    PrefPlacement storedPlacement;
    FramePlacement placement;
    PrefGetWindow(window, &storedPlacement);
    PrefWindowToPlacement(storedPlacement, &placement);
    FrameSetPosition(frame, placement);
}

FrameAnchors UiCalcPlacementAnchor(const Coord2f & position, const Coord2f & size, const Coord2f & container,
                                   bool neverCentred) {
    // The two axes are decided separately and their flags combined. Vertical positions count from
    // the bottom, hence the bottom as the start anchor.
    return FindNearestAnchor(position.x, size.x, container.x, neverCentred, FRAME_ANCHOR_LEFT,
                             FRAME_ANCHOR_RIGHT) |
           FindNearestAnchor(position.y, size.y, container.y, neverCentred, FRAME_ANCHOR_BOTTOM,
                             FRAME_ANCHOR_TOP);
}

// --- districts

UiDistrict UiGetPreferredDistrict(u32 map) {
    if (!VERIFY(map < MAP_COUNT)) return {};
    i32 territory = static_cast<i32>(PrefGetValue(PREF_VALUE_DISTRICT_TERRITORY));
    u32 language = PrefGetValue(PREF_VALUE_DISTRICT_LANGUAGE);
    // Values from TERRITORIES upwards mean that no territory is set; negative ones are accepted.
    // The order of preference is the player's setting, the current territory, then the account's.
    if (territory >= TERRITORIES) territory = GcGetTerritory();
    if (territory >= TERRITORIES) territory = GcGetAccountTerritory();
    // GmDistrictLanguage returns the language to use in a territory. If it differs from the
    // setting, the setting does not fit there, and the language of the current district is tried
    // instead.
    if (language >= DISTRICT_LANGUAGES || language != GmDistrictLanguage(territory, language)) {
        const u32 currentLanguage = MissionCliGetDistrictLanguage();
        language =
            GmDistrictLanguage(territory, currentLanguage < DISTRICT_LANGUAGES ? currentLanguage : language);
    }
    // Overrides the player's setting, so it must follow the steps above. The language is mapped
    // again because the territory has changed.
    if (ConstMissionGet(map).type == MISSION_TYPE_CAPITAL &&
        GmTerritoryMatch(GcGetAccountTerritory(), TERRITORY_INTERNATIONAL)) {
        territory = TERRITORY_INTERNATIONAL;
        language = GmDistrictLanguage(territory, language);
    }
    return {map, territory, language};
}

TextId UiTerritoryGetTextId(i32 territory) {
    switch (territory) {
    case TERRITORY_INTERNATIONAL: return TextId{2575};
    case TERRITORY_AMERICA: return TextId{2576};
    case TERRITORY_KOREA: return TextId{2580};
    case TERRITORY_EUROPE: return TextId{2578};
    case TERRITORY_TAIWAN: return TextId{2581};
    case TERRITORY_JAPAN: return TextId{2579};
    case TERRITORY_CHINA:
    case TERRITORY_CHINA_2: return TextId{2577};
    default: return TEXT_NONE;
    }
}

// --- leaving a map

const CodedChar * UiPrependLossWarning(const CodedChar * text, bool wouldLeaveParty) {
    constexpr TextId TEXT_LEAVES_PARTY{702}, TEXT_LEAVES_MATCH{1147};
    if (MissionCliGetMap() != MISSION_MAP_GAME || MissionCliIsObserver()) return text;
    // A player alone in the party has no party to lose. If both a party and a match would be lost,
    // only the party is mentioned.
    const bool leavesParty = wouldLeaveParty && PartyCliGetPlayerCount() > 1;
    if (!leavesParty && !MissionCliScoreIsInMatch()) return text;
    return TextConcat(
        TextAppend(TextEncode(leavesParty ? TEXT_LEAVES_PARTY : TEXT_LEAVES_MATCH), TEXT_PARAGRAPH), text);
}

// --- skills

u32 UiSkillGetIconFileId(u32 skill) { return VERIFY(skill < SKILLS) ? CharCliSkillGetIconFile(skill) : 0; }
