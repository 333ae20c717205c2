/*
 * Turns GLSL text, or parts that are already separate, into a shader modifier. Text goes through
 * Parser, which sorts its lines into declaration, code, uniforms and flags and hands them to
 * ZDRShaderModifierCreateWithComponents, where both ways meet. That function copies the parts,
 * searches them for known words to find the defines, texture coordinates and standard uniforms
 * they need, and takes a digest at the end. The getters then read these stored results.
 */
#include "ZandorRuntime/FX/ZDRShaderModifier.h"

#include "Host/Base/HBDigest.h"
#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/FX/ZDRShaderStandardUniforms.h"
#include "ZandorRuntime/Foundation/ZDRGLSLTokens.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRSourceCode.h"

#include <algorithm>
#include <cstring>

constinit HBClass kZDRShaderModifierContextClass{
    .name = "ZDRShaderModifier",
    .copyDescription = [](const HBObject*) { return HBRef<HBString>("<ZDRShaderModifierRef>"_hb); },
};

uint32_t ZDRShaderModifierGetTypeID()
{
    return ZDRTypeRegister(kZDRShaderModifierContextClass);
}

// Parsing

namespace {

// Good for one text: strings, uniforms and flags gather over its life and nothing resets them. The
// section pointer aims at a member of the same object, so a copied Parser would write into the
// strings of the first.
class Parser {
public:
    HBRef<ZDRShaderModifier> parse(std::string_view text, ZDRShaderModifierEntryPoint entryPoint);

private:
    void parseLine(std::string_view line);
    void parseUniforms(std::string_view line);

    std::string unsectioned, declaration, body;
    std::string* section = &unsectioned;
    HBRef<HBMutableDictionary> uniforms = HBMutableDictionaryCreate();
    uint16_t flags = 0;
};

} // namespace

// `uniform float a, b = 2.; uniform vec2 c;`
void Parser::parseUniforms(std::string_view line)
{
    ZDRGLSLTokens tokens(line);
    // In the example above, the first round records a and b as float, the second c as vec2. The
    // first token that is not `uniform` ends the search, so other code behind the declarations is
    // not taken for names.
    for (std::string_view token = tokens.next(); token == "uniform"; token = tokens.next()) {
        ZDRBaseType type = ZDRBaseTypeFromString(tokens.next());
        bool isName = true;
        int depth = 0; // of parentheses, in which commas separate something else
        for (token = tokens.next(); !token.empty() && token != ";"; token = tokens.next()) {
            // With an unknown type nothing is recorded, though parseLine has already put the line
            // into the declaration.
            if (isName && type != kZDRBaseTypeNone && ZDRGLSLTokens::isWord(token))
                uniforms->set(HBStringCreate(token).get(), HBNumberCreate(int32_t(type)));
            // For `uniform vec2 c = vec2(x, y), d;` the comma between x and y is at depth 1 and
            // starts no name. The one behind the parenthesis is at depth 0, so c and d are
            // recorded and y is not.
            depth += (token == "(") - (token == ")");
            isName = token == "," && !depth;
        }
    }
}

void Parser::parseLine(std::string_view line)
{
    auto isPragma = [line](std::string_view text) { return ZDRSourceCodeHasPrefix(line, text); };
    if (isPragma("#pragma opaque")) {
        flags |= kZDRShaderModifierOpaque;
    } else if (isPragma("#pragma transparent")) {
        flags |= kZDRShaderModifierTransparent;
    } else if (isPragma("uniform")) {
        // A prefix can also begin a longer word, such as `uniformScale`, so the whole first token
        // is compared. A line that fails is logged and goes into no section.
        if (ZDRGLSLTokens(line).next() != "uniform") {
            ZDRLogErr("syntax error in the uniform declaration : %@", HBStringCreate(line));
            return;
        }
        // Goes here whatever section is open, because GLSL allows uniforms only at global scope.
        declaration.append(line).append("\n");
        parseUniforms(line);
    } else if (isPragma("#pragma declaration")) {
        section = &declaration;
    } else if (isPragma("#pragma body")) {
        if (section == &unsectioned)
            declaration.append(unsectioned);
        section = &body;
    } else {
        section->append(line).append("\n");
    }
}

