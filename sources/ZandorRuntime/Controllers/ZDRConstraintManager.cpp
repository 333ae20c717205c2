/*
 * Keeps a list of controllers for each key and runs them in each frame over the matrix that is
 * shown for a node. When a list is replaced with blending, a Remainder goes to its end, and an
 * implicit animation takes that one's weight from 1 to 0. A fading controller is thus the last of
 * its list, and no empty list is stored, so front() and back() can be used without a check.
 * ZDRConstraintManagerApply first records what is shown, then applies the controllers, then takes
 * out what has faded. A request to measure again is a flag that waits for the next frame.
 */
#include "ZandorRuntime/Controllers/ZDRConstraintManager.h"

#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"
#include "ZandorRuntime/Animation/ZDRTransactionAnimations.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <algorithm>

constinit HBClass kZDRConstraintControllerContextClass{.name = "ZDRConstraintController"};
constinit HBClass kZDRConstraintManagerContextClass{.name = "ZDRConstraintManager"};

static HBString* const kControllerKey = "__controller"_hb;

uint32_t ZDRConstraintControllerGetTypeID()
{
    return ZDRTypeRegister(kZDRConstraintControllerContextClass);
}

uint32_t ZDRConstraintManagerGetTypeID()
{
    return ZDRTypeRegister(kZDRConstraintManagerContextClass);
}

HBRef<ZDRConstraintController> ZDRConstraintControllerCreate(
    ZDRConstraint* constraint, ZDRNode* node, ZDRModelTarget* target)
{
    auto controller = HBCreate<ZDRConstraintController>();
    controller->constraint = constraint;
    controller->node = node;
    controller->target = target;
    return controller;
}

HBRef<ZDRConstraintManager> ZDRConstraintManagerCreate(ZDRScene* scene)
{
    auto manager = HBCreate<ZDRConstraintManager>();
    manager->scene = scene;
    return manager;
}

// What was shown before

namespace {

// Leads over from what was shown to what the constraints before this one make now. It is the
// difference between the two, whose weight goes from 1 to 0.
struct Remainder : ZDRConstraint {
    // Written by addRemainder when it runs for the first time after isMeasured was cleared, and
    // kept for the frames after it.
    ZDRMatrix4x4 difference;
    ZDRMatrix4x4 shownBefore; // both are known when the first frame comes
    bool isMeasured = false;
    bool isFlight = false; // of a point of view, through the world: it goes on whatever happens
    ZDRMatrix4x4 seen;     // where the last frame has shown the node in the world
    float seenWeight = 0;
    bool goesOnFromSeen = false; // with the next frame, also when one is just being made
    float firstWeight = 1;       // that of the whole difference, less if it was measured on the way

protected:
    Remainder();
};

} // namespace

// A weight may come back, or overshoot. What has been measured on the way doesn't follow it there.
static float shareLeft(const Remainder* remainder, float weight)
{
    // Measured again at a weight of 0.4, the new difference has its whole share there: 0.4 gives
    // 1, 0.2 gives 0.5, and 0.6 is held at 1. A first weight of 1 lets an overshoot such as 1.1
    // through. The divisor isn't 0, because measureAgain refuses a seen weight of 0.
    return remainder->firstWeight == 1 ? weight
                                       : std::clamp(weight / remainder->firstWeight, 0.f, 1.f);
}

static bool addRemainder(
    ZDRConstraint* constraint, ZDRNode* node, ZDRModelTarget* target, float weight)
{
    auto self = static_cast<Remainder*>(constraint);
    ZDRMatrix4x4 made, left;
    // The target holds what the constraints before this one have made in this frame, so this one
    // has to run after them.
    ZDRGetValue(target->target, target->targetAddress, &made, sizeof made);
    // This can't be done in keepWhatIsShown, which runs before the new constraints have made
    // anything to compare with.
    if (!std::exchange(self->isMeasured, true))
        self->difference = ZDRTransformsGetDifference(made, self->shownBefore);
    ZDRMatrix4x4Interpolate(
        kZDRMatrix4x4Identity, self->difference, &left, shareLeft(self, weight));
    // With the whole difference this is shownBefore again, with none of it just what was made.
    ZDRMatrix4x4 shown = ZDRTransformsAddDifference(made, left);
    ZDRSetValue(target->target, target->targetAddress, &shown, sizeof shown);
    // Taken after the shown matrix is written. The place and its weight belong together: measuring
    // again starts from both.
    self->seen = ZDRNodeGetWorldMatrix(node);
    self->seenWeight = weight;
    return true;
}

