// What time it is on a server, and what its moves do to the times of files. Thread-safe.
#pragma once

#include <ctime>
#include <string>

struct IProtocol_V2;

// Its clock may be minutes off ours, and is known by the times that it gives to our uploads. The
// server has just given something this time.
void NoteServerTime(const IProtocol_V2& server, time_t given);
// By our clock, until the server has told.
time_t TimeOnServer(const IProtocol_V2& server);

// Some servers carry a move to another folder out by copying, and the copy is of this moment. A
// file has just been moved there; the texts are the server's.
void NoteMoveToFolder(const IProtocol_V2& server, const std::string& time_before,
                      const std::string& time_after);
// False until a file that was old enough to tell has kept its time.
bool KeepsTimesAcrossFolders(const IProtocol_V2& server);

// A new connector may have the address of one that is gone.
void ForgetServerTime(const IProtocol_V2& server);
