/*
 * Turns the runtime's descriptions of an object's members into outline rows, and edited text back
 * into bytes at a member's address. The outline asks rowsBelow for the root first and then for the
 * members of a row's target; what a row stands for travels in its info as a Variable. An edit
 * comes back through setText with the same Variable, is parsed by type, written under the scene's
 * lock and passed on to the public object. Then the scene's observers are told and the outline
 * reads its rows again.
 */
#include "ZandorKit/Velkor/Tools/VORTypeInspectorInternal.h"

#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNotificationCenter.h"
#include "Host/Base/HBNumber.h"
#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRType.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <algorithm>
#include <cstring>

constinit HBClass kVORTypeInspectorClass{
    .name = "VORTypeInspector",
    .create = HBCreateInstance<VORTypeInspector>,
};

static constinit HBClass kVariableClass{.name = "VORTypeInspectorVariable"};

namespace {

// What a row stands for.
struct Variable : HBObject {
    static constexpr HBClass& kClass = kVariableClass;

    HBRef<HBObject> entity;      // the nearest one above, whose public object may know the value
    HBRef<HBObject> target;      // whose members the rows below are; null for plain values
    HBRef<HBObject> description; // keeps what was made for it
    // For an object the object itself, for a slot the place that holds the pointer to it, and for
    // other members the place of the value.
    void* address = nullptr;
    ZDRBaseType type = kZDRBaseTypeNone;
    ZDRTypeSemantic semantic = kZDRTypeSemanticPlain;
};

} // namespace

static constexpr int kValueColumn = 1;

// Texts

// As many numbers as the type holds, 0 for one that isn't shown.
static int countOf(ZDRBaseType type)
{
    switch (type) {
    case kZDRBaseTypeVector2:
        return 2;
    case kZDRBaseTypeVector3:
        return 3;
    case kZDRBaseTypeVector4:
    // Four like a vector, but kept as floats in a ZDRColor4, so that reading and writing both
    // treat it apart from the vectors of doubles.
    case kZDRBaseTypeColor4:
        return 4;
    case kZDRBaseTypeMatrix4x4:
        return 16;
    default:
        return 0;
    }
}

static std::string textOfNumbers(const double* numbers, int count)
{
    std::string text;
    for (int i = 0; i < count; i++) {
        // Opens a bracket at every fourth number: 16 numbers give four groups, "[a, b, c, d][e, f,
        // g, h]" and so on, and 3 give "[a, b, c]". readNumbers takes brackets and commas as
        // separators, so this text can be edited and read back.
        text += i % 4 ? ", " : "[";
        text += HBFormat("%f", numbers[i]);
        if (i % 4 == 3 || i == count - 1)
            text += "]";
    }
    return text;
}

static std::string textOfValue(HBObject* owner, const Variable* variable)
{
    // Has room for a matrix, the largest value read here. It starts as zeros, so bytes that the
    // getter leaves alone have a defined value.
    alignas(double) char bytes[sizeof(ZDRMatrix4x4)] = {};
    auto get = [&](int64_t length) { ZDRGetValue(owner, variable->address, bytes, length); };
    // The argument only tells the type, and with it the length to read; its value is overwritten.
    auto as = [&]<class T>(T value) {
        get(sizeof value);
        std::memcpy(&value, bytes, sizeof value);
        return value;
    };
    int count = countOf(variable->type);
    switch (variable->type) {
    case kZDRBaseTypeNone:
    case kZDRBaseTypePtr:
        return HBFormat("%p", variable->address);
    case kZDRBaseTypeFloat:
        return HBFormat("%f", as(0.0f));
    case kZDRBaseTypeInt:
        return HBFormat("%d", as(int32_t(0)));
    case kZDRBaseTypeBool:
        return as(uint8_t(0)) ? "true" : "false";
    case kZDRBaseTypeDouble:
        // Shown in single precision: 16777217 appears as 16777216.000000. The stored value stays
        // as it is.
        return HBFormat("%f", float(as(0.0)));
    case kZDRBaseTypeShort:
        return HBFormat("%d", as(int16_t(0)));
    case kZDRBaseTypeColor4: {
        ZDRColor4 color = as(ZDRColor4{});
        const double numbers[] = {color.r, color.g, color.b, color.a};
        return textOfNumbers(numbers, 4);
    }
    case kZDRBaseTypeMatrix4x4: {
        ZDRMatrix4x4 matrix = as(ZDRMatrix4x4{});
        // If the word is sent back unchanged, it counts as one number where sixteen are needed, so
        // setText writes nothing.
        return ZDRMatrix4x4IsIdentity(matrix) ? "identity" : textOfNumbers(matrix.m, 16);
    }
    default: {
        if (!count)
            return "";
        get(count * int64_t(sizeof(double)));
        // Enough for the vectors; the matrix has returned above.
        double numbers[4];
        std::memcpy(numbers, bytes, size_t(count) * sizeof(double));
        if (variable->type == kZDRBaseTypeVector4)
            std::transform(numbers, numbers + 4, numbers, [](double n) { return float(n); });
        return textOfNumbers(numbers, count);
    }
    }
}

