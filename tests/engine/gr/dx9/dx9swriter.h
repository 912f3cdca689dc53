// dx9swriter.h - makes the "DX9S" block of a material file out of plain lists.
#pragma once
#include "engine/gr/dx9/dx9binary.h"
#include <functional>
#include <map>
#include <string>

using TestStates = std::map<u32, u32>;  // values by state

struct TestProgram {
    std::vector<u32>                         tokens;
    std::vector<std::pair<std::string, u32>> constants;  // name; register count << 16 | first register
};
struct TestSampler {
    u32        layer;
    TestStates states;
};
struct TestPass {
    TestStates       states;
    std::vector<u32> samplers;
    u32              pixelProgram = 0;
    u32              vertexProgram = DX_NO_PROGRAM;
    std::vector<u32> coords;
    std::vector<u32> transforms;  // one a coordinate word
    u32              features = 0;
    u32              flags = 0;
};
struct TestTechnique {
    std::string           name;
    u32                   pixelVersion = 0x200;
    u32                   vertexVersion = 0x101;
    std::vector<TestPass> passes;
};

class Dx9sWriter {
public:
    std::vector<u8> Write(const std::vector<TestSampler> &   samplers,
                          const std::vector<TestProgram> &   programs,
                          const std::vector<TestTechnique> & techniques) {
        m_words.assign(8, 0);
        std::vector<u32> places;
        for (const TestSampler & sampler : samplers)
            places.push_back(Add({sampler.layer, Size(sampler.states),
                                  Later([=, this] { return Block(sampler.states, 1); })}));
        Table(2, places);
        places.clear();
        for (const TestProgram & program : programs) places.push_back(Program(program));
        Table(4, places);
        places.clear();
        for (const TestTechnique & technique : techniques) places.push_back(Technique(technique));
        Table(6, places);
        m_words[1] = static_cast<u32>(m_words.size()) * 4 - 8;
        const u8 * bytes = reinterpret_cast<const u8 *>(m_words.data());
        return {bytes, bytes + m_words.size() * 4};
    }

private:
    static u32 Size(const TestStates & states) { return static_cast<u32>(states.size()); }

    // A word of a record that leads to what is written behind the record.
    struct Word {
        u32                  value = 0;
        std::function<u32()> target;
        Word(u32 plain) : value(plain) {}
        Word(std::function<u32()> proc) : target(std::move(proc)) {}
    };
    static Word Later(std::function<u32()> proc) { return Word(std::move(proc)); }

    u32 Add(const std::vector<Word> & record) {  // gives its place in words
        const u32 at = static_cast<u32>(m_words.size());
        for (const Word & word : record) m_words.push_back(word.value);
        for (u32 i = 0; i < record.size(); i++)
            if (record[i].target) Link(at + i, record[i].target());
        return at;
    }
    void Link(u32 field, u32 target) { m_words[field] = (target - field) * 4; }
    u32  Words(const std::vector<u32> & words) { return Add({words.begin(), words.end()}); }
    u32  Places(const std::vector<u32> & places) {
         const u32 at = Words(std::vector<u32>(places.size()));
         for (u32 i = 0; i < places.size(); i++) Link(at + i, places[i]);
        return at;
    }
    void Table(u32 field, const std::vector<u32> & places) {
        m_words[field] = static_cast<u32>(places.size());
        const u32 at = Places(places);
        Link(field + 1, at);
    }
    u32 Block(const TestStates & states, u32 masks) {
        std::vector<u32> words(masks);
        for (const auto & [state, value] : states)
            words[state / 32] |= 1u << (state % 32), words.push_back(value);
        return Words(words);
    }
    u32 Name(const std::string & name) {
        std::vector<u32> words(name.size() / 4 + 1);
        memcpy(words.data(), name.data(), name.size());
        return Words(words);
    }
    u32 Program(const TestProgram & program) {
        std::vector<u32> registers;
        for (const auto & constant : program.constants) registers.push_back(constant.second);
        const u32 count = static_cast<u32>(registers.size());
        return Add({0u, 0u, static_cast<u32>(program.tokens.size()),
                    Later([&, this] { return Words(program.tokens); }), count,
                    Later([&, this] { return Words(registers); }), Later([&, this] {
                        std::vector<u32> names;
                        for (const auto & constant : program.constants) names.push_back(Name(constant.first));
                        return Places(names);
                    })});
    }
    u32 Pass(const TestPass & pass) {
        const u32 coords = static_cast<u32>(pass.coords.size());
        return Add({YMAT_DATA_CHUNK_PASS, 0u, Size(pass.states) + 2,
                    Later([&, this] { return Block(pass.states, 2); }),
                    static_cast<u32>(pass.samplers.size()), Later([&, this] { return Words(pass.samplers); }),
                    pass.pixelProgram, pass.vertexProgram, coords,
                    Later([&, this] { return Words(pass.coords); }),
                    Later([&, this] { return Words(pass.transforms); }), pass.features, pass.flags});
    }
    u32 Technique(const TestTechnique & technique) {
        return Add({YMAT_DATA_CHUNK_TECHNIQUE, 0u, Later([&, this] { return Name(technique.name); }), 0u,
                    static_cast<u32>(technique.passes.size()), Later([&, this] {
                        std::vector<u32> passes;
                        for (const TestPass & pass : technique.passes) passes.push_back(Pass(pass));
                        return Places(passes);
                    }),
                    technique.pixelVersion | technique.vertexVersion << 16});
    }

    std::vector<u32> m_words;
};
