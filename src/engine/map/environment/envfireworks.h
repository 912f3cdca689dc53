// envfireworks.h - a show of fireworks around the camera: rockets that burst into rings and balls of sparks, flashes
// that light up the land. It runs by itself until it is destroyed.
#pragma once
#include "engine/gr/model/grdyn.h"
#include "engine/map/environment/envint.h"
#include "engine/sound/sound.h"

class EnvFireworks {
public:
    explicit EnvFireworks(const MapFireworks & show);
    ~EnvFireworks();
    void Update(f32 seconds, const Coord3f & view);
    void Render(TArray<HGrModel> * models) { models->Add(m_model); }

private:
    enum Kind : u32 {  // each has a texture of its own
        KIND_FLASH,
        KIND_BALL,
        KIND_SMOKE,
        KIND_UNUSED,
        KINDS,
    };
    enum Burst : u32 {
        BURST_FLASH,
        BURST_RING,
        BURST_BALL,
        BURSTS,
    };
    struct Spark {
        Coord3f position;
        Coord3f velocity;
        f32 life;
        f32 sizes[2];  // at its birth and at its end
        u32 color;
        f32 fadeIn;  // shares of its life
        f32 hold;
        f32 age = 0;
        bool isLight = false;  // the land is lit by it
    };
    struct Shell {
        Burst burst;
        Coord3f target;
        f32 age;
        f32 sinceSmoke;
    };

    void Launch(f32 seconds);
    void MoveSparks(f32 seconds);
    bool MoveShell(Shell * shell, f32 seconds);  // false: it has burst
    void BurstFlash(const Coord3f & at);
    void BurstRing(const Coord3f & at);
    void BurstBall(const Coord3f & at);
    void AddLight(Kind kind, Spark spark);  // unseen, in the middle of a burst
    u32 PickColor() const;
    void Draw(Kind kind, const Coord3f & right, const Coord3f & up);
    void ShineFrom(const Spark & spark, f32 strength);

    HandleOwner<HGrDynaset> m_sets[KINDS];
    TArray<Spark> m_sparks[KINDS];
    TArray<Shell> m_shells;
    f32 m_waits[BURSTS] = {};  // seconds until the next one
    HandleOwner<HGrLight> m_light;
    bool m_isLit = false;
    ModelOwner m_model;
    HSound m_sound = nullptr;
    const u32 m_palette;
};