HBRef<ZDRShaderModifier> Parser::parse(
    std::string_view text, ZDRShaderModifierEntryPoint entryPoint)
{
    for (std::string_view line : HBSplit(text, "\n"))
        parseLine(line);
    const std::string& code = section == &unsectioned ? unsectioned : body;
    return ZDRShaderModifierCreateWithComponents(HBStringCreate(code).get(),
        HBStringCreate(declaration).get(), nullptr, uniforms, entryPoint, nullptr, flags);
}

HBRef<ZDRShaderModifier> ZDRShaderModifierCreate(
    const HBString* text, ZDRShaderModifierEntryPoint entryPoint)
{
    return Parser().parse(text->text(), entryPoint);
}

// What a text needs

namespace {

// If the word occurs in a modifier, the define is set. A mask of 0 means that the row concerns no
// effect property's coordinates.
struct Need {
    std::string_view word; // in the text
    HBString* define;
    uint16_t texcoordMask = 0;
};

constexpr uint16_t maskOf(ZDREffectProperty property)
{
    // A property with the value 3 gives 0x8. There is room for the values 0 to 15; the bit of a
    // higher one would be lost in the cast.
    return uint16_t(1 << property);
}

} // namespace

// One word may have several rows, and each that matches sets its define. Longer words contain
// shorter ones: `_surface.diffuseTexcoord` sets USE_DIFFUSE as well as USE_DIFFUSETEXCOORD.
static constexpr Need kNeeds[] = {
    {"_surface.view", "USE_VIEW"_hb},
    {"_surface.normal", "USE_NORMAL"_hb},
    {"_surface.normalTexcoord", "USE_NORMALTEXCOORD"_hb, maskOf(kZDREffectPropertyNormal)},
    {"_surface.position", "USE_POSITION"_hb},
    {"_surface.tangent", "USE_TANGENT"_hb},
    {"_surface.bitangent", "USE_BITANGENT"_hb},
    {"_surface.ambient", "USE_AMBIENT"_hb},
    {"_surface.ambientTexcoord", "USE_AMBIENTTEXCOORD"_hb, maskOf(kZDREffectPropertyAmbient)},
    {"_surface.diffuse", "USE_DIFFUSE"_hb},
    {"_surface.diffuseTexcoord", "USE_DIFFUSETEXCOORD"_hb, maskOf(kZDREffectPropertyDiffuse)},
    {"_surface.specular", "USE_SPECULAR"_hb},
    {"_surface.specularTexcoord", "USE_SPECULARTEXCOORD"_hb, maskOf(kZDREffectPropertySpecular)},
    {"_surface.emission", "USE_EMISSION"_hb},
    {"_surface.emissionTexcoord", "USE_EMISSIONTEXCOORD"_hb, maskOf(kZDREffectPropertyEmission)},
    {"_surface.multiply", "USE_MULTIPLY"_hb},
    {"_surface.multiplyTexcoord", "USE_MULTIPLYTEXCOORD"_hb, maskOf(kZDREffectPropertyFilter)},
    {"_surface.transparent", "USE_TRANSPARENT"_hb},
    {"_surface.transparentTexcoord", "USE_TRANSPARENTTEXCOORD"_hb,
        maskOf(kZDREffectPropertyTransparent)},
    {"_surface.reflective", "USE_REFLECTIVE"_hb},
    {"_surface.shininess", "USE_SHININESS"_hb},
    {"_surface.fresnel", "USE_FRESNEL"_hb},
    {"_geometry.normal", "USE_NORMAL"_hb},
    {"_geometry.tangent", "USE_TANGENT"_hb},
    {"_geometry.color", "USE_VERTEX_COLOR"_hb},
    // Which of them an index picks is not known.
    {"_geometry.texcoords", "NEED_IN_TEXCOORD0"_hb},
    {"_geometry.texcoords", "NEED_IN_TEXCOORD1"_hb},
    {"_geometry.texcoords", "NEED_IN_TEXCOORD2"_hb},
    {"_geometry.texcoords", "NEED_IN_TEXCOORD3"_hb},
    {"_geometry.texcoords", "NEED_IN_TEXCOORD4"_hb},
    {"_geometry.texcoords", "NEED_IN_TEXCOORD5"_hb},
    {"_geometry.texcoords", "NEED_IN_TEXCOORD6"_hb},
    {"_geometry.texcoords", "NEED_IN_TEXCOORD7"_hb},
};

