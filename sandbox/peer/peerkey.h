// peerkey.h - the servers' RSA keys: decrypt what clients encrypt, and sign downloads.
//
// Uses the system's libcrypto instead of the client's own ciphers, so that a fault in one of them is noticed.
#pragma once
#include "host/types.h"
#include <memory>
#include <string>
#include <vector>

struct evp_pkey_st;

class PeerKey {
public:
    PeerKey();  // creates a new key
    // Loads the key, and creates the file if it is missing. An empty path creates a key without a file.
    explicit PeerKey(const std::string & path);
    ~PeerKey();
    PeerKey(const PeerKey &) = delete;
    PeerKey & operator=(const PeerKey &) = delete;

    // In the format of Qv.ini. Empty if the key could not be loaded or created.
    std::u16string GetPublicKeyText() const;
    // Returns false if the blocks were not encrypted for this key and label.
    bool Decrypt(const std::vector<u8> & label, const u8 * blocks, usize bytes, std::vector<u8> * data) const;
    std::vector<u8> Sign(const std::vector<u8> & data) const;

private:
    evp_pkey_st * m_key;
};

std::vector<u8> PeerSha256(const std::vector<u8> & data);
std::vector<u8> PeerRandomBytes(usize bytes);
