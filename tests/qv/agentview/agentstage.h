// agentstage.h - views of agents on hills of the test's own, with agents that do what the test says.
#pragma once
#include "engine/agent/agent.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/item/itcli.h"
#include "qv/mission/mscli.h"
#include "testlib/contentstage.h"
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
    f32 hills = 0;  // how high they are
    f32 water = 1e6f;
    u32 surface = 24;  // sand
    bool isTown = false;
    u32 mapType = 0;
    PlayerId player = {};
};
extern FakeWorld g_world;

class AgentViewTest : public ContentTest {
protected:
    explicit AgentViewTest(const Coord2u & dims) : ContentTest(dims) {}

    void SetUp() override;
    void TearDown() override;

    // Somebody of a class that stands there; class 1 and 2 are people, 3 a wolf.
    void Add(u32 agent, u32 charClass, const Coord2f & at, const Coord2f & facing = {0, 1}, u32 player = 0);
    void Step(f32 seconds = 1.0f / 30);  // the world, the views, a picture that nobody sees
    void Run(f32 seconds);
    u32 LongShadows() const;  // that have the shape of a body, and not of a disc
    u32 Darkness() const;     // of the darkest shadow, 0 to 255
    // Into build/pictures/NAME.png.
    void See(const char * name, const Coord3f & eye, const Coord3f & target, u32 frames = 20);

private:
    u32 m_handles = 0;
};

class LateFile {  // on its way into the archive until it comes
public:
    explicit LateFile(u32 file);
    void Come() const;

private:
    u32 m_file;
    std::vector<u8> m_content;
};

// What was heard: the files of sounds, in their order.
extern std::vector<u32> g_heard;
extern i32 g_music;  // its mode
