// Character creation: shows the player's choices on a model, and adds the character to the account.
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constitem.h"
#include "qv/const/constmission.h"
#include "qv/item/itcli.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itcliinv.h"
#include "qv/state/msg/msclicreate.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/server/peer.h"
#include "sandbox/peer/server/peerlogin.h"
#include <algorithm>

namespace {

struct CharacterDraft {
    static constexpr Topic TOPIC = TOPIC_MSCLICREATE;

    u32 chapter = 1;
    u32 lastItemId = 0;
    u32 colors[ITEM_EQUIP_SLOTS] = {};
    ItemMsg equipped[ITEM_EQUIP_SLOTS] = {};  // by equipment slot; item 0: none
};
constexpr u32 AGENT_ID = 1, INVENTORY_ID = 1;
constexpr u32 NO_CHARACTER_SLOT = 17;  // NetResult

}  // namespace

static void EquipComposite(GamePlayer & player, u32 composite) {
    CharacterDraft & draft = player.states.Get<CharacterDraft>();
    const u32 slot = ConstCompositeGet(composite).slot;
    if (slot >= ITEM_EQUIP_SLOTS) return;
    const u32 def = GameFindItemDef(composite);
    ItemMsg & msg = draft.equipped[slot];
    msg = GameMakeItemMsg(++draft.lastItemId, composite, static_cast<ItemType>(GameItemType(def)),
                          ITEM_COMPOSITE | ITEM_DYEABLE | (GameItemFlags(def) & ITEM_NO_DYE));
    msg.material = CPS_MATERIAL_DEFAULT;
    msg.color = draft.colors[slot];
    player.Send(msg);
    player.Send(ItemEquippedMsg{.inventory = INVENTORY_ID, .item = msg.item, .slot = slot, .isActive = 1});
}

static void OnSetProfession(GamePlayer & player, const CreateSetProfession & request) {
    if (!request.profession || request.profession >= CHAR_PROFESSIONS || request.chapter >= CHAPTERS) return;
    CharacterDraft & draft = player.states.Get<CharacterDraft>();
    draft.chapter = request.chapter ? request.chapter : 1;
    for (ItemMsg & equipped : draft.equipped) {
        if (equipped.item) player.Send(ItemRemovedMsg{.item = equipped.item});
        equipped = {};
    }
    for (u32 i = 0; i < STARTERS; ++i) {
        u32 color;
        const u32 composite =
            ConstItemGetStarter(draft.chapter, request.profession, static_cast<ConstStarterType>(i), &color);
        if (composite) EquipComposite(player, composite);
    }
    player.Send(CreateProfessionMsg{.profession = request.profession});
}

static void OnSetColor(GamePlayer & player, const CreateSetColor & request) {
    CharacterDraft & draft = player.states.Get<CharacterDraft>();
    if (request.slot >= ITEM_EQUIP_SLOTS || request.color >= ITEM_COLORS) return;
    draft.colors[request.slot] = request.color;
    ItemMsg & equipped = draft.equipped[request.slot];
    equipped.color = request.color;
    if (equipped.item) player.Send(equipped);
}

// The client applies the same rule.
static bool HasFreeCharacterSlot(const PeerAccount & account) {
    constexpr u32 INCLUDED_SLOTS = 2;
    constexpr u32 FEATURE_CHARACTER_SLOTS = 1;  // a feature of the account
    return std::ranges::count(account.characters, 0u, &PeerCharacter::deletionSeconds) <
           i64{GameGetFeatureCount(account, FEATURE_CHARACTER_SLOTS)} + INCLUDED_SLOTS;
}

static void OnCreateCharacter(GamePlayer & player, const CreateCharacter & request) {
    const CharacterDraft & draft = player.states.Get<CharacterDraft>();
    char16_t name[CHARACTER_NAME_CHARS];
    GameCopyText(name, request.name);
    // Otherwise players could create unlimited characters by deleting them first.
    PeerRemoveDeletedCharacters(*player.peer, *player.account);
    const u32 error = player.simulatedError                   ? player.simulatedError
                      : HasFreeCharacterSlot(*player.account) ? PeerNormalizeAndCheckName(*player.peer, name)
                                                              : NO_CHARACTER_SLOT;
    if (error) return player.Send(CreateRefusedMsg{.error = error});
    PeerReplaceReusedName(*player.peer, *player.account, name);
    PeerCharacter & newCharacter = player.account->AddCharacter(
        name, request.appearance, draft.colors, draft.chapter, player.account->characterInCreation.isPvp);
    for (const u32 color : draft.colors) newCharacter.saveData["dyes"] += static_cast<char>('a' + color);
    const u32 firstTown = GameGetFirstTown(draft.chapter);
    newCharacter.saveData[SAVE_KEY_HOME_MAP] = std::to_string(firstTown);
    if (GameHasGuild(player)) GameHideCape(newCharacter);  // it would cover the clothes just chosen
    player.peer->Accounts().MarkChanged();
    player.peer->SendNewCharacter(*player.account, newCharacter);
    CreateDoneMsg msg = {.key = newCharacter.key, .map = firstTown};
    GameCopyText(msg.name, name);
    msg.summary.count = static_cast<u32>(newCharacter.summary.size());
    std::copy(newCharacter.summary.begin(), newCharacter.summary.end(), msg.summary.items);
    player.Send(msg);
}

static void OnEnter(GamePlayer & player) {
    player.Send(InventoryMsg{.inventory = INVENTORY_ID, .isPlayer = 1});
    player.Send(CreateReadyMsg{.agent = AGENT_ID});
}

static const GameHandler HANDLERS[] = {GameHandles<OnSetProfession>(), GameHandles<OnSetColor>(),
                                       GameHandles<OnCreateCharacter>()};
const PeerTopic PEER_MSCLICREATE = {.handlers = HANDLERS, .onEnter = OnEnter};
