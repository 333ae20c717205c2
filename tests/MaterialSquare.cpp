#include "MaterialSquare.h"
#include "GLPicture.h"
#include "PictureFiles.h"

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRGLSL.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerRegistry.h"

#include <cmath>
#include <epoxy/gl.h>
#include <gtest/gtest.h>

MaterialSquare::MaterialSquare(ZDRRendererContext* renderer)
    : renderer(renderer)
{
    engine->rendererContext = renderer;
    engine->resourceManager =
        ZDRResourceManagerRegistryGetResourceManagerForContext(renderer->glContext, true);
}

MaterialSquare::~MaterialSquare()
{
    ZDRRendererContextUnbindProgramObject(renderer);
    for (auto [program, object] : objects)
        glDeleteProgram(ZDRFXGLSLProgramObjectGetProgramID(object));
    glDeleteTextures(GLsizei(textures.size()), textures.data());
}

ZDRLight* MaterialSquare::addLight(ZDRLightType type, const ZDRVector3& place)
{
    auto light = ZDRLightCreate();
    ZDRLightSetType(light, type);
    auto lightNode = ZDRNodeCreate();
    ZDRTransformsSetPosition(ZDRNodeGetTransform(lightNode), place);
    ZDRNodeSetLight(lightNode, light);
    lights->append(lightNode);
    return light;
}

void MaterialSquare::setColor(ZDREffectProperty property, const ZDRColor4& color)
{
    ZDREffectCommonProfileSetColor(profile, property, &color);
}

void MaterialSquare::setPixel(ZDREffectProperty property, const Pixel& pixel)
{
    std::vector<uint8_t> bytes(pixel.begin(), pixel.end());
    ZDREffectCommonProfileSetImage(profile, property,
        ZDRImageCreateWithData(dataWith(encodePicture("png", 1, 1, 4, bytes)).get()).get());
    if (!textures[property])
        glGenTextures(1, &textures[property]);
    glBindTexture(GL_TEXTURE_2D, textures[property]);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, bytes.data());
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
}

HBRef<ZDRRendererElementProgramHashCode> MaterialSquare::makeHashCode()
{
    return ZDRRendererElementProgramHashCodeCreate(node, mesh, nullptr, lights, true, material);
}

ZDRFXGLSLProgram* MaterialSquare::getProgram()
{
    return HBCast<ZDRFXGLSLProgram>(
        ZDREngineContextEvaluateProgram(engine, node, mesh, material, profile, nullptr, lights));
}

ZDRFXGLSLProgramObject* MaterialSquare::getProgramObject()
{
    ZDRFXGLSLProgram* program = getProgram();
    HBRef<ZDRFXGLSLProgramObject>& made = objects[program];
    if (made)
        return made;
    auto text = [program](ZDRFXShaderStage stage) {
        return ZDRFXShaderGetSource(ZDRFXGLSLProgramGetShader(program, stage));
    };
    auto error = HBMutableStringCreate();
    uint32_t name = ZDRCreateProgramObject(
        renderer, text(kZDRFXShaderStageVertex), text(kZDRFXShaderStageFragment), false, error);
    EXPECT_TRUE(name) << error->text();
    made = ZDRFXGLSLProgramObjectCreateWithProgramID(name);
    EXPECT_TRUE(ZDRRendererContextFillProgramObjectLocations(renderer, program, made));
    return made;
}

void MaterialSquare::send(int64_t index, std::initializer_list<float> values) const
{
    if (at(index) == -1)
        return;
    if (values.size() == 1)
        glUniform1fv(at(index), 1, values.begin());
    else if (values.size() == 3)
        glUniform3fv(at(index), 1, values.begin());
    else
        glUniform4fv(at(index), 1, values.begin());
}

