#pragma once

#include "Host/Compositor/HCAnimation.h"
#include "ZandorKit/classes/VORObject.h"

struct VORAddedAnimation;
struct VORScene;
struct HBMutableDictionary;
struct ZDRAnimation;
struct ZDRAnimationManager;
struct ZDRScene;

extern VORClass kVORAnimatableClass;

// A value of the runtime that an animation can drive.
struct VORAnimationTarget {
    HBRef<HBObject> object;
    HBRef<HBString> keyPath;
};

// A public object that stands for one of the runtime, whose values can be animated.
//
// It keeps the values that the application has set, and the getters answer with them at once. Its
// presentation object is of the same class, and its getters answer with what is on screen, from
// any thread. Setters of a presentation object change the one it belongs to.
struct VORAnimatable : VORObject {
    static constexpr VORClass& kClass = kVORAnimatableClass;

    HBRef<VORScene> scene() const; // as of the last flush; null when the object is in none
    bool isPresentationInstance() const;
    virtual HBRef<VORAnimatable> presentationInstance() const;

    // An animation plays from the next flush on as it is now, whatever becomes of the given object.
    // It replaces the one that has the key already. Without a key it gets a new one. Of several
    // that drive a value or parts of it, the one that was added last covers the others.
    void addAnimation(const HBRef<HCAnimation>& animation, const HBRef<HBString>& key = nullptr);
    void removeAllAnimations(); // those of its texture slots go on
    void removeAnimationForKey(const HBRef<HBString>& key);
    HBArrayOf<HBString> animationKeys() const;
    HBRef<HCAnimation> animationForKey(const HBRef<HBString>& key) const; // a copy
    void pauseAnimationForKey(const HBRef<HBString>& key); // at once, if it plays already
    void resumeAnimationForKey(const HBRef<HBString>& key);
    bool isAnimationForKeyPaused(const HBRef<HBString>& key) const;

    // The runtime's side.

    // The public object that stands for a runtime object. One of the given class is made when there
    // is none; null for null.
    static HBRef<VORAnimatable> withCoreObject(VORClass& type, HBObject* coreObject);
    HBRef<HBObject> coreObject() const override;
    HBRef<ZDRScene> sceneRef() const;
    HBRef<ZDRAnimationManager> animationManager() const;
    // What "position.x" or "geometry.firstMaterial.shininess" of this object stands for.
    virtual VORAnimationTarget animationTargetForKeyPath(const HBRef<HBString>& keyPath) const;
    // Of a texture slot, which shares the runtime object of its owner. Null for all others.
    virtual HBRef<HBString> slotName() const;

    // What the animations of applications tell when they have ended.
    static void animationDidStop(
        ZDRAnimation* animation, bool finished, ZDRAnimationManager* manager, HBString* key);

protected:
    using VORObject::VORObject;
    ~VORAnimatable();

    HBRef<VORObject> createCopy() const override;
    // Inside an immediate transaction: all but the animations, which come last. Plain values, here.
    virtual void copyTo(VORAnimatable* copy) const;
    void copyAnimationsTo(VORAnimatable* copy) const;
    void stopAnimations(VORAnimatable* owner) const; // but keeps them: a slot may leave its owner

    // Takes over the values that the application has set in the runtime object, under the lock of
    // the scene. Plain values, here.
    virtual void syncPeerModel();

    // For plain values: see VORAnimatableInternal.h.
    template <auto field> auto get() const;
    template <auto field, class T> void set(const T& value, bool evenIfEqual = false);
    // A change that is no plain value of T, the class that the function is written for.
    template <class T>
    void post(uint32_t commandID, HBObject* arguments, HBString* keyPath = nullptr);
    // What the setters of a presentation object change.
    template <class T> HBRef<T> model() const;

private:
    friend void VORSyncPeerModel(VORAnimatable* object);
    template <class T> friend HBRef<T> VORCreate();
    friend HBRef<VORAnimatable> VORCreateWithClass(const VORClass& type);
    HBRef<HBMutableDictionary> knownAnimations() const;
    void playAnimation(VORAddedAnimation added);
    void forgetAnimation(const HBRef<HBObject>& added);
    void beginWithNewCoreObject();
    void begin(HBObject* coreObject);
    template <auto field> const VORMember& storedMember() const;
    const VORMember& storedMember(const void* field) const;
    void readStored(const VORMember& member, void* value) const;
};

// A new object, also of an application's own class: VORCreate<Ship>(). The second one is for
// classes that are only known at run time.
template <class T> HBRef<T> VORCreate()
{
    auto object = HBCreate<T>();
    static_cast<VORAnimatable*>(object.get())->beginWithNewCoreObject();
    return object;
}
HBRef<VORAnimatable> VORCreateWithClass(const VORClass& type);