Remainder::Remainder()
    : ZDRConstraint(addRemainder)
{
}

static Remainder* remainderOf(const ZDRConstraintController* controller)
{
    // The cast holds because fade sets the flag, and createRemainder calls it with a Remainder.
    // Other controllers give null.
    return controller->fades ? static_cast<Remainder*>(controller->constraint.get()) : nullptr;
}

// Before any constraint is applied again.
static void keepWhatIsShown(const ZDRConstraintController* controller)
{
    Remainder* remainder = remainderOf(controller);
    if (!remainder)
        return;
    // The request is used up here. Clearing isMeasured makes addRemainder take a new difference in
    // this frame, and the weight last seen becomes the one at which that difference counts in
    // full.
    if (std::exchange(remainder->goesOnFromSeen, false)) {
        remainder->isMeasured = false;
        remainder->firstWeight = remainder->seenWeight;
        if (remainder->isFlight)
            ZDRNodeShowAt(controller->node, remainder->seen);
        else
            ZDRNodeStayAt(controller->node, remainder->seen);
    }
    // Once the difference is known, shownBefore has done its work.
    if (remainder->isMeasured)
        return;
    // Read in every frame until the first measurement, so that it is the latest matrix shown
    // before the new constraints run.
    remainder->shownBefore = ZDRTransformsGetTransformMatrix(
        ZDRTransformsGetShown(ZDRNodeGetTransform(controller->node)));
}

static HBRef<ZDRValue> createWeight(float weight)
{
    auto value = ZDRValueCreate(kZDRBaseTypeFloat, 1);
    ZDRValueInitFrom(value, &weight);
    return value;
}

// Within the transaction that is being applied, which waits for it.
static void fade(ZDRAnimationManager* animations, ZDRConstraintController* controller)
{
    // From here on remainderOf takes the constraint for a Remainder, and hasFaded watches the
    // weight.
    controller->fades = true;
    auto animation = ZDRSimpleAnimationCreate();
    ZDRSimpleAnimationSetStartValue(animation, createWeight(1).get());
    ZDRSimpleAnimationSetEndValue(animation, createWeight(0).get());
    ZDRAnimationSetDuration(animation, ZDRTransactionGetCurrentlyCommittedDuration());
    ZDRAnimationSetTimingFunction(
        animation, ZDRTransactionGetCurrentlyCommittedTimingFunction().get());
    // The next frame may have taken its time before this flush.
    ZDRAnimationSetFillModeMask(animation, kZDRFillModeBoth);
    // hasFaded looks for exactly 0 in the field, so the end value has to stay there when the
    // animation is over.
    ZDRAnimationSetCommitWhenDone(animation, true);
    ZDRAnimationSetIsImplicit(animation, true);
    // The animation writes straight into the controller's weight, which Apply reads in the next
    // frame.
    auto weight = ZDRModelTargetCreate(
        controller, &controller->weight, kZDRBaseTypeFloat, kZDRTypeSemanticPlain);
    // Filed under the controller itself, which is how takeOut finds it again to stop it.
    ZDRAnimationManagerAddAnimationForKey(
        animations, animation, weight, controller, kControllerKey, nullptr);
}

// Constraints

static HBRef<ZDRConstraintController> createController(ZDRConstraint* constraint, ZDRNode* node)
{
    // Controllers of one node all point at the same matrix. That is how each one goes on from the
    // result of the one before.
    ZDRTransforms* shown = ZDRTransformsGetConstrained(ZDRNodeGetTransform(node));
    auto target =
        ZDRModelTargetCreate(shown, &shown->matrix, kZDRBaseTypeMatrix4x4, kZDRTypeSemanticPlain);
    auto controller = ZDRConstraintControllerCreate(constraint, node, target);
    controller->weight = 1;
    return controller;
}

