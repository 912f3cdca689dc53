#include "sandbox/peer/server/peerfiles.h"
#include "base/compress/cmp.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <sstream>
#include <sys/stat.h>

struct PeerFiles::Download {
    Bytes input;
    u8 receivedPackets = 0;
    u8 sentPackets = 0;
    std::deque<FileMsgRequest> requests;
    Bytes data;  // the current file, as it is sent
    usize offset = 0;
    usize end = 0;
    u32 knownIndexVersion = 0;
    u64 unacknowledgedBytes = 0;
    bool hasReceivedHello = false;  // the index is long: it is sent only once
    bool disconnectsAfterFile = false;
    bool isStalled = false;
};

// --- the content

template <class T>
static void AppendBytes(std::vector<u8> * data, const T & value) {
    const auto * source = reinterpret_cast<const u8 *>(&value);
    data->insert(data->end(), source, source + sizeof(value));
}

static std::vector<u8> FromHex(const std::string & text) {
    std::vector<u8> data(text.size() / 2);
    for (usize i = 0; i < data.size(); ++i)
        data[i] = static_cast<u8>(std::stoul(text.substr(2 * i, 2), nullptr, 16));
    return data;
}

static std::vector<u8> ReadFile(const std::string & path) {
    std::ifstream in(path, std::ios::binary | std::ios::ate);
    std::vector<u8> data(in ? static_cast<usize>(in.tellg()) : 0);
    in.seekg(0);
    in.read(reinterpret_cast<char *>(data.data()), static_cast<std::streamsize>(data.size()));
    return data;
}

static i64 GetFileTimeNs(const std::string & path) {
    struct stat status;
    return stat(path.c_str(), &status) ? 0 : status.st_mtim.tv_sec * 1000000000 + status.st_mtim.tv_nsec;
}

// Converts an id of sandbox/builder/list.h, "7" or "7.2", to the number in the index.
static u32 ToIndexId(const std::string & text) {
    const usize dot = text.find('.');
    const u32 fileId = static_cast<u32>(std::stoul(text));
    return dot == text.npos ? fileId
                            : FileSideStreamId(fileId, static_cast<u32>(std::stoul(text.substr(dot + 1))));
}

// Reads lines of sandbox/builder/list.h: "id set bytes hash ..." or "id set = id ...".
void PeerFiles::ReadList() {
    const i64 time = GetFileTimeNs(m_releaseKey ? m_listPath : m_indexPath);
    if (m_listPath.empty() || time == m_listTime) return;
    m_listTime = time;
    std::erase_if(m_files, [](const auto & idAndFile) { return !idAndFile.second.path.empty(); });
    std::ifstream in(m_listPath);
    std::vector<std::pair<u32, u32>> links;
    for (std::string line; std::getline(in, line);) {
        std::istringstream words(line);
        std::string id, set, bytes, hash;
        if (!(words >> id >> set >> bytes >> hash)) continue;
        const u32 indexId = ToIndexId(id);
        File & file = m_files[indexId];
        file.set = set == "start" || indexId >= FILE_SIDE_ID_STRIDE ? FILE_SET_START
                   : set == "base"                                  ? FILE_SET_BASE
                                                                    : FILE_SET_ON_DEMAND;
        file.path = m_folder + "/" + id;
        if (bytes == "=") {
            links.emplace_back(indexId, static_cast<u32>(std::stoul(hash)));
        } else {
            file.bytes = static_cast<u32>(std::stoul(bytes));
            file.hash = FromHex(hash);
        }
    }
    for (const auto & [id, target] : links) {
        const FileSet set = m_files[id].set;
        m_files[id] = m_files[target];
        m_files[id].set = set;
        for (u32 stream = 1; stream < FILE_SIDE_STREAMS; ++stream)
            if (const auto sideStream = m_files.find(FileSideStreamId(target, stream));
                sideStream != m_files.end())
                m_files[FileSideStreamId(id, stream)] = sideStream->second;
    }
}

void PeerFiles::Put(u32 id, Bytes data, FileSet set) {
    File & file = m_files[id];
    file.previousData = std::move(file.data);
    file.data = std::move(data);
    file.path.clear();
    file.bytes = static_cast<u32>(file.data.size());
    file.hash = PeerSha256(file.data);
    file.set = set;
}

void PeerFiles::Remove(u32 id) { m_files.erase(id); }

void PeerFiles::SetProgram(u32 build, Bytes image) {
    m_build = build;
    m_program.path.clear();
    m_program.bytes = static_cast<u32>(image.size());
    m_program.hash = PeerSha256(image);
    m_program.data = std::move(image);
}

const PeerFiles::File * PeerFiles::Find(u32 id) const {
    if (id == FILE_ID_OF_PROGRAM) return m_program.bytes || !m_program.path.empty() ? &m_program : nullptr;
    const auto found = m_files.find(id);
    return found == m_files.end() ? nullptr : &found->second;
}

