#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"

#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRUberShader.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

using Tree = ZDRCommonProfileProgramTree;

size_t Tree::Questions::hash(const Question& question)
{
    return HBByValue::hash(question.resource) + HBByValue::hash(question.hashCode) * 0x9E3779B1;
}

static void profileWillDie(
    HBNotificationCenter*, HBObject* tree, HBString*, const void* profile, HBObject*)
{
    ZDRCommonProfileProgramReleaseProgramForResource(
        static_cast<Tree*>(tree), static_cast<const ZDREffectProfile*>(profile));
}

static void finalize(HBObject* tree)
{
    ZDRNotificationCenterRemoveObserver(
        ZDRNotificationCenterGetSharedInstance(), tree, kZDRNotificationProfileWillDie, nullptr);
}

constinit HBClass kZDRCommonProfileProgramTreeContextClass{
    .name = "ZDRCommonProfileProgramTree",
    .finalize = finalize,
};

HBRef<Tree> ZDRCommonProfileProgramTreeCreate(ZDRRendererContextProfile profile)
{
    static constinit std::atomic<uint64_t> lastNumber = 0;
    auto tree = HBCreate<Tree>();
    tree->profile = profile;
    tree->number = ++lastNumber;
    ZDRNotificationCenterAddObserver(ZDRNotificationCenterGetSharedInstance(), tree, profileWillDie,
        kZDRNotificationProfileWillDie, nullptr);
    return tree;
}

// With the mutex held. The first program that is there for a hash code stays.
static ZDRFXGLSLProgram* findOrKeep(Tree* tree, const Tree::Question& question,
    ZDRRendererElementProgramHashCode* hashCode, ZDRFXGLSLProgram* made)
{
    if (auto known = tree->answers.find(question))
        return *known;
    auto cache = tree->programs.find(question.hashCode);
    if (!cache) {
        if (!made)
            return nullptr;
        cache = &tree->programs[question.hashCode];
        *cache = {hashCode, made};
    }
    tree->answers.set(question, cache->program.get());
    tree->resources[question.resource].push_back(question.hashCode);
    cache->resourceCount++;
    return cache->program;
}

static ZDRFXGLSLProgram* answer(Tree* tree, const Tree::Question& question,
    ZDRRendererElementProgramHashCode* hashCode, ZDRFXGLSLProgram* made)
{
    std::lock_guard guard(tree->mutex);
    if (tree->lastAnswer && tree->lastQuestion == question)
        return tree->lastAnswer;
    tree->lastQuestion = question;
    return tree->lastAnswer = findOrKeep(tree, question, hashCode, made);
}

ZDRFXGLSLProgram* ZDRCommonProfileProgramTreeGetProgramWithHashCode(
    Tree* tree, ZDRRendererElementProgramHashCode* hashCode, const ZDREffectProfile* resource)
{
    Tree::Question question{hashCode, resource};
    if (auto program = answer(tree, question, hashCode, nullptr))
        return program;
    auto made = ZDRUberShaderCreateProgram(tree->profile, hashCode);
    if (!made) {
        ZDRLogWarn("failed to create a GLSL program for hashcode");
        return nullptr;
    }
    return answer(tree, question, hashCode, made);
}

void ZDRCommonProfileProgramReleaseProgramForResource(Tree* tree, const ZDREffectProfile* resource)
{
    // Released without the lock: the end of a program is announced.
    std::vector<ZDRCommonProfileProgramCache> unused;
    std::lock_guard guard(tree->mutex);
    tree->lastAnswer = nullptr;
    auto hashCodes = tree->resources.find(resource);
    if (!hashCodes)
        return;
    for (Tree::HashCode hashCode : *hashCodes) {
        tree->answers.remove(Tree::Question{hashCode, resource});
        auto cache = tree->programs.find(hashCode);
        if (--cache->resourceCount)
            continue;
        unused.push_back(std::move(*cache));
        tree->programs.remove(hashCode);
    }
    tree->resources.remove(resource);
}