// The node that has had them, or null. What they have made of it is shown until the next frame.
static HBRef<ZDRNode> takeOut(
    ZDRConstraintManager* manager, HBString* key, const ZDRConstraintController* kept = nullptr)
{
    // Marks the controllers of a key as removed and takes the list out of the table. A `kept`
    // controller is left unmarked and its animation goes on; the caller has to put it into a new
    // list.
    ZDRConstraintManager::Controllers* known = manager->controllers.find(key);
    if (!known)
        return nullptr;
    // Moved out first, since removing the key destroys the list that `known` points to.
    ZDRConstraintManager::Controllers controllers = std::move(*known);
    manager->controllers.remove(key);
    HBRef<ZDRNode> node = controllers.front()->node;
    for (ZDRConstraintController* controller : controllers) {
        if (controller == kept)
            continue;
        // A running Apply has its own references to these controllers and skips them by this flag.
        controller->isRemoved = true;
        if (controller->fades) {
            ZDRAnimationManagerRemoveAnimationsForObject(
                ZDRSceneGetAnimationManager(manager->scene), controller, true);
        }
    }
    return node;
}

void ZDRConstraintManagerRemoveConstraintsForKey(ZDRConstraintManager* manager, HBString* key)
{
    // An unknown key gives null, and nothing happens.
    if (auto node = takeOut(manager, key))
        ZDRTransformsEndConstraints(ZDRNodeGetTransform(node));
}

// From where it was seen the node goes on to what is made when the next frame comes, in the time
// that is left.
static void measureAgain(const ZDRConstraintController* controller)
{
    // A seen weight of 0 means that no frame has shown this remainder yet, or that nothing of it
    // is left. In the first case the usual measurement is still to come.
    if (Remainder* remainder = remainderOf(controller))
        remainder->goesOnFromSeen = remainder->seenWeight != 0;
}

void ZDRConstraintManagerGoOnFromSeenForKey(
    ZDRConstraintManager* manager, HBString* key, bool onlyFlights)
{
    ZDRConstraintManager::Controllers* known = manager->controllers.find(key);
    // Looking at the last one is enough, as a fading controller is at the end of its list.
    const Remainder* remainder = known ? remainderOf(known->back()) : nullptr;
    if (remainder && (remainder->isFlight || !onlyFlights))
        measureAgain(known->back());
}

void ZDRConstraintManagerKeepRemainderForKey(ZDRConstraintManager* manager, HBString* key)
{
    // Without a fading controller at the end there is nothing to keep, and the node gets its own
    // transform back.
    ZDRConstraintManager::Controllers* known = manager->controllers.find(key);
    if (!known || !known->back()->fades)
        return ZDRConstraintManagerRemoveConstraintsForKey(manager, key);
    measureAgain(known->back());
    // The ones in front don't fade, so there are no animations to stop. The flag is for a running
    // Apply.
    for (; known->size() > 1; known->erase(known->begin()))
        known->front()->isRemoved = true;
}

static HBRef<ZDRConstraintController> createRemainder(ZDRScene* scene, ZDRNode* node)
{
    auto controller = createController(HBCreate<Remainder>().get(), node);
    fade(ZDRSceneGetAnimationManager(scene), controller);
    return controller;
}

// Wherever the node's parents go before the next frame.
static void flyFrom(const ZDRConstraintController* controller, const ZDRMatrix4x4& place)
{
    // Not null: the callers pass controllers that fade.
    Remainder* remainder = remainderOf(controller);
    remainder->isFlight = remainder->goesOnFromSeen = true;
    remainder->seen = place;
    // keepWhatIsShown makes this the first weight. At 1, shareLeft hands on the animated weight as
    // it is.
    remainder->seenWeight = 1;
}

void ZDRConstraintManagerFlyFromForKey(
    ZDRConstraintManager* manager, HBString* key, const ZDRMatrix4x4& place)
{
    ZDRConstraintManager::Controllers* known = manager->controllers.find(key);
    if (known && known->back()->fades)
        flyFrom(known->back(), place);
}

static ZDRConstraintController* findFlight(const ZDRConstraintManager* manager, HBString* key)
{
    // Gives the last controller of the key if it is a flight, otherwise null, also for an unknown
    // key.
    const ZDRConstraintManager::Controllers* known = manager->controllers.find(key);
    const Remainder* remainder = known ? remainderOf(known->back()) : nullptr;
    return remainder && remainder->isFlight ? known->back().get() : nullptr;
}

