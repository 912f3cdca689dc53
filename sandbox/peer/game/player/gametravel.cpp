// Describes the instance to arriving players, and sends them to other instances.
#include "base/rtl/time.h"
#include "qv/char/chsummary.h"
#include "qv/const/constchar.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/mscli.h"
#include "sandbox/content/people/files.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "sandbox/peer/server/peer.h"
#include <algorithm>
#include <cstdio>

static u32 GetMissionFlags(const GamePlayer & player) {
    const u32 role = player.account ? player.account->role : u32{PEER_ROLE_PLAYER};
    return (player.isObserver ? u32{MISSION_IS_OBSERVER} : 0) |
           (role == PEER_ROLE_GAME_MASTER ? MISSION_IS_GAME_MASTER | MISSION_IS_DEVELOPER : 0) |
           (ConstMissionGet(player.instance->key.map).type == MISSION_TYPE_MATCH ? u32{MISSION_HAS_PVP_RULES}
                                                                                 : 0);
}

static void AddCompositeModels(u32 composite, bool isWoman, std::vector<u32> * models) {
    const ConstComposite & compositeData = ConstCompositeGet(composite);
    const auto & pieces = (isWoman ? compositeData.women : compositeData.men).pieces;
    models->insert(models->end(), std::begin(pieces), std::end(pieces));
}
static std::vector<u32> GetCharacterModels(const PeerCharacter & character) {
    const auto choose = [&](CharAppearance slot, const auto & choices) {
        return choices[CharCliAppearanceGetSlot(slot, character.appearance) % ArrayLength(choices)];
    };
    const bool isWoman = CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, character.appearance);
    const ConstBody & body = ConstBodyGet(isWoman);
    std::vector<u32> models = {choose(CHAR_APPEARANCE_FACE, body.faces),
                               choose(CHAR_APPEARANCE_HAIR_STYLE, body.hairStyles)};
    CharSummary summary;
    CharSummaryRead(static_cast<u32>(character.summary.size()), character.summary.data(), &summary);
    for (u32 i = 0; i < summary.itemCount; ++i)
        AddCompositeModels(summary.items[i].compositeId, isWoman, &models);
    return models;
}

// The files that the client must download before it shows the map: the map, the player's own model, and those of
// townspeople or monsters. All others are downloaded later.
static std::vector<u32> GetInitialFiles(GamePlayer & player) {
    const u32 map = player.instance->key.map;
    std::vector<u32> files = GameGetMapFiles(map);
    if (files.empty() || !player.peer) return files;
    std::vector<u32> models = GetCharacterModels(*player.account->FindCharacter(player.character->name));
    if (GameIsOutpost(map)) {
        for (const u32 composite : GameGetNpcComposites(*player.instance))
            for (const bool isWoman : {false, true}) AddCompositeModels(composite, isWoman, &models);
    } else {
        for (u32 npcClass = 1; npcClass < CLASSES; ++npcClass)
            models.push_back(GameGetModelFile(static_cast<GameClass>(npcClass)));
    }
    for (const u32 model : models)  // the files after a model are its textures
        for (u32 file = model; model && file <= model + MAX_MODEL_TEXTURES; ++file)
            if (!player.peer->Files().GetHash(file).empty()) files.push_back(file);
    return files;
}