static std::string textOf(HBObject* owner, const Variable* variable)
{
    if (!variable->address)
        return "NULL";
    if (variable->semantic != kZDRTypeSemanticObject
        && variable->semantic != kZDRTypeSemanticObjectSlot)
        return textOfValue(owner, variable);
    return variable->target
        ? HBFormat("%@ 0x%p", variable->target, static_cast<const void*>(variable->address))
        : "NULL";
}

// Rows

static HBRef<HBObject> entityOf(const HBRef<HBObject>& object, const HBRef<HBObject>& above)
{
    // An entity answers for its own members. Members of other objects keep the entity above them,
    // which setText locks and whose public object it updates.
    return HBCast<ZDREntity>(object.get()) ? object : above;
}

static bool hasMembers(const HBRef<HBObject>& object)
{
    auto members = object ? ZDRCopyInstanceVariables(object) : nullptr;
    return members && members->count();
}

static VOROutlineRow makeRow(const HBRef<HBObject>& owner, const Variable* above, HBObject* object)
{
    auto description = HBCast<HBDictionary>(object);
    if (!description) {
        VORKitLogErr("error in VORTypeInspectorView : returned object is not a dictionary");
        // A row without info, which rowsBelow leaves out.
        return {};
    }
    auto number = [&](HBString* key) {
        auto value = description->get<HBNumber>(key);
        return value ? value->integer() : 0;
    };
    auto variable = HBCreate<Variable>();
    variable->description = description;
    variable->address = ZDRInstanceVariableDescriptionGetAddress(description);
    variable->type = ZDRBaseType(number("type"_hb));
    variable->semantic = ZDRTypeSemantic(number("semantic"_hb));
    // An object's address is the object. A slot's address leads to a pointer, which is read once
    // here; if the slot is filled anew, the row shows it after the next refresh.
    if (variable->semantic == kZDRTypeSemanticObject)
        variable->target = static_cast<HBObject*>(variable->address);
    else if (variable->semantic == kZDRTypeSemanticObjectSlot && variable->address)
        variable->target = *static_cast<HBObject* const*>(variable->address);
    variable->entity = entityOf(variable->target, above->entity);
    auto name = description->get<HBString>("name"_hb);
    std::string key = name ? name->utf8() : "";
    // The owner goes along because setText needs it, together with the address, to write the
    // value.
    return {owner, key, {key, textOf(owner, variable)}, hasMembers(variable->target), variable};
}

VORTypeInspector::VORTypeInspector()
    : VORTool("VORKitTypeInspector")
{
    // The columns stand in the order of the texts that makeRow gives, name and then value;
    // kValueColumn relies on it.
    if (auto list = find<GtkColumnView>("_outlineView"))
        outline = std::make_unique<VOROutline>(list,
            std::vector<VOROutline::Column>{
                {"Instance", VOROutlineCell::Text, 170}, {"Value", VOROutlineCell::Editable}},
            this);
}

void VORTypeInspector::setInstance(const HBRef<HBObject>& object)
{
    if (inspected == object)
        return;
    inspected = object;
    if (outline)
        outline->refresh();
}

std::vector<VOROutlineRow> VORTypeInspector::rowsBelow(const VOROutlineRow* row)
{
    if (!inspected)
        return {};
    // Held until the rows are done, since addresses are read and slots followed while another
    // thread may be changing the scene.
    ZDREntityLockScene lock(inspected);
    // The root has no description, so its Variable is made by hand. As an object it can be
    // unfolded, but setText refuses to change it.
    if (!row) {
        auto root = HBCreate<Variable>();
        root->entity = entityOf(inspected, nullptr);
        root->target = inspected;
        root->address = inspected.get();
        root->semantic = kZDRTypeSemanticObject;
        return {{inspected, "selection", {"selection", textOf(inspected, root)},
            hasMembers(inspected), root, true}};
    }
    auto above = static_cast<const Variable*>(row->info.get());
    // Plain values have no target and so no rows below them.
    auto members = above->target ? ZDRCopyInstanceVariables(above->target) : nullptr;
    std::vector<VOROutlineRow> rows;
    for (int64_t i = 0; members && i < members->count(); i++) {
        VOROutlineRow made = makeRow(above->target, above, members->at(i));
        if (made.info)
            rows.push_back(std::move(made));
    }
    return rows;
}

