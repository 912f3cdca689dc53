#include "qmix/system.h"
#include "testlib/mixer.h"
#include <algorithm>
#include <arpa/inet.h>
#include <cstdio>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

using namespace qmix;

enum ServerEnd {
    CLOSES,
    RESETS,
    FALLS_SILENT,  // answers when allowed, then keeps the connection open
};

// Sends the next answer on each connection, and records the requests.
class Server {
public:
    explicit Server(std::vector<std::string> answers, ServerEnd end = CLOSES)
        : port(TestFreePort()), mayAnswer(end != FALLS_SILENT), m_end(end) {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        m_socket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const int isEnabled = 1;
        setsockopt(m_socket, SOL_SOCKET, SO_REUSEADDR, &isEnabled, sizeof(isEnabled));
        EXPECT_EQ(bind(m_socket, reinterpret_cast<sockaddr *>(&address), sizeof(address)), 0);
        EXPECT_EQ(listen(m_socket, 8), 0);
        m_thread = std::thread([this, answers = std::move(answers)] {
            for (const std::string & answer : answers) Answer(answer);
        });
    }
    ~Server() { Join(); }
    void Join() {
        shutdown(m_socket, SHUT_RDWR);
        if (m_thread.joinable()) m_thread.join();
        if (m_socket >= 0) close(m_socket);
        m_socket = -1;
    }
    std::string Url(const char * path) const { return "http://127.0.0.1:" + std::to_string(port) + path; }

