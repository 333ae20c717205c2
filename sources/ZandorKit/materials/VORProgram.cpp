#include "ZandorKit/materials/VORProgram.h"

#include "Host/Base/HBLock.h"
#include "Host/Base/HBNotificationCenter.h"
#include "ZandorKit/classes/VORObjectInternal.h"

#include <memory>

HBString* const VORProgramWillChangeNotification = "VORProgramWillChangeNotification"_hb;
HBString* const VORProgramDidChangeNotification = "VORProgramDidChangeNotification"_hb;

// The delegate is read while frames are drawn.
struct VORProgramReserved : VORObjectReserved {
    HBRef<HBString> vertexShader, fragmentShader, name;
    struct Semantic {
        HBRef<HBString> semantic;
        HBRef<HBDictionary> options;
    };
    HBTable<HBRef<HBString>, Semantic, HBObjectsByValue> semantics; // by symbol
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
constinit VORClass kVORProgramClass{{
    .name = "VORProgram",
    .base = &kVORObjectClass,
    .members = kMembers,
    .create = HBCreateInstance<VORProgram>,
}};

// Posts the one notification when it is made and the other one when it ends.
class ProgramChange {
public:
    explicit ProgramChange(VORProgram* program, HBDictionary* information = nullptr)
        : program(program)
        , information(information)
    {
        HBNotificationPost(VORProgramWillChangeNotification, program, information);
    }
    ~ProgramChange() { HBNotificationPost(VORProgramDidChangeNotification, program, information); }
    ProgramChange(const ProgramChange&) = delete;
    ProgramChange& operator=(const ProgramChange&) = delete;

private:
    VORProgram* program;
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
    auto copy = program();
    auto& own = state<VORProgramReserved>();
    auto& copied = copy->state<VORProgramReserved>();
    copied.vertexShader = own.vertexShader;
    copied.fragmentShader = own.fragmentShader;
    copied.name = own.name;
    copied.semantics = own.semantics;
    return copy;
}

static HBRef<HBString> copyOf(const HBRef<HBString>& text)
{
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

void VORProgram::setSemantic(const HBRef<HBString>& semantic, const HBRef<HBString>& symbol,
    const HBRef<HBDictionary>& options)
{
    auto information = HBDictionaryCreate({{"parameter"_hb, symbol}});
    ProgramChange change(this, information);
    state<VORProgramReserved>().semantics.set(HBStringCreateCopy(symbol), {semantic, options});
}

HBRef<HBString> VORProgram::semanticForSymbol(const HBRef<HBString>& symbol) const
{
    return state<VORProgramReserved>().semantics.get(symbol).semantic;
}

HBRef<HBDictionary> VORProgram::optionsForSymbol(const HBRef<HBString>& symbol) const
{
    return state<VORProgramReserved>().semantics.get(symbol).options;
}

HBArrayOf<HBString> VORProgram::allSymbolsWithVorlaneSemantic() const
{
    std::vector<HBRef<HBString>> symbols;
    for (auto [symbol, semantic] : state<VORProgramReserved>().semantics)
        symbols.push_back(symbol);
    return HBArrayOf<HBString>(symbols);
}

HBRef<VORProgramDelegate> VORProgram::delegate() const
{
    auto& own = state<VORProgramReserved>();
    std::lock_guard lock(own.mutex);
    return own.delegate.get();
}

void VORProgram::setDelegate(const HBRef<VORProgramDelegate>& delegate)
{
    auto& own = state<VORProgramReserved>();
    HBWeak<VORProgramDelegate> weak(delegate);
    std::lock_guard lock(own.mutex);
    std::swap(own.delegate, weak);
}
