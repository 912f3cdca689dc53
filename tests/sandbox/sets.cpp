// File sets: the part of the content that clients download first.
#include "qv/const/constmission.h"
#include "qv/ui/game/skill/skillart.h"
#include "sandbox/content/people/files.h"
#include "testlib/test.h"
#include <filesystem>
#include <fstream>
#include <map>

// Gives the set of each file listed, by file number. A file listed twice keeps the later set.
static std::map<u32, std::string> ReadSets() {
    // Found from the running program's own path, so the working directory does not matter:
    // /a/build/tests/prog leads to /a/build/sandbox.list.
    const auto buildFolder = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    std::ifstream list(buildFolder / "sandbox.list");
    std::map<u32, std::string> sets;
    std::string set, rest;
    // getline eats the rest of a line, so that the next number is read from a new one.
    for (u32 file = 0; list >> file >> set && std::getline(list, rest);) sets[file] = set;
    return sets;
}

TEST(FileSets, StartSetHasSkillOverlaysAndFaces) {
    auto sets = ReadSets();
    for (const u32 file :
         {SKILL_ART_READY.file, SKILL_ART_HOVERED.file, FaceFileId(MALE, 0), FaceFileId(FEMALE, 0)})
        EXPECT_EQ(sets[file], "start") << file;
}

TEST(FileSets, EachMapHasItsOwnThumbnail) {
    const auto sets = ReadSets();
    std::map<u32, u32> mapsByThumbnail;
    for (u32 map = 0; map < MAP_COUNT; ++map)
        if (const ConstMission & row = ConstMissionGet(map); row.nameText != TEXT_NONE) {
            EXPECT_TRUE(sets.contains(row.thumbnailFile)) << map;
            // emplace refuses a thumbnail that is taken already; the message then names the map
            // that had it first.
            EXPECT_TRUE(mapsByThumbnail.emplace(row.thumbnailFile, map).second)
                << map << " " << mapsByThumbnail[row.thumbnailFile];
        }
}
