// gametalk.h - talks with townsfolk: a text, and what the player may answer to it.
//
//     agent.onTalk = [](GamePlayer & player, GameAgent & self) {
//         GameSay(player, self, "Bread, cheese, rope?", {{DIALOG_SHOP, "Show me", OpenShop}, {DIALOG_BYE, "Not now"}});
//     };
//
// An answer without a function ends the talk. Texts are UTF-8 and may have marks (engine/controls/view/ctlmarkup.h): a link
// "<a=2>" is the second answer too.
#pragma once
#include "qv/char/chclidialog.h"
#include "sandbox/peer/game/gameworld.h"

struct GameAnswer {
    u32 kind;          // DialogKind
    std::string text;  // empty: only a link in the text gives it
    std::function<void(GamePlayer & player, GameAgent & self)> proc = nullptr;
    u32 extra = 0;  // as DialogButtonAdded has it
};
void GameSay(GamePlayer & player, const GameAgent & speaker, const std::string & text,
             std::vector<GameAnswer> answers = {});
void GameEndTalk(GamePlayer & player);

// He says it by himself, to one player.
void GameSpeak(GamePlayer & player, const GameAgent & speaker, const std::string & text);
void GameNotice(GamePlayer & player, const std::string & text, bool isTitle = false,
                bool replacesOthers = false);
