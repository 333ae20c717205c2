/*
 * Checks what VORInitializeJavascriptContext makes visible to scripts: classes with their
 * properties and functions, constants, and classes that an application adds. Nearly all checks are
 * scripts whose result is compared as text, so the order of properties counts too. A table
 * describes the built-in classes, while a small native class defined here stands for those of an
 * application. The last test covers contexts that are set up one after another, and one that is
 * set up twice.
 */
#include "ScriptContext.h"

#include <gtest/gtest.h>

// Declared ahead because Ferry refers to it, while its definition further down needs the complete
// Ferry. Both stand outside the unnamed namespace, so that they name the same object.
extern VORClass kFerryClass;

namespace {

struct Ferry : VORNode {
    static constexpr VORClass& kClass = kFerryClass;

    // Each effect can be seen from a script: the car raises the number of child nodes, and the
    // doubled weight shows that the argument arrived and the result came back.
    double load(const HBRef<VORNode>& car, double weight)
    {
        addChildNode(car);
        return weight * 2;
    }
};

} // namespace

// Ferry has no fields for mass and port; a name and a type are enough for a custom property. The
// function is bound through a pointer to the member, which carries the types of its arguments and
// result.
static constexpr VORMember kFerryMembers[] = {
    VORCustomProperty<double>("mass"_hb),
    VORCustomProperty<VORVector3>("port"_hb),
    VORMessage<&Ferry::load>("load"_hb),
};
// With constinit the description is complete before any code runs at startup, so its use can't
// depend on the order in which files are initialized. The base links it to the node class, from
// which scripts inherit members such as childNodes.
constinit VORClass kFerryClass{{
    .name = "Ferry",
    .base = &kVORNodeClass,
    .members = kFerryMembers,
    .create = HBCreateInstance<Ferry>,
}};

