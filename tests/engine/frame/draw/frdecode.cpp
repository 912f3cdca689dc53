// A frame receives only its latest request for each parameter, and nothing after its destruction.
#include "engine/frame/frameint.h"
#include "testlib/texts.h"

// Decoded texts that reach either of two frames are appended to one shared string, which therefore
// shows what arrived and in which order. The test first replaces, cancels or orphans requests,
// then compares that string.
static std::string s_received;

static void LogProc(const FrameMsg & msg) {
    if (msg.id != FrameMsgDecodedText::ID) return;
    const auto & text = msg.Data<FrameMsgDecodedText>();
    s_received += std::to_string(text.param) + ' ' + TestTexts::ToUtf8(text.text) + '|';
}

TEST(FrameDecode, SendsOnlyLatestRequestPerParam) {
    constexpr TextId ONE{20}, TWO{21}, THREE{22};
    TestTexts texts("20\tone\n21\ttwo\n22\tthree");
    FrameMakeRoot();
    const FrameId frame = FrameCreate(FRAME_ROOT, 0, 0, LogProc),
                  other = FrameCreate(FRAME_ROOT, 0, 0, LogProc);
    FrameDecodeText(frame, TextEncode(ONE), 5);
    FrameDecodeText(frame, TextEncode(TWO), 5);
    FrameDecodeText(frame, TextEncode(THREE), 6);
    FrameDecodeText(frame, TextEncode(ONE), 7);
    FrameCancelDecode(frame, 7);
    FrameDecodeText(other, TextEncode(ONE), 8);
    FrameDestroy(other);
    EXPECT_EQ(s_received, "");
    // By the time this read returns, the queued requests have been answered: parameter 5 got "two"
    // instead of "one", and 7 and 8 are absent because of the cancel and the destroyed frame.
    EXPECT_EQ(texts.Read(TextEncode(THREE)), "three");
    EXPECT_EQ(s_received, "5 two|6 three|");
    FrameDecodeText(frame, TextEncode(ONE), 5);  // available immediately now
    EXPECT_EQ(s_received, "5 two|6 three|5 one|");
    FrameDestroy(FrameRoot());
    FrameRecycleIds();
}