void MaterialSquare::sendMatrices()
{
    ZDRMatrix4x4 projection;
    ZDRMatrix4x4MakePerspective(&projection, 60, 60, 1, 100);
    ZDRRendererContextSetMatrix4x4(renderer, kZDRTransformStackProjection, projection);
    const ZDRMatrix4x4& model = ZDRNodeGetWorldMatrix(node);
    ZDRRendererContextSetMatrix4x4(renderer, kZDRTransformStackModel, model);
    auto normal = ZDRRendererContextComputeNormalMatrix(renderer);
    auto all = ZDRRendererContextComputeModelViewProjectionMatrix(renderer);
    const std::pair<int64_t, const ZDRMatrix4x4*> matrices[] = {{1, &model}, {3, &model},
        {5, &normal}, {6, &all}, {11, &kZDRMatrix4x4Identity}, {13, &projection},
        {15, &kZDRMatrix4x4Identity}};
    for (auto [index, matrix] : matrices)
        ZDRRendererContextSetMatrix4x4UniformAtLocation(renderer, at(index), matrix, 1);
    send(0, {float(time)});
    send(138, {1});
}

void MaterialSquare::sendLights()
{
    float ambient[3] = {};
    for (int64_t i = 0; i < std::min<int64_t>(lights->count(), 8); i++) {
        auto lightNode = lights->at<ZDRNode>(i);
        const ZDRLight* light = ZDRNodeGetLight(lightNode);
        const ZDRColor4& color = light->color;
        if (light->type == kZDRLightTypeAmbient) {
            ambient[0] += color.r;
            ambient[1] += color.g;
            ambient[2] += color.b;
            continue;
        }
        int64_t first = 17 + 10 * i;
        ZDRVector3 place;
        ZDRNodeGetWorldPosition(lightNode, &place);
        send(first + 2, {color.r, color.g, color.b, color.a});
        send(first + 3, {float(place.x), float(place.y), float(place.z)});
        send(first + 4, {0, 0, 1});

        float start = light->attenuation[0], end = light->attenuation[1];
        float exponent = light->attenuation[2];
        float properties[6] = {std::max(start, end)};
        if (exponent > 0 && start < end) {
            properties[0] = -1 / (end - start);
            properties[1] = 1 + start / (end - start);
            properties[2] = exponent;
        }
        double spot[3] = {};
        if (light->type == kZDRLightTypeSpot)
            ZDRLightComputeSpotAttenuations(light, spot);
        std::copy(spot, spot + 3, properties + 3);
        ZDRRendererContextSetFloatUniformAtLocation(renderer, at(first + 1), properties, 6);
    }
    send(135, {ambient[0], ambient[1], ambient[2], 1});
}

void MaterialSquare::sendProperty(
    int32_t property, int64_t color, int64_t intensity, int64_t texture)
{
    const ZDREffectSlot* slot = profile->slots[property];
    float i = slot->intensity;
    if (ZDREffectSlotHasContent(slot)) {
        if (!textures[property])
            return;
        glActiveTexture(GLenum(GL_TEXTURE0 + unit));
        glBindTexture(GL_TEXTURE_2D, textures[property]);
        ZDRRendererContextSetIntUniformAtLocation(renderer, at(texture), unit++);
        send(intensity, {i});
        return;
    }
    ZDRColor4 c = slot->color;
    if (property == kZDREffectPropertyFilter)
        send(color, {c.r * i + 1 - i, c.g * i + 1 - i, c.b * i + 1 - i, c.a});
    else
        send(color,
            {c.r * i, c.g * i, c.b * i, property == kZDREffectPropertyTransparent ? c.a * i : c.a});
}

void MaterialSquare::sendProperties()
{
    unit = 0;
    sendProperty(kZDREffectPropertyNormal, -1, 125, 124);
    sendProperty(kZDREffectPropertyDiffuse, 99, 100, 101);
    sendProperty(kZDREffectPropertyEmission, 111, 112, 113);
    sendProperty(kZDREffectPropertyFilter, 115, 116, 117);
    sendProperty(kZDREffectPropertyAmbient, 103, 104, 105);
    sendProperty(kZDREffectPropertySpecular, 107, 108, 109);
    sendProperty(kZDREffectPropertyReflective, 130, 131, 132);
    sendProperty(kZDREffectPropertyTransparent, 120, 121, 122);
    send(98, {std::min(profile->shininess, 1.0f) * 128});
    float n = profile->indexOfRefraction, r = (1 - n) / (1 + n) * (1 - n) / (1 + n);
    send(134, {r, 1 - r, profile->fresnelExponent});
}

