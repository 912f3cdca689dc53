// Converts a data archive to a folder of ordinary files and back.
//
// Stream 2 of file 7 is named 7.2, its main stream 7. A line "9 7" in the text file `links` makes 9 a second id of file 7.
#include "base/archive/exearchive.h"
#include "base/os/system/lock.h"
#include "base/os/system/path.h"
#include "base/rtl/log.h"
#include "content.h"
#include "host/system/file.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <sstream>

constexpr const char16_t * LINKS_NAME = u"links";
constexpr u32 ONLY_READ = FILE_OPEN_READ | FILE_OPEN_SHARED_READ;

struct StreamName {
    u32 fileId;
    u32 stream;
    auto operator<=>(const StreamName &) const = default;
};

static std::string ToText(const StreamName & name) {
    return std::to_string(name.fileId) + (name.stream ? "." + std::to_string(name.stream) : "");
}

static std::u16string ToPath(const std::u16string & folder, const StreamName & name) {
    const std::string text = ToText(name);
    return folder + u"\\" + std::u16string(text.begin(), text.end());
}

static bool ParseName(const std::string & text,
                      StreamName * name) {  // accepts only the form that ToText writes
    char * end;
    name->fileId = static_cast<u32>(std::strtoull(text.c_str(), &end, 10));
    name->stream = *end == '.' ? static_cast<u32>(std::strtoull(end + 1, &end, 10)) : 0;
    return name->fileId && name->fileId <= FILE_ID_MAX && name->stream < ARCHIVE_MAX_STREAMS &&
           ToText(*name) == text;
}

static const char * OpenErrorText(u32 error) {
    switch (error) {
    case FILE_ERROR_NOT_FOUND: return "not found";
    case FILE_ERROR_BAD_PATH: return "folder not found";
    case FILE_ERROR_ACCESS: return "access denied";
    case FILE_ERROR_SHARING: return "in use by another program";
    case FILE_ERROR_BAD_CONTENT: return "not a data archive";
    default: return "cannot be opened";
    }
}

class Archive {
public:
    Archive(const std::u16string & path, u32 flags)
        : m_handle(FileOpenArchive(path.c_str(), flags, &m_error)) {}
    ~Archive() { HandleCloseSafe(m_handle); }
    Archive(const Archive &) = delete;

    explicit operator bool() const { return m_handle; }
    ExeArchive * Object() const { return FileGetObject(m_handle); }
    HArchive Handle() const { return m_handle; }
    bool Fail(const std::string & name) const {
        return ContentFail("%s: %s", name.c_str(), OpenErrorText(m_error));
    }

private:
    u32 m_error = 0;
    HArchive m_handle;
};

// --- packing ---

static bool FindSources(const std::u16string & folder, std::vector<StreamName> * names, bool * hasLinks) {
    struct Found {
        std::vector<StreamName> * names;
        bool * hasLinks;
        bool areNamesValid;
    } found = {names, hasLinks, true};
    const auto add = [](const HostFileInfo & entry, void * param) {
        auto * into = static_cast<Found *>(param);
        StreamName name;
        if (entry.kind & HOST_KIND_HIDDEN) return true;
        if (std::u16string_view(entry.name) == LINKS_NAME) {
            *into->hasLinks = true;
        } else if (!(entry.kind & HOST_KIND_FOLDER) && ParseName(ContentText(entry.name), &name)) {
            into->names->push_back(name);
        } else {
            into->areNamesValid =
                ContentFail("'%s' is not a stream name such as 7 or 7.2", ContentText(entry.name).c_str());
        }
        return into->areNamesValid;
    };
    if (!HostFolderList(folder.c_str(), add, &found))
        return ContentFail("%s: cannot be read", ContentName(folder).c_str());
    std::sort(names->begin(), names->end());
    return found.areNamesValid;
}