void ZDRConstraintManagerSetConstraintsForKey(
    ZDRConstraintManager* manager, HBArray* constraints, ZDRNode* node, HBString* key, bool blends)
{
    ZDRConstraintManager::Controllers controllers;
    for (ZDRConstraint* constraint : HBEach<ZDRConstraint>(constraints))
        controllers.push_back(createController(constraint, node));
    // Without new constraints there is still something to lead away from if the node is
    // constrained now.
    bool changes = !controllers.empty() || ZDRTransformsAreConstrained(ZDRNodeGetTransform(node));
    HBRef<ZDRConstraintController> flight = findFlight(manager, key);
    // Three cases: a new remainder takes over, and a flight under way hands it the place where it
    // was last seen; or nothing blends and the flight itself moves to the end of the new list; or
    // there is neither, and the new constraints show at once.
    if (blends && changes && ZDRTransactionGetCurrentlyCommittedDuration() > 0) {
        controllers.push_back(createRemainder(manager->scene, node));
        if (flight)
            flyFrom(controllers.back(), remainderOf(flight)->seen);
        flight = nullptr;
    } else if (flight) { // which goes on, to what the new ones make
        controllers.push_back(flight);
        measureAgain(flight);
    }
    // Has to come before the new list is set under the same key, or the old controllers would be
    // dropped without their flag and with their animations running.
    takeOut(manager, key, flight);
    // Nothing new and no flight left: no empty list is stored, and the node shows its own
    // transform again.
    if (controllers.empty())
        ZDRTransformsEndConstraints(ZDRNodeGetTransform(node));
    else
        manager->controllers.set(key, std::move(controllers));
}

static bool hasFaded(const ZDRConstraintController* controller)
{
    return controller->fades && controller->weight == 0;
}

static void removeFaded(ZDRConstraintManager* manager)
{
    // Collected first, since taking a key out changes the table that is being walked.
    std::vector<HBRef<HBString>> keys;
    for (const auto& [key, controllers] : manager->controllers) {
        if (hasFaded(controllers.back()))
            keys.push_back(key);
    }
    for (HBString* key : keys) {
        ZDRConstraintManager::Controllers* controllers = manager->controllers.find(key);
        // With other constraints left, just the end of the list goes. A remainder that was alone
        // takes the key with it, which ends the constraints of the node.
        if (controllers->size() > 1)
            controllers->pop_back();
        else
            ZDRConstraintManagerRemoveConstraintsForKey(manager, key);
    }
}

bool ZDRConstraintManagerApply(ZDRConstraintManager* manager)
{
    if (manager->controllers.empty())
        return false;
    // The blocks of an application may set other constraints.
    ZDRConstraintManager::Controllers applied;
    // The copy holds references, so controllers live on to the end of the frame even if a block
    // replaces their list.
    applied.reserve(manager->controllers.size());
    for (const auto& [key, controllers] : manager->controllers)
        applied.insert(applied.end(), controllers.begin(), controllers.end());
    // A loop of its own: the shown matrices have to be read before ZDRTransformsBeginConstraints
    // starts the nodes anew.
    for (const ZDRConstraintController* controller : applied)
        keepWhatIsShown(controller);
    const ZDRNode* last = nullptr;
    bool anyHasFaded = false;
    for (ZDRConstraintController* controller : applied) {
        if (controller->isRemoved)
            continue;
        ZDRNode* node = controller->node;
        // Controllers of one key lie side by side in the copy, so each run of the same node begins
        // once. Beginning again in between would lose what the earlier ones have made.
        if (std::exchange(last, node) != node)
            ZDRTransformsBeginConstraints(ZDRNodeGetTransform(node));
        ZDRConstraintApply(controller->constraint, node, controller->target, controller->weight);
        anyHasFaded |= hasFaded(controller);
    }
    // Put off until the loop is over. At a weight of 0 the remainder has added nothing in this
    // frame, so its going isn't seen.
    if (anyHasFaded)
        removeFaded(manager);
    return true;
}
