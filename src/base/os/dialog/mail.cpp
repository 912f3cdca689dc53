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
static constexpr u32 REPLY_START_CHARS = 5;  // code, '-' or blank, terminator
static constexpr u32 SOCKET_KEY = 1;         // in events of the poller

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

static void MailRelease(MailSend * mail) {
    if (--mail->references) return;
    if (mail->poller) HostPollerDestroy(mail->poller);
    delete mail;
}

// --- building the message ---

static void AddText(TArray<char> * text, const char * part) { text->AddArray(part, StrLenA(part)); }

// Replaces line breaks by spaces, since a second line would be another header or command.
static void AddWithoutLineBreaks(TArray<char> * text, const char * part) {
    for (; *part; ++part) text->Add(*part == '\r' || *part == '\n' ? ' ' : *part);
}

static void AddLine(TArray<char> * text, const char * prefix, const char * value, const char * suffix) {
    AddText(text, prefix);
    AddWithoutLineBreaks(text, value);
    AddText(text, suffix);
    AddText(text, "\r\n");
}

// Ends all lines with CR LF, and doubles a dot at the start of a line, as SMTP requires.
static void AddBody(TArray<char> * text, const char * body) {
    while (*body) {
        u32 length = 0;
        while (body[length] && body[length] != '\r' && body[length] != '\n') ++length;
        if (*body == '.') text->Add('.');  // a line with a single dot would end the message
        text->AddArray(body, length);
        AddText(text, "\r\n");
        body += length;
        if (*body) body += body[0] == '\r' && body[1] == '\n' ? 2 : 1;
    }
    AddText(text, ".\r\n");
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

static bool WaitForSocket(MailSend * mail, u32 flags) {  // false: MailStop was called
    constexpr u32 MAX_EVENTS = 1;
    HostPollEvent event;
    HostPollerChange(mail->poller, mail->socket, SOCKET_KEY, flags);
    while (!mail->isStopped)
        if (HostPollerWait(mail->poller, &event, MAX_EVENTS)) return !mail->isStopped;
    return false;
}

static bool SendText(MailSend * mail, const char * text, u32 bytes) {
    while (bytes) {
        const i32 sent = HostSocketSend(mail->socket, text, bytes);
        if (sent < 0) return false;
        text += sent;
        bytes -= static_cast<u32>(sent);
        if (bytes && !WaitForSocket(mail, HOST_POLL_WRITE)) return false;
    }
    return true;
}

static bool ReadReplyLine(MailSend * mail, char * lineStart) {  // returns the first four characters
    for (;;) {
        const char * const end = StrChrA(mail->reply, '\n', mail->replyBytes);
        if (end) {
            const u32 length = static_cast<u32>(end - mail->reply) + 1;
            StrCopyA(lineStart, mail->reply, std::min(length, REPLY_START_CHARS));
            mail->replyBytes -= length;
            MemMove(mail->reply, mail->reply + length, mail->replyBytes);
            return true;
        }
        if (mail->replyBytes == REPLY_BYTES) return false;  // too long for a reply
        if (!WaitForSocket(mail, HOST_POLL_READ)) return false;
        const i32 bytes =
            HostSocketReceive(mail->socket, mail->reply + mail->replyBytes, REPLY_BYTES - mail->replyBytes);
        if (bytes <= 0) return false;
        mail->replyBytes += static_cast<u32>(bytes);
    }
}

// Waits for a reply that begins with the expected digit. Only the last line of a reply counts; the others have a
// hyphen after the code. Other replies are ignored, except errors.
static bool ExpectReply(MailSend * mail, char expectedDigit) {
    char lineStart[REPLY_START_CHARS];
    while (ReadReplyLine(mail, lineStart)) {
        // A '-' after the code means that more lines follow.
        const bool isLast = StrLenA(lineStart) == 4 && lineStart[3] != '-';
        if (isLast && lineStart[0] == expectedDigit) return true;
        if (isLast && (lineStart[0] == '4' || lineStart[0] == '5')) return false;
    }
    return false;
}

static bool SendCommands(MailSend * mail) {
    const char * const end = mail->commands.end();
    for (const char * line = mail->commands.begin(); line != end;) {
        const char * const next = StrChrA(line, '\n', static_cast<u32>(end - line)) + 1;
        if (!ExpectReply(mail, '2') || !SendText(mail, line, static_cast<u32>(next - line))) return false;
        line = next;
    }
    return true;
}

static bool SendMessage(MailSend * mail) {
    // On other ports, the server expects this byte before the first command.
    static constexpr char OTHER_PORT_FIRST_BYTE = 8;
    static constexpr char QUIT[] = "quit\r\n";
    if (mail->port != STANDARD_PORT && !SendText(mail, &OTHER_PORT_FIRST_BYTE, 1)) return false;
    // Replies with 2 report success, those with 3 request the message.
    const bool isAccepted = SendCommands(mail) && ExpectReply(mail, '3') &&
                            SendText(mail, mail->message.Data(), mail->message.Count()) &&
                            ExpectReply(mail, '2');
    if (isAccepted) SendText(mail, QUIT, sizeof(QUIT) - 1);
    return isAccepted;
}

static bool ConnectToServer(MailSend * mail, u32 address) {
    const u16 networkPort = static_cast<u16>((mail->port << 8) | (mail->port >> 8));
    HostSocketAddr peer;
    mail->socket = HostSocketOpen();
    if (mail->socket == HostSocket::NONE) return false;
    const bool isConnecting =
        HostSocketConnect(mail->socket, {address, networkPort}) || HostError() == HOST_SOCKET_WOULD_BLOCK;
    if (isConnecting && HostPollerAdd(mail->poller, mail->socket, SOCKET_KEY, HOST_POLL_WRITE) &&
        WaitForSocket(mail, HOST_POLL_WRITE) && !HostSocketTakeError(mail->socket) &&
        HostSocketGetPeer(mail->socket, &peer))
        return true;
    HostSocketClose(mail->socket);
    return false;
}

static u32 MailMain(void * param) {
    MailSend * const mail = static_cast<MailSend *>(param);
    u32 addresses[MAX_ADDRESSES];
    const u32 count = HostLookupName(mail->host, addresses, MAX_ADDRESSES);
    bool isAccepted = false;
    for (u32 i = 0; i < count && !mail->isStopped; ++i) {
        if (!ConnectToServer(mail, addresses[i])) continue;
        isAccepted = SendMessage(mail);
        HostSocketClose(mail->socket);
        break;
    }
    mail->state = isAccepted ? MAIL_ACCEPTED : MAIL_FAILED;
    MailRelease(mail);
    return 0;
}

// --- public functions ---

MailSend * MailStart(const MailText & text) {
    MailSend * const mail = new MailSend;
    const char * const colon = StrChrA(text.relay, ':');
    const u32 hostBytes = colon ? static_cast<u32>(colon - text.relay) + 1 : sizeof(mail->host);
    StrCopyA(mail->host, text.relay, std::min<u32>(hostBytes, sizeof(mail->host)));
    if (colon) mail->port = StrToUnsignedA(colon + 1, nullptr, STR_BASE_FROM_PREFIX) & 0xFFFF;

    AddLine(&mail->commands, "helo ", text.domain, "");
    AddLine(&mail->commands, "mail from:<", text.sender, ">");
    AddRecipients(&mail->commands, text.recipients);
    AddText(&mail->commands, "data\r\n");

    AddText(&mail->message, "From: ");
    AddWithoutLineBreaks(&mail->message, text.sender);
    AddLine(&mail->message, " <", text.sender, ">");
    AddLine(&mail->message, "To: ", text.recipients, "");
    AddLine(&mail->message, "Subject: ", text.subject, "");
    AddText(&mail->message, "Content-Type: text/plain; charset=\"utf-8\"\r\n\r\n");
    AddBody(&mail->message, text.body);

    mail->poller = HostPollerCreate();
    HostThread * const thread = mail->poller ? HostThreadCreate(MailMain, mail, "Mail") : nullptr;
    if (thread) {
        HostThreadClose(thread);
    } else {
        mail->state = MAIL_FAILED;
        MailRelease(mail);
    }
    return mail;
}

MailState MailPoll(const MailSend * mail) { return mail->state; }

void MailStop(MailSend * mail) {
    mail->isStopped = true;
    if (mail->poller) HostPollerWake(mail->poller);
    MailRelease(mail);
}
