/*
 * Looks up one setting in a GLib key file. The three public functions differ only in the GLib
 * getter they pass to read, which loads the file, picks the group and turns GLib's error into an
 * empty optional.
 */
#include "Host/Base/HBPreferences.h"

#include <cerrno>
#include <glib.h>
#include <memory>
#include <string>

template <class Value>
using Reader = Value (*)(GKeyFile*, const char* group, const char* key, GError**);

template <class Result, class Value>
static std::optional<Result> read(
    Reader<Value> reader, std::string_view key, std::string_view domain)
{
    std::unique_ptr<char, decltype(&g_free)> path(
        g_build_filename(g_get_user_config_dir(), "vorlane.conf", nullptr), g_free);
    std::unique_ptr<GKeyFile, decltype(&g_key_file_unref)> file(g_key_file_new(), g_key_file_unref);
    if (!g_key_file_load_from_file(file.get(), path.get(), G_KEY_FILE_NONE, nullptr))
        return {};
    std::string group(domain.empty() ? program_invocation_short_name : domain);
    GError* error = nullptr;
    Value value = reader(file.get(), group.c_str(), std::string(key).c_str(), &error);
    // GLib's getters return zero or FALSE when they fail, which are valid settings too, so only
    // the error tells an absent or malformed value from a stored 0.
    if (!error)
        return Result(value);
    g_error_free(error);
    return {};
}

std::optional<bool> HBPreferenceGetBoolean(std::string_view key, std::string_view domain)
{
    return read<bool>(g_key_file_get_boolean, key, domain);
}

std::optional<int64_t> HBPreferenceGetInteger(std::string_view key, std::string_view domain)
{
    return read<int64_t>(g_key_file_get_int64, key, domain);
}

std::optional<double> HBPreferenceGetDouble(std::string_view key, std::string_view domain)
{
    return read<double>(g_key_file_get_double, key, domain);
}
