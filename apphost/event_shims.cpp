#include "apphost/event_shims.h"

#include <atomic>
#include <cstdlib>
#include <cstring>

namespace {

std::atomic<void (*)(char*, void*)> gTs3ShimTarget = nullptr;
std::atomic<void (*)(char*)> gTsAgentShimTarget = nullptr;

template <class Target, class... Context>
void forward(const std::atomic<Target>& registered, const char* text, Context... context) {
  const Target target = registered;
  if (!text || !target) return;
  if (char* copy = strdup(text)) target(copy, context...);
}

}  // namespace

void ts3_shim_set_target(void (*target)(char*, void*)) { gTs3ShimTarget = target; }

void ts3_shim_callback(const char* text, void* context) { forward(gTs3ShimTarget, text, context); }

void ts_agent_shim_set_target(void (*target)(char*)) { gTsAgentShimTarget = target; }

void ts_agent_shim_callback(const char* text) { forward(gTsAgentShimTarget, text); }

void ts3_shim_free(void* copy) { std::free(copy); }
