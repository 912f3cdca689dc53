// Describes the instance to who enters, and sends players to others.
#include "qv/mission/mscli.h"
#include "base/rtl/time.h"
#include "qv/char/chsummary.h"
#include "qv/const/constchar.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/mscli.h"
#include "sandbox/content/people/files.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/server/peer.h"
#include <algorithm>
#include <cstdio>

static u32 GetFlags(const GamePlayer & player) {
    const u32 role = player.account ? player.account->role : u32{PEER_ROLE_PLAYER};
    return (player.isObserver ? u32{MISSION_IS_OBSERVER} : 0) |
           (role == PEER_ROLE_MASTER ? MISSION_IS_GAME_MASTER | MISSION_IS_DEVELOPER : 0) |
           (ConstMissionGet(player.instance->place.map).type == MISSION_TYPE_MATCH
                ? u32{MISSION_HAS_PVP_RULES}
                : 0);
}

static void AddPieces(u32 composite, bool isWoman, std::vector<u32> * models) {
    const ConstComposite & worn = ConstCompositeGet(composite);
    const auto & pieces = (isWoman ? worn.women : worn.men).pieces;
    models->insert(models->end(), std::begin(pieces), std::end(pieces));
}
static std::vector<u32> GetAppearance(const PeerCharacter & character) {
    const auto choose = [&](CharAppearance slot, const auto & choices) {
        return choices[CharCliAppearanceGetSlot(slot, character.appearance) % ArrayLength(choices)];
    };
    const bool isWoman = CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, character.appearance);
    const ConstBody & body = ConstBodyGet(isWoman);
    std::vector<u32> models = {choose(CHAR_APPEARANCE_FACE, body.faces),
                               choose(CHAR_APPEARANCE_HAIR_STYLE, body.hairStyles)};
    CharSummary summary;
    CharSummaryRead(static_cast<u32>(character.summary.size()), character.summary.data(), &summary);
    for (u32 i = 0; i < summary.itemCount; ++i) AddPieces(summary.items[i].compositeId, isWoman, &models);
    return models;
}

// The map's, and what else he sees at once: himself, what people wear in a town, and who bites elsewhere. What is first asked
// for when it is drawn comes behind all others' things.
static std::vector<u32> FilesFor(GamePlayer & player) {
    const u32 map = player.instance->place.map;
    std::vector<u32> files = GameMapFiles(map);
    if (files.empty() || !player.peer) return files;
    std::vector<u32> models = GetAppearance(*player.account->Find(player.character->name));
    if (GameIsOutpost(map)) {
        for (const u32 composite : GameGetNpcComposites(*player.instance))
            for (const bool isWoman : {false, true}) AddPieces(composite, isWoman, &models);
    } else {
        for (u32 kind = 1; kind < CLASSES; ++kind)
            models.push_back(GameModelOf(static_cast<GameClass>(kind)));
    }
    for (const u32 model : models)
        for (u32 file = model; model && file <= model + MAX_MODEL_TEXTURES; ++file)
            if (!player.peer->Files().GetHash(file).empty()) files.push_back(file);
    return files;
}

static void OnEnter(GamePlayer & player) {
    const GameInstanceKey & place = player.instance->place;
    const GameMap & map = GameGetMap(place.map);
    const GameSpawn spawn = GameGetSpawn(place.map, player.gate);
    const std::vector<u32> files = FilesFor(player);
    const GameSaveData & blocks = player.character->saveData;
    const u32 home =
        blocks.contains(SAVE_KEY_GUILD_HALL) ? GAME_HALL_MAP : GameGetSavedNumber(blocks, SAVE_KEY_HOME_MAP);
    player.Send(MissionInstanceMsg{
        .map = place.map,
        .ownMap = player.isObserver && home ? home : place.map,
        .kind = GameIsOutpost(place.map) ? MISSION_MAP_OUTPOST : MISSION_MAP_GAME,
        .territory = static_cast<u32>(place.territory),
        .district = place.district,
        .language = place.language,
        .player = player.number,
        .flags = GetFlags(player),
        .mapFile = files.empty() ? 0 : map.file,
        .spawn = spawn.point,
        .facing = spawn.facing,
        .time = TimeGetRealTime(),
    });
    MissionValueMsg flush = {.value = 16};
    GameCopyText(flush.name, u"MsgQueueFlushMs");
    player.Send(flush);
    MissionFilesMsg tell = {.isLast = true};
    tell.files.count = static_cast<u32>(std::min<usize>(files.size(), ArrayLength(tell.files.items)));
    std::copy_n(files.begin(), tell.files.count, tell.files.items);
    player.Send(tell);
}

