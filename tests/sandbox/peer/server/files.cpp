// The file server, tested with a minimal client.
#include "base/compress/cmp.h"
#include "base/rtl/product.h"
#include "testlib/process.h"
#include "tests/sandbox/peer/testclient.h"
#include <arpa/inet.h>
#include <csignal>
#include <filesystem>
#include <sys/socket.h>
#include <unistd.h>

class TestFileClient {
public:
    explicit TestFileClient(u16 port) : m_socket(socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in addr = {};
        addr.sin_family = AF_INET;
        addr.sin_port = htons(port);
        addr.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        EXPECT_EQ(connect(m_socket, reinterpret_cast<sockaddr *>(&addr), sizeof(addr)), 0);
        Send(FILE_PACKET_HELLO, FileMsgHello{1});
    }
    ~TestFileClient() { close(m_socket); }

    template <class Body>
    void Send(FilePacketType type, const Body & body) {
        const FileMsg packet = {m_sentPackets++, type, sizeof(packet) + sizeof(body)};
        // MSG_NOSIGNAL, because the server may have closed the connection.
        send(m_socket, &packet, sizeof(packet), MSG_MORE | MSG_NOSIGNAL);
        send(m_socket, &body, sizeof(body), MSG_NOSIGNAL);
    }
    u8 Receive(std::vector<u8> * body) {  // returns the type; 0: the connection has ended
        FileMsg packet;
        if (recv(m_socket, &packet, sizeof(packet), MSG_WAITALL) != sizeof(packet)) return 0;
        EXPECT_EQ(packet.sequence, m_receivedPackets++);
        body->resize(packet.length - sizeof(packet));
        if (body->empty()) return packet.type;
        return recv(m_socket, body->data(), body->size(), MSG_WAITALL) == static_cast<ssize_t>(body->size())
                   ? packet.type
                   : 0;
    }
    std::vector<u8> GetIndex() {
        std::vector<u8> index, packet;
        FileMsgIndexPiece header = {1};
        while (index.size() < header.indexBytes && Receive(&packet) == FILE_PACKET_INDEX) {
            std::memcpy(&header, packet.data(), sizeof(header));
            index.insert(index.end(), packet.begin() + sizeof(header), packet.end());
        }
        EXPECT_EQ(index.size(), header.indexBytes);
        return index;
    }
    // Returns the decompressed file, or nothing if it is incomplete.
    std::vector<u8> Fetch(u32 id, const std::vector<u8> & previousData = {},
                          FileMsgHeader * header = nullptr) {
        FileMsgHeader localHeader;
        std::vector<u8> stored, body;
        FileMsgRequest request = {id, 0};
        if (!header) header = &localHeader;
        if (!previousData.empty())
            std::memcpy(&request.version, PeerSha256(previousData).data(), sizeof(request.version));
        Send(FILE_PACKET_REQUEST, request);
        if (Receive(&body) != FILE_PACKET_HEADER) return {};
        std::memcpy(header, body.data(), sizeof(*header));
        while (stored.size() < header->storedBytes) {
            if (Receive(&body) != FILE_PACKET_DATA) return {};
            stored.insert(stored.end(), body.begin(), body.end());
            Send(FILE_PACKET_ACK, FileMsgAck{static_cast<u32>(body.size())});
        }
        if (header->packing == FILE_PACKING_RAW) return stored;
        std::vector<u8> data(header->unpackedBytes);
        const bool isDelta = header->packing == FILE_PACKING_DELTA;
        EXPECT_TRUE(CmpDecompress(data.data(), header->unpackedBytes, stored.data(), header->storedBytes,
                                  isDelta ? previousData.data() : nullptr,
                                  isDelta ? static_cast<u32>(previousData.size()) : 0));
        return data;
    }

private:
    int m_socket;
    u8 m_sentPackets = 0, m_receivedPackets = 0;
};

static std::vector<u8> MakeText(const char * line, u32 repeatCount) {
    std::string text;
    for (u32 i = 0; i < repeatCount; ++i) text += line + std::to_string(i);
    return {text.begin(), text.end()};
}

