// envfireworks.h - a fireworks show around the camera, which runs until it is destroyed. Shells burst into rings and
// balls of particles, and flashes illuminate the land.
#pragma once
#include "engine/gr/model/grdyn.h"
#include "engine/map/environment/envint.h"
#include "engine/sound/sound.h"

class EnvFireworks {
public:
    explicit EnvFireworks(const MapFireworks & params);
    ~EnvFireworks();
    void Update(f32 seconds, const Coord3f & viewDirection);
    void AddModels(TArray<HGrModel> * models) { models->Add(m_model); }

private:
    enum Kind : u32 {  // of particles, each with its own texture
        KIND_FLASH,
        KIND_BALL,
        KIND_SMOKE,
        KIND_UNUSED,
        PARTICLE_KINDS,
    };
    enum Burst : u32 {
        BURST_FLASH,
        BURST_RING,
        BURST_BALL,
        BURST_KINDS,
    };
    struct Particle {
        Coord3f position;
        Coord3f velocity;
        f32 lifetime;
        f32 sizes[2];  // at the start and end of its life
        u32 color;
        f32 fadeIn;  // duration, as fractions of the lifetime
        f32 hold;
        f32 age = 0;
        bool emitsLight = false;  // controls the light source
    };
    struct Shell {
        Burst burst;
        Coord3f target;
        f32 age;
        f32 secondsSinceSmoke;
    };

    void LaunchShells(f32 seconds);
    void UpdateParticles(f32 seconds);
    bool UpdateShell(Shell * shell, f32 seconds);  // returns false once the shell has burst
    void BurstFlash(const Coord3f & centre);
    void BurstRing(const Coord3f & centre);
    void BurstBall(const Coord3f & centre);
    // The particle controls the light source, if no other one does.
    void AddLightParticle(Kind kind, Particle spark);
    u32 PickColor() const;
    void BuildVertices(Kind kind, const Coord3f & right, const Coord3f & up);
    void UpdateLight(const Particle & spark, f32 strength);

    HandleOwner<HGrDynaset> m_dynasets[PARTICLE_KINDS];
    TArray<Particle> m_particles[PARTICLE_KINDS];
    TArray<Shell> m_shells;
    f32 m_launchDelays[BURST_KINDS] = {};  // seconds until the next launch
    HandleOwner<HGrLight> m_light;
    bool m_hasLightParticle = false;
    ModelOwner m_model;
    HSound m_sound = nullptr;
    const u32 m_paletteIndex;
};
