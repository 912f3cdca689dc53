/*
 * Sends mail to a small server on the loopback interface and checks both the outcome and what went
 * over the wire. Relay runs the server on its own thread and plays back a fixed list of replies,
 * while Send and Await drive the client by polling until it is done. What Relay records may be
 * read only after Join, as its thread writes without a lock.
 */
#include "base/os/dialog/mail.h"
#include "base/os/dialog/crashsend.h"
#include "base/rtl/product.h"
#include "host/system/thread.h"
#include "testlib/test.h"
#include <arpa/inet.h>
#include <cstdlib>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

// A mail server that sends the given replies, and records what it receives.
class Relay {
public:
    explicit Relay(std::vector<std::string> replies) : m_replies(std::move(replies)) {
        sockaddr_in addr = {};
        socklen_t bytes = sizeof(addr);
        addr.sin_family = AF_INET;
        // The port stays 0, so the system picks a free one, which getsockname then reports.
        addr.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        m_listener = socket(AF_INET, SOCK_STREAM, 0);
        bind(m_listener, reinterpret_cast<sockaddr *>(&addr), bytes);
        getsockname(m_listener, reinterpret_cast<sockaddr *>(&addr), &bytes);
        listen(m_listener, 1);
        name = "127.0.0.1:" + std::to_string(ntohs(addr.sin_port));
        // Started last, since Run uses the listener and the replies. The socket already listens,
        // so a client may connect before the thread calls accept.
        m_thread = std::thread([this] { Run(); });
    }
    ~Relay() {
        Join();
        close(m_listener);
    }
    // May be called twice, by a test and by the destructor; joinable skips the second join.
    void Join() {
        shutdown(m_listener, SHUT_RDWR);  // otherwise it would wait for a sender that never connected
        if (m_thread.joinable()) m_thread.join();
    }
    std::string name;
    std::vector<std::string> lines;    // the commands
    std::vector<std::string> message;  // decoded: the text before sending

private:
    static bool ReadLine(FILE * peer, std::string * line) {
        char * text = nullptr;
        usize size = 0;
        const bool isRead = getline(&text, &size, peer) > 0;
        if (isRead) *line = text;
        free(text);
        EXPECT_TRUE(!isRead || line->ends_with("\r\n")) << *line;
        if (isRead) line->resize(line->size() - 2);
        return isRead;
    }
    void Run() {
        const int fd = accept(m_listener, nullptr, nullptr);
        if (fd < 0) return;
        FILE * const peer = fdopen(fd, "r");
        std::string line;
        // The server speaks first: it sends a reply, then reads what the client answers. When the
        // replies run out, it closes the connection.
        for (const std::string & reply : m_replies) {
            if (send(fd, reply.data(), reply.size(), MSG_NOSIGNAL) < 0) break;
            // After 354 the message follows, up to a line with a lone dot. The sender doubles a
            // dot at the start of a line, so one is removed: "...two" is recorded as "..two".
            if (reply.starts_with("354"))
                while (ReadLine(peer, &line) && line != ".")
                    message.push_back(line[0] == '.' ? line.substr(1) : line);
            else if (ReadLine(peer, &line))
                lines.push_back(line);
        }
        fclose(peer);
    }

    int m_listener;
    std::thread m_thread;
    std::vector<std::string> m_replies;
};

static MailState Await(MailSend * send) {
    while (MailPoll(send) == MAIL_SENDING) HostSleep(1);
    const MailState state = MailPoll(send);
    MailStop(send);
    return state;
}

static MailState Send(Relay * relay, const char * subject, const char * body) {
    return Await(MailStart({relay->name.c_str(), "client.invalid", "game@client.invalid",
                            "a@x.invalid; b@x.invalid", subject, body}));
}