static void OnReady(GamePlayer & player, const MissionReady &) {
    if (!player.hasLoadedMap) GetPeerGame()->Show(&player);
}

static void OnLanguages(GamePlayer &, const MissionSetLanguages &) {}  // all that it says is coded

static void OnWindows(GamePlayer & player) {
    player.Send(MissionSummaryMsg{.map = MISSION_NO_MAP, .value = 0});
}

// In the wilds, where no parties come together, he keeps his place in his own, as whose line breaks.
static void OnLeave(GamePlayer & player, const MissionLeave &) {
    if (!GameIsExplorable(player.instance->place.map)) {
        GamePartyLeave(player);
        player.isTravelling = true;  // he does not come back
    }
    if (player.peer) player.peer->EndTickets(*player.character);
}

void GameTravelToInstance(GamePlayer & player, const GameInstanceKey & place, u32 gate) {
    const PeerTicket & ticket = player.peer->AddTicket(*player.account, *player.character, place, gate);
    player.Send(MissionTravelMsg{.map = place.map,
                                 .server = player.peer->GetAddress(),
                                 .tokenA = ticket.tokenA,
                                 .tokenB = ticket.tokenB});
}
void GameTravel(GamePlayer & player, const TravelRequest & target, u32 gate) {
    GameInstanceKey place;
    const u32 refusal = player.refusal
                            ? player.refusal
                            : player.peer->FindPlace(*player.account, *player.character, target, &place);
    if (!refusal) return GameTravelToInstance(player, place, gate);
    player.isTravelling = false;
    player.isRefused = true;
    player.Send(MissionTravelMsg{.result = refusal, .map = target.map});
}

static void OnTravelCommand(GamePlayer & player, const std::string & arguments) {
    u32 map = 0, district = 0;
    sscanf(arguments.c_str(), "%u %u", &map, &district);
    GameTravel(player, GameMakeTravelRequest(map, district));
}

static void DoDistrict(GamePlayer & player, const std::string & number) {
    player.Send(
        MissionDistrictMsg{.district = static_cast<u32>(std::clamp(std::atoi(number.c_str()), 0, 999))});
}
static void DoRole(GamePlayer & player, const std::string & role) {
    const u32 more = role == "master" ? MISSION_IS_GAME_MASTER | MISSION_IS_DEVELOPER : 0;
    player.Send(MissionFlagsMsg{.flags = GetFlags(player) | more});
}
static void DoMessage(GamePlayer & player, const std::string & text) {
    const std::u16string words(text.begin(), text.end());
    MissionTextMsg tell = {};
    GameCopyText(tell.text,
                 TextEncode(TEXT_PLAIN, {{TEXT_STR1, text.empty() ? u"The tide gates close in ten minutes."
                                                                  : words.c_str()}}));
    player.Send(tell);
}
static void DoNotice(GamePlayer & player, const std::string &) { player.Send(MissionNoticeMsg{}); }

static const GameHandler HANDLERS[] = {GameHandles<OnReady>(), GameHandles<OnLeave>(),
                                       GameHandles<OnLanguages>()};
static const GameCommand COMMANDS[] = {
    {"travel", "MAP DISTRICT: travels to this location", OnTravelCommand},
    {"district", "NUMBER: changes the number of your district", DoDistrict},
    {"role", "gives you normal rights; /role master: those of a game master", DoRole},
    {"message", "TEXT: shows a message from the server", DoMessage},
    {"accountnotice", "shows that your account needs attention", DoNotice}};
const PeerTopic PEER_MSCLI = {
    .handlers = HANDLERS, .commands = COMMANDS, .onEnter = OnEnter, .onWindows = OnWindows};
