// Templates: codes that anybody may have written, and files that nobody may lose.
#include "base/os/system/appinfo.h"
#include "base/os/system/path.h"
#include "host/system/file.h"
#include "qv/account/acctclitemplate.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/ui/uievents.h"
#include "testlib/fuzz.h"
#include "testlib/path.h"
#include "testlib/topicharness.h"
#include <map>

static std::string ToUtf8(const std::u16string & text) { return {text.begin(), text.end()}; }

static TemplateBuild AnyBuild(TestRandom & random) {
    TemplateBuild build = {.type = random.OneIn(2) ? TEMPLATE_SKILLS : TEMPLATE_EQUIPMENT};
    if (build.type == TEMPLATE_SKILLS) {
        TemplateSkills & skills = build.skills;
        skills.primary = random.Below(CHAR_PROFESSIONS);
        skills.secondary = random.Below(CHAR_PROFESSIONS);
        skills.attribCount = random.Below(TEMPLATE_ATTRIBS + 1);
        for (u32 i = 0; i < skills.attribCount; ++i)
            skills.attribs[i] = {random.Below(ATTRIBUTES), random.Below(13)};
        for (u32 & skill : skills.skills) skill = random.Below(SKILLS);
        return build;
    }
    build.equipment.count = random.Below(TEMPLATE_PIECES + 1);
    for (u32 i = 0; i < build.equipment.count; ++i) {
        TemplatePiece & piece = build.equipment.pieces[i];
        piece = {.slot = random.Below(ITEM_EQUIP_SLOTS),
                 .item = random.Below(ITEM_PVP_ITEMS),
                 .dye = random.Below(16)};
        piece.unlockCount = random.Below(TEMPLATE_UNLOCKS + 1);
        for (u32 k = 0; k < piece.unlockCount; ++k) piece.unlocks[k] = random.Below(ITEM_PVP_UNLOCKS);
    }
    return build;
}

