// gametalk.h - dialogues with NPCs: a text, and the player's options.
//
//     agent.onTalk = [](GamePlayer & player, GameAgent & self) {
//         GameShowDialog(player, self, "Bread, cheese, rope?",
//                        {{DIALOG_SHOP, "Show me", OpenShop}, {DIALOG_BYE, "Not now"}});
//     };
//
// An option without a function closes the dialogue. Texts are UTF-8 and can contain markup
// (engine/controls/view/ctlmarkup.h). The link "<a=2>" selects the second option.
#pragma once
#include "qv/char/chclidialog.h"
#include "sandbox/peer/game/gameworld.h"

struct GameDialogOption {
    u32 kind;          // DialogKind
    std::string text;  // empty: can only be selected by a link in the text
    std::function<void(GamePlayer & player, GameAgent & self)> onSelect = nullptr;
    u32 skillOrUrlId = 0;  // DialogButtonMsg::extra
};
void GameShowDialog(GamePlayer & player, const GameAgent & speaker, const std::string & text,
                    std::vector<GameDialogOption> options = {});
void GameCloseDialog(GamePlayer & player);

// A player has reached an NPC with onTalk. Quests come first.
void GameBeginConversation(GamePlayer & player, GameAgent & npc);

// Both show speech to one player, without a dialogue: in a window with a portrait, or in a bubble above the speaker's
// head, which does not cover a window that opens at the same time.
void GameSendSpeech(GamePlayer & player, const GameAgent & speaker, const std::string & text);
void GameSendSpeechBubble(GamePlayer & player, const GameAgent & speaker, const std::string & text);
struct GameNoticeOptions {
    bool isTitle = false, replacesOthers = false;
};
void GameShowNotice(GamePlayer & player, const std::string & text, const GameNoticeOptions & options = {});
