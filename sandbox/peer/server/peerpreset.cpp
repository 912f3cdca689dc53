// The accounts that are there from the beginning.
#include "net/const/netresult.h"
#include "qv/const/constaccount.h"
#include "qv/const/constchar.h"
#include "sandbox/peer/server/peeraccount.h"

static constexpr u32 FEATURE_SLOTS = 1;                          // for characters, besides the first ones
static constexpr u32 FEATURE_RENAMES = 89;                       // paid ones
static constexpr u32 FEATURE_LOOKS = 101, FEATURE_SELVES = 102;  // of the stylist
static constexpr u32 FEATURE_MERCENARIES = 119;

static u32 Looks(Profession profession, u32 sex, u32 choice) {
    return CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, sex) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, choice) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, choice) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_COLOR, choice + 1) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SKIN_COLOR, choice + 1);
}

// An account's preferences with one flag set, which offers the short texts of skills.
static std::vector<u8> ConciseTextsOffered() {
    constexpr u8 VERSION = 8, FLAG = 79, MASK = 12;  // as the client stores them: qv/pref/prdata.cpp
    std::vector<u8> record = {VERSION, 0, 'f', 1 + 2 * MASK, 0, MASK};
    for (u32 mask = 0; mask < 2; ++mask) {
        record.resize(record.size() + MASK);
        record[record.size() - MASK + FLAG / 8] = 1 << FLAG % 8;
    }
    return record;
}

void PeerAddPresets(PeerAccounts * accounts) {
    PeerAccount common;
    common.SetPassword("sandbox");
    const auto add = [&](const char * name, const char16_t * character) -> PeerAccount & {
        PeerAccount & account = accounts->Add(std::string(name) + "@sandbox.invalid", "");
        account.salt = common.salt;
        account.hash = common.hash;
        account.eulaVersion = ConstEulaGet(account.territory).version;
        if (character) account.AddCharacter(character, Looks(PROFESSION_LAMPBEARER, 1, 1));
        return account;
    };
    PeerAccount & player = add("player", nullptr);
    player.features = {{FEATURE_SLOTS, 4},
                       {FEATURE_RENAMES, 1},
                       {FEATURE_LOOKS, 3},
                       {FEATURE_SELVES, 1},
                       {FEATURE_MERCENARIES, 3}};
    player.AddCharacter(u"Sorrel Vane", Looks(PROFESSION_LAMPBEARER, 1, 0));
    player.AddCharacter(u"Josk Tarrow", Looks(PROFESSION_SHIELDSWORN, 0, 1));
    player.AddCharacter(u"Hedda Quill", Looks(PROFESSION_STORMCALLER, 1, 2));

    add("friend", u"Ilsa Wend").features = {{FEATURE_SLOTS, 4}};
    add("licence", u"Perrin Loam").eulaVersion = 0;
    add("mail", u"Tamsin Orrow").mailStatus = NET_MAIL_VALIDATION_RETURNED;
    add("card", u"Bren Hollis").hasMatrixCard = true;
    add("code", u"Wyn Tesk").securityCode = u"123456";
    add("suspended", u"Garrow Pike").suspendedMinutes = 90;
    add("empty", nullptr);
    PeerAccount & trial = add("trial", nullptr);
    trial.access = trial.access2 = 0;
    add("rename", u"Xx Xx").characters.front().restriction = NET_RENAME_REQUIRED;
    add("concise", u"Ansel Rook").prefs = ConciseTextsOffered();
    add("arena", nullptr)
        .AddCharacter(u"Tove Brannock", Looks(PROFESSION_SHIELDSWORN, 1, 2), nullptr, 1, true);
    add("master", u"Odo Marr").role = PEER_ROLE_MASTER;
    add("observer", u"Cass Undry").role = PEER_ROLE_OBSERVER;

    add("two", nullptr).games = {"harbour", "lantern"};
    for (const char * game : {"harbour", "lantern"}) {
        PeerAccount & account = accounts->Add(game, "");
        account.eulaVersion = ConstEulaGet(account.territory).version;
        account.AddCharacter(*game == 'h' ? u"Mael Corrin" : u"Nessa Dray", Looks(PROFESSION_DUSKHAND, 0, 2));
    }
}
