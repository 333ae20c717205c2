#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

// Read anew at each call from vorlane.conf in the user's configuration folder, a key file. Nothing
// writes it. An empty domain is the application's group, [<program name>]; the framework's own
// settings stand in [Vorlane]. Nothing: absent, or not of this kind.
std::optional<bool> HBPreferenceGetBoolean(std::string_view key, std::string_view domain = {});
std::optional<int64_t> HBPreferenceGetInteger(std::string_view key, std::string_view domain = {});
std::optional<double> HBPreferenceGetDouble(std::string_view key, std::string_view domain = {});

inline constexpr std::string_view kHBPreferencesFrameworkDomain = "Vorlane";
