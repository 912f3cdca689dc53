// Templates: codes, which can come from anyone, and files, which must not be lost.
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

static TemplateBuild MakeRandomBuild(TestRandom & random) {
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
                 .pvpItem = random.Below(ITEM_PVP_ITEMS),
                 .dye = random.Below(16)};
        piece.unlockCount = random.Below(TEMPLATE_UNLOCKS + 1);
        for (u32 k = 0; k < piece.unlockCount; ++k) piece.unlocks[k] = random.Below(ITEM_PVP_UNLOCKS);
    }
    return build;
}

TEST(TemplateCode, RoundTripsAndRejectsOtherCodes) {
    constexpr char16_t DIGITS[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
    TestRandom random;
    for (u32 i = 0; i < 3000; ++i) {
        const TemplateBuild build = MakeRandomBuild(random);
        const std::u16string code = AcctCliTemplateEncode(build);
        TemplateBuild decoded;
        ASSERT_TRUE(AcctCliTemplateDecode(code.c_str(), &decoded)) << ToUtf8(code);
        ASSERT_EQ(decoded, build);
        ASSERT_LE(code.size(), build.type == TEMPLATE_SKILLS ? 39u : 56u);
        ASSERT_EQ(AcctCliTemplateCodeGetType(code.c_str()), build.type);
        ASSERT_FALSE(AcctCliTemplateDecode((code + u"A").c_str(), &decoded)) << "one digit too many";
        ASSERT_FALSE(AcctCliTemplateDecode(code.substr(1).c_str(), &decoded) && decoded == build);
        // A changed digit makes the code invalid, or leads to another template. Encoding that returns the same code,
        // except for the version.
        std::u16string changedCode = code;
        changedCode[random.Below(static_cast<u32>(changedCode.size()))] = DIGITS[random.Below(64)];
        if (AcctCliTemplateDecode(changedCode.c_str(), &decoded))
            ASSERT_EQ(AcctCliTemplateEncode(decoded).substr(1), changedCode.substr(1));
    }
    TemplateBuild decoded;
    for (const char16_t * invalidCode : {u"", u"A", u"hello world", u"\u00e4", u"////"})
        EXPECT_FALSE(AcctCliTemplateDecode(invalidCode, &decoded));
}

FUZZ_TARGET(TemplateDecode) {
    std::u16string code;
    for (usize i = 0; i < bytes; ++i) code += data[i] ? data[i] : u'A';
    TemplateBuild decoded;
    if (!AcctCliTemplateDecode(code.c_str(), &decoded)) return;
    for (const u32 skill : decoded.skills.skills) ConstSkillGet(skill);
    if (AcctCliTemplateEncode(decoded).substr(1) != code.substr(1)) __builtin_trap();
}

// --- files ----------------------------------------------------------------------------------------------------

class TemplateFilesTest : public testing::Test {
protected:
    TemplateFilesTest() {
        OsSetDataFolder(ToProgramPath(m_folder.Path()).c_str());
        for (const TemplateType type : {TEMPLATE_SKILLS, TEMPLATE_EQUIPMENT}) AcctCliTemplateLoad(type);
    }
    static std::map<std::u16string, u32> ListTemplates(TemplateType type,
                                                       const std::u16string & folder = u"\\") {
        std::map<std::u16string, u32> templates;
        for (u32 id = 0; AcctCliTemplateNext(type, folder.c_str(), &id);)
            templates[folder + AcctCliTemplateGetName(id)] = id;
        for (u32 id = 0; AcctCliTemplateNextFolder(type, folder.c_str(), &id);)
            templates.merge(ListTemplates(type, AcctCliTemplateFolderGetPath(id)));
        return templates;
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

// Random saves, renames and deletions with unusual names, compared with a simple map.
TEST_F(TemplateFilesTest, RandomOperationsMatchTheModel) {
    constexpr const char16_t * NAMES[] = {
        u"Fire", u"fire", u"a.b", u"..",    u"...",    u"..\\..\\up", u"Dir\\One", u"dir\\two",
        u" x ",  u"",     u"\\",  u"C:\\x", u"con|<>", u"v1.2\\y",    u"v12\\y",   u"Fire?."};
    const std::map<std::u16string, std::u16string> CLEAN_PATHS = {
        {u"Fire", u"\\fire"},         {u"fire", u"\\fire"},         {u"a.b", u"\\a.b"},
        {u"Dir\\One", u"\\dir\\one"}, {u"dir\\two", u"\\dir\\two"}, {u" x ", u"\\x"},
        {u"C:\\x", u"\\c\\x"},        {u"con|<>", u"\\con"},        {u"v1.2\\y", u"\\v1.2\\y"},
        {u"v12\\y", u"\\v12\\y"},     {u"Fire?.", u"\\fire"}};
    TestRandom random;
    std::map<std::u16string, TemplateBuild> expected;  // by lower-case path
    const auto toLowerCase = [](std::u16string path) {
        for (char16_t & c : path)
            if (c >= 'A' && c <= 'Z') c = static_cast<char16_t>(c + 32);
        return path;
    };
    for (u32 i = 0; i < 400; ++i) {
        const std::u16string name = NAMES[random.Below(ArrayLength(NAMES))];
        const auto cleanPath = CLEAN_PATHS.find(name);
        TemplateBuild build = MakeRandomBuild(random);
        build.type = TEMPLATE_SKILLS;
        build.equipment = {};
        const auto templates = ListTemplates(TEMPLATE_SKILLS);
        auto entry = templates.begin();
        if (!templates.empty()) std::advance(entry, random.Below(static_cast<u32>(templates.size())));
        switch (random.Below(4)) {
        case 0:
        case 1: {
            const bool isNew = cleanPath == CLEAN_PATHS.end() || !expected.contains(cleanPath->second);
            ASSERT_EQ(!AcctCliTemplateFind(TEMPLATE_SKILLS, u"\\", name.c_str()), isNew) << ToUtf8(name);
            const TemplateResult result = AcctCliTemplateSave(u"\\", name.c_str(), build);
            ASSERT_EQ(result == TEMPLATE_DONE, cleanPath != CLEAN_PATHS.end()) << ToUtf8(name);
            if (cleanPath != CLEAN_PATHS.end()) expected[cleanPath->second] = build;
            break;
        }
        case 2: {
            if (templates.empty()) break;
            const TemplateResult result = AcctCliTemplateRename(entry->second, u"\\", name.c_str());
            const std::u16string from = toLowerCase(entry->first);
            const bool isFree = cleanPath != CLEAN_PATHS.end() &&
                                (from == cleanPath->second || !expected.contains(cleanPath->second));
            ASSERT_EQ(result == TEMPLATE_DONE, isFree) << ToUtf8(entry->first) << " to " << ToUtf8(name);
            if (isFree && toLowerCase(name) == u"fire")
                ASSERT_EQ(AcctCliTemplateGetName(AcctCliTemplateFind(TEMPLATE_SKILLS, u"\\", u"fire")), name);
            if (isFree && from != cleanPath->second) {
                expected[cleanPath->second] = expected[from];
                expected.erase(from);
            }
            break;
        }
        case 3:
            if (templates.empty() || !random.OneIn(3)) break;
            ASSERT_EQ(AcctCliTemplateDelete(entry->second), TEMPLATE_DONE);
            expected.erase(toLowerCase(entry->first));
            break;
        }
        if (random.OneIn(10)) {  // read the folder again
            AcctCliTemplateInvalidate(TEMPLATE_SKILLS);
            AcctCliTemplateLoad(TEMPLATE_SKILLS);
        }
        const auto current = ListTemplates(TEMPLATE_SKILLS);
        ASSERT_EQ(current.size(), expected.size()) << i;
        for (const auto & [path, id] : current) {
            TemplateBuild decoded;
            ASSERT_EQ(AcctCliTemplateGet(id, &decoded), TEMPLATE_DONE);
            ASSERT_EQ(decoded, expected[toLowerCase(path)]) << ToUtf8(path);
        }
    }
    EXPECT_EQ(CountFiles(), expected.size()) << "no files in other folders";
}

TEST_F(TemplateFilesTest, NamesIgnoreCaseInAllScripts) {
    TestRandom random;
    TemplateBuild build = MakeRandomBuild(random);
    for (const auto & [large, small] :
         {std::pair{u"\u00C9lan", u"\u00E9lan"},
          {u"\u041B\u0435\u043A\u0430\u0440\u044C\\One", u"\u043B\u0435\u043A\u0430\u0440\u044C\\one"}}) {
        ASSERT_EQ(AcctCliTemplateSave(u"\\", large, build), TEMPLATE_DONE);
        const u32 id = AcctCliTemplateFind(build.type, u"\\", small);
        EXPECT_TRUE(id) << "the player is warned about the replacement";
        ASSERT_EQ(AcctCliTemplateSave(u"\\", small, build), TEMPLATE_DONE);
        EXPECT_EQ(ListTemplates(build.type).size(), 1u);
        ASSERT_EQ(AcctCliTemplateRename(id, u"\\", large), TEMPLATE_DONE);
        EXPECT_EQ(CountFiles(), 1u);
        ASSERT_EQ(AcctCliTemplateDelete(AcctCliTemplateFind(build.type, u"\\", small)), TEMPLATE_DONE);
        EXPECT_EQ(CountFiles(), 0u);
    }
    for (const char16_t * name : {u"\u0130zmir", u"izmir"})  // not a case pair, so these are two files.
        ASSERT_EQ(AcctCliTemplateSave(u"\\", name, build), TEMPLATE_DONE);
    EXPECT_EQ(ListTemplates(build.type).size(), 2u);
    EXPECT_EQ(CountFiles(), 2u);
}
