/*
 * Backs two string properties that choose a scene. A setter keeps its own copy of the text, makes
 * a URL of it and gives the owner the scene from there. Setting one leaves the other's text alone,
 * and the later call decides the scene.
 */
#include "Host/Base/HBURL.h"
#include "ZandorKit/Velkor/VORSourcePropertiesInternal.h"
#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/context/VORRendererOwner.h"

void VORSourceProperties::install(GObjectClass* type, guint path, guint url)
{
    for (auto [number, name] : {std::pair(path, "path"), std::pair(url, "url")})
        g_object_class_install_property(type, number,
            g_param_spec_string(name, nullptr, nullptr, nullptr, GParamFlags(G_PARAM_READWRITE)));
}

static void open(VORRendererOwner* owner, const HBRef<HBURL>& url)
{
    owner->setScene(url ? VORScene::sceneWithURL(url) : nullptr);
}

static bool isEmpty(const char* text)
{
    return !text || !*text;
}

// Frees the former text first. A value without a string leaves null, which isEmpty() accepts.
static void keep(char*& text, const GValue* value)
{
    g_free(text);
    text = g_value_dup_string(value);
}

void VORSourceProperties::setPath(VORRendererOwner* owner, const GValue* value)
{
    keep(path, value);
    open(owner, isEmpty(path) ? nullptr : HBURLCreateWithFileSystemPath(path));
}

void VORSourceProperties::setURL(VORRendererOwner* owner, const GValue* value)
{
    keep(url, value);
    open(owner, isEmpty(url) ? nullptr : HBURLCreate(url));
}

void VORSourceProperties::clear()
{
    g_free(path);
    g_free(url);
}
