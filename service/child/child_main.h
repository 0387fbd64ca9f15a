#pragma once

#include <string>

// The whole life of the process that serves one FUSE drive: gets the drive record from the parent,
// sets up the libraries, mounts, answers requests, and returns when the drive is off.
void StartChild(const std::string& pipe_id, const std::string& drive_name);
