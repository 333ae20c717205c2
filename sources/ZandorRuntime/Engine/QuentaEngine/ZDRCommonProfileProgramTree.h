#pragma once

#include "Host/Base/HBLock.h"
#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"

struct ZDREffectProfile;
struct ZDRFXGLSLProgram;
struct ZDRRendererElementProgramHashCode;

extern HBClass kZDRCommonProfileProgramTreeContextClass;

// A program, and how many effect profiles have asked for it.
struct ZDRCommonProfileProgramCache {
    HBRef<ZDRRendererElementProgramHashCode> hashCode;
    HBRef<ZDRFXGLSLProgram> program;
    int64_t resourceCount = 0;
};

// The generated programs of one engine context, by hash code. Each lives as long as one of the
// effect profiles that have asked for it; when a profile has many that nothing is drawn with, those
// go. Any thread may ask.
struct ZDRCommonProfileProgramTree : HBObject {
    static constexpr HBClass& kClass = kZDRCommonProfileProgramTreeContextClass;

    using HashCode = const ZDRRendererElementProgramHashCode*;
    using Resource = const ZDREffectProfile*; // not retained: its end is announced

    // What one profile was answered for one hash code: the question of every element in every
    // frame.
    struct Question {
        HashCode hashCode = nullptr;
        Resource resource = nullptr;
        bool operator==(const Question&) const = default;
    };
    struct Questions {
        static size_t hash(const Question& question);
        static bool equal(const Question& a, const Question& b) { return a == b; }
    };

    HBMutex mutex{"program tree"}; // of all tables
    HBTable<Question, ZDRFXGLSLProgram*, Questions> answers;
    Question lastQuestion; // elements with one material are drawn one after the other
    ZDRFXGLSLProgram* lastAnswer = nullptr;
    HBTable<HashCode, ZDRCommonProfileProgramCache> programs;
    HBTable<Resource, std::vector<HashCode>> resources;
    ZDRRendererContextProfile profile = kZDRProfileLegacy; // whose GLSL it makes
    uint64_t number = 0; // never given out twice, for those who note what it has answered
};

HBRef<ZDRCommonProfileProgramTree> ZDRCommonProfileProgramTreeCreate(
    ZDRRendererContextProfile profile);
// The tree owns the result, for as long as the effect profile and the hash code live.
ZDRFXGLSLProgram* ZDRCommonProfileProgramTreeGetProgramWithHashCode(
    ZDRCommonProfileProgramTree* tree, ZDRRendererElementProgramHashCode* hashCode,
    const ZDREffectProfile* resource);
void ZDRCommonProfileProgramReleaseProgramForResource(
    ZDRCommonProfileProgramTree* tree, const ZDREffectProfile* resource);

// Gives a program the fixed numbers that the engine has for the attributes and uniforms of common
// profiles. An application's program that gets them can be drawn with like a generated one.
void ZDRCommonProfileShaderAssignAttributesAndUniformsIndexes(ZDRFXGLSLProgram* program);
