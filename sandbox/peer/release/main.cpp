// qvrelease - what the maker does with each release, where no server is: he signs the index of all that he publishes.
//
//     qvrelease KEY LIST INDEX
//
// KEY is a file with his private key, made when it is missing; LIST names the content. INDEX is what file servers hand out.
// It prints the public key, by which clients know that a release is his.
#include "sandbox/peer/server/peerfiles.h"
#include <cstdio>
#include <fstream>
#include <iterator>

int main(int count, char ** arguments) {
    if (count != 4) {
        fputs("usage: qvrelease KEY LIST INDEX\n", stderr);
        return 2;
    }
    const PeerKey key(arguments[1]);
    const std::vector<u8> index = PeerFiles(&key, "", arguments[2]).GetIndex();
    const std::string path = arguments[3], next = path + ".new";
    std::ifstream present(path, std::ios::binary);
    if (std::vector<u8>{std::istreambuf_iterator<char>(present), {}} !=
        index) {  // else nobody need look at it again
        std::ofstream out(next, std::ios::binary);
        out.write(reinterpret_cast<const char *>(index.data()), static_cast<std::streamsize>(index.size()));
        out.close();
        if (!out || rename(next.c_str(), path.c_str())) return perror(path.c_str()), 1;
    }
    const std::u16string text = key.PublicText();
    puts(std::string(text.begin(), text.end()).c_str());
    return 0;
}
