#include "signin/signin.h"

#include "common/log.h"
#include "common/text.h"
#include "signin/oauth1.h"
#include "signin/tessara_auth.h"

namespace {

template <class Auth>
bool Make(const char* base, void** out) {
  if (!out) return false;
  *out = static_cast<IOAuth2_V3*>(new Auth(OrEmpty(base)));
  return true;
}

}  // namespace

bool GetOAuth2(const char* base, void** out) { return Make<OAuth2Impl>(base, out); }
bool GetOAuth1(const char* base, void** out) { return Make<OAuth1Impl>(base, out); }
bool GetTSAuth(const char* base, void** out) { return Make<TessaraAuth>(base, out); }

bool OAuth2_BindLogger(ILog* logger) { return BindModuleLogger(logger); }
void OAuth2_UnbindLogger() { UnbindModuleLogger(); }

bool _IsDone(void* object) {
  return static_cast<OAuth2Impl*>(static_cast<IOAuth2_V3*>(object))->IsTokenReceived();
}
