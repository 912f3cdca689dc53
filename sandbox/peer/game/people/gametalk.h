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

// Shows speech without a dialogue, to one player.
void GameSendSpeech(GamePlayer & player, const GameAgent & speaker, const std::string & text);
struct GameNoticeOptions {
    bool isTitle = false, replacesOthers = false;
};
void GameShowNotice(GamePlayer & player, const std::string & text, const GameNoticeOptions & options = {});
