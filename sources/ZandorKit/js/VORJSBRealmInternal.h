#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorKit/js/VORJSBClass.h"
#include "ZandorKit/js/VORJSBEngineInternal.h"

#include <deque>
#include <unordered_map>

struct VORMember;

// Where errors of scripts go.
struct VORJSBErrorRoute {
    std::shared_ptr<const VORJSBExceptionHandler> handler; // null: the default one
    bool leadsToScript = false;                            // that has called native code
    bool isHandling = false; // the handler runs, and its own errors are only printed
};
void VORJSBPrintException(const HBRef<VORJSBValue>& exception);

// A row of a class, or a property that the application exposes, as the functions behind a prototype
// find it.
struct VORJSBMember {
    VORJSBRealm& realm;
    HBClass* type;
    const VORMember* row;           // null: it is exposed
    const VORJSBProperty* property; // null: it is a row
};

// Marks the script object of one of ours as worth keeping.
bool VORJSBKeepObject(JSContext* cx, JS::HandleObject object);

// In a script, such as "Flower.js:3". Null without a line.
HBRef<HBString> VORJSBCreatePlace(const char* file, uint32_t line);

// What the bridge keeps beside the globals of a context. It lives as long as its anchor, a script
// object that each of the bridge's functions keeps: also in an application's own realm, which may
// live longer than our context for it.
struct VORJSBRealm {
    VORJSBRealm(const std::shared_ptr<VORJSBEngine>& engine, bool isOwn)
        : engine(engine)
        , isOwn(isOwn)
    {
    }
    // In the realm that the engine has entered.
    static VORJSBRealm& create(const std::shared_ptr<VORJSBEngine>& engine, bool isOwn);
    static VORJSBRealm* ofAnchor(JSObject* anchor);
    HBRef<VORJSBGlobalContext> contextObject();
    void leaveContext(); // which is without a realm then
    HBRef<VORJSBValue> wrap(JS::HandleValue value);
    void report(JS::HandleValue exception, JS::HandleObject stack);

    const std::shared_ptr<VORJSBEngine> engine;
    const bool isOwn;
    bool hasEnded = false;
    JS::Heap<JSObject*> anchor, global;
    VORJSBGlobalContext* bareContext = nullptr; // guarded by the engine's lock
    VORJSBErrorRoute errorRoute;
    HBRef<HBString> exceptionPlace;

    // The script objects of ours, which this doesn't keep.
    struct Known {
        JSObject* object = nullptr;
        bool isKept = false; // while somebody else holds our object
    };
    HBTable<const HBObject*, Known> objects;

    struct ClassObjects {
        JS::Heap<JSObject*> prototype, constructor;
    };
    std::unordered_map<const HBClass*, ClassObjects> classes;
    std::deque<VORJSBMember> members; // their addresses stay
};