TEST(FileServer, SendsFilesOfSignedIndex) {
    constexpr u32 SIGNATURE_BYTES = 256;
    const PeerKey releaseKey(TestPeerKeyFolder() + "/release.pem");
    Peer peer({.keyFolder = TestPeerKeyFolder()});
    const auto oldData = MakeText("line ", 300000), newData = MakeText("a line ", 300000);
    peer.Run([&] {
        peer.Files().Put(70, oldData);
        peer.Files().Put(5, {1, 2, 3}, FILE_SET_START);
        for (u32 id = 1000; id < 2000; ++id) peer.Files().Put(id, {static_cast<u8>(id)});
    });
    TestFileClient fileClient(peer.GetPort());
    const std::vector<u8> index = fileClient.GetIndex();
    ASSERT_EQ(index.size(), sizeof(FileIndexHeader) + 1003 * sizeof(FileIndexEntry) + SIGNATURE_BYTES);
    FileIndexEntry entry;
    std::memcpy(&entry, index.data() + sizeof(FileIndexHeader) + 2 * sizeof(entry), sizeof(entry));
    EXPECT_EQ(entry.id, 70u);  // after the entry of the index itself
    EXPECT_EQ(entry.bytes, oldData.size());
    EXPECT_EQ(std::vector<u8>(entry.hash, entry.hash + sizeof(entry.hash)), PeerSha256(oldData));
    const std::vector<u8> content(index.begin(), index.end() - SIGNATURE_BYTES),
        signature(index.end() - SIGNATURE_BYTES, index.end());
    EXPECT_EQ(releaseKey.Sign(content), signature);

    FileMsgHeader header;
    EXPECT_EQ(fileClient.Fetch(70), oldData);  // larger than the transfer window
    EXPECT_TRUE(fileClient.Fetch(71).empty());
    peer.Run([&] {
        peer.Files().packing = FILE_PACKING_DICTIONARY;
        peer.Files().Put(70, newData);
    });
    EXPECT_EQ(fileClient.Fetch(70, {}, &header), newData);
    EXPECT_EQ(header.packing, FILE_PACKING_DICTIONARY);
    EXPECT_EQ(fileClient.Fetch(70, oldData, &header), newData);
    EXPECT_EQ(header.packing, FILE_PACKING_DELTA);
    for (const PeerFileFault fault : {PEER_FILE_WRONG_BYTES, PEER_FILE_WRONG_SIZE, PEER_FILE_TRUNCATED}) {
        peer.Run([&] {
            peer.Files().packing = FILE_PACKING_RAW;
            peer.Files().Corrupt(70, fault);
        });
        EXPECT_NE(fileClient.Fetch(70), newData) << fault;
    }
}

TEST(FileServer, SurvivesRandomData) {
    Peer peer({.keyFolder = TestPeerKeyFolder()});
    TestRandom random;
    for (u32 i = 0; i < 100; ++i) {
        TestFileClient fileClient(peer.GetPort());
        for (u32 k = 0; k < 3; ++k) {
            u8 randomBytes[40];
            random.Fill(randomBytes, sizeof(randomBytes));
            fileClient.Send(static_cast<FilePacketType>(random.Below(8)), randomBytes);
            if (random.OneIn(2)) break;
        }
    }
    TestFileClient fileClient(peer.GetPort());
    EXPECT_FALSE(fileClient.GetIndex().empty());
    // Repeated requests for the long index end the connection.
    fileClient.Send(FILE_PACKET_HELLO, FileMsgHello{1});
    std::vector<u8> body;
    EXPECT_EQ(fileClient.Receive(&body), 0);
}

// Other users of the machine could log in as its player.
TEST(ServerListener, RefusesOtherUsers) {
    constexpr uid_t NOBODY = 65534;
    // Needs root, and is impossible in some containers.
    TestProcess otherUserProcess([] { return setuid(NOBODY) ? 1 : 0; });
    if (otherUserProcess.Wait() || access("/proc/net/tcp", R_OK)) GTEST_SKIP() << "alone, without a message";
    for (const uid_t user : {uid_t{0}, NOBODY}) {
        u16 port = 0;
        int pipeEnds[2];
        ASSERT_EQ(pipe(pipeEnds), 0);
        TestProcess fileClient([&] {  // before the servers start threads
            if (read(pipeEnds[0], &port, sizeof(port)) != sizeof(port) || setuid(user)) return 1;
            std::vector<u8> body;
            return TestFileClient(port).Receive(&body) == (user ? 0 : FILE_PACKET_INDEX) ? 0 : 1;
        });
        const Peer peer({.keyFolder = TestPeerKeyFolder()});
        port = peer.GetPort();
        EXPECT_EQ(write(pipeEnds[1], &port, sizeof(port)), ssize_t{sizeof(port)});
        EXPECT_EQ(fileClient.Wait(), 0) << user;
        for (const int pipeEnd : pipeEnds) close(pipeEnd);
    }
}

