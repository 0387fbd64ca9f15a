// What time it is on a server. Its clock may be minutes off ours, and is known by the times that it
// gives to our uploads. Thread-safe.
#pragma once

#include <ctime>

struct IProtocol_V2;

// The server has just given something this time.
void NoteServerTime(const IProtocol_V2& server, time_t given);
// By our clock, until the server has told.
time_t TimeOnServer(const IProtocol_V2& server);
// A new connector may have the address of one that is gone.
void ForgetServerTime(const IProtocol_V2& server);
