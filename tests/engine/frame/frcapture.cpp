// A playback saves its rendered frames if there is a folder "Capture".
#include "engine/event/evtplayback.h"
#include "engine/event/evtrecord.h"
#include "engine/frame/frame.h"
#include "engine/gr/core/grdev.h"
#include "testlib/manualpump.h"
#include "testlib/screen.h"
#include <filesystem>

// A prepared event stream plays a short run of the frame system, in which one frame fills the
// screen with red. The stream holds creation, the window size and three pairs of time and tick;
// after it, the quit handler sets the flag that ends the test's wait. The test then reads back the
// bitmap of the third frame.
static constexpr u32 FRAMES = 3, TIME_MS = 20, RED = 0xFFFF0000;

class TestPlayback : public EventPlaybackSource {
public:
    TestPlayback() {
        Add(EVENT_CREATE, EventCreate{1, 5000, 0});
        Add(EVENT_WINDOW_SIZE, Coord2u{640, 480});
        for (u32 i = 0; i < FRAMES; ++i) {
            Add(EVENT_TIME, TIME_MS);
            Add(EVENT_TICK, TIME_MS);
        }
    }
    void Attach(EventContext * context) override {
        EventPostStream(context, m_recorder.Entries().Data(), m_recorder.Entries().Count());
        EventSetUnpaced(context);
    }
    // Attach has already posted the whole stream, so nothing is added here; the answer turns false
    // once no bytes are waiting.
    bool Feed(u32 waitingBytes) override { return waitingBytes != 0; }

private:
    template <class T>
    void Add(u32 id, const T & data) {
        m_recorder.Append({.id = id, .bytes = sizeof(data), .isExternal = true, .data = &data});
    }
    EventRecorder m_recorder;
};

static void RedProc(const FrameMsg & msg) {
    if (!msg.Is<FrameMsgDraw>()) return;
    const auto & draw = msg.Data<FrameMsgDraw>();
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        FrameContentAddColor(msg.frame, draw.clientRect, RED, FRAME_LAYER_BACKGROUND);
}

static bool s_hasEnded;

static void OnCreate(const EventHdr *, const void *) {
    const HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    FrameInit(device);
    HandleClose(device);
    FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 0, RedProc);
    EventSetHandler(EVENT_QUIT, [](const EventHdr *, const void *) {
        FrameShutdown();
        s_hasEnded = true;
    });
}

TEST(FrameCapture, PlaybackSavesEachRenderedFrame) {
    const TestFolder folder;
    const auto previous = std::filesystem::current_path();
    std::filesystem::create_directory(folder.File("Capture"));
    // The capture folder is found through the working directory, so this has to change before the
    // playback starts, and it is restored at the end.
    std::filesystem::current_path(folder.Path());
    TestUseOffscreenDriver();
    BlockWorkers();
    ASSERT_TRUE(EventContextCreate({.kind = EVENT_CONTEXT_INTERACTIVE | EVENT_CONTEXT_PLAYBACK,
                                    .createHandler = OnCreate,
                                    .source = new TestPlayback}));
    EXPECT_TRUE(TestUntil([] {
        PumpEvents();
        return s_hasEnded;
    }));
    const std::vector<u8> bmp = TestReadFile(folder.File("Capture/00000002.bmp"));
    ASSERT_GT(bmp.size(), 640u * 480 * 3);
    // Counting back from the end avoids the header. Rows of 640 * 3 bytes need no padding, so 240
    // rows back plus 320 pixels is the middle of the picture. The bytes are blue, green, red.
    const u8 * pixel = &bmp[bmp.size() - 640 * 240 * 3 + 320 * 3];
    EXPECT_EQ(pixel[2], 255);
    EXPECT_EQ(pixel[1], 0);
    // Names count from zero, so three frames end at 00000002.
    EXPECT_FALSE(std::filesystem::exists(folder.File("Capture/00000003.bmp")));
    std::filesystem::current_path(previous);
}
