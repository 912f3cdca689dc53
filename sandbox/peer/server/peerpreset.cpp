// The accounts that exist from the start.
#include "net/const/netresult.h"
#include "qv/const/constaccount.h"
#include "qv/const/constchar.h"
#include "sandbox/peer/server/peeraccount.h"

static constexpr u32 FEATURE_CHARACTER_SLOTS = 1;  // in addition to the free ones
static constexpr u32 FEATURE_RENAMES = 89;
static constexpr u32 FEATURE_MAKEOVERS = 101, FEATURE_FULL_MAKEOVERS = 102;
static constexpr u32 FEATURE_MERCENARIES = 119;

enum Sex : u32 {
    MAN,
    WOMAN
};
// variant: of the face, the hair and the colors.
static u32 MakeAppearance(Profession profession, Sex sex, u32 variant) {
    return CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, sex) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, variant) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, variant) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_COLOR, variant + 1) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SKIN_COLOR, variant + 1);
}

// Account preferences with one flag, which makes the client offer short skill texts.
static std::vector<u8> MakeConciseTextPrefs() {
    constexpr u8 VERSION = 8, CONCISE_TEXT_FLAG = 79, MASK_BYTES = 12;
    // A header, then the record 'f' with its length: a mask of changed flags, and one of their values. Bit n of a
    // mask stands for flag n.
    std::vector<u8> prefs = {VERSION, 0, 'f', 1 + 2 * MASK_BYTES, 0, MASK_BYTES};
    for (u32 mask = 0; mask < 2; ++mask) {
        prefs.resize(prefs.size() + MASK_BYTES);
        prefs[prefs.size() - MASK_BYTES + CONCISE_TEXT_FLAG / 8] = 1 << CONCISE_TEXT_FLAG % 8;
    }
    return prefs;
}

void PeerAddPresets(PeerAccounts * accounts) {
    PeerAccount passwordSource;
    passwordSource.SetPassword("sandbox");
    const auto addAccount = [&](const char * name, const char16_t * characterName) -> PeerAccount & {
        PeerAccount & account = accounts->Add(std::string(name) + "@sandbox.invalid", "");
        account.passwordSalt = passwordSource.passwordSalt;
        account.passwordHash = passwordSource.passwordHash;
        account.eulaVersion = ConstEulaGet(account.territory).version;
        if (characterName)
            account.AddCharacter(characterName, MakeAppearance(PROFESSION_LAMPBEARER, WOMAN, 1));
        return account;
    };
    PeerAccount & player = addAccount("player", nullptr);
    player.features = {{FEATURE_CHARACTER_SLOTS, 4},
                       {FEATURE_RENAMES, 1},
                       {FEATURE_MAKEOVERS, 3},
                       {FEATURE_FULL_MAKEOVERS, 1},
                       {FEATURE_MERCENARIES, 3}};
    player.AddCharacter(u"Sorrel Vane", MakeAppearance(PROFESSION_LAMPBEARER, WOMAN, 0));
    player.AddCharacter(u"Josk Tarrow", MakeAppearance(PROFESSION_SHIELDSWORN, MAN, 1));
    player.AddCharacter(u"Hedda Quill", MakeAppearance(PROFESSION_STORMCALLER, WOMAN, 1));

    addAccount("friend", u"Ilsa Wend").features = {{FEATURE_CHARACTER_SLOTS, 4}};
    addAccount("licence", u"Perrin Loam").eulaVersion = 0;
    addAccount("mail", u"Tamsin Orrow").mailStatus = NET_MAIL_VALIDATION_RETURNED;
    addAccount("card", u"Bren Hollis").hasMatrixCard = true;
    addAccount("code", u"Wyn Tesk").securityCode = u"123456";
    addAccount("suspended", u"Garrow Pike").suspendedMinutes = 90;
    addAccount("empty", nullptr);
    PeerAccount & trial = addAccount("trial", nullptr);
    trial.ownedChapters = trial.ownedExtras = 0;
    addAccount("rename", u"Xx Xx").characters.front().restriction = NET_RENAME_REQUIRED;
    addAccount("concise", u"Ansel Rook").prefs = MakeConciseTextPrefs();
    addAccount("arena", nullptr)
        .AddCharacter(u"Tove Brannock", MakeAppearance(PROFESSION_SHIELDSWORN, WOMAN, 2), nullptr, 1, true);
    addAccount("master", u"Odo Marr").role = PEER_ROLE_GAME_MASTER;
    addAccount("observer", u"Cass Undry").role = PEER_ROLE_OBSERVER;

    addAccount("two", nullptr).gameAccounts = {"harbour", "lantern"};
    for (const char * accountName : {"harbour", "lantern"}) {
        PeerAccount & account = accounts->Add(accountName, "");
        account.eulaVersion = ConstEulaGet(account.territory).version;
        account.AddCharacter(*accountName == 'h' ? u"Mael Corrin" : u"Nessa Dray",
                             MakeAppearance(PROFESSION_DUSKHAND, MAN, 2));
    }
}