std::vector<u8> PeerFiles::GetHash(u32 id) {
    ReadList();
    const File * file = Find(id);
    return file ? file->hash : Bytes();
}

std::vector<u8> PeerFiles::GetIndex() {
    ReadList();
    if (!m_releaseKey) return ReadFile(m_indexPath);
    Bytes index;
    std::map<u32, FileIndexEntry> entries = {
        {FILE_ID_OF_INDEX, {FILE_ID_OF_INDEX, 0, {}, FILE_SET_ON_DEMAND}}};
    // The index's own entry has the number of the release instead of a hash.
    const u64 releaseNumber = indexNumber ? indexNumber : static_cast<u64>(m_listTime);
    std::memcpy(entries[FILE_ID_OF_INDEX].hash, &releaseNumber, sizeof(releaseNumber));
    for (const auto & [id, file] : m_files) {
        FileIndexEntry & entry = entries[id] = {id, file.bytes, {}, file.set};
        std::copy(file.hash.begin(), file.hash.end(), entry.hash);
    }
    FileIndexHeader header = {m_build, m_program.bytes, {}, static_cast<u32>(entries.size())};
    std::copy(m_program.hash.begin(), m_program.hash.end(), header.programHash);
    AppendBytes(&index, header);
    for (const auto & [id, entry] : entries) AppendBytes(&index, entry);
    const Bytes signature = m_releaseKey->Sign(index);
    index.insert(index.end(), signature.begin(), signature.end());
    if (m_isIndexCorrupt) index[index.size() / 2] ^= 1;
    return index;
}

// --- packets

template <class Header>
static void SendPacket(PeerClient & client, u8 * sequence, FilePacketType type, const Header & header,
                       const u8 * data = nullptr, usize bytes = 0) {
    const FileMsg packet = {(*sequence)++, type, static_cast<u16>(sizeof(FileMsg) + sizeof(header) + bytes)};
    client.SendBytes(&packet, sizeof(packet));
    client.SendBytes(&header, sizeof(header));
    client.SendBytes(data, bytes);
}

// Sends an empty index if the client already has this version.
void PeerFiles::SendIndex(PeerClient & client, Download & download) {
    constexpr usize MAX_PIECE_BYTES = FILE_PACKET_MAX_BYTES - sizeof(FileMsg) - sizeof(FileMsgIndexPiece);
    constexpr usize SIGNATURE_BYTES = 256;
    const Bytes index = GetIndex();
    const Bytes content(index.begin(),
                        index.end() - static_cast<i64>(std::min(index.size(), SIGNATURE_BYTES)));
    u32 version;
    std::memcpy(&version, PeerSha256(content).data(), sizeof(version));
    if (download.knownIndexVersion == version)
        return SendPacket(client, &download.sentPackets, FILE_PACKET_INDEX, FileMsgIndexPiece{0});
    const FileMsgIndexPiece header = {static_cast<u32>(index.size())};
    for (usize offset = 0; offset < index.size(); offset += MAX_PIECE_BYTES)
        SendPacket(client, &download.sentPackets, FILE_PACKET_INDEX, header, index.data() + offset,
                   std::min(MAX_PIECE_BYTES, index.size() - offset));
}

template <class Body>
static bool ReadBody(const FileMsg & packet, const u8 * data, Body * body) {
    if (packet.length != sizeof(packet) + sizeof(*body)) return false;
    std::memcpy(body, data, sizeof(*body));
    return true;
}

bool PeerFiles::OnPacket(PeerClient & client, Download & download, const FileMsg & packet, const u8 * body) {
    constexpr usize MAX_REQUESTS = 100000;
    FileMsgHello hello;
    FileMsgRequest request;
    FileMsgAck ack;
    switch (packet.type) {
    case FILE_PACKET_HELLO:
        if (std::exchange(download.hasReceivedHello, true) || !ReadBody(packet, body, &hello)) return false;
        SendIndex(client, download);
        return true;
    case FILE_PACKET_REQUEST:
        if (!ReadBody(packet, body, &request)) return false;
        if (request.id == FILE_ID_OF_INDEX) download.knownIndexVersion = request.version;
        download.requests.push_back(request);
        return download.requests.size() < MAX_REQUESTS;
    case FILE_PACKET_ACK:
        if (!ReadBody(packet, body, &ack) || ack.bytes > download.unacknowledgedBytes) return false;
        download.unacknowledgedBytes -= ack.bytes;
        isLastFileReceived = !download.unacknowledgedBytes && download.offset == download.end;
        return true;
    default: return false;
    }
}