// --- the programs

// Makes lines of the content's list.
static std::string MakeFileList(u32 firstId, u32 count, const char * rest = " start 3 ") {
    std::string list;
    for (u32 id = firstId; id < firstId + count; ++id)
        list += std::to_string(id) + rest + std::string(64, 'a') + " a.cpp:1\n";
    return list;
}

// Clients apply each signed index automatically, so mistakes must be refused.
TEST(ServerPrograms, SignsOnlySafeReleases) {
    const TestFolder folder;
    const auto write = [&](const char * name, const std::string & text) {
        TestWriteFile(folder.File(name), text.data(), text.size());
    };
    std::string output;
    const auto runRelease = [&](const std::string & arguments) {
        TestProcess process("PATH=$PWD/build/check:$PATH; cd " + folder.Path() + "; exec qvrelease " +
                            arguments);
        const i32 exitCode = process.Wait();
        output = process.Output();
        return exitCode;
    };
    const auto readIndex = [&] { return TestReadFile(folder.File("index")); };
    const std::string completeList = MakeFileList(100, 40);
    write("list", completeList);
    write("program", "a client");
    write("another", "another client");
    write("garbled", "no key");
    write("cut", completeList.substr(0, completeList.size() - 30));
    write("half", MakeFileList(100, 20));
    write("later", MakeFileList(100, 40, " demand 3 "));
    write("large", completeList + MakeFileList(200, 1, " base 300000000 "));
    write("twelve", MakeFileList(12, 1) + completeList);
    write("astray", completeList + "200 start = 199 a.cpp:1\n");
    ASSERT_EQ(runRelease("key list index program"), 0) << output;
    const std::vector<u8> firstIndex = readIndex();
    FileIndexHeader header;
    std::memcpy(&header, firstIndex.data(), sizeof(header));
    EXPECT_EQ(header.build, ProductGetBuild());
    EXPECT_EQ(header.programBytes, 8u);

    for (const char * arguments :
         {"key ful.list index program", "key cut index program", "key half index program",
          "key later index program", "key large index program", "key twelve index program",
          "key astray index program", "kye list index program", "garbled list index program",
          "key list index", "key list index another", "key list index none"}) {
        EXPECT_EQ(runRelease(arguments), 1) << arguments << '\n' << output;
        EXPECT_EQ(readIndex(), firstIndex) << arguments;
    }
    EXPECT_FALSE(std::filesystem::exists(folder.File("kye")));
    ASSERT_EQ(runRelease("other list theirs"), 0) << output;
    write("empty", "");
    EXPECT_EQ(runRelease("empty list fresh program"), 0) << "power failure during creation\n" << output;
    EXPECT_EQ(runRelease("other list index program"), 1) << output;
    EXPECT_EQ(readIndex(), firstIndex);

    EXPECT_EQ(runRelease("key list index program"), 0) << output;
    EXPECT_EQ(readIndex(), firstIndex) << "unchanged";
    EXPECT_EQ(runRelease("-force key half index program"), 0) << output;
    EXPECT_LT(readIndex().size(), firstIndex.size());
}

