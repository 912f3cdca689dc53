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

static std::filesystem::path s_sources;
static std::filesystem::path s_out;
static std::vector<std::string> s_others;
static ContentSet s_set = CONTENT_START;
static std::map<StreamId, ContentListEntry> s_written;

void ContentFail(const char * file, u32 line, const char * format, ...) {
    va_list args;
    va_start(args, format);
    std::fprintf(stderr, line ? "%s:%u: " : "%s: ", file, line);
    std::vfprintf(stderr, format, args);
    std::fputc('\n', stderr);
    va_end(args);
    std::exit(1);
}

void ContentUseSet(ContentSet set) { s_set = set; }

// From the top of the tree, as the compiler cache may not say it.
static const char * File(const SourceLocation & place) {
    const char * name = place.file;
    while (std::strncmp(name, "../", 3) == 0) name += 3;
    return name;
}

static ContentListEntry & AddLine(const StreamId & id, const SourceLocation & place) {
    if (!id.fileId || id.fileId > FILE_ID_MAX)
        ContentFail(File(place), place.line, "%u is no id of a file", id.fileId);
    const auto [at, isNew] = s_written.try_emplace(id);
    if (!isNew)
        ContentFail(File(place), place.line, "%s is given twice, first in %s", ToText(id).c_str(),
                    at->second.place.c_str());
    at->second.id = id;
    at->second.set = s_set;
    at->second.place = std::string(File(place)) + ":" + std::to_string(place.line);
    return at->second;
}

void ContentWriteStream(u32 fileId, u32 stream, const void * data, usize bytes,
                        const SourceLocation & place) {
    ContentListEntry & line = AddLine({fileId, stream}, place);
    line.bytes = bytes;
    Sha256Info sha;
    u8 digest[SHA256_DIGEST_BYTES];
    Sha256Init(&sha);
    Sha256Update(&sha, static_cast<u32>(bytes), data);
    Sha256Final(&sha, digest);
    for (const u8 byte : digest) {
        constexpr char DIGITS[] = "0123456789abcdef";
        line.hash += {DIGITS[byte >> 4], DIGITS[byte & 15]};
    }
    const std::filesystem::path path = s_out / ToText(line.id);
    std::ofstream out(path, std::ios::binary);
    out.write(static_cast<const char *>(data), static_cast<std::streamsize>(bytes));
    if (!out.flush()) ContentFail(path.c_str(), 0, "cannot be written");
}

void ContentWrite(u32 fileId, const void * data, usize bytes, const SourceLocation & place) {
    ContentWriteStream(fileId, 0, data, bytes, place);
}

void ContentLink(u32 fileId, u32 toFileId, const SourceLocation & place) {
    AddLine({fileId, 0}, place).linkTo = toFileId;
}

std::string ContentSourceFolder() { return s_sources; }

static std::string Read(const std::filesystem::path & path) {
    std::ifstream in(path, std::ios::binary);
    std::ostringstream text;
    text << in.rdbuf();
    if (!in) ContentFail(path.c_str(), 0, "cannot be read");
    return text.str();
}
std::string ContentReadSource(const char * name) { return Read(s_sources / name); }

std::string ContentReadOutput(u32 fileId) {
    const std::string name = ToText({fileId, 0});
    for (const std::filesystem::path folder : s_others)
        if (std::filesystem::exists(folder / name)) return Read(folder / name);
    return Read(s_out / name);
}

void ContentBegin(const char * sources, const char * out, std::vector<std::string> others) {
    s_sources = sources;
    s_out = out;
    s_others = std::move(others);
    std::filesystem::remove_all(s_out);
    std::filesystem::create_directories(s_out);
}

void ContentEnd() {
    std::vector<ContentListEntry> lines;
    for (const auto & [id, line] : s_written) {
        if (line.linkTo && !s_written.contains({line.linkTo, 0}))
            ContentFail(line.place.c_str(), 0, "the topic writes no file %u", line.linkTo);
        lines.push_back(line);
    }
    ContentWriteIfChanged(s_out.string() + ".list", ContentListFormat(lines));
}
