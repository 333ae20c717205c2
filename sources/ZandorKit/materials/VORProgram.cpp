/*
 * Keeps an application's vertex and fragment GLSL, with a table of what the engine puts into each
 * symbol, and announces changes to both. The setters of the shader texts and setSemantic hold a
 * ProgramChange while they store, so listeners hear of it before and after. The name, the delegate
 * and setSemanticInfos are stored without a notification. Texts are copied on the way in, so a
 * caller's mutable string can't alter a program unnoticed. The delegate alone is guarded by the
 * mutex; the other fields have no lock here.
 */
#include "ZandorKit/materials/VORProgram.h"

#include "Host/Base/HBLock.h"
#include "Host/Base/HBNotificationCenter.h"
#include "ZandorKit/classes/VORObjectInternal.h"
#include "ZandorKit/utils/VORLog.h"

#include <memory>

HBString* const VORProgramWillChangeNotification = "VORProgramWillChangeNotification"_hb;
HBString* const VORProgramDidChangeNotification = "VORProgramDidChangeNotification"_hb;

// The delegate is read while frames are drawn.
struct VORProgramReserved : VORObjectReserved {
    HBRef<HBString> vertexShader, fragmentShader, name;
    HBRef<HBMutableDictionary> semanticInfos = HBMutableDictionaryCreate(); // by symbol
    // Mutable because the const getter of the delegate has to lock it as well.
    mutable HBMutex mutex{"program delegate"};
    HBWeak<VORProgramDelegate> delegate;
};

static constexpr VORMember kMembers[] = {
    VORProperty<&VORProgram::name, &VORProgram::setName>("name"_hb),
    VORProperty<&VORProgram::vertexShader, &VORProgram::setVertexShader>("vertexShader"_hb),
    VORProperty<&VORProgram::fragmentShader, &VORProgram::setFragmentShader>("fragmentShader"_hb),
    VORProperty<&VORProgram::delegate, &VORProgram::setDelegate>("delegate"_hb),
};

constinit HBClass kVORProgramDelegateClass{.name = "VORProgramDelegate"};
constinit HBClass kVORShadableSemanticInfoClass{.name = "VORShadableSemanticInfo"};
constinit VORClass kVORProgramClass{{
    .name = "VORProgram",
    .base = &kVORObjectClass,
    .members = kMembers,
    .create = HBCreateInstance<VORProgram>,
}};

void VORProgramDelegate::programHandleError(const HBRef<VORProgram>&, const HBRef<HBError>& error)
{
    VORKitLogErr("%@", HBErrorCopyLocalizedDescription(error));
}

// Posts the one notification when it is made and the other one when it ends.
class ProgramChange {
public:
    // Posts before the setter has stored anything, so a listener that reads the program now still
    // finds the old value.
    explicit ProgramChange(VORProgram* program, HBDictionary* information = nullptr)
        : program(program)
        , information(information)
    {
        HBNotificationPost(VORProgramWillChangeNotification, program, information);
    }
    // Runs when the setter's scope ends, after the new value is in place.
    ~ProgramChange() { HBNotificationPost(VORProgramDidChangeNotification, program, information); }
    // A copy would post the second notification once more when it ends.
    ProgramChange(const ProgramChange&) = delete;
    ProgramChange& operator=(const ProgramChange&) = delete;

private:
    VORProgram* program;
    // Not retained: the dictionary has to outlive this object.
    HBDictionary* information;
};

VORProgram::VORProgram()
    : VORObject(std::make_unique<VORProgramReserved>())
{
}

HBRef<VORProgram> VORProgram::program()
{
    return HBCreate<VORProgram>();
}

HBRef<VORObject> VORProgram::createCopy() const
{
    // The copy gets its own table, so a later setSemantic on one program doesn't show in the
    // other. The texts can be shared because the setters replace them and never edit them. The
    // delegate isn't carried over.
    auto copy = program();
    auto& own = state<VORProgramReserved>();
    auto& copied = copy->state<VORProgramReserved>();
    copied.vertexShader = own.vertexShader;
    copied.fragmentShader = own.fragmentShader;
    copied.name = own.name;
    copied.semanticInfos = HBDictionaryCreateMutableCopy(own.semanticInfos);
    return copy;
}

static HBRef<HBString> copyOf(const HBRef<HBString>& text)
{
    // Null stays null, which lets a setter clear a text.
    return text ? HBStringCreateCopy(text) : nullptr;
}