TEST(ServerPrograms, SharesServersUntilLastClientEnds) {
    constexpr u32 REQUEST_COUNT = 50;
    const TestFolder folder;
    const std::string list = MakeFileList(100, 1);
    TestWriteFile(folder.File("list"), list.data(), list.size());
    TestWriteFile(folder.File("program"), "a client", 8);
    for (const char * contentFolder : {"content", "prepared"})
        std::filesystem::create_directory(folder.File(contentFolder));
    TestProcess releaseProcess("exec build/check/qvrelease " + folder.File("key") + " " +
                               folder.File("list") + " " + folder.File("index") + " " +
                               folder.File("program") + " 2>/dev/null");
    ASSERT_EQ(releaseProcess.Wait(), 0);
    const std::string publicKey = releaseProcess.Output().substr(0, releaseProcess.Output().find('\n'));
    const std::vector<u8> index = TestReadFile(folder.File("index"));
    TestProcess client("exec sleep 1000"), otherClient("exec sleep 1000");
    const auto makeCommand = [&](const TestProcess & clientProcess) {
        return "exec build/check/qvpeer " + folder.File("state") + " " + folder.File("Qv.ini") + " " +
               folder.File("content") + " " + folder.File("list") + " " + folder.File("index") + " " +
               publicKey + " " + std::to_string(clientProcess.Id()) + " " + folder.File("program");
    };
    const auto waitForPort = [](const TestProcess & server) {
        return TestUntil([&] { return server.HasPrinted("\n"); });
    };
    TestProcess firstServer(makeCommand(client));
    ASSERT_TRUE(waitForPort(firstServer));
    TestProcess secondServer(makeCommand(otherClient));
    ASSERT_TRUE(waitForPort(secondServer));
    EXPECT_EQ(secondServer.Output(), firstServer.Output());
    const std::vector<u8> config = TestReadFile(folder.File("Qv.ini"));
    EXPECT_NE(std::string(config.begin(), config.end()).find(publicKey), std::string::npos);
    EXPECT_FALSE(std::filesystem::exists(folder.File("state/release.pem")))
        << "the release key must not be on the server";
    firstServer.Signal(SIGINT);  // from the terminal, meant for the client
    client.Kill();
    EXPECT_TRUE(TestUntil([&] {
        return std::filesystem::read_symlink("/proc/" + std::to_string(firstServer.Id()) + "/fd/2") ==
               "/dev/null";
    })) << "`./run 2>&1 | tail` would not return";
    for (u32 i = 0; i < REQUEST_COUNT && !HasFailure(); ++i)
        EXPECT_EQ(TestFileClient(static_cast<u16>(std::stoul(firstServer.Output()))).GetIndex(), index);
    TestFileClient fileClient(static_cast<u16>(std::stoul(firstServer.Output())));
    fileClient.GetIndex();
    EXPECT_EQ(fileClient.Fetch(FILE_ID_OF_PROGRAM), TestReadFile(folder.File("program")));
    fileClient.Send(FILE_PACKET_REQUEST, FileMsgRequest{.id = 100});
    std::vector<u8> body;
    EXPECT_EQ(fileClient.Receive(&body), FILE_PACKET_ERROR) << "listed, but missing in the folder";
    // Left by previous servers.
    TestProcess oldServer("exec flock -s " + folder.File("state") + " sh -c 'echo; exec sleep 1000'");
    ASSERT_TRUE(waitForPort(oldServer));
    otherClient.Kill();
    EXPECT_EQ(secondServer.Wait(), 0);
    EXPECT_EQ(TestFileClient(static_cast<u16>(std::stoul(firstServer.Output()))).GetIndex(), index);
    oldServer.Kill();
    EXPECT_EQ(firstServer.Wait(), 0);

    TestProcess lastClient("exec sleep 1000"), thirdServer(makeCommand(lastClient));
    ASSERT_TRUE(waitForPort(thirdServer));
    thirdServer.Signal(SIGTERM);
    EXPECT_TRUE(TestUntil([&] { return TestReadFile(folder.File("state/port"))[0] == '-'; }));
    TestProcess fourthServer(makeCommand(lastClient));
    ASSERT_TRUE(waitForPort(fourthServer));
    EXPECT_EQ(thirdServer.Wait(), 0) << "saves before it ends";
    EXPECT_EQ(TestFileClient(static_cast<u16>(std::stoul(fourthServer.Output()))).GetIndex(), index)
        << "clients must not join ending servers";
    fourthServer.Signal(SIGTERM);
    EXPECT_EQ(fourthServer.Wait(), 0);
    std::filesystem::rename(folder.File("prepared"), folder.File("lost"));
    EXPECT_EQ(TestProcess(makeCommand(lastClient)).Wait(), 1) << "clients would wait forever for a map";
    std::filesystem::rename(folder.File("lost"), folder.File("prepared"));
    std::filesystem::remove(folder.File("state/accounts"));
    std::filesystem::create_symlink("accounts", folder.File("state/accounts"));  // a broken link
    EXPECT_EQ(TestProcess(makeCommand(lastClient)).Wait(), 1) << "unreadable accounts must not be replaced";
}
