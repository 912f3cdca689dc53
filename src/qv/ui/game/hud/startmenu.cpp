#include "qv/ui/game/hud/startmenu.h"
#include "qv/mission/mscli.h"

const CodedChar * StartMenuItemGetText(StartMenuItem item) {
    constexpr TextId        SKILLS_OF_CHAPTER_5{78943};
    static constexpr TextId TEXTS[START_MENU_ITEMS] = {
        TextId{843},   TextId{844}, TextId{35893}, TextId{846}, TextId{847}, TextId{848},
        TextId{69098}, TextId{849}, TextId{850},   TextId{851}, TextId{852}, TextId{853},
        TextId{854},   TextId{855}, TextId{47732}, TextId{856}, TextId{1151}};
    if (!VERIFY(item < START_MENU_ITEMS)) return nullptr;
    const bool isOther = item == START_MENU_SKILLS && MissionCliIsChapter5Map();
    return TextEncode(isOther ? SKILLS_OF_CHAPTER_5 : TEXTS[item]);
}
