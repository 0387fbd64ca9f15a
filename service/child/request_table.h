#pragma once

#include "common/json_object.h"

class CMounter;

// The reply to one of the parent's requests about the mounted drive. There always is one, also for
// an unknown word or a failure: the parent pairs replies with requests by counting.
JsonObject AnswerRequest(CMounter& mounter, const JsonObject& request);
