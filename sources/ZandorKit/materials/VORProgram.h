#pragma once

#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBError.h"
#include "ZandorKit/classes/VORObject.h"

struct VORProgram;
struct VORRenderer;

extern VORClass kVORProgramClass;
extern HBClass kVORProgramDelegateClass;
extern HBClass kVORShadableSemanticInfoClass;

// Posted around each change of a program, which is the object. Where one symbol is concerned the
// payload is {"parameter": symbol}.
extern HBString* const VORProgramWillChangeNotification;
extern HBString* const VORProgramDidChangeNotification;

// Sets values for a program, on the thread that draws, and hears of GL's complaints about its
// texts.
struct VORProgramDelegate : HBObject {
    static constexpr HBClass& kClass = kVORProgramDelegateClass;

    // For each attribute and uniform of the linked program, before a node is drawn and afterwards.
    // True when the value has been set here.
    virtual bool programBindValueForSymbol(const HBRef<VORProgram>&, const HBRef<HBString>& symbol,
        int32_t location, uint32_t programID, const HBRef<VORRenderer>&)
    {
        (void)symbol, (void)location, (void)programID;
        return false;
    }
    virtual void programUnbindValueForSymbol(const HBRef<VORProgram>&,
        const HBRef<HBString>& symbol, int32_t location, uint32_t programID,
        const HBRef<VORRenderer>&)
    {
        (void)symbol, (void)location, (void)programID;
    }
    // By default errors go to the log, as they do without a delegate.
    virtual void programHandleError(const HBRef<VORProgram>&, const HBRef<HBError>& error);
    // By default what the material or geometry says.
    virtual bool programIsOpaque(const HBRef<VORProgram>&, bool isOpaque) { return isOpaque; }
};

// What the engine is to put into one symbol.
struct VORShadableSemanticInfo : HBObject {
    static constexpr HBClass& kClass = kVORShadableSemanticInfoClass;

    static HBRef<VORShadableSemanticInfo> infoWithSemantic(
        const HBRef<HBString>& semantic, const HBRef<HBDictionary>& options = nullptr);

    HBRef<HBString> semantic;
    HBRef<HBDictionary> options;
};

// GLSL of the application in place of the generated one. One program can serve many materials and
// geometries, which follow its changes.
struct VORProgram : VORObject {
    static constexpr VORClass& kClass = kVORProgramClass;

    static HBRef<VORProgram> program();
    HBRef<VORProgram> copy() const { return VORCopy(this); }

    // It draws once it has both.
    HBRef<HBString> vertexShader() const;
    void setVertexShader(const HBRef<HBString>& source);
    HBRef<HBString> fragmentShader() const;
    void setFragmentShader(const HBRef<HBString>& source);
    HBRef<HBString> name() const;
    void setName(const HBRef<HBString>& name);

    // What the engine is to put into an attribute or uniform: a semantic of geometry sources, such
    // as VORGeometrySourceSemanticVertex, or one of the transforms in VORNode.h. These are
    // mat4, VORNormalTransform, too. Texture coordinates take the option "mappingChannel".
    void setSemantic(const HBRef<HBString>& semantic, const HBRef<HBString>& symbol,
        const HBRef<HBDictionary>& options = nullptr);
    HBRef<HBString> semanticForSymbol(const HBRef<HBString>& symbol) const;
    HBRef<HBDictionary> optionsForSymbol(const HBRef<HBString>& symbol) const;
    HBArrayOf<HBString> allSymbolsWithVorlaneSemantic() const;
    // All at once: VORShadableSemanticInfo by symbol. Materials that have the program already don't
    // hear of it.
    void setSemanticInfos(const HBRef<HBDictionary>& infos);

    HBRef<VORProgramDelegate> delegate() const; // not kept
    void setDelegate(const HBRef<VORProgramDelegate>& delegate);

protected:
    VORProgram();

    HBRef<VORObject> createCopy() const override;
};