static bool mentions(const ZDRShaderModifier* modifier, std::string_view word)
{
    return (modifier->code && modifier->code->contains(word))
        || (modifier->declaration && modifier->declaration->contains(word));
}

static HBRef<HBDictionary> findDefines(const ZDRShaderModifier* modifier, HBDictionary* given)
{
    // Works on a copy, so the caller's dictionary is left as it is.
    auto defines = given ? HBDictionaryCreateMutableCopy(given) : HBMutableDictionaryCreate();
    for (const Need& need : kNeeds) {
        // Replaces the value of a define that the caller gave under the same name.
        if (mentions(modifier, need.word))
            defines->set(need.define, "2"_hb);
    }
    return defines->count() ? HBDictionaryCreateCopy(defines) : nullptr;
}

static uint16_t findTexcoords(const HBDictionary* defines)
{
    uint16_t mask = 0;
    for (const Need& need : kNeeds) {
        // Goes by the defines and not by the text, so USE_DIFFUSETEXCOORD given by a caller sets
        // the diffuse bit even if the code does not mention the word.
        if (need.texcoordMask && defines && defines->contains(need.define))
            mask |= need.texcoordMask;
    }
    return mask;
}

static HBRef<HBDictionary> findStandardUniforms(const ZDRShaderModifier* modifier)
{
    auto found = HBMutableDictionaryCreate();
    for (auto [name, uniform] : ZDRShaderGetStandardUniforms()) {
        // The declaration is searched too, so a standard uniform used only in a helper function
        // there is found.
        if (mentions(modifier, name->text()))
            found->set(name, uniform.typeName);
    }
    return found->count() ? HBDictionaryCreateCopy(found) : nullptr;
}

static std::vector<ZDRShaderModifier::Uniform> nameUniforms(const HBDictionary* uniforms)
{
    std::vector<ZDRShaderModifier::Uniform> names;
    if (!uniforms)
        return names;
    for (auto [key, type] : *uniforms) {
        auto name = static_cast<HBString*>(key);
        // A uniform named `noise` gets `u_noiseTextureMatrix`. The name is built for each uniform,
        // whatever its type.
        std::string matrixName = "u_" + std::string(name->text()) + "TextureMatrix";
        names.push_back({name, HBStringCreate(matrixName)});
    }
    return names;
}

HBRef<ZDRShaderModifier> ZDRShaderModifierCreateWithComponents(HBString* code,
    HBString* declaration, HBDictionary* defines, HBDictionary* uniforms,
    ZDRShaderModifierEntryPoint entryPoint, const ZDRShaderModifierHooks* hooks, uint16_t flags)
{
    auto modifier = HBCreate<ZDRShaderModifier>();
    // Missing code is logged but does not stop the creation: the caller still gets a modifier,
    // with code null.
    if (code && !code->isEmpty())
        modifier->code = HBStringCreateCopy(code);
    else
        ZDRLogErr("modifier without code is invalid");
    if (declaration && !declaration->isEmpty())
        modifier->declaration = HBStringCreateCopy(declaration);
    if (uniforms && uniforms->count())
        modifier->uniforms = HBDictionaryCreateCopy(uniforms);
    modifier->uniformNames = nameUniforms(modifier->uniforms);
    modifier->entryPoint = entryPoint;
    if (hooks)
        modifier->hooks = *hooks;

    // The order counts from here on. The searches read the code and declaration set above, and
    // findTexcoords needs the finished defines.
    modifier->defines = findDefines(modifier, defines);
    modifier->texcoordMask = findTexcoords(modifier->defines);
    modifier->standardUniforms = findStandardUniforms(modifier);
    // Has to come before the tangent bit is added, or this assignment would wipe it out.
    modifier->flags = flags;
    if (modifier->defines
        && (modifier->defines->contains("USE_TANGENT"_hb)
            || modifier->defines->contains("USE_BITANGENT"_hb)))
        modifier->flags |= kZDRShaderModifierUsesTangents;

    // Taken last, since it covers the flags and defines worked out above.
    HBMD5 md5;
    ZDRShaderModifierUpdateHashCode(modifier, md5);
    auto digest = md5.finish();
    static_assert(sizeof digest == sizeof modifier->digest);
    std::memcpy(modifier->digest.data(), digest.data(), sizeof digest);
    return modifier;
}