TEST(TemplateCode, HoldsAllAndNothingElse) {
    constexpr char16_t DIGITS[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
    TestRandom random;
    for (u32 i = 0; i < 3000; ++i) {
        const TemplateBuild build = AnyBuild(random);
        const std::u16string code = AcctCliTemplateEncode(build);
        TemplateBuild read;
        ASSERT_TRUE(AcctCliTemplateDecode(code.c_str(), &read)) << ToUtf8(code);
        ASSERT_EQ(read, build);
        ASSERT_LE(code.size(), build.type == TEMPLATE_SKILLS ? 39u : 56u);
        ASSERT_EQ(AcctCliTemplateCodeGetType(code.c_str()), build.type);
        ASSERT_FALSE(AcctCliTemplateDecode((code + u"A").c_str(), &read)) << "longer";
        ASSERT_FALSE(AcctCliTemplateDecode(code.substr(1).c_str(), &read) && read == build);
        // Whatever is changed: what is read can be written, and gives the same code, but for the version.
        std::u16string other = code;
        other[random.Below(static_cast<u32>(other.size()))] = DIGITS[random.Below(64)];
        if (AcctCliTemplateDecode(other.c_str(), &read))
            ASSERT_EQ(AcctCliTemplateEncode(read).substr(1), other.substr(1));
    }
    TemplateBuild read;
    for (const char16_t * none : {u"", u"A", u"hello world", u"\u00e4", u"////"})
        EXPECT_FALSE(AcctCliTemplateDecode(none, &read));
}

FUZZ_TARGET(TemplateDecode) {
    std::u16string code;
    for (usize i = 0; i < bytes; ++i) code += data[i] ? data[i] : u'A';
    TemplateBuild read;
    if (!AcctCliTemplateDecode(code.c_str(), &read)) return;
    for (const u32 skill : read.skills.skills) ConstSkillGet(skill);
    if (AcctCliTemplateEncode(read).substr(1) != code.substr(1)) __builtin_trap();
}

// --- files ----------------------------------------------------------------------------------------------------

class TemplateFiles : public testing::Test {
protected:
    TemplateFiles() {
        OsSetDataFolder(ToProgramPath(m_folder.Path()).c_str());
        for (const TemplateType type : {TEMPLATE_SKILLS, TEMPLATE_EQUIPMENT}) AcctCliTemplateLoad(type);
    }
    static std::map<std::u16string, u32> All(TemplateType type, const std::u16string & folder = u"\\") {
        std::map<std::u16string, u32> all;
        for (u32 id = 0; AcctCliTemplateNext(type, folder.c_str(), &id);)
            all[folder + AcctCliTemplateGetName(id)] = id;
        for (u32 id = 0; AcctCliTemplateNextFolder(type, folder.c_str(), &id);)
            all.merge(All(type, AcctCliTemplateFolderGetPath(id)));
        return all;
    }
    u32 CountFiles() const {
        TArray<PathFindResult> found;
        PathFindFiles(&found, (ToProgramPath(m_folder.Path()) + u"\\*").c_str(),
                      PATH_FIND_FILES | PATH_FIND_RECURSE);
        return found.Count();
    }

    TestFolder m_folder;
    TopicHarness m_harness;
};

// Random saves, renames and deletes with awkward names, against a plain map.
TEST_F(TemplateFiles, LoseNothingThatThePlayerDidNotAskToLose) {
    constexpr const char16_t * NAMES[] = {
        u"Fire", u"fire", u"a.b", u"..",    u"...",    u"..\\..\\up", u"Dir\\One", u"dir\\two",
        u" x ",  u"",     u"\\",  u"C:\\x", u"con|<>", u"v1.2\\y",    u"v12\\y",   u"Fire?."};
    const std::map<std::u16string, std::u16string> CLEAN = {
        {u"Fire", u"\\fire"},         {u"fire", u"\\fire"},         {u"a.b", u"\\a.b"},
        {u"Dir\\One", u"\\dir\\one"}, {u"dir\\two", u"\\dir\\two"}, {u" x ", u"\\x"},
        {u"C:\\x", u"\\c\\x"},        {u"con|<>", u"\\con"},        {u"v1.2\\y", u"\\v1.2\\y"},
        {u"v12\\y", u"\\v12\\y"},     {u"Fire?.", u"\\fire"}};
    TestRandom random;
    std::map<std::u16string, TemplateBuild> model;  // by folded path
    const auto fold = [](std::u16string path) {
        for (char16_t & one : path)
            if (one >= 'A' && one <= 'Z') one = static_cast<char16_t>(one + 32);
        return path;
    };
    for (u32 i = 0; i < 400; ++i) {
        const std::u16string name = NAMES[random.Below(ArrayLength(NAMES))];
        const auto clean = CLEAN.find(name);
        TemplateBuild build = AnyBuild(random);
        build.type = TEMPLATE_SKILLS;
        build.equipment = {};
        const auto all = All(TEMPLATE_SKILLS);
        auto one = all.begin();
        if (!all.empty()) std::advance(one, random.Below(static_cast<u32>(all.size())));
        switch (random.Below(4)) {
        case 0:
        case 1: {
            const bool isNew = clean == CLEAN.end() || !model.contains(clean->second);
            ASSERT_EQ(!AcctCliTemplateFind(TEMPLATE_SKILLS, u"\\", name.c_str()), isNew) << ToUtf8(name);
            const TemplateResult result = AcctCliTemplateSave(u"\\", name.c_str(), build);
            ASSERT_EQ(result == TEMPLATE_DONE, clean != CLEAN.end()) << ToUtf8(name);
            if (clean != CLEAN.end()) model[clean->second] = build;
            break;
        }
        case 2: {
            if (all.empty()) break;
            const TemplateResult result = AcctCliTemplateRename(one->second, u"\\", name.c_str());
            const std::u16string from = fold(one->first);
            const bool isFree =
                clean != CLEAN.end() && (from == clean->second || !model.contains(clean->second));
            ASSERT_EQ(result == TEMPLATE_DONE, isFree) << ToUtf8(one->first) << " to " << ToUtf8(name);
            if (isFree && fold(name) == u"fire")
                ASSERT_EQ(AcctCliTemplateGetName(AcctCliTemplateFind(TEMPLATE_SKILLS, u"\\", u"fire")), name);
            if (isFree && from != clean->second) {
                model[clean->second] = model[from];
                model.erase(from);
            }
            break;
        }
        case 3:
            if (all.empty() || !random.OneIn(3)) break;
            ASSERT_EQ(AcctCliTemplateDelete(one->second), TEMPLATE_DONE);
            model.erase(fold(one->first));
            break;
        }
        if (random.OneIn(10)) {  // from the disk
            AcctCliTemplateClear(TEMPLATE_SKILLS);
            AcctCliTemplateLoad(TEMPLATE_SKILLS);
        }
        const auto now = All(TEMPLATE_SKILLS);
        ASSERT_EQ(now.size(), model.size()) << i;
        for (const auto & [path, id] : now) {
            TemplateBuild read;
            ASSERT_EQ(AcctCliTemplateGet(id, &read), TEMPLATE_DONE);
            ASSERT_EQ(read, model[fold(path)]) << ToUtf8(path);
        }
    }
    EXPECT_EQ(CountFiles(), model.size()) << "nothing lies elsewhere";
}

TEST_F(TemplateFiles, AreOneWhateverTheirCapitalsInEveryScript) {
    TestRandom random;
    TemplateBuild build = AnyBuild(random);
    for (const auto & [large, small] :
         {std::pair{u"\u00C9lan", u"\u00E9lan"},
          {u"\u041B\u0435\u043A\u0430\u0440\u044C\\One", u"\u043B\u0435\u043A\u0430\u0440\u044C\\one"}}) {
        ASSERT_EQ(AcctCliTemplateSave(u"\\", large, build), TEMPLATE_DONE);
        const u32 id = AcctCliTemplateFind(build.type, u"\\", small);
        EXPECT_TRUE(id) << "the player hears that it will be replaced";
        ASSERT_EQ(AcctCliTemplateSave(u"\\", small, build), TEMPLATE_DONE);
        EXPECT_EQ(All(build.type).size(), 1u);
        ASSERT_EQ(AcctCliTemplateRename(id, u"\\", large), TEMPLATE_DONE);
        EXPECT_EQ(CountFiles(), 1u);
        ASSERT_EQ(AcctCliTemplateDelete(AcctCliTemplateFind(build.type, u"\\", small)), TEMPLATE_DONE);
        EXPECT_EQ(CountFiles(), 0u);
    }
    for (const char16_t * name : {u"\u0130zmir", u"izmir"})  // no pair: two files
        ASSERT_EQ(AcctCliTemplateSave(u"\\", name, build), TEMPLATE_DONE);
    EXPECT_EQ(All(build.type).size(), 2u);
    EXPECT_EQ(CountFiles(), 2u);
}
