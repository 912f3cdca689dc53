// agentviewtest.h - a fixture for agent views, with fake agents and terrain that the test controls.
#pragma once
#include "engine/agent/agent.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/item/itcli.h"
#include "qv/mission/mscli.h"
#include "testlib/contenttest.h"
#include <map>

struct FakeAgent {
    MapPos pos;
    Coord2f velocity = {};
    Coord2f facing = {0, 1};
};
struct FakeWorld {
    std::map<u32, FakeAgent> agents;
    std::map<u32, CharClass> classes;
    std::map<u32, ItemData> items;
    f32 hillHeight = 0;
    f32 waterZ = 1e6f;
    f32 wallDistance = 1e6f;  // from the camera
    u32 surface = 24;         // sand
    bool isOutpost = false;
    u32 mapType = 0;
    PlayerId player = {};
};
extern FakeWorld g_world;

class AgentViewTest : public ContentTest {
protected:
    explicit AgentViewTest(const Coord2u & dims) : ContentTest(dims) {}

    void SetUp() override;
    void TearDown() override;

    // Adds a character. Class 1 is a man, 2 a woman, 3 a wolf.
    void AddCharacter(u32 agent, u32 charClass, const Coord2f & at, const Coord2f & facing = {0, 1},
                      u32 player = 0);
    void RunFrame(f32 seconds = 1.0f / 30);  // simulates and draws one frame
    void RunSeconds(f32 seconds);
    u32 CountSilhouetteShadows() const;  // shadows with the shape of the body, not blobs
    u32 GetDarkestShadow() const;        // 0 to 255
    // Writes build/pictures/NAME.png.
    void SaveScreenshot(const char * name, const Coord3f & eye, const Coord3f & target, u32 frames = 20);

private:
    u32 m_handles = 0;
};

class DelayedFile {  // a file that is missing from the archive until Arrive is called
public:
    explicit DelayedFile(u32 file);
    void Arrive() const;

private:
    u32 m_file;
    std::vector<u8> m_content;
};

// File ids of the sounds, in the order in which they were played.
extern std::vector<u32> g_playedSounds;
extern i32 g_musicMode;
