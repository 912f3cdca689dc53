// peerkey.h - the servers' secrets: what opens the blocks that clients seal, and signs what they download.
//
// The ciphers here are the system's own (libcrypto), so that client and peer cannot share a fault.
#pragma once
#include "host/types.h"
#include <memory>
#include <string>
#include <vector>

struct evp_pkey_st;

class PeerKey {
public:
    PeerKey();                                   // a new one
    explicit PeerKey(const std::string & path);  // of a file, which is made when it is missing; "": a new one
    ~PeerKey();
    PeerKey(const PeerKey &) = delete;
    PeerKey & operator=(const PeerKey &) = delete;

    std::u16string
    PublicKeyText() const;  // as Qv.ini wants it; empty: the file holds none, or cannot be made
    // What lies in one or more sealed blocks; false: they were not made for this key and label.
    bool Open(const std::vector<u8> & label, const u8 * blocks, usize bytes, std::vector<u8> * data) const;
    std::vector<u8> Sign(const std::vector<u8> & data) const;

private:
    evp_pkey_st * m_key;
};

std::vector<u8> PeerHash(const std::vector<u8> & data);  // SHA-256
std::vector<u8> PeerRandom(usize bytes);