// What for (const key in object) gives, and which functions there are besides those of each object.
static const struct {
    // The object is an expression that is evaluated anew for each check. The keys must match
    // exactly and in order, so a new property of a class needs a change here. The functions are
    // only those that must at least exist; as the keys don't contain them, they must also stay
    // hidden from for-in loops.
    const char *object, *keys, *functions;
} kClasses[] = {
    {"new VORNode()",
        "transform,position,rotation,pivot,scale,worldTransform,hidden,opacity,renderingOrder,"
        "parentNode,childNodes,light,camera,geometry,name,presentationNode,rendererDelegate,"
        "targetNode",
        "insertChildNodeAtIndex replaceChildNodeWith addChildNode childNodeWithNameRecursively "
        "childNodeWithName childNodesWithAttribute copy removeFromParentNode clone getBoundingBox "
        "getBoundingSphere addAnimationForKey addAnimation removeAnimationForKey animationForKey "
        "pauseAnimationForKey resumeAnimationForKey removeAllAnimations animationKeys"},
    {"new VORPlane()",
        "width,height,cornerRadius,widthSegmentCount,heightSegmentCount,cornerSegmentCount,name,"
        "materials,firstMaterial",
        "removeMaterial insertMaterialAtIndex materialWithName replaceMaterial "
        "geometryWithSourcesAndElements geometrySourcesForSemantic geometryElementCount "
        "geometryElementAtIndex addAnimationForKey addAnimation removeAllAnimations "
        "removeAnimationForKey animationKeys animationForKey pauseAnimationForKey "
        "resumeAnimationForKey copy getBoundingBox getBoundingSphere"},
    {"new VORBox()",
        "width,height,length,chamferRadius,widthSegmentCount,heightSegmentCount,"
        "lengthSegmentCount,chamferSegmentCount,name,materials,firstMaterial",
        "copy"},
    {"new VORPyramid()",
        "width,height,length,widthSegmentCount,heightSegmentCount,lengthSegmentCount,name,"
        "materials,firstMaterial",
        "copy"},
    {"new VORSphere()", "radius,geodesic,hemispheric,segmentCount,name,materials,firstMaterial",
        "copy"},
    {"new VORCylinder()",
        "radius,height,radialSegmentCount,heightSegmentCount,name,materials,firstMaterial", "copy"},
    {"new VORCone()",
        "topRadius,height,bottomRadius,radialSegmentCount,heightSegmentCount,name,materials,"
        "firstMaterial",
        "copy"},
    {"new VORTube()",
        "innerRadius,outerRadius,height,radialSegmentCount,heightSegmentCount,name,materials,"
        "firstMaterial",
        "copy"},
    {"new VORCapsule()",
        "capRadius,height,radialSegmentCount,heightSegmentCount,capSegmentCount,name,materials,"
        "firstMaterial",
        "copy"},
    {"new VORTorus()",
        "ringRadius,pipeRadius,ringSegmentCount,pipeSegmentCount,name,materials,firstMaterial",
        "copy"},
    {"new VORFloor()",
        "reflectivity,reflectionBlur,reflectionFalloffEnd,reflectionFalloffStart,"
        "reflectionJittering,name,materials,firstMaterial",
        "copy"},
    {"new VORLight()",
        "type,color,name,castsShadow,shadowColor,shadowRadius,presentationLight,attenuationStart,"
        "attenuationEnd,attenuationFalloffExponent,spotInnerAngle,spotOuterAngle,fresnelExponent,"
        "zNear,zFar",
        "addAnimation copy"},
    {"new VORCamera()",
        "name,xFov,yFov,zNear,zFar,orthographicScale,usesOrthographicProjection,"
        "projectionTransform,focalDistance,aperture,presentationCamera",
        "addAnimation copy"},
    {"new VORMorpher()", "name,usesNormalizedWeights,presentationMorpher", "addAnimation copy"},
    {"new VORScene()", "rootNode,startTime,endTime,frameRate", "addAnimation"},
    {"new VORMaterial()",
        "name,diffuse,ambient,specular,emission,transparent,reflective,multiply,normal,shininess,"
        "transparency,transparencyMode,indexOfRefraction,fresnelExponent,litPerPixel,doubleSided,"
        "cullMode,program,lightingModelName,contents,locksAmbientWithDiffuse,presentationMaterial,"
        "avoidsOverLighting,writesToDepthBuffer,readsFromDepthBuffer",
        "addAnimation copy"},
    {"new VORMaterial().diffuse",
        "contents,minificationFilter,magnificationFilter,mipFilter,contentsTransform,wrapS,wrapT",
        "addAnimation animationKeys"},
    {"new VORBoundingBox()", "min,max", ""},
    {"new VORBoundingSphere()", "center,radius", ""},
    {"VORTransaction", "animationDuration,animationTimingFunction,disableActions",
        "begin commit flush lock unlock"},
    {"new VORColor()", "r,g,b,a", ""},
    {"new VORVector2()", "x,y", ""},
    {"new VORVector3()", "x,y,z", "dot multMatrix4x4 length"},
    {"new VORVector4()", "x,y,z,w", ""},
    {"new VORTransform()", "m11,m12,m13,m14,m21,m22,m23,m24,m31,m32,m33,m34,m41,m42,m43,m44",
        "makeIdentity invert makeScale makeTranslation"},
    {"new VORTimingFunction('easeIn')", "", ""},
    {"new VORAnimation()", "keyPath,fromValue,toValue,repeatCount,timingFunction,duration", ""},
    {"new VORAnimationGroup()", "", ""},
    {"new VORKeyframeAnimation()", "", ""},
    {"new VORLayer()", "contents", ""},
    {"new VORImage()", "", ""},
};

TEST(VORInitializeJavascriptContext, ShowsAllOfEachClass)
{
    // Collecting at each native call is turned off here, as the table makes many objects and reads
    // many properties.
    ScriptContext scripts(false);
    for (auto& [object, keys, functions] : kClasses) {
        SCOPED_TRACE(object);
        // The loop also visits inherited properties, which is why the row of a sphere includes
        // name and materials. The braces keep the constant local, so that the next row can declare
        // it again in the same context.
        EXPECT_EQ(scripts.run(HBFormat("{ const keys = []; for (const key in %s) keys.push(key);"
                                       "keys.join() }",
                      object)),
            keys);
        // The filter keeps the names that are not functions, so a failure prints just what is
        // missing. Testing the name first drops the empty part that split gives after a trailing
        // space, as in a row without functions of its own.
        EXPECT_EQ(scripts.run(HBFormat("{ const object = %s;"
                                       "'description toString %s'.split(' ').filter(name =>"
                                       "name && typeof object[name] != 'function').join() }",
                      object, functions)),
            "");
    }
}

