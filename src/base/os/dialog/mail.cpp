#include "base/os/dialog/mail.h"
#include "base/rtl/array.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "host/system/socket.h"
#include "host/system/thread.h"
#include <atomic>

static constexpr u32 STANDARD_PORT = 25;
static constexpr u32 MAX_ADDRESSES = 16;
static constexpr u32 REPLY_BYTES = 1460;

// Shared by the sending thread and the caller of MailStart. The last one that releases it frees it.
struct MailSend {
    std::atomic<u32> references{2};
    std::atomic<MailState> state{MAIL_SENDING};
    std::atomic<bool> isStopped{false};
    char host[128] = {};
    u32 port = STANDARD_PORT;
    TArray<char> commands;  // SMTP commands before the message, each with its line break
    TArray<char> message;   // including the line that ends it

    HostPoller * poller = nullptr;
    HostSocket socket = HostSocket::NONE;
    char reply[REPLY_BYTES];
    u32 replyBytes = 0;
};

static void MailRelease(MailSend * send) {
    if (--send->references) return;
    if (send->poller) HostPollerDestroy(send->poller);
    delete send;
}

// --- building the message ---

static void Add(TArray<char> * text, const char * part) { text->AddArray(part, StrLenA(part)); }

// Replaces line breaks by spaces, since a second line would be another header or command.
static void AddWithoutLineBreaks(TArray<char> * text, const char * part) {
    for (; *part; ++part) text->Add(*part == '\r' || *part == '\n' ? ' ' : *part);
}

static void AddLine(TArray<char> * text, const char * start, const char * value, const char * end) {
    Add(text, start);
    AddWithoutLineBreaks(text, value);
    Add(text, end);
    Add(text, "\r\n");
}

// Ends all lines with CR LF, and doubles a dot at the start of a line, as SMTP requires.
static void AddBody(TArray<char> * text, const char * body) {
    while (*body) {
        u32 length = 0;
        while (body[length] && body[length] != '\r' && body[length] != '\n') ++length;
        if (*body == '.') text->Add('.');
        text->AddArray(body, length);
        Add(text, "\r\n");
        body += length;
        if (*body) body += body[0] == '\r' && body[1] == '\n' ? 2 : 1;
    }
    Add(text, ".\r\n");
}

static void AddRecipients(TArray<char> * commands, const char * recipients) {
    while (*recipients) {
        char address[256];
        while (*recipients == ' ' || *recipients == ';') ++recipients;
        u32 length = 0;
        while (recipients[length] && recipients[length] != ';') ++length;
        StrCopyA(address, recipients, std::min<u32>(length + 1, sizeof(address)));
        if (length) AddLine(commands, "rcpt to:<", address, ">");
        recipients += length;
    }
}

// --- SMTP session ---

static bool WaitForSocket(MailSend * send, u32 flags) {  // false: MailStop was called
    HostPollEvent event;
    HostPollerChange(send->poller, send->socket, 1, flags);
    while (!send->isStopped)
        if (HostPollerWait(send->poller, &event, 1)) return !send->isStopped;
    return false;
}

static bool Send(MailSend * send, const char * text, u32 bytes) {
    while (bytes) {
        const i32 sent = HostSocketSend(send->socket, text, bytes);
        if (sent < 0) return false;
        text += sent;
        bytes -= static_cast<u32>(sent);
        if (bytes && !WaitForSocket(send, HOST_POLL_WRITE)) return false;
    }
    return true;
}

static bool ReadReplyLine(MailSend * send, char * line) {  // returns the first four characters
    for (;;) {
        const char * const end = StrChrA(send->reply, '\n', send->replyBytes);
        if (end) {
            const u32 length = static_cast<u32>(end - send->reply) + 1;
            StrCopyA(line, send->reply, std::min(length, 5u));
            send->replyBytes -= length;
            MemMove(send->reply, send->reply + length, send->replyBytes);
            return true;
        }
        if (send->replyBytes == REPLY_BYTES) return false;  // too long for a reply
        if (!WaitForSocket(send, HOST_POLL_READ)) return false;
        const i32 bytes =
            HostSocketReceive(send->socket, send->reply + send->replyBytes, REPLY_BYTES - send->replyBytes);
        if (bytes <= 0) return false;
        send->replyBytes += static_cast<u32>(bytes);
    }
}

