// qvrelease - what the maker does with each release, where no server is: he signs the index of all that he publishes.
//
//     qvrelease [-force] KEY LIST INDEX [PROGRAM]
//
// KEY is a file with his private key, made with the first release; LIST names the content, PROGRAM is the newest client, of
// the same build as this program. INDEX is what file servers hand out, and must still be that of the release before. It
// prints the public key, by which clients know that a release is his.
//
// All players do at once what an index says, and what it does not name they delete. So it signs none that they would
// refuse, and only with -force one by which they would lose something.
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

static Bytes Read(const std::string & path) {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

static int Fail(const std::string & path, const char * why) {
    fprintf(stderr, "qvrelease: %s %s\n", path.c_str(), why);
    return 1;
}

static int Warn(const std::string & path, const char * why) {
    Fail(path, why);
    fputs("With -force it is signed all the same.\n", stderr);
    return 1;
}

static bool Load(FileIndex * index, const Bytes & data, const RsaKey & makers) {
    return index->Load(static_cast<u32>(data.size()), data.data(), makers);
}

// What nobody could play with. Null: nothing.
static const char * FindFault(const FileIndex & index) {
    bool hasStart = false;
    for (u32 row = 0; row < index.Count(); ++row) {
        hasStart |= index[row].set == FILE_SET_START;
        if (index[row].id != FILE_ID_OF_INDEX && !std::ranges::any_of(index[row].hash, std::identity()))
            return "gives another id to a file that it does not name";
    }
    return hasStart ? nullptr : "names nothing that the game starts with";
}

struct Changes {
    u32 added, changed, gone;
};

static Changes Compare(const FileIndex & previous, const FileIndex & next) {
    Changes changes = {};
    for (u32 row = 0; row < next.Count(); ++row) {
        const u32 id = next[row].id, before = previous.Find(id);
        if (id == FILE_ID_OF_INDEX) continue;
        changes.added += before == FileIndex::NONE;
        changes.changed +=
            before != FileIndex::NONE && !std::ranges::equal(next[row].hash, previous[before].hash);
    }
    for (u32 row = 0; row < previous.Count(); ++row)
        changes.gone += next.Find(previous[row].id) == FileIndex::NONE;
    return changes;
}

// What players would lose by it; null: nothing, or next to nothing.
static const char * FindLoss(const FileIndex & previous, const FileIndex & next, u32 gone) {
    constexpr u32 FEW = 10;  // of a hundred
    const FileIndexHeader &was = previous.Header(), &is = next.Header();
    if (u64{gone} * 100 > u64{previous.Count()} * FEW)
        return "names much less than the release before: players would delete the rest";
    if (!std::ranges::equal(was.programHash, is.programHash) && is.build <= was.build)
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
    const std::string &keyPath = paths[0], &listPath = paths[1], &path = paths[2], fresh = path + ".new";
    const Bytes previous = Read(path), list = Read(listPath);
    if (list.empty() || list.back() != '\n') return Fail(listPath, "is missing, or was cut");
    if (!previous.empty() && !isForced && !std::filesystem::exists(keyPath))
        return Warn(keyPath, "is missing: another key has signed the release before");
    const PeerKey key(keyPath);
    const std::u16string text = key.PublicKeyText();
    RsaKey makers;
    if (!RsaKeyFromText(&makers, text.c_str()))
        return Fail(keyPath, "cannot be read or made, or is no RSA key of 2048 bits");
    FileIndex before, next;
    if (!previous.empty() && !Load(&before, previous, makers) && !isForced)
        return Warn(path, "was signed with another key: players who know that one would take nothing more");

    PeerFiles files(&key, "", listPath);
    if (paths.size() == 4) {
        Bytes program = Read(paths[3]);
        if (program.empty()) return Fail(paths[3], "cannot be read");
        files.SetProgram(ProductGetBuild(), std::move(program));
    }
    files.number = before.Number();
    if (previous.empty() || files.GetIndex() != previous) {  // else nobody need look at it again
        // Clients take none with a lower number, whatever the maker's clock says.
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        files.number = std::max(before.Number() + 1, static_cast<u64>(std::chrono::nanoseconds(now).count()));
        const Bytes index = files.GetIndex();
        if (!Load(&next, index, makers) || next.Number() != files.number)
            return Fail(listPath,
                        "has a file above 256 MB, or one with the number 12, which is the index's own");
        if (const char * fault = FindFault(next)) return Fail(listPath, fault);
        const auto [added, changed, gone] = Compare(before, next);
        if (!isForced)
            fprintf(stderr, "qvrelease: %s%u files are new, %u changed, %u gone\n",
                    before.Count() ? "" : "the first release: ", added, changed, gone);
        const char * loss = FindLoss(before, next, gone);
        if (loss && !isForced) return Warn(path, loss);
        std::ofstream out(fresh, std::ios::binary);
        out.write(reinterpret_cast<const char *>(index.data()), static_cast<std::streamsize>(index.size()));
        out.close();
        if (!out || rename(fresh.c_str(), path.c_str())) return perror(path.c_str()), 1;
    }
    puts(std::string(text.begin(), text.end()).c_str());
    return 0;
}