// Edits

// Numbers between blanks, commas, slashes and brackets; a word counts as 0. False for another
// count.
static bool readNumbers(std::string_view text, double* numbers, int count)
{
    static constexpr std::string_view kSeparators = "/[], ";
    int found = 0;
    // Runs of separators count as one, so "[1, 2/3]" gives 1, 2 and 3. The last number ends with
    // the text, where find_first_of gives npos and min takes the size.
    for (size_t at = 0; (at = text.find_first_not_of(kSeparators, at)) != text.npos;) {
        size_t end = std::min(text.find_first_of(kSeparators, at), text.size());
        // Checked before storing, so a number too many can't be written beyond the caller's array.
        if (found == count)
            return false;
        numbers[found++] = float(HBStringCreate(text.substr(at, end - at))->doubleValue());
        at = end;
    }
    return found == count;
}

namespace {

struct Bytes {
    alignas(double) char data[sizeof(ZDRMatrix4x4)] = {};
    int64_t length = 0; // 0: the text is no such value

    template <class T> void set(const T& value)
    {
        std::memcpy(data, &value, sizeof value);
        length = sizeof value;
    }
};

} // namespace

static Bytes bytesOf(const std::string& text, ZDRBaseType type)
{
    Bytes bytes;
    double numbers[16] = {};
    int count = countOf(type);
    if (count) {
        if (!readNumbers(text, numbers, count))
            return bytes;
        if (type == kZDRBaseTypeColor4) {
            bytes.set(ZDRColor4{
                float(numbers[0]), float(numbers[1]), float(numbers[2]), float(numbers[3])});
        } else {
            std::memcpy(bytes.data, numbers, size_t(count) * sizeof(double));
            bytes.length = count * int64_t(sizeof(double));
        }
        return bytes;
    }
    double number = HBStringCreate(text)->doubleValue();
    // Converting a double that int32_t can't hold is undefined, so it is limited first: 3000000000
    // becomes 2147483647.
    auto integer = int32_t(std::clamp(number, double(INT32_MIN), double(INT32_MAX)));
    switch (type) {
    case kZDRBaseTypeFloat:
        bytes.set(float(number));
        break;
    case kZDRBaseTypeInt:
        bytes.set(integer);
        break;
    case kZDRBaseTypeBool:
        // A word counts as 0 as a number, so the two words for true are compared as text; other
        // words give false.
        bytes.set(uint8_t(number != 0 || text == "true" || text == "YES"));
        break;
    case kZDRBaseTypeDouble:
        bytes.set(number);
        break;
    case kZDRBaseTypeShort:
        bytes.set(int16_t(integer));
        break;
    // Types without a text form, such as pointers, keep the length 0, which makes setText leave
    // the value alone.
    default:
        break;
    }
    return bytes;
}

void VORTypeInspector::setText(const VOROutlineRow& row, int column, const std::string& text)
{
    auto variable = static_cast<const Variable*>(row.info.get());
    if (column != kValueColumn || !row.object)
        return;
    if (!variable->address)
        return VORKitLogErr("can't edit NULL address");
    if (variable->semantic == kZDRTypeSemanticObject
        || variable->semantic == kZDRTypeSemanticObjectSlot)
        return VORKitLogErr("can't edit pointer");
    if (variable->type == kZDRBaseTypeNone)
        return VORKitLogErr("can't edit unknown type");
    Bytes bytes = bytesOf(text, variable->type);
    if (!bytes.length)
        return;
    auto entity = HBCast<ZDREntity>(variable->entity.get());
    {
        ZDREntityLockScene lock(entity);
        // The value and the public object change under one lock, so that no one who takes it sees
        // the one without the other.
        ZDRSetValue(row.object, variable->address, bytes.data, bytes.length);
        if (auto wrapper = entity ? ZDREntityGetPeerWrapper(entity) : nullptr)
            VORSyncPeerModel(static_cast<VORAnimatable*>(wrapper.get()));
    }
    // The lock's scope has ended, so observers aren't called with it held.
    if (auto scene = entity ? ZDRGetScene(entity) : nullptr)
        HBNotificationPost(kZDRSceneDidUpdateNotification, scene.get());
    // Shows the value as it was stored: a float typed as "1" now reads "1.000000".
    outline->refresh();
}