static bool AddStream(const Archive & archive, const std::u16string & folder, const StreamName & name) {
    std::vector<u8> content;
    if (!ContentReadFile(ToPath(folder, name), &content)) return false;
    if (content.size() >= MAX_ALLOC / 2)
        return ContentFail("%s: too large for one stream", ToText(name).c_str());
    const HFile file = FileOpenArchiveId(archive.Handle(), name.fileId, name.stream, FILE_OPEN_WRITE);
    const bool written = FileWrite(file, content.data(), static_cast<u32>(content.size()));
    HandleClose(file);
    return written || ContentFail("the archive cannot be written");
}

static bool AddLink(const Archive & archive, const std::string & line) {
    std::istringstream words(line);
    std::string first, second, more;
    StreamName link, file;
    u32 lowest, highest;
    words >> first >> second >> more;
    if (first.empty()) return true;
    if (!ParseName(first, &link) || !ParseName(second, &file) || link.stream || file.stream || !more.empty())
        return ContentFail("links: expected two file ids, such as 9 7");
    if (FileGetIdRange(archive.Handle(), link.fileId, &lowest, &highest))  // the link would replace the file
        return ContentFail("links: file %u already exists", link.fileId);
    return ExeArchiveLink(archive.Object(), link.fileId, file.fileId) ||
           ContentFail("links: file %u does not exist", file.fileId);
}

static bool AddLinks(const Archive & archive, const std::u16string & folder) {
    std::vector<u8> content;
    if (!ContentReadFile(folder + u"\\" + LINKS_NAME, &content)) return false;
    std::istringstream lines({content.begin(), content.end()});
    for (std::string line; std::getline(lines, line);)
        if (!AddLink(archive, line)) return false;
    return true;
}

static bool PackFolder(const Archive & archive, const std::u16string & folder) {
    std::vector<StreamName> names;
    bool hasLinks = false;
    if (!FindSources(folder, &names, &hasLinks)) return false;
    FileSetAutoCommit(archive.Handle(), false);
    for (const StreamName & name : names)
        if (!AddStream(archive, folder, name)) return false;
    if (hasLinks && !AddLinks(archive, folder)) return false;
    return ExeArchiveCommit(archive.Object()) || ContentFail("the archive cannot be written");
}

// Keeps the previous archive until the new one is complete.
CONTENT_COMMAND(make, "FOLDER FILE", "packs a folder of streams (7, 7.2, links) into a new archive") {
    const std::u16string target = ContentPath(args[1]);
    const std::u16string temporary = target + u".part";
    if (target.empty()) return ContentFail("'%s' is not a valid file name", args[1].c_str());
    HostPathDelete(temporary.c_str());
    bool isPacked;
    {
        const Archive archive(temporary, FILE_OPEN_READ | FILE_OPEN_WRITE);
        if (!archive) return archive.Fail(args[1]);
        isPacked = PackFolder(archive, ContentPath(args[0]));
    }
    if (isPacked && HostPathMove(temporary.c_str(), target.c_str(), HOST_REPLACE_EXISTING)) return true;
    HostPathDelete(temporary.c_str());
    return isPacked && ContentFail("%s: cannot be replaced", args[1].c_str());
}

// --- reading ---

struct Listing {
    std::map<StreamName, u32> streams;  // stored size in bytes; named by the file's lowest id
    std::map<u32, u32> links;           // a file's further ids, with its lowest id
};

static Listing ListArchive(const Archive & archive) {
    Listing listing;
    TArray<ArchiveListRecord> records;
    TArray<DirRecord> ids;
    std::map<u32, u32> lowestIds;  // by the file's index in the table
    ExeArchiveList(archive.Object(), &records);
    for (const ArchiveListRecord & record : records)
        listing.streams[{record.lowestId, record.stream}] = record.size - record.extraBytes;
    ExeArchiveListIds(archive.Object(), &ids);
    std::sort(ids.begin(), ids.end(),
              [](const DirRecord & a, const DirRecord & b) { return a.fileId < b.fileId; });
    for (const DirRecord & id : ids)
        if (const auto [file, isLowest] = lowestIds.emplace(id.mftIndex, id.fileId); !isLowest)
            listing.links[id.fileId] = file->second;
    return listing;
}