// A renderer made natively can be handed to scripts and shows its properties, although its class
// has no global name.
TEST(VORInitializeJavascriptContext, ShowsRenderersWithoutAConstructorForThem)
{
    ScriptContext scripts;
    auto renderer = VORRenderer::offscreenRendererWithSize({8, 8});
    scripts.context->globalValue()->setValue(renderer, "renderer"_hb);
    EXPECT_EQ(scripts.run("{ const keys = []; for (const key in renderer) keys.push(key);"
                          "keys.join() }"),
        "scene,currentTime,jitteringEnabled,delegate,playing,isPlaying,loops,pointOfView");
    // The operator typeof gives "undefined" for an unknown name where a plain use would throw, so
    // the three answers can be joined into one text.
    EXPECT_EQ(scripts.run("typeof VORRenderer + typeof VORGeometry + typeof VORMaterialProperty"),
        "undefinedundefinedundefined");
    // The object still leads to a constructor, but calling it with new throws an error that names
    // the class.
    EXPECT_EQ(scripts.run("new renderer.constructor()"),
        "Error: VORRenderer has no constructor at test.js:1");
}

TEST(VORInitializeJavascriptContext, KnowsTheClassesOfApplications)
{
    ScriptContext scripts;
    auto global = scripts.context->globalValue();
    // The class isn't among those set up with the context, so the test adds it as a constant under
    // the name by which scripts call it.
    global->setConstantValue(scripts.context->valueWithClass(kFerryClass), "Ferry"_hb);
    // The parts of the result in turn: the mass as set, the z of the port, 4 * 2 = 8 from load,
    // one child node added by it, and the inheritance from VORNode.
    EXPECT_EQ(scripts.run("const ferry = new Ferry(); ferry.mass = 2.5;"
                          "ferry.port = new VORVector3(1, 2, 3);"
                          "[ferry.mass, ferry.port.z, ferry.load(new VORNode(), 4),"
                          "ferry.childNodes.length, ferry instanceof VORNode].join()"),
        "2.5,3,8,1,true");
    // The earlier constant is still known to this second script, and the object behind it is a
    // real Ferry, made by the create function of its class.
    EXPECT_TRUE(HBCast<Ferry>(scripts.evaluate("ferry")->object()));
}

TEST(VORInitializeJavascriptContext, DefinesConstantsOnceInEachContext)
{
    // The second round gets a new context, which would lack the constants if they were defined
    // only once in the process.
    for (int i = 0; i < 2; i++) {
        ScriptContext scripts;
        EXPECT_EQ(scripts.run("const node = VORNode;"
                              "[VORFilterModeNone, VORFilterModeNearest, VORFilterModeLinear,"
                              "VORWrapModeClamp, VORWrapModeRepeat, VORWrapModeClampToBorder,"
                              "VORWrapModeMirror, kVORGeometryAttribute, kVORCameraAttribute,"
                              "VorlaneIsLoaded].join()"),
            "0,1,2,1,2,3,4,kMeshKey,kCameraKey,1");
        // Setting up the same context again must neither fail nor replace the classes. The
        // constant node, taken from VORNode before, allows the comparison that follows.
        VORInitializeJavascriptContext(scripts.context);
        // Outside strict mode, writing to or deleting a constant global does nothing and throws
        // nothing, so the script reaches its comparison.
        EXPECT_EQ(scripts.run("VORNode = 3; delete VORNode; node === VORNode"), "true");
        EXPECT_EQ(scripts.run("new VORTransaction()"),
            "TypeError: VORTransaction is not a constructor at test.js:1");
    }
    // This context is made directly, because the constructor of ScriptContext would already have
    // put the classes into it. Called with the second argument, the function must leave VORNode
    // undefined there.
    auto context = VORJSBGlobalContext::context();
    VORInitializeJavascriptContext(context, &context);
    EXPECT_FALSE(context->globalValue()->hasValueForKey("VORNode"_hb));
}
