/*
 * Keeps the summary of the selected character and derives from it where that character enters the
 * world. Select makes a character current and decodes its stored bytes into m_summary.
 * GetEntryTarget reads m_summary when no particular map is requested, and SaveSummary merges the
 * present state of the game into it and sends the result if CharSummaryUpdate accepts it. Select
 * has to come first, because both others start from the summary it fills.
 */
#include "qv/ui/uiactivecharacter.h"
#include "base/rtl/str.h"
#include "net/gamelib/gmterritory.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliskill.h"
#include "qv/char/chclistat.h"
#include "qv/friend/friend.h"
#include "qv/guild/gldcli.h"
#include "qv/param/param.h"
#include "qv/pref/prapi.h"
#include "qv/ui/char/uipregame.h"
#include "qv/ui/controls/menu/uidistrict.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/uievents.h"
#include <algorithm>

UiPlayerCharacter UiGetPlayerCharacter(const char16_t * name) {
    CharacterSummary stored;
    GcGetCharacterByName(name, &stored);
    UiPlayerCharacter player = {
        .key = stored.key, .summaryBytes = stored.summaryBytes, .friendStatus = FRIEND_STATUS_UNSET};
    StrCopy(player.name, name, ArrayLength(player.name));
    // The summary stays in its stored, encoded form here; Select decodes it.
    MemCopy(player.summary, stored.summary, sizeof player.summary);
    return player;
}

void UiActiveCharacter::Select(const UiPlayerCharacter & player, const NetKey & account) {
    MissionCliSetAccountKey(account);
    // A nonzero result means that the names differ, ignoring case. The previous character must be
    // forgotten before the new name is set, because Forget clears the name.
    if (StrCmpI(player.name, MissionCliGetCharacterName())) Forget();
    MissionCliSetCharacterName(player.name);
    FrameBroadcast(PlayStateChanged{.isPlaying = true});
    FriendSetStatus(player.friendStatus == FRIEND_STATUS_UNSET
                        ? FRIEND_ONLINE
                        : static_cast<FriendStatus>(player.friendStatus));
    // Cleared first, so nothing of the previous character remains if the read fills only some
    // fields.
    m_summary = {};
    CharSummaryRead(player.summaryBytes, player.summary, &m_summary);
}

void UiActiveCharacter::Forget() {
    MissionCliSetCharacterName(u"");
    PrefForgetCharacter();
    CamLeaveFirstPerson();
}

UiTravelTarget UiActiveCharacter::GetEntryTarget(u32 map) const {
    constexpr u32 MAP_TYPE_NO_ENTRY = 21;  // maps that cannot be entered directly
    UiTravelTarget target = map < MAP_COUNT ? UiTravelTarget::ToMap(map) : GetLastLocation();
    // Only a target given as a map has a type to check; a guild hall is identified by its key.
    if (target.kind == UiTravelTarget::TO_MAP && ConstMissionGet(target.map).type == MAP_TYPE_NO_ENTRY)
        target = UiTravelTarget::ToLastMap();
    // Set last, because the target may have been replaced above. It depends on the request alone,
    // so it stays true even if the summary led to the last map.
    target.isFromSummary = map >= MAP_COUNT;
    return target;
}

UiTravelTarget UiActiveCharacter::GetLastLocation() const {
    if (ParamGetFlag(PARAM_FLAG_RESET_MAP)) return UiTravelTarget::ToLastMap();
    if (m_summary.IsInGuildHall()) return {.key = m_summary.hallKey, .kind = UiTravelTarget::BY_KEY};
    // A stored map of 0 counts as no location.
    if (!m_summary.lastMap || m_summary.lastMap >= MAP_COUNT) return UiTravelTarget::ToLastMap();
    UiTravelTarget target = UiTravelTarget::ToMap(m_summary.lastMap);
    const UiDistrict district = UiGetPreferredDistrict(m_summary.lastMap);
    // If the preferred district does not suit the account's territory, the target keeps the
    // territory and language that ToMap gave it.
    if (GmTerritoryMatch(GcGetAccountTerritory(), district.territory)) {
        target.territory = district.territory;
        target.language = district.language;
    }
    return target;
}

void UiActiveCharacter::SaveSummary(u32 map, u32 location) {
    const u32 agent = CharCliAgentGetControlled();
    if (!agent) return;
    CpsSummary model;
    // Starts from the known summary, so values that are not available yet, such as a level of 0,
    // keep their previous state.
    CharSummary now = m_summary;
    CpsGetSummary(nullptr, &model);
    // Without an appearance there is nothing worth storing, and the old summary stays untouched.
    if (!model.appearance) return;
    now.appearance = model.appearance;
    if (model.itemCount) {  // 0 until the equipment has loaded
        now.itemCount = std::min(model.itemCount, CpsSummary::ITEMS);
        std::copy_n(model.items, now.itemCount, now.items);
    }
    now.isCostumeShown = true;  // hidden parts are not among the items
    now.secondaryProfession = CharCliAgentGetProfessionSecondary(agent);
    if (const u32 level = CharCliStatGet(CHAR_STAT_LEVEL)) now.level = level;
    const bool isCurrentMap = map >= MAP_COUNT;
    now.lastMap = isCurrentMap ? MissionCliGetMapId() : map;
    now.location = isCurrentMap ? CharSummary::LOCATION_NONE : location;
    now.hallKey = {};
    // Only members have the key of a guild hall. A guest returns to their previous location instead.
    const bool isInHall = isCurrentMap && MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL;
    // The second test also fills now.hallKey. It runs only if the guild matches, so a visitor from
    // another guild keeps the empty key set above.
    const bool isGuest =
        isInHall && (static_cast<u32>(MissionCliGetDistrict()) != GuildCliGetPlayerGuildId() ||
                     !GuildCliGetHallKey(&now.hallKey.bytes));
    // The last argument is false for guests and for an invalid map, so that their present place
    // does not replace the stored location.
    if (!CharSummaryUpdate(&m_summary, now, now.lastMap < MAP_COUNT && !isGuest)) return;
    CharacterSummary stored;
    u8 bytes[CHARACTER_SUMMARY_BYTES];
    if (GcGetCurrentCharacter(&stored))
        GcSendCharacterSummary(stored.name, stored.key, CharSummaryWrite(m_summary, bytes), bytes);
}
