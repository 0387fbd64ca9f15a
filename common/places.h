// Where the product's files lie.
#pragma once

#include <string>

inline constexpr char kProductVersion[] = "4.0.95";

std::string GetHomePath();  // From the user database, else HOME, else empty.
std::string GetUserName();  // Of the real user id, or empty.

// "<home>/Library/Application Support", for every product.
std::string GetAppDataPath(const std::string& product = {});

// The running bundle's "Contents/Resources/", with that last slash.
std::string GetResourcePath();

// The product's name from the shipped ts3api.ini, which names its folders; empty without one.
std::string GetSDKName();

// "<application data>/<product name>/<file>"; empty when either is unknown.
std::string GetSettingsPath(const std::string& file);

// Where SFTP notes the key that each server had first, a file a server.
std::string GetKnownHostsPath();

// The folder of a drive's own in which a file browser notes its unfinished uploads; empty likewise.
std::string GetUploadNotesPath(const std::string& drive_id);

// TS_TSFS_INI when set, else the user's tsfs.ini when readable, else the shipped one.
std::string GetTsfsIniPath();

std::string GetLogPath();

// Where one of the user's programs listens for the others: "/tmp/<name>", or the settings folder
// where another user has taken that name, as anybody can.
std::string GetSocketPath(const std::string& name);

// Where the drives keep their caches unless the user has chosen another folder.
std::string GetDefaultCachePath();

// Whether the folder lies on a drive of ours, or where one will be. No cache may be there: its
// drive would wait for that one, or for itself. Blocks while a drive that a link leads to is stuck.
bool LiesOnADrive(const std::string& folder);