HBString* ZDRShaderModifierGetDeclaration(const ZDRShaderModifier* modifier)
{
    return modifier->declaration;
}

HBString* ZDRShaderModifierGetCode(const ZDRShaderModifier* modifier)
{
    return modifier->code;
}

HBDictionary* ZDRShaderModifierGetDefines(const ZDRShaderModifier* modifier)
{
    return modifier->defines;
}

HBDictionary* ZDRShaderModifierGetStandardUniformsUsed(const ZDRShaderModifier* modifier)
{
    return modifier->standardUniforms;
}

HBDictionary* ZDRShaderModifierGetUniforms(const ZDRShaderModifier* modifier)
{
    return modifier->uniforms;
}

ZDRBaseType ZDRShaderModifierGetUniformType(const ZDRShaderModifier* modifier, const HBString* name)
{
    auto type = modifier->uniforms ? modifier->uniforms->get<HBNumber>(name) : nullptr;
    // The types are stored as numbers, as parseUniforms does it, and a dictionary given by a
    // caller must do the same. An undeclared name gives kZDRBaseTypeNone.
    return type ? ZDRBaseType(type->integer()) : kZDRBaseTypeNone;
}

ZDRShaderModifierEntryPoint ZDRShaderModifierGetEntryPoint(const ZDRShaderModifier* modifier)
{
    return modifier->entryPoint;
}

uint16_t ZDRShaderModifierGetFlags(const ZDRShaderModifier* modifier)
{
    return modifier->flags;
}

uint16_t ZDRShaderModifierGetTexcoordMask(const ZDRShaderModifier* modifier)
{
    return modifier->texcoordMask;
}

// Each text with the zero behind it, so that none runs into the next.
static void update(HBMD5& md5, const HBString* text)
{
    // "ab" and "c" are hashed as five bytes, with a zero behind the b, and so differ from "a" and
    // "bc". Null counts as one zero byte, the same as an empty text.
    md5.update(text ? text->utf8() : "", text ? text->text().size() + 1 : 1);
}

// The texture coordinate mask and standard uniforms are left out because they follow from the
// fields hashed here. Hooks go in as addresses, which can differ from run to run, so a digest
// should not be kept beyond the process.
void ZDRShaderModifierUpdateHashCode(const ZDRShaderModifier* modifier, HBMD5& md5)
{
    md5.update(&modifier->entryPoint, sizeof modifier->entryPoint);
    update(md5, modifier->code);
    update(md5, modifier->declaration);
    md5.update(&modifier->flags, sizeof modifier->flags);
    // Texts that are the same can come with functions that are not.
    md5.update(&modifier->hooks, sizeof modifier->hooks);
    if (!modifier->defines)
        return;
    std::vector<std::pair<const HBString*, const HBString*>> defines;
    for (auto [name, value] : *modifier->defines)
        defines.emplace_back(static_cast<HBString*>(name), static_cast<HBString*>(value));
    // Sorted by name so that equal defines give an equal digest, in whatever order the dictionary
    // yields them.
    std::ranges::sort(defines, {}, [](auto& define) { return define.first->text(); });
    for (auto [name, value] : defines) {
        update(md5, name);
        update(md5, value);
    }
}

void ZDRShaderModifierAssignUniforms(ZDRShaderModifier* modifier, ZDRFXGLSLProgram* program)
{
    // Null for a modifier made from an application's text, since Parser passes no hooks.
    if (modifier->hooks.assignUniforms)
        modifier->hooks.assignUniforms(modifier, program);
}