static void OnEnter(GamePlayer & player) {
    const GameInstanceKey & instanceKey = player.instance->key;
    const GameMap & map = GameGetMap(instanceKey.map);
    const GameSpawn spawn = GameGetSpawn(instanceKey.map, player.arrivalPortalMap);
    const std::vector<u32> files = GetInitialFiles(player);
    const GameSaveData & saveData = player.character->saveData;
    const u32 ownMap = saveData.contains(SAVE_KEY_GUILD_HALL)
                           ? GAME_GUILD_HALL_MAP
                           : GameGetSavedNumber(saveData, SAVE_KEY_HOME_MAP);
    player.Send(MissionInstanceMsg{
        .map = instanceKey.map,
        .ownMap = player.isObserver && ownMap ? ownMap : instanceKey.map,
        .kind = GameIsOutpost(instanceKey.map) ? MISSION_MAP_OUTPOST : MISSION_MAP_GAME,
        .territory = static_cast<u32>(instanceKey.territory),
        .district = instanceKey.district,
        .language = instanceKey.language,
        .player = player.id,
        .flags = GetMissionFlags(player),
        .mapFile = files.empty() ? 0 : map.file,
        .spawn = spawn.point,
        .facing = spawn.facing,
        .serverTime = TimeGetRealTime(),
    });
    constexpr u32 FLUSH_INTERVAL_MS = 16;
    MissionValueMsg valueMsg = {.value = FLUSH_INTERVAL_MS};
    GameCopyText(valueMsg.name, u"MsgQueueFlushMs");
    player.Send(valueMsg);
    MissionFilesMsg msg = {.isLast = true};
    msg.files.count = static_cast<u32>(std::min<usize>(files.size(), ArrayLength(msg.files.items)));
    std::copy_n(files.begin(), msg.files.count, msg.files.items);
    player.Send(msg);
}

static void OnReady(GamePlayer & player, const MissionReady &) {
    if (!player.hasLoadedMap) GetPeerGame()->SendWorld(&player);
}

static void OnLanguages(GamePlayer &, const MissionSetLanguages &) {}  // all texts are sent as codes

static void OnWorldSent(GamePlayer & player) { player.Send(MissionSummaryMsg{.map = NO_MAP, .location = 0}); }

// Players who log out in an explorable area keep their place in the party, as after a lost connection.
static void OnLeave(GamePlayer & player, const MissionLeave &) {
    if (!GameIsExplorable(player.instance->key.map)) {
        if (GameGetParty(player)) GamePartyAnnounceAbsence(player);
        GamePartyLeave(player);
        player.isTravelling = true;  // the party does not wait for the player
    }
    if (player.peer) player.peer->RemoveTickets(*player.character);
}

static void RunTravelCommand(GamePlayer & player, const std::string & arguments) {
    u32 map = 0, district = 0;
    sscanf(arguments.c_str(), "%u %u", &map, &district);
    GameTravel(player, GameMakeTravelRequest(map, district));
}

static void RunDistrictCommand(GamePlayer & player, const std::string & number) {
    player.Send(
        MissionDistrictMsg{.district = static_cast<u32>(std::clamp(std::atoi(number.c_str()), 0, 999))});
}
static void RunRoleCommand(GamePlayer & player, const std::string & role) {
    const u32 extraFlags = role == "master" ? MISSION_IS_GAME_MASTER | MISSION_IS_DEVELOPER : 0;
    player.Send(MissionFlagsMsg{.flags = GetMissionFlags(player) | extraFlags});
}
static void RunMessageCommand(GamePlayer & player, const std::string & text) {
    const std::u16string words(text.begin(), text.end());
    MissionTextMsg msg = {};
    GameCopyText(msg.text,
                 TextEncode(TEXT_PLAIN, {{TEXT_STR1, text.empty() ? u"The tide gates close in ten minutes."
                                                                  : words.c_str()}}));
    player.Send(msg);
}
static void RunNoticeCommand(GamePlayer & player, const std::string &) { player.Send(MissionNoticeMsg{}); }

static const GameHandler HANDLERS[] = {GameHandles<OnReady>(), GameHandles<OnLeave>(),
                                       GameHandles<OnLanguages>()};
static const GameCommand COMMANDS[] = {
    {"travel", "MAP DISTRICT: travels to this location", RunTravelCommand},
    {"district", "NUMBER: changes the number of your district", RunDistrictCommand},
    {"role", "gives you normal rights; /role master: those of a game master", RunRoleCommand},
    {"message", "TEXT: shows a message from the server", RunMessageCommand},
    {"accountnotice", "shows that your account needs attention", RunNoticeCommand}};
const PeerTopic PEER_MSCLI = {
    .handlers = HANDLERS, .commands = COMMANDS, .onEnter = OnEnter, .onWorldSent = OnWorldSent};
