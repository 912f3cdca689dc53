// What a client has before its first screen: all that is opened without being asked for first.
#include "qv/ui/game/skill/skillart.h"
#include "sandbox/content/people/files.h"
#include "testlib/test.h"
#include <filesystem>
#include <fstream>
#include <map>

TEST(Sets, SlowLinesBringFirstWhatOthersStandOn) {
    const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    std::ifstream list(built / "sandbox.list");
    std::map<u32, std::string> sets;
    std::string set, rest;
    for (u32 file = 0; list >> file >> set && std::getline(list, rest);) sets[file] = set;
    for (const u32 file : {SKILL_ART_READY.file, SKILL_ART_HOT.file, FaceFile(MALE, 0), FaceFile(FEMALE, 0)})
        EXPECT_EQ(sets[file], "start") << file;
}