static std::string LinksText(const Listing & listing) {
    std::string text;
    for (const auto & [linkId, fileId] : listing.links)
        text += std::to_string(linkId) + " " + std::to_string(fileId) + "\n";
    return text;
}

// Log messages about damaged content.
static CritSect s_damageLock;
static std::vector<std::string> s_damage;

static void RecordDamage(u32 severity, const char16_t * text) {
    const CritSectGuard guard(&s_damageLock);
    if (severity >= LOG_NOTICE) s_damage.push_back(ContentText(text));
}

static usize CountDamage() {
    const CritSectGuard guard(&s_damageLock);
    return s_damage.size();
}

static bool CheckIntact(const std::string & name) {
    const CritSectGuard guard(&s_damageLock);
    if (s_damage.empty()) return true;
    const std::string more =
        s_damage.size() > 1 ? " (and " + std::to_string(s_damage.size() - 1) + " more)" : "";
    return ContentFail("%s is damaged: %s%s", name.c_str(), s_damage[0].c_str(), more.c_str());
}

// Calls `proc` for each intact stream, until it returns false.
template <class T>
static bool ReadStreams(const Archive & archive, const Listing & listing, const T & proc) {
    for (const auto & [name, bytes] : listing.streams) {
        const usize previousDamage = CountDamage();
        const HFile file = FileOpenArchiveId(archive.Handle(), name.fileId, name.stream, FILE_OPEN_READ);
        u32 contentBytes;
        const void * content = FileLock(file, &contentBytes);
        const bool mustContinue = CountDamage() != previousDamage || proc(name, content, contentBytes);
        FileUnlock(file, content);
        HandleClose(file);
        if (!mustContinue) return false;
    }
    return true;
}

CONTENT_COMMAND(list, "FILE", "lists the streams of an archive with their stored sizes, and its links") {
    LogAddHandler(RecordDamage);
    const Archive archive(ContentPath(args[0]), ONLY_READ);
    if (!archive) return archive.Fail(args[0]);
    const Listing listing = ListArchive(archive);
    for (const auto & [name, bytes] : listing.streams)
        std::printf("%-14s %10u\n", ToText(name).c_str(), bytes);
    for (const auto & [linkId, fileId] : listing.links) std::printf("%-14u = %u\n", linkId, fileId);
    return CheckIntact(args[0]);
}

CONTENT_COMMAND(extract, "FILE FOLDER", "unpacks an archive's intact streams into a folder") {
    const std::u16string folder = ContentPath(args[1]);
    LogAddHandler(RecordDamage);
    const Archive archive(ContentPath(args[0]), ONLY_READ);
    if (!archive) return archive.Fail(args[0]);
    if (folder.empty() || PathCreateDirectory(folder.c_str(), PATH_CREATE_ALL) != PATH_CREATED)
        return ContentFail("%s: cannot be created", args[1].c_str());
    const Listing listing = ListArchive(archive);
    const std::string links = LinksText(listing);
    const auto write = [&](const StreamName & name, const void * content, u32 bytes) {
        return ContentWriteFile(ToPath(folder, name), content, bytes);
    };
    if (!ReadStreams(archive, listing, write)) return false;
    if (!links.empty() && !ContentWriteFile(folder + u"\\" + LINKS_NAME, links.data(), links.size()))
        return false;
    return CheckIntact(args[0]);
}

CONTENT_COMMAND(check, "FILE", "reads every stream of an archive and compares it with its checksum") {
    LogAddHandler(RecordDamage);
    const Archive archive(ContentPath(args[0]), ONLY_READ);
    if (!archive) return archive.Fail(args[0]);
    ReadStreams(archive, ListArchive(archive), [](const StreamName &, const void *, u32) { return true; });
    return CheckIntact(args[0]);
}
