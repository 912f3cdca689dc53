#include "sandbox/peer/peerkey.h"
#include <cerrno>
#include <cstdio>
#include <openssl/bn.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr u32 KEY_BITS = 2048, BLOCK_BYTES = KEY_BITS / 8;

PeerKey::PeerKey() : m_key(EVP_RSA_gen(KEY_BITS)) {}

static evp_pkey_st * LoadKey(const std::string & path) {
    FILE * file = fopen(path.c_str(), "r");
    evp_pkey_st * key = file ? PEM_read_PrivateKey(file, nullptr, nullptr, nullptr) : nullptr;
    if (file) fclose(file);
    return key;
}

// Returns whether the file exists afterwards. A key that is not saved would change with every start.
static bool CreateKeyFile(const std::string & path) {
    std::string temporaryPath = path + ".XXXXXX";
    const int descriptor = mkstemp(temporaryPath.data());  // only its owner can read it
    FILE * const file = descriptor < 0 ? nullptr : fdopen(descriptor, "w");
    if (!file) return false;
    evp_pkey_st * const key = EVP_RSA_gen(KEY_BITS);
    const bool isWritten = PEM_write_PrivateKey(file, key, nullptr, nullptr, 0, nullptr, nullptr);
    EVP_PKEY_free(key);
    // The data must reach the disk before the file gets its final name.
    const bool isFlushed = isWritten && !fflush(file) && !fsync(descriptor);
    // EEXIST: another process has created the key. The rename is for file systems without hard links.
    const bool isCreated = !fclose(file) && isFlushed &&
                           (!link(temporaryPath.c_str(), path.c_str()) || errno == EEXIST ||
                            !rename(temporaryPath.c_str(), path.c_str()));
    unlink(temporaryPath.c_str());
    return isCreated;
}

// A power failure can leave an empty file. No client has seen its key.
static void DeleteEmptyFile(const std::string & path) {
    struct stat status;
    if (!stat(path.c_str(), &status) && S_ISREG(status.st_mode) && !status.st_size) unlink(path.c_str());
}

PeerKey::PeerKey(const std::string & path) : m_key(path.empty() ? EVP_RSA_gen(KEY_BITS) : nullptr) {
    DeleteEmptyFile(path);
    if (!m_key && (!access(path.c_str(), F_OK) || CreateKeyFile(path))) m_key = LoadKey(path);
}

PeerKey::~PeerKey() { EVP_PKEY_free(m_key); }

std::u16string PeerKey::GetPublicKeyText() const {
    BIGNUM * modulus = nullptr;
    if (!EVP_PKEY_get_bn_param(m_key, OSSL_PKEY_PARAM_RSA_N, &modulus)) return {};
    char * digits = BN_bn2hex(modulus);
    const std::string text = digits;
    const std::u16string wideText(text.begin(), text.end());
    OPENSSL_free(digits);
    BN_free(modulus);
    return wideText;
}

bool PeerKey::Decrypt(const std::vector<u8> & label, const u8 * blocks, usize bytes,
                      std::vector<u8> * data) const {
    data->clear();
    if (!bytes || bytes % BLOCK_BYTES) return false;
    for (usize offset = 0; offset < bytes; offset += BLOCK_BYTES) {
        EVP_PKEY_CTX * context = EVP_PKEY_CTX_new(m_key, nullptr);
        EVP_PKEY_decrypt_init(context);
        EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_OAEP_PADDING);
        EVP_PKEY_CTX_set_rsa_oaep_md(context, EVP_sha256());
        EVP_PKEY_CTX_set_rsa_mgf1_md(context, EVP_sha256());
        if (!label.empty())  // the context takes ownership
            EVP_PKEY_CTX_set0_rsa_oaep_label(context, OPENSSL_memdup(label.data(), label.size()),
                                             static_cast<int>(label.size()));
        u8 plainText[BLOCK_BYTES];
        usize plainBytes = sizeof(plainText);
        const bool isDecrypted =
            EVP_PKEY_decrypt(context, plainText, &plainBytes, blocks + offset, BLOCK_BYTES) == 1;
        EVP_PKEY_CTX_free(context);
        if (!isDecrypted) return false;
        data->insert(data->end(), plainText, plainText + plainBytes);
    }
    return true;
}

std::vector<u8> PeerKey::Sign(const std::vector<u8> & data) const {
    std::vector<u8> signature(BLOCK_BYTES);
    usize bytes = signature.size();
    EVP_MD_CTX * context = EVP_MD_CTX_new();
    EVP_DigestSignInit(context, nullptr, EVP_sha256(), nullptr, m_key);
    EVP_DigestSign(context, signature.data(), &bytes, data.data(), data.size());
    EVP_MD_CTX_free(context);
    return signature;
}

std::vector<u8> PeerSha256(const std::vector<u8> & data) {
    constexpr usize DIGEST_BYTES = 32;
    std::vector<u8> digest(DIGEST_BYTES);
    EVP_Digest(data.data(), data.size(), digest.data(), nullptr, EVP_sha256(), nullptr);
    return digest;
}

std::vector<u8> PeerRandomBytes(usize bytes) {
    std::vector<u8> data(bytes);
    RAND_bytes(data.data(), static_cast<int>(bytes));
    return data;
}