HBRef<HBString> VORProgram::vertexShader() const
{
    return state<VORProgramReserved>().vertexShader;
}

void VORProgram::setVertexShader(const HBRef<HBString>& source)
{
    ProgramChange change(this);
    state<VORProgramReserved>().vertexShader = copyOf(source);
}

HBRef<HBString> VORProgram::fragmentShader() const
{
    return state<VORProgramReserved>().fragmentShader;
}

void VORProgram::setFragmentShader(const HBRef<HBString>& source)
{
    ProgramChange change(this);
    state<VORProgramReserved>().fragmentShader = copyOf(source);
}

HBRef<HBString> VORProgram::name() const
{
    return state<VORProgramReserved>().name;
}

void VORProgram::setName(const HBRef<HBString>& name)
{
    state<VORProgramReserved>().name = copyOf(name);
}

// Semantics

HBRef<VORShadableSemanticInfo> VORShadableSemanticInfo::infoWithSemantic(
    const HBRef<HBString>& semantic, const HBRef<HBDictionary>& options)
{
    auto info = HBCreate<VORShadableSemanticInfo>();
    info->semantic = copyOf(semantic);
    // Unlike the semantic, the options are kept as the object that was handed in.
    info->options = options;
    return info;
}

void VORProgram::setSemantic(const HBRef<HBString>& semantic, const HBRef<HBString>& symbol,
    const HBRef<HBDictionary>& options)
{
    // Declared before the ProgramChange on purpose: locals end in reverse order, so the dictionary
    // is still there when the second notification is posted with it.
    auto information = HBDictionaryCreate({{"parameter"_hb, symbol}});
    ProgramChange change(this, information);
    auto info = VORShadableSemanticInfo::infoWithSemantic(semantic, options);
    // A symbol that is set again gets a new info in place of the old one. A null semantic doesn't
    // remove the symbol: it stays in the table and in allSymbolsWithVorlaneSemantic.
    state<VORProgramReserved>().semanticInfos->set(copyOf(symbol).get(), info);
}

static const VORShadableSemanticInfo* infoForSymbol(
    const VORProgramReserved& own, const HBString* symbol)
{
    // One empty info stands in for unknown symbols, so the callers can read its fields without a
    // null check and return null. It is leaked so that the plain pointer stays valid until the
    // process ends.
    static const auto none = VORShadableSemanticInfo::infoWithSemantic(nullptr).leak();
    auto info = own.semanticInfos->get<VORShadableSemanticInfo>(symbol);
    return info ? info : none;
}

HBRef<HBString> VORProgram::semanticForSymbol(const HBRef<HBString>& symbol) const
{
    return infoForSymbol(state<VORProgramReserved>(), symbol)->semantic;
}

HBRef<HBDictionary> VORProgram::optionsForSymbol(const HBRef<HBString>& symbol) const
{
    return infoForSymbol(state<VORProgramReserved>(), symbol)->options;
}

HBArrayOf<HBString> VORProgram::allSymbolsWithVorlaneSemantic() const
{
    return HBArrayOf<HBString>(
        HBDictionaryCreateKeyArray(state<VORProgramReserved>().semanticInfos).get());
}

void VORProgram::setSemanticInfos(const HBRef<HBDictionary>& infos)
{
    // Fills a new table, so the caller's dictionary is never shared. Entries whose key isn't a
    // string or whose value isn't a VORShadableSemanticInfo are dropped, and null leaves the
    // program without semantics.
    auto own = HBMutableDictionaryCreate();
    if (infos) {
        for (auto [symbol, info] : *infos) {
            if (HBCast<HBString>(symbol) && HBCast<VORShadableSemanticInfo>(info))
                own->set(symbol, info);
        }
    }
    state<VORProgramReserved>().semanticInfos = own;
}

HBRef<VORProgramDelegate> VORProgram::delegate() const
{
    auto& own = state<VORProgramReserved>();
    std::lock_guard lock(own.mutex);
    // The weak reference becomes a strong one under the lock, so the delegate stays alive while
    // the caller uses it, even if another thread replaces it meanwhile.
    return own.delegate.get();
}

void VORProgram::setDelegate(const HBRef<VORProgramDelegate>& delegate)
{
    auto& own = state<VORProgramReserved>();
    // Made before the lock and swapped in under it. The old reference ends up in this local, which
    // is destroyed only after the lock is released.
    HBWeak<VORProgramDelegate> weak(delegate);
    std::lock_guard lock(own.mutex);
    std::swap(own.delegate, weak);
}