    const u16 port;
    std::vector<std::string> requests;  // valid after Join
    std::atomic<bool> mayAnswer;
    std::atomic<bool> waiting = false;

private:
    void Answer(const std::string & answer) {
        const int connection = accept(m_socket, nullptr, nullptr);
        if (connection < 0) return;
        std::string text;
        char buffer[512];
        while (text.find("\r\n\r\n") == text.npos) {
            const ssize_t got = recv(connection, buffer, sizeof(buffer), 0);
            if (got <= 0) break;
            text.append(buffer, static_cast<usize>(got));
        }
        requests.push_back(text);
        EXPECT_TRUE(TestUntil([&] { return mayAnswer.load(); }));
        for (usize sent = 0; sent < answer.size();) {
            const ssize_t part = send(connection, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
            if (part <= 0) break;
            sent += static_cast<usize>(part);
        }
        waiting = true;
        // Waits until the client closes the connection.
        if (m_end == FALLS_SILENT) recv(connection, buffer, sizeof(buffer), 0);
        const linger resetOnClose = {1, 0};
        if (m_end == RESETS)
            setsockopt(connection, SOL_SOCKET, SO_LINGER, &resetOnClose, sizeof(resetOnClose));
        close(connection);
    }

    int m_socket = -1;
    const ServerEnd m_end;
    std::thread m_thread;
};

static std::string Header(u32 dataBytes) {  // a WAV header for 16-bit mono
    std::string text = "RIFF";
    const auto add = [&](auto value) { text.append(reinterpret_cast<char *>(&value), sizeof(value)); };
    add(36 + dataBytes);
    text += "WAVEfmt ";
    add(16u);
    add(u16{1});
    add(u16{1});
    add(RATE);
    add(RATE * 2);
    add(u16{2});
    add(u16{16});
    text += "data";
    add(dataBytes);
    return text;
}

// The server redirects, sends chunks of any size, and inserts titles between the samples.
TEST(Servers, StreamSurvivesRedirectChunksAndTitles) {
    const std::vector<i16> noise = Noise(30000);
    const std::string plain =
        Header(60000) + std::string(reinterpret_cast<const char *>(noise.data()), 60000);
    constexpr u32 INTERVAL = 7000;
    std::string body;
    for (u32 offset = 0; offset < plain.size(); offset += INTERVAL) {
        body += plain.substr(offset, INTERVAL);
        if (plain.size() - offset < INTERVAL) break;
        std::string title =
            offset ? "" : "StreamTitle='The Reeds - It's late; go';StreamUrl='http://reeds.invalid';";
        title.resize((title.size() + 15) / 16 * 16);
        body += static_cast<char>(title.size() / 16) + title;
    }
    TestRandom random;
    std::string chunks;
    for (usize offset = 0; offset < body.size();) {
        const usize bytes = std::min<usize>(1 + random.Below(5000), body.size() - offset);
        char line[16];
        std::snprintf(line, sizeof(line), "%zX\r\n", bytes);
        chunks += line + body.substr(offset, bytes) + "\r\n";
        offset += bytes;
    }
    Server server(
        {"HTTP/1.1 302 Found\r\nServer: x\r\nLocation: /moved to\r\n\r\n",
         "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\nicy-name: Reeds\r\nicy-metaint: 7000\r\n\r\n" +
             chunks + "0\r\n\r\n"});
    Mixer mixer;
    std::string url = server.Url("/live at night");
    url.insert(7, "me:secret@");
    AudioSound * sound = nullptr;
    ASSERT_EQ(AudioSystemCreateSound(mixer.system, url.c_str(), AUDIO_STREAM, nullptr, &sound), RESULT_OK);
    EXPECT_EQ(sound->SetLoopCount(0), RESULT_OK);
    mixer.Play(sound);
    mixer.MixBlocks(130);
    const struct {
        const char * name;
        const char * text;
    } tags[] = {{"icy-name", "Reeds"},
                {"ARTIST", "The Reeds"},
                {"TITLE", "It's late; go"},
                {"StreamUrl", "http://reeds.invalid"}};
    for (const auto & [name, text] : tags) {
        Tag tag = {};
        ASSERT_EQ(sound->GetTag(name, 0, &tag), RESULT_OK) << name;
        EXPECT_STREQ(static_cast<const char *>(tag.data), text);
    }
    AudioSoundRelease(sound);
    const std::vector<i16> output = mixer.FinishAndRead();
    for (u32 i = RAMP; i < 130 * BLOCK; ++i)
        ASSERT_NEAR(output[i * 2], i < noise.size() ? noise[i] * std::sqrt(0.5) : 0, 1.5) << i;
    server.Join();
    ASSERT_EQ(server.requests.size(), 2u);
    EXPECT_NE(server.requests[0].find("GET /live%20at%20night HTTP/1.1"), std::string::npos);
    EXPECT_NE(server.requests[1].find("GET /moved%20to HTTP/1.1"), std::string::npos);
    EXPECT_NE(server.requests[1].find("Authorization: Basic bWU6c2VjcmV0"), std::string::npos)
        << "the same server";
}

TEST(Servers, FailuresReturnMatchingErrors) {
    const struct {
        std::string answer;
        AudioResult result;
        ServerEnd end = CLOSES;
    } cases[] = {{"HTTP/1.1 404 Not Found\r\n\r\n", RESULT_FILE_NOT_FOUND},
                 {"HTTP/1.1 403 Forbidden\r\n\r\n", RESULT_HTTP_FORBIDDEN},
                 {"HTTP/1.0 503 Busy\r\n\r\n", RESULT_HTTP_SERVER_FAILED},
                 {"HTTP/1.1 302 Found\r\nLocation: https://other.invalid/\r\n\r\n", RESULT_NO_CALLBACK},
                 {"SSH-2.0-server\r\n\r\n", RESULT_BAD_ARGUMENT},
                 {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", RESULT_BAD_FORMAT},
                 {"HTTP/1.1 200 OK\r\n\r\nRIFF", RESULT_SOCKET_FAILED, RESETS},
                 {"", RESULT_FILE_END}};
    Mixer mixer;
    for (const auto & [answer, result, end] : cases) {
        Server server({answer}, end);
        AudioSound * sound = nullptr;
        EXPECT_EQ(
            AudioSystemCreateSound(mixer.system, server.Url("/").c_str(), AUDIO_STREAM, nullptr, &sound),
            result)
            << answer;
    }
    AudioSound * sound = nullptr;
    const std::string nobody = "http://127.0.0.1:" + std::to_string(TestFreePort()) + "/";
    EXPECT_EQ(AudioSystemCreateSound(mixer.system, nobody.c_str(), AUDIO_STREAM, nullptr, &sound),
              RESULT_CONNECT_FAILED);
}

// Neither the update nor the release of a sound waits for a server that stops sending.
TEST(Servers, SilentServerDoesNotBlock) {
    const std::string head = "HTTP/1.1 200 OK\r\n\r\n";
    for (const std::string & answer : {std::string(), head + Header(1 << 20) + std::string(100000, 'x')}) {
        Server server({answer}, FALLS_SILENT);
        Mixer mixer;
        AudioSound * sound = nullptr;
        ASSERT_EQ(AudioSystemCreateSound(mixer.system, server.Url("/").c_str(),
                                         AUDIO_STREAM | AUDIO_NONBLOCKING, nullptr, &sound),
                  RESULT_OK);
        EXPECT_EQ(AudioSystemPlaySound(mixer.system, AUDIO_ANY_CHANNEL, sound, false, nullptr),
                  RESULT_STILL_OPENING);
        server.mayAnswer = true;
        ASSERT_TRUE(TestUntil([&] { return server.waiting.load(); }));
        if (!answer.empty()) ASSERT_TRUE(TestUntil([&] { return sound->openState == SOUND_READY; }));
        mixer.MixBlocks(3);
        AudioSoundRelease(sound);
    }
}
