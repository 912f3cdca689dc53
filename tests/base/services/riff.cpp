#include "base/services/riff.h"
#include "testlib/fuzz.h"

using Bytes = std::vector<u8>;

static Bytes File(u8 type, std::initializer_list<std::pair<u32, std::string>> chunks) {
    Bytes file = {'f', 'f', 'l', 'v', type};
    for (const auto & [id, content] : chunks) {
        for (const u32 word : {id, static_cast<u32>(content.size())})
            for (u32 i = 0; i < 32; i += 8) file.push_back(static_cast<u8>(word >> i));
        file.insert(file.end(), content.begin(), content.end());
    }
    return file;
}

static HRiff Open(const Bytes & file, u32 flags = 0) {
    return RiffOpen(flags, static_cast<u32>(file.size()), file.data());
}

static std::string Content(HRiff riff, u32 id) {
    u32 bytes;
    const char * data = static_cast<const char *>(RiffLockChunk(riff, id, &bytes));
    if (!data) return "-";
    std::string content(data, bytes);
    RiffUnlockChunk(riff, id);
    return content;
}

static Bytes Save(HRiff riff) {
    TArray<u8> saved;
    RiffSave(riff, &saved);
    return {saved.begin(), saved.end()};
}

static void Write(HRiff riff, u32 id, const std::string & content) {
    RiffWriteChunkBegin(riff, id)->AddArray(reinterpret_cast<const u8 *>(content.data()),
                                            static_cast<u32>(content.size()));
    RiffWriteChunkEnd(riff, id);
}

TEST(Riff, Type) {
    EXPECT_EQ(RiffGetType(5, File(RIFF_TYPE_MODEL, {}).data()), RIFF_TYPE_MODEL);
    EXPECT_EQ(RiffGetType(4, File(RIFF_TYPE_MODEL, {}).data()), RIFF_TYPE_INVALID);
    EXPECT_EQ(RiffGetType(5, File(RIFF_TYPES, {}).data()), RIFF_TYPE_INVALID);
    EXPECT_EQ(RiffGetType(5, "RIFF\1"), RIFF_TYPE_INVALID);
    EXPECT_EQ(RiffOpen(0, 5, "RIFF\1"), nullptr);
    EXPECT_EQ(RiffOpen(0, 0, nullptr), nullptr);
}

TEST(Riff, ReadsChunks) {
    // A repeated chunk replaces the first one at its position. Empty and truncated chunks are ignored.
    Bytes file = File(RIFF_TYPE_MAP, {{3, "old"}, {7, ""}, {5, "five"}, {3, "new one"}, {9, "cut"}});
    file.pop_back();
    for (const u32 flags : {0u, RIFF_OPEN_NO_COPY}) {
        const HRiff riff = Open(file, flags);
        EXPECT_EQ(Content(riff, 3), "new one");
        EXPECT_EQ(Content(riff, 5), "five");
        EXPECT_EQ(Content(riff, 7), "-");
        EXPECT_EQ(Content(riff, 9), "-");
        EXPECT_EQ(Save(riff), File(RIFF_TYPE_MAP, {{3, "new one"}, {5, "five"}}));
        HandleClose(riff);
    }
}

TEST(Riff, WritesChunks) {
    const HRiff riff = RiffCreate(RIFF_TYPE_SOUND_SCRIPT);
    Write(riff, 1, "ten bytes.");
    Write(riff, 2, "");
    EXPECT_EQ(Save(riff).size(), 23u);
    Write(riff, 4, "four");
    Write(riff, 1, "again");
    EXPECT_EQ(Save(riff), File(RIFF_TYPE_SOUND_SCRIPT, {{1, "again"}, {4, "four"}}));

    RiffWriteChunkBegin(riff, 4);
    EXPECT_EQ(RiffLockChunk(riff, 4), nullptr);
    EXPECT_ASSERT(RiffWriteChunkBegin(riff, 4));
    RiffWriteChunkEnd(riff, 4);
    RiffLockChunk(riff, 1);
    EXPECT_ASSERT(RiffWriteChunkBegin(riff, 1));
    RiffUnlockChunk(riff, 1);
    EXPECT_ASSERT(RiffUnlockChunk(riff, 1));
    HandleClose(riff);

    const HRiff appended = Open(File(RIFF_TYPE_MAP, {{1, "a"}}), RIFF_CREATE_APPEND);
    EXPECT_ASSERT(RiffWriteChunkBegin(appended, 1));
    Write(appended, 2, "b");
    EXPECT_EQ(Save(appended), File(RIFF_TYPE_MAP, {{1, "a"}, {2, "b"}}));
    HandleClose(appended);
}

TEST(Riff, StringBlocks) {
    const char block[] = {'a', 'b', 0, 'c'};
    const char * cursor = block;
    EXPECT_STREQ(StrNextInBlockA(&cursor, block + 4), "ab");
    EXPECT_EQ(StrNextInBlockA(&cursor, block + 4), nullptr);
    EXPECT_EQ(cursor, block + 3);
}

FUZZ_TARGET(RiffOpen) {
    const HRiff riff = RiffOpen(RIFF_OPEN_NO_COPY, static_cast<u32>(bytes), data);
    if (!riff) return;
    TArray<u8> saved;
    RiffSave(riff, &saved);
    ASSERT(saved.Count() <= bytes);
    HandleClose(riff);
}