// Either the program has blended its colours, or the blend colour does it.
void MaterialSquare::setBlending()
{
    auto hashCode = makeHashCode();
    float opacity = ZDRNodeGetWorldAlpha(node), t = profile->transparency;
    bool isConstant = ZDRRendererElementProgramHashCodeHasConstantAlpha(hashCode);
    bool isRGBZero = profile->transparencyMode == kZDRTransparencyModeRGBZero;
    if (opacity >= 1 && isConstant && ZDREffectCommonProfileIsOpaque(profile)) {
        glDisable(GL_BLEND);
        return;
    }
    glEnable(GL_BLEND);
    send(119, {isRGBZero ? t : t * opacity});
    send(8, {opacity});
    const ZDREffectSlot* diffuse = profile->slots[kZDREffectPropertyDiffuse];
    const ZDREffectSlot* transparent = profile->slots[kZDREffectPropertyTransparent];
    bool diffuseHasAlpha = diffuse->image ? !ZDREffectCommonProfileContentIsOpaqueForEffectProperty(
                               profile, kZDREffectPropertyDiffuse)
                                          : !isRGBZero && diffuse->color.a < 1;
    const ZDRColor4& c = transparent->color;
    if (ZDREffectSlotHasContent(transparent) || diffuseHasAlpha || !isConstant) {
        glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    } else if (isRGBZero) {
        float l = 0.212671f * c.r + 0.71516f * c.g + 0.072169f * c.b;
        glBlendColor((1 - t * c.r) * opacity, (1 - t * c.g) * opacity, (1 - t * c.b) * opacity,
            (1 - t * l) * opacity);
        glBlendFunc(GL_CONSTANT_COLOR, GL_ONE_MINUS_CONSTANT_COLOR);
    } else {
        glBlendColor(0, 0, 0, t * opacity * c.a);
        glBlendFunc(GL_CONSTANT_ALPHA, GL_ONE_MINUS_CONSTANT_ALPHA);
    }
}

void MaterialSquare::sendModifiers(bool bind)
{
    auto hashCode = makeHashCode();
    ZDREntity* owners[] = {material, ZDRNodeGetGeometry(node)};
    for (int32_t i = 0; i < 2; i++) {
        auto modifiers = ZDRRendererElementProgramHashCodeGetShaderModifiers(hashCode, i);
        for (int64_t j = 0; modifiers && j < modifiers->count(); j++) {
            auto modifier = modifiers->at<ZDRShaderModifier>(j);
            HBDictionary* values = ZDREntityGetShaderModifierUniforms(owners[i]);
            if (bind)
                unit += ZDRShaderModifierBindUniforms(modifier, engine, values, owners[i], unit);
            else
                ZDRShaderModifierUnbindUniforms(modifier, engine, values, owners[i]);
        }
    }
}

void MaterialSquare::drawSquare()
{
    GLuint vertexArray = 0, buffer = 0;
    glGenVertexArrays(1, &vertexArray);
    glBindVertexArray(vertexArray);
    glGenBuffers(1, &buffer);
    glBindBuffer(GL_ARRAY_BUFFER, buffer);
    const float corners[] = {-3, -3, -5, 3, -3, -5, -3, 3, -5, 3, 3, -5};
    glBufferData(GL_ARRAY_BUFFER, sizeof corners, corners, GL_STATIC_DRAW);
    glEnableVertexAttribArray(0);
    glVertexAttribPointer(0, 3, GL_FLOAT, GL_FALSE, 0, nullptr);
    glVertexAttrib3f(1, float(normal.x), float(normal.y), float(normal.z));
    glVertexAttrib4f(2, float(tangent.x), float(tangent.y), float(tangent.z), float(tangent.w));
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
    glDeleteBuffers(1, &buffer);
    glDeleteVertexArrays(1, &vertexArray);
}

Pixel MaterialSquare::draw(const ZDRColor4& background)
{
    GLPicture picture(65, 65);
    glDisable(GL_DEPTH_TEST);
    glClearColor(background.r, background.g, background.b, background.a);
    glClear(GL_COLOR_BUFFER_BIT);
    object = getProgramObject();
    ZDRRendererContextBindProgramObject(renderer, object);
    sendMatrices();
    sendLights();
    sendProperties();
    setBlending();
    sendModifiers(true);
    drawSquare();
    sendModifiers(false);
    glDisable(GL_BLEND);

    uint8_t bytes[4] = {};
    glReadPixels(32, 32, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, bytes);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    return {bytes[0], bytes[1], bytes[2], bytes[3]};
}
