// The sign-in library: objects that get tokens for a storage connector or for the account service,
// in the user's own browser, and renew them.
//
// One object runs one sign-in. Set it up before DoAuth and read it after AuthComplete; in between,
// only CancelAuth and Release may be called. DoAuth belongs to the GUI thread, and so does the
// Release of an object on which it was called.
#pragma once

#include <QtGui/qwindowdefs.h>
#include <QNetworkProxy>
#include <string>

#include "common/aerror.h"
#include "common/ref_object.h"
#include "platform/export.h"

class ILog;

enum URL_TYPE : int {
  URL_AUTH = 1,
  URL_TOKEN = 2,
  URL_LOGOUT = 3,
  URL_REQUEST_TOKEN = 4,
};

// Implemented by the caller; it must outlive the sign-in.
struct IAuthCallback_V2 {
  // Once for each DoAuth that answered true, on a thread of the object. Release joins that thread,
  // so it must not be called from here, nor waited for.
  virtual void AuthComplete(AERROR result) = 0;
  virtual WId GetParent() = 0;  // The window that owns the wait page; 0 for none.
  virtual int GetBrowserFlags() = 0;

 protected:
  ~IAuthCallback_V2() = default;
};

struct IAuth : IRefObject {
  // Renews the tokens, waiting for the server. A failure keeps the old ones. Any thread.
  virtual bool RefreshAuth() = 0;
  // {"args": {"client_id"}, "results"}: the sign-in text that a connector takes.
  virtual std::string ToJson() = 0;
  // Each of "urls", "args", "cargs", "params", "results" and "headers" replaces what it names.
  virtual bool FromJson(const char* json) = 0;
  // False when nothing has started. With `show` the wait page slides in over its parent page.
  virtual bool DoAuth(IAuthCallback_V2* callback, bool show) = 0;

 protected:
  ~IAuth() = default;
};

struct IOAuth2_V3 : IAuth {
  // Parameters of the authorize address and of the token requests. Removing tells whether it was
  // there.
  virtual bool AddArgs(const char* name, const char* value) = 0;
  virtual bool RemoveArgs(const char* name) = 0;
  virtual bool AddCustomArgs(const char* name, const char* value) = 0;
  virtual bool RemoveCustomArgs(const char* name) = 0;
  virtual void ClearCustomArgs() = 0;
  virtual void SetURL(URL_TYPE type, const char* address) = 0;
  virtual void SetParam(const char* name, const char* value) = 0;   // For the wait page.
  virtual void SetHeader(const char* name, const char* value) = 0;  // For renewals.
  // `*length` is the capacity and becomes the value's length. No zero is appended.
  virtual AERROR GetResult(const char* name, char* buffer, int* length) = 0;
  virtual AERROR SetResult(const char* name, const char* value) = 0;
  // Ends a running sign-in, and returns once AuthComplete has.
  virtual void CancelAuth() = 0;
  virtual void SetProxy(QNetworkProxy proxy) = 0;  // At first the application's.
  virtual std::string GetFullURL() = 0;            // The authorize address with its parameters.

 protected:
  ~IOAuth2_V3() = default;
};

// Each stores a new IOAuth2_V3 in `*out`. `base` is where "authorize" and "token" lie unless their
// addresses are set.
TS_EXPORT bool GetOAuth2(const char* base, void** out);
TS_EXPORT bool GetOAuth1(const char* base, void** out);
TS_EXPORT bool GetTSAuth(const char* base, void** out);  // For the account service.

TS_EXPORT bool OAuth2_BindLogger(ILog* logger);  // False, and no change, for null.
TS_EXPORT void OAuth2_UnbindLogger();

// Whether the IOAuth2_V3 has its answer or was cancelled: what the wait page waits for.
TS_EXPORT bool _IsDone(void* object);