// Waits for a reply that begins with the expected digit. Only the last line of a reply counts; the others have a
// hyphen after the code. Other replies are ignored, except errors.
static bool ExpectReply(MailSend * send, char expected) {
    char line[5];
    while (ReadReplyLine(send, line)) {
        const bool isLast = StrLenA(line) == 4 && line[3] != '-';
        if (isLast && line[0] == expected) return true;
        if (isLast && (line[0] == '4' || line[0] == '5')) return false;
    }
    return false;
}

static bool SendCommands(MailSend * send) {
    const char * const end = send->commands.end();
    for (const char * line = send->commands.begin(); line != end;) {
        const char * const next = StrChrA(line, '\n', static_cast<u32>(end - line)) + 1;
        if (!ExpectReply(send, '2') || !Send(send, line, static_cast<u32>(next - line))) return false;
        line = next;
    }
    return true;
}

static bool SendMessage(MailSend * send) {
    static constexpr char OTHER_PORT_START = 8;
    static constexpr char QUIT[] = "quit\r\n";
    if (send->port != STANDARD_PORT && !Send(send, &OTHER_PORT_START, 1)) return false;
    const bool isAccepted = SendCommands(send) && ExpectReply(send, '3') &&
                            Send(send, send->message.Data(), send->message.Count()) && ExpectReply(send, '2');
    if (isAccepted) Send(send, QUIT, sizeof(QUIT) - 1);
    return isAccepted;
}

static bool Connect(MailSend * send, u32 address) {
    const u16 port = static_cast<u16>((send->port << 8) | (send->port >> 8));
    HostSocketAddr peer;
    send->socket = HostSocketOpen(0, 0);
    if (send->socket == HostSocket::NONE) return false;
    const bool isConnecting =
        HostSocketConnect(send->socket, {address, port}) || HostError() == HOST_SOCKET_WOULD_BLOCK;
    if (isConnecting && HostPollerAdd(send->poller, send->socket, 1, HOST_POLL_WRITE) &&
        WaitForSocket(send, HOST_POLL_WRITE) && !HostSocketTakeError(send->socket) &&
        HostSocketGetPeer(send->socket, &peer))
        return true;
    HostSocketClose(send->socket);
    return false;
}

static u32 MailMain(void * param) {
    MailSend * const send = static_cast<MailSend *>(param);
    u32 addresses[MAX_ADDRESSES];
    const u32 count = HostLookupName(send->host, addresses, MAX_ADDRESSES);
    bool isAccepted = false;
    for (u32 i = 0; i < count && !send->isStopped; ++i) {
        if (!Connect(send, addresses[i])) continue;
        isAccepted = SendMessage(send);
        HostSocketClose(send->socket);
        break;
    }
    send->state = isAccepted ? MAIL_ACCEPTED : MAIL_FAILED;
    MailRelease(send);
    return 0;
}

// --- public functions ---

MailSend * MailStart(const MailText & text) {
    MailSend * const send = new MailSend;
    const char * const colon = StrChrA(text.relay, ':');
    const u32 hostBytes = colon ? static_cast<u32>(colon - text.relay) + 1 : sizeof(send->host);
    StrCopyA(send->host, text.relay, std::min<u32>(hostBytes, sizeof(send->host)));
    if (colon) send->port = StrToUnsignedA(colon + 1, nullptr, 0) & 0xFFFF;

    AddLine(&send->commands, "helo ", text.domain, "");
    AddLine(&send->commands, "mail from:<", text.sender, ">");
    AddRecipients(&send->commands, text.recipients);
    Add(&send->commands, "data\r\n");

    Add(&send->message, "From: ");
    AddWithoutLineBreaks(&send->message, text.sender);
    AddLine(&send->message, " <", text.sender, ">");
    AddLine(&send->message, "To: ", text.recipients, "");
    AddLine(&send->message, "Subject: ", text.subject, "");
    Add(&send->message, "Content-Type: text/plain; charset=\"utf-8\"\r\n\r\n");
    AddBody(&send->message, text.body);

    send->poller = HostPollerCreate();
    HostThread * const thread = send->poller ? HostThreadCreate(MailMain, send, "Mail") : nullptr;
    if (thread) {
        HostThreadClose(thread);
    } else {
        send->state = MAIL_FAILED;
        MailRelease(send);
    }
    return send;
}

MailState MailPoll(const MailSend * send) { return send->state; }

void MailStop(MailSend * send) {
    send->isStopped = true;
    if (send->poller) HostPollerWake(send->poller);
    MailRelease(send);
}
