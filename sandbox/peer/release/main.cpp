// qvrelease - signs the index of a release. The publisher runs it on a machine without servers.
//
//     qvrelease [-force] KEY LIST INDEX [PROGRAM]
//
// KEY is the file of the private key, which the first release creates. LIST names the content, PROGRAM is the newest
// client, with the same build as this program. INDEX is the signed index for the file servers; before, it must be
// that of the previous release. Prints the public key, by which clients recognise the publisher.
//
// Clients apply an index automatically, and delete all files that it does not name. So this program signs no index
// that clients would refuse, and only with -force one that would make players lose something.
#include "base/rtl/product.h"
#include "net/filecli/fileindex.h"
#include "sandbox/peer/server/peerfiles.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>

using Bytes = std::vector<u8>;

static Bytes ReadFile(const std::string & path) {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

static int Fail(const std::string & path, const char * reason) {
    fprintf(stderr, "qvrelease: %s %s\n", path.c_str(), reason);
    return 1;
}

static int FailWithForceHint(const std::string & path, const char * reason) {
    Fail(path, reason);
    fputs("With -force it is signed all the same.\n", stderr);
    return 1;
}

static bool LoadIndex(FileIndex * index, const Bytes & data, const RsaKey & releaseKey) {
    return index->Load(static_cast<u32>(data.size()), data.data(), releaseKey);
}

// Returns an error that would keep everybody from playing, or null.
static const char * FindError(const FileIndex & index) {
    bool hasStartFile = false;
    for (u32 i = 0; i < index.Count(); ++i) {
        hasStartFile |= index[i].set == FILE_SET_START;
        // A hash of zeros belongs to no file.
        if (index[i].id != FILE_ID_OF_INDEX && !std::ranges::any_of(index[i].hash, std::identity()))
            return "gives another id to a file that it does not name";
    }
    return hasStartFile ? nullptr : "names nothing that the game starts with";
}

struct Changes {
    u32 added, changed, removed;
};

static Changes CountChanges(const FileIndex & previous, const FileIndex & next) {
    Changes changes = {};
    for (u32 i = 0; i < next.Count(); ++i) {
        const u32 id = next[i].id, previousIndex = previous.Find(id);
        if (id == FILE_ID_OF_INDEX) continue;
        changes.added += previousIndex == FileIndex::NONE;
        changes.changed += previousIndex != FileIndex::NONE &&
                           !std::ranges::equal(next[i].hash, previous[previousIndex].hash);
    }
    for (u32 i = 0; i < previous.Count(); ++i)
        changes.removed += next.Find(previous[i].id) == FileIndex::NONE;
    return changes;
}

// Returns a reason to warn the publisher, or null.
static const char * FindRisk(const FileIndex & previous, const FileIndex & next, u32 removedCount) {
    constexpr u32 MAX_REMOVED_PERCENT = 10;
    const FileIndexHeader &previousHeader = previous.Header(), &nextHeader = next.Header();
    if (u64{removedCount} * 100 > u64{previous.Count()} * MAX_REMOVED_PERCENT)
        return "names much less than the release before: players would delete the rest";
    if (!std::ranges::equal(previousHeader.programHash, nextHeader.programHash) &&
        nextHeader.build <= previousHeader.build)
        return "has no program, or another one of the same build (ProductGetBuild): no player would get it";
    return nullptr;
}

int main(int count, char ** arguments) {
    const bool isForced = count > 1 && std::string_view(arguments[1]) == "-force";
    const std::vector<std::string> paths(arguments + 1 + isForced, arguments + count);
    if (paths.size() != 3 && paths.size() != 4) {
        fputs("usage: qvrelease [-force] KEY LIST INDEX [PROGRAM]\n", stderr);
        return 2;
    }
    const std::string &keyPath = paths[0], &listPath = paths[1], &path = paths[2], newPath = path + ".new";
    const Bytes previous = ReadFile(path), list = ReadFile(listPath);
    if (list.empty() || list.back() != '\n') return Fail(listPath, "is missing, or was cut");
    if (!previous.empty() && !isForced && !std::filesystem::exists(keyPath))
        return FailWithForceHint(keyPath, "is missing: another key has signed the release before");
    const PeerKey key(keyPath);
    const std::u16string publicKey = key.GetPublicKeyText();
    RsaKey releaseKey;
    if (!RsaKeyFromText(&releaseKey, publicKey.c_str()))
        return Fail(keyPath, "cannot be read or made, or is no RSA key of 2048 bits");
    FileIndex previousIndex, nextIndex;
    if (!previous.empty() && !LoadIndex(&previousIndex, previous, releaseKey) && !isForced)
        return FailWithForceHint(
            path, "was signed with another key: players who know that one would take nothing more");

    PeerFiles fileServer(&key, "", listPath);
    if (paths.size() == 4) {
        Bytes program = ReadFile(paths[3]);
        if (program.empty()) return Fail(paths[3], "cannot be read");
        fileServer.SetProgram(ProductGetBuild(), std::move(program));
    }
    fileServer.indexNumber = previousIndex.Number();
    if (previous.empty() || fileServer.GetIndex() != previous) {  // otherwise clients need not check it again
        // Clients refuse an index with a lower number, so it must rise even if the clock is wrong.
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        fileServer.indexNumber =
            std::max(previousIndex.Number() + 1, static_cast<u64>(std::chrono::nanoseconds(now).count()));
        const Bytes index = fileServer.GetIndex();
        if (!LoadIndex(&nextIndex, index, releaseKey) || nextIndex.Number() != fileServer.indexNumber)
            return Fail(listPath,
                        "has a file above 256 MB, or one with the number 12, which is the index's own");
        if (const char * error = FindError(nextIndex)) return Fail(listPath, error);
        const auto [added, changed, removed] = CountChanges(previousIndex, nextIndex);
        if (!isForced)
            fprintf(stderr, "qvrelease: %s%u files are new, %u changed, %u gone\n",
                    previousIndex.Count() ? "" : "the first release: ", added, changed, removed);
        const char * risk = FindRisk(previousIndex, nextIndex, removed);
        if (risk && !isForced) return FailWithForceHint(path, risk);
        std::ofstream out(newPath, std::ios::binary);
        out.write(reinterpret_cast<const char *>(index.data()), static_cast<std::streamsize>(index.size()));
        out.close();
        if (!out || rename(newPath.c_str(), path.c_str())) return perror(path.c_str()), 1;
    }
    puts(std::string(publicKey.begin(), publicKey.end()).c_str());
    return 0;
}
