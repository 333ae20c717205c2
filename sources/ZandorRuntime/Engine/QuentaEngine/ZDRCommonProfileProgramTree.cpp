/*
 * Generates GLSL programs on demand, shares them between effect profiles by hash code, and drops
 * them when no profile counts on them any more. A request tries the last answer, then the table of
 * answers, then the table of programs; only when all miss is a program generated, without the
 * mutex, and offered to the tables in a second pass. Each pair of hash code and profile adds one
 * to the program's count, and forgetting the pair takes it away again.
 */
#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"

#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRUberShader.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

using Tree = ZDRCommonProfileProgramTree;

// The factor makes the two parts unequal, so that swapped parts, such as 1 and 2 against 2 and 1,
// don't give the same sum.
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

// Ends the registration made at creation, so that no death of a profile is delivered to a tree
// that is gone.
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
    // Atomic, as trees may be created on several threads. The first tree gets 1, which leaves 0
    // for a tree without a number.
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
    // These three records belong together, and forget() relies on them. As a known pair has
    // returned above, it is counted once: two profiles sharing a program make 2, one profile
    // asking in a hundred frames makes 1.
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
    // A miss stores null, so the second pass with the same question gets past the shortcut above
    // and reaches the tables.
    return tree->lastAnswer = findOrKeep(tree, question, hashCode, made);
}

// With the mutex held. What no profile asks for any more goes to `unused`, to be released without
// it: the end of a program is announced.
static void forget(
    Tree* tree, const Tree::Question& question, std::vector<ZDRCommonProfileProgramCache>* unused)
{
    tree->lastAnswer = nullptr;
    tree->answers.remove(question);
    auto cache = tree->programs.find(question.hashCode);
    if (--cache->resourceCount)
        return;
    // Moved out before the removal, so that the entry's reference keeps the hash code alive while
    // it still serves as the key.
    unused->push_back(std::move(*cache));
    tree->programs.remove(question.hashCode);
}

// A material gets new programs with each text of its modifiers. Some may come back, as when it is
// marked under the mouse. Elements keep the hash codes that they are drawn with.
static void releaseUnusedPrograms(Tree* tree, const ZDREffectProfile* resource)
{
    constexpr int64_t most = 64;
    // Declared before the guard and so destroyed after it: the programs are released once the
    // mutex is free.
    std::vector<ZDRCommonProfileProgramCache> unused;
    std::lock_guard guard(tree->mutex);
    auto hashCodes = tree->resources.find(resource);
    if (!hashCodes || int64_t(hashCodes->size()) < most)
        return;
    // The cache itself holds one reference, so a count above 1 means that something else still
    // uses the hash code. Those move to the front. Of 70 hash codes with 10 in use, 60 are unused
    // and all stay; with 3 in use, the 67 unused ones go.
    auto first = std::partition(hashCodes->begin(), hashCodes->end(), [tree](Tree::HashCode code) {
        return tree->programs.find(code)->hashCode->retainCount() > 1;
    });
    if (hashCodes->end() - first < most)
        return;
    for (auto hashCode = first; hashCode != hashCodes->end(); ++hashCode)
        forget(tree, {*hashCode, resource}, &unused);
    hashCodes->erase(first, hashCodes->end());
}

ZDRFXGLSLProgram* ZDRCommonProfileProgramTreeGetProgramWithHashCode(
    Tree* tree, ZDRRendererElementProgramHashCode* hashCode, const ZDREffectProfile* resource)
{
    Tree::Question question{hashCode, resource};
    if (auto program = answer(tree, question, hashCode, nullptr))
        return program;
    // Generated without the mutex, so two threads may make the same program. The second pass keeps
    // the first one entered and returns it to both, which is why `made` itself is not returned.
    auto made = ZDRUberShaderCreateProgram(tree->profile, hashCode);
    if (!made) {
        ZDRLogWarn("failed to create a GLSL program for hashcode");
        // Nothing is recorded for a failure, so the next request for this pair tries again.
        return nullptr;
    }
    releaseUnusedPrograms(tree, resource);
    return answer(tree, question, hashCode, made);
}

void ZDRCommonProfileProgramReleaseProgramForResource(Tree* tree, const ZDREffectProfile* resource)
{
    std::vector<ZDRCommonProfileProgramCache> unused;
    std::lock_guard guard(tree->mutex);
    auto hashCodes = tree->resources.find(resource);
    if (!hashCodes)
        return;
    // forget() leaves the list of the profile alone, which makes it possible to walk it here and
    // remove it as a whole afterwards.
    for (Tree::HashCode hashCode : *hashCodes)
        forget(tree, {hashCode, resource}, &unused);
    tree->resources.remove(resource);
}