bool PeerFiles::OnRawBytes(PeerClient & client, const u8 * data, usize bytes) {
    if (!client.session) {
        client.session = std::make_shared<Download>();
        client.bytesPerSecond = bytesPerSecond;
    }
    Download & download = *static_cast<Download *>(client.session.get());
    download.input.insert(download.input.end(), data, data + bytes);
    usize offset = 0;
    while (download.input.size() - offset >= sizeof(FileMsg)) {
        FileMsg packet;
        std::memcpy(&packet, download.input.data() + offset, sizeof(packet));
        if (packet.sequence != download.receivedPackets || packet.length < sizeof(packet) ||
            packet.length > FILE_PACKET_MAX_BYTES)
            return false;
        if (download.input.size() - offset < packet.length) break;
        if (!OnPacket(client, download, packet, download.input.data() + offset + sizeof(packet)))
            return false;
        offset += packet.length;
        ++download.receivedPackets;
    }
    download.input.erase(download.input.begin(), download.input.begin() + static_cast<i64>(offset));
    return true;
}

// --- files

static void Compress(std::vector<u8> * data, const std::vector<u8> & previousData) {
    std::vector<u8> packed(data->size());
    u32 bytes = static_cast<u32>(packed.size());
    CmpCompress(packed.data(), &bytes, data->data(), bytes, previousData.data(),
                static_cast<u32>(previousData.size()));
    packed.resize(bytes);
    *data = std::move(packed);
}

bool PeerFiles::BeginNextFile(PeerClient & client, Download & download) {
    if (download.requests.empty()) return false;
    const FileMsgRequest request = download.requests.front();
    download.requests.pop_front();
    const File * file = Find(request.id);
    Fault & plannedFault = m_faults[request.id];
    const PeerFileFault fault = plannedFault.remaining ? plannedFault.fault : PEER_FILE_INTACT;
    if (plannedFault.remaining) --plannedFault.remaining;
    download.data = !file ? Bytes() : file->path.empty() ? file->data : ReadFile(file->path);
    const bool isUnreadable = file && file->bytes && download.data.empty();
    if (isUnreadable) fprintf(stderr, "The sandbox's servers: cannot read %s\n", file->path.c_str());
    if (!file || isUnreadable || fault == PEER_FILE_MISSING) {
        SendPacket(client, &download.sentPackets, FILE_PACKET_ERROR,
                   FileMsgError{request.id, FILE_SERVER_NO_FILE});
        return true;
    }
    if (fault == PEER_FILE_EXTRA_INDEX) SendIndex(client, download);
    u32 version = 0;
    if (!file->previousData.empty())
        std::memcpy(&version, PeerSha256(file->previousData).data(), sizeof(version));
    FileMsgHeader header = {request.id, FILE_PACKING_RAW, 0, static_cast<u32>(download.data.size())};
    if (fault == PEER_FILE_WRONG_BYTES && !download.data.empty())
        download.data[download.data.size() / 2] ^= 1;
    if (fault == PEER_FILE_WRONG_SIZE) {
        download.data.push_back(0);
        ++header.unpackedBytes;
    }
    if (fault == PEER_FILE_OTHER) ++header.id;
    if (version && version == request.version) {
        header.packing = FILE_PACKING_DELTA;
        Compress(&download.data, file->previousData);
    } else if (packing == FILE_PACKING_DICTIONARY) {
        header.packing = FILE_PACKING_DICTIONARY;
        Compress(&download.data, {});
    }
    if (download.data.size() == header.unpackedBytes)
        header.packing = FILE_PACKING_RAW;  // compression has not reduced the size
    header.storedBytes = static_cast<u32>(download.data.size());
    download.offset = 0;
    download.isStalled = fault == PEER_FILE_STALLED;
    download.disconnectsAfterFile = fault == PEER_FILE_TRUNCATED;
    download.end = download.data.size() / (download.isStalled || download.disconnectsAfterFile ? 2 : 1);
    ++sentFileCount;
    isLastFileReceived = false;
    SendPacket(client, &download.sentPackets, FILE_PACKET_HEADER, header);
    return true;
}

// Limits the buffer, so that the listener can serve other clients in between.
void PeerFiles::OnAllSent(PeerClient & client) {
    constexpr usize MAX_BUFFERED_BYTES = 256 << 10, MAX_PIECE_BYTES = FILE_PACKET_MAX_BYTES - sizeof(FileMsg);
    if (!client.session) return;
    Download & download = *static_cast<Download *>(client.session.get());
    while (client.GetUnsentBytes() < MAX_BUFFERED_BYTES && !client.IsClosing()) {
        const usize bytes = std::min({MAX_PIECE_BYTES, download.end - download.offset,
                                      static_cast<usize>(FILE_WINDOW_BYTES - download.unacknowledgedBytes)});
        if (download.offset == download.end) {
            if (download.disconnectsAfterFile) return client.Close();
            if (download.isStalled) return;
            if (!BeginNextFile(client, download)) return;
        } else if (bytes) {
            const FileMsg packet = {download.sentPackets++, FILE_PACKET_DATA,
                                    static_cast<u16>(sizeof(FileMsg) + bytes)};
            client.SendBytes(&packet, sizeof(packet));
            client.SendBytes(download.data.data() + download.offset, bytes);
            download.offset += bytes;
            download.unacknowledgedBytes += bytes;
        } else {
            return;
        }
    }
}
