/*
 * Puts a topic's files into its output folder and keeps an entry for each one.
 * ContentPrepareOutput comes first, as it sets the folders. Writes and links then pass through
 * AddEntry, which checks the id and fills an entry in s_entries. ContentWriteList comes last and
 * turns these entries into the list. The state is static, so a program holds the files of one
 * topic at a time.
 */
#include "base/archive/file.h"
#include "base/crypt/cptsha.h"
#include "sandbox/builder/list.h"
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>

static std::filesystem::path s_sourceFolder;
static std::filesystem::path s_outputFolder;
static std::vector<std::string> s_otherTopicFolders;
static DownloadTime s_downloadTime = DOWNLOAD_AT_START;
static std::map<StreamId, ContentListEntry> s_entries;

void ContentFail(const char * file, u32 line, const char * format, ...) {
    va_list args;
    va_start(args, format);
    std::fprintf(stderr, line ? "%s:%u: " : "%s: ", file, line);
    std::vfprintf(stderr, format, args);
    std::fputc('\n', stderr);
    va_end(args);
    std::exit(1);
}

void ContentSetDownloadTime(DownloadTime downloadTime) { s_downloadTime = downloadTime; }

// Returns the path relative to the checkout. The compiler may record a relative path that leads out of the build
// folder.
static const char * SourcePath(const SourceLocation & location) {
    const char * name = location.file;
    while (std::strncmp(name, "../", 3) == 0) name += 3;
    return name;
}

// The id is claimed before a byte is written, so a duplicate ends the program while the first file
// is still intact. The reference stays valid when more entries come in, because a std::map does
// not move its nodes.
static ContentListEntry & AddEntry(const StreamId & id, const SourceLocation & location) {
    if (!id.fileId || id.fileId > FILE_ID_MAX)
        ContentFail(SourcePath(location), location.line, "%u is not a valid file id", id.fileId);
    const auto [entry, isNew] = s_entries.try_emplace(id);
    if (!isNew)
        ContentFail(SourcePath(location), location.line, "duplicate id %s, first defined in %s",
                    ToText(id).c_str(), entry->second.location.c_str());
    entry->second.id = id;
    // A copy, so a later ContentSetDownloadTime leaves this entry as it is.
    entry->second.downloadTime = s_downloadTime;
    entry->second.location = std::string(SourcePath(location)) + ":" + std::to_string(location.line);
    return entry->second;
}

void ContentWriteStream(u32 fileId, u32 stream, const void * data, usize bytes,
                        const SourceLocation & location) {
    ContentListEntry & entry = AddEntry({fileId, stream}, location);
    entry.bytes = bytes;
    Sha256Info sha;
    u8 digest[SHA256_DIGEST_BYTES];
    Sha256Init(&sha);
    Sha256Update(&sha, static_cast<u32>(bytes), data);
    Sha256Final(&sha, digest);
    // High half first: the byte 0xA7 adds "a7".
    for (const u8 byte : digest) {
        constexpr char DIGITS[] = "0123456789abcdef";
        entry.hash += {DIGITS[byte >> 4], DIGITS[byte & 15]};
    }
    const std::filesystem::path path = s_outputFolder / ToText(entry.id);
    std::ofstream out(path, std::ios::binary);
    out.write(static_cast<const char *>(data), static_cast<std::streamsize>(bytes));
    // A failed open or write shows here too, as the stream stays in its error state. Without the
    // flush, an error in buffered bytes would be lost in the destructor.
    if (!out.flush()) ContentFail(path.c_str(), 0, "cannot be written");
}

void ContentWrite(u32 fileId, const void * data, usize bytes, const SourceLocation & location) {
    ContentWriteStream(fileId, 0, data, bytes, location);
}

// Makes an entry but no file. The target may be written later, since ContentWriteList does the
// check.
void ContentLink(u32 fileId, u32 toFileId, const SourceLocation & location) {
    AddEntry({fileId, 0}, location).linkTarget = toFileId;
}

std::string ContentSourceFolder() { return s_sourceFolder; }

static std::string ReadFile(const std::filesystem::path & path) {
    std::ifstream in(path, std::ios::binary);
    std::ostringstream text;
    text << in.rdbuf();
    if (!in) ContentFail(path.c_str(), 0, "cannot be read");
    return text.str();
}
std::string ContentReadSource(const char * name) { return ReadFile(s_sourceFolder / name); }

std::string ContentReadOutput(u32 fileId) {
    const std::string name = ToText({fileId, 0});
    // The other topics' folders are searched first, in the given order. A file of this topic must
    // be written before it is read.
    for (const std::filesystem::path folder : s_otherTopicFolders)
        if (std::filesystem::exists(folder / name)) return ReadFile(folder / name);
    return ReadFile(s_outputFolder / name);
}

void ContentPrepareOutput(const char * sourceFolder, const char * outputFolder,
                          std::vector<std::string> otherTopicFolders) {
    s_sourceFolder = sourceFolder;
    s_outputFolder = outputFolder;
    s_otherTopicFolders = std::move(otherTopicFolders);
    // Removes the files of an earlier run, so that ids no longer written leave nothing behind.
    // Whatever else is in the folder is lost too.
    std::filesystem::remove_all(s_outputFolder);
    std::filesystem::create_directories(s_outputFolder);
}

void ContentWriteList() {
    std::vector<ContentListEntry> entries;
    for (const auto & [id, entry] : s_entries) {
        if (entry.linkTarget && !s_entries.contains({entry.linkTarget, 0}))
            ContentFail(entry.location.c_str(), 0, "the topic writes no file %u", entry.linkTarget);
        entries.push_back(entry);
    }
    // For the folder out/items this is out/items.list, beside the folder, so remove_all spares it.
    ContentWriteIfChanged(s_outputFolder.string() + ".list", ContentListFormat(entries));
}