TEST(Mail, DeliversTextWithoutInjection) {
    // A hyphen after the code marks a reply that goes on. Its lines must count as one reply, or
    // the client would run ahead of the server. The line breaks in the subject must become spaces,
    // so that they add no header, and the lone dot in the body must not end the message.
    Relay relay({"220-relay.invalid\r\n220 ready\r\n", "250 a\r\n", "250 b\r\n", "250-c\r\n250 c\r\n",
                 "250 d\r\n", "354 go on\r\n", "250 taken\r\n"});
    EXPECT_EQ(Send(&relay, "fault\r\nBcc: all@x.invalid", "one\r\n.\r\nquit\r\n..two\nthree\r\n\r\n.end"),
              MAIL_ACCEPTED);
    relay.Join();
    EXPECT_EQ(relay.lines,
              (std::vector<std::string>{"\bhelo client.invalid", "mail from:<game@client.invalid>",
                                        "rcpt to:<a@x.invalid>", "rcpt to:<b@x.invalid>", "data", "quit"}));
    EXPECT_EQ(relay.message,
              (std::vector<std::string>{"From: game@client.invalid <game@client.invalid>",
                                        "To: a@x.invalid; b@x.invalid", "Subject: fault  Bcc: all@x.invalid",
                                        "Content-Type: text/plain; charset=\"utf-8\"", "", "one", ".", "quit",
                                        "..two", "three", "", ".end"}));
}

TEST(Mail, FailsIfServerRefusesAnyStep) {
    const std::vector<std::string> goodReplies = {"220 a\r\n", "250 a\r\n", "250 a\r\n", "250 a\r\n",
                                                  "250 a\r\n", "354 a\r\n", "250 a\r\n"};
    for (usize step = 0; step < goodReplies.size(); ++step) {
        // The first replies, as many as step says, are good. An odd step then gets a refusal; at
        // an even one the connection closes. At step 6 just the confirmation of the message is
        // absent, which must still count as a failure.
        std::vector<std::string> replies(goodReplies.begin(), goodReplies.begin() + static_cast<iptr>(step));
        if (step % 2) replies.push_back("554 no\r\n");  // otherwise the server closes the connection
        Relay relay(replies);
        EXPECT_EQ(Send(&relay, "subject", "body"), MAIL_FAILED) << step;
    }
    const std::string nobody = "127.0.0.1:" + std::to_string(TestFreePort());
    EXPECT_EQ(Await(MailStart({nobody.c_str(), "a", "b", "c", "d", "e"})), MAIL_FAILED);
}

// The publisher sorts reports by subject, and replies to the address at their end.
TEST(Mail, CrashReportHasLocationAndPlayerNotes) {
    using Lines = std::vector<std::string>;
    const auto arrives = [](const char * notes, const char * replyAddress) {
        Relay relay({"220 a\r\n", "250 a\r\n", "250 a\r\n", "250 a\r\n", "354 a\r\n", "250 a\r\n"});
        EXPECT_EQ(
            Await(CrashMailStart({relay.name.c_str(), "client.invalid", "game@x.invalid", "maker@x.invalid"},
                                 {"Assertion", "src/base/heap.cpp", 12}, "100 %s", notes, replyAddress)),
            MAIL_ACCEPTED);
        relay.Join();
        std::erase_if(relay.message, [](const std::string & line) {
            return line.empty() || line.starts_with("From:") || line.starts_with("Content-Type:");
        });
        return relay.message;
    };
    // The path is cut to its file name in the subject, "%s" arrives unformatted, and without a
    // reply address the sender's own stands at the end.
    EXPECT_EQ(arrives("", ""), (Lines{"To: maker@x.invalid", "Subject: Error:Assertion Qv.exe (heap.cpp:12)",
                                      "100 %s", "*--> Email from <--*", "game@x.invalid"}));
    EXPECT_EQ(arrives("I fell\nand \u00E4", "me@x.invalid"),
              (Lines{"To: maker@x.invalid", "Subject: Error:Assertion Qv.exe (heap.cpp:12) (notes)", "100 %s",
                     "*--> Email from <--*", "me@x.invalid", "User notes:", "I fell", "and \u00E4"}));
}

TEST(Mail, StopReturnsImmediately) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);  // accepts the connection, but never replies
    sockaddr_in addr = {};
    socklen_t bytes = sizeof(addr);
    // Listening on an unbound socket makes the system choose a port, so this comes before
    // getsockname.
    listen(listener, 1);
    getsockname(listener, reinterpret_cast<sockaddr *>(&addr), &bytes);
    const std::string name = "127.0.0.1:" + std::to_string(ntohs(addr.sin_port));
    MailSend * const send = MailStart({name.c_str(), "a", "b", "c", "d", "e"});
    EXPECT_EQ(MailPoll(send), MAIL_SENDING);
    // No greeting ever arrives, and MailStop must not wait for one. The listener is closed
    // afterwards, since closing it first could make the sending fail by itself.
    MailStop(send);
    close(listener);
}
