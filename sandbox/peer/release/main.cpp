// qvrelease - what the maker does with each release, where no server is: he signs the index of all that he publishes.
//
//     qvrelease KEY LIST INDEX
//
// KEY is a file with his private key, made when it is missing; LIST names the content. INDEX is what file servers hand out.
// It prints the public key, by which clients know that a release is his.
#include "sandbox/peer/server/peerfiles.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <iterator>

// What an index says of itself. 0: it is none.
static u64 NumberOf(const std::vector<u8> & index) {
    u64 number = 0;
    for (usize at = sizeof(FileIndexHeader); at + sizeof(FileIndexRow) <= index.size() && !number;
         at += sizeof(FileIndexRow)) {
        FileIndexRow row;
        std::memcpy(&row, &index[at], sizeof(row));
        if (row.id == FILE_ID_OF_INDEX) std::memcpy(&number, row.hash, sizeof(number));
    }
    return number;
}

int main(int count, char ** arguments) {
    if (count != 4) {
        fputs("usage: qvrelease KEY LIST INDEX\n", stderr);
        return 2;
    }
    const PeerKey key(arguments[1]);
    const std::string path = arguments[3], next = path + ".new";
    std::ifstream in(path, std::ios::binary);
    const std::vector<u8> former{std::istreambuf_iterator<char>(in), {}};
    PeerFiles files(&key, "", arguments[2]);
    files.number = NumberOf(former);
    if (files.GetIndex() != former) {  // else nobody need look at it again
        // Clients take none with a lower number, whatever the maker's clock says.
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        files.number =
            std::max(NumberOf(former) + 1, static_cast<u64>(std::chrono::nanoseconds(now).count()));
        const std::vector<u8> index = files.GetIndex();
        std::ofstream out(next, std::ios::binary);
        out.write(reinterpret_cast<const char *>(index.data()), static_cast<std::streamsize>(index.size()));
        out.close();
        if (!out || rename(next.c_str(), path.c_str())) return perror(path.c_str()), 1;
    }
    const std::u16string text = key.PublicText();
    puts(std::string(text.begin(), text.end()).c_str());
    return 0;
}
