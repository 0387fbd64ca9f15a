#pragma once

// HTTP statuses by name.
namespace http {

enum Status : int {
  kOk = 200,
  kCreated = 201,
  kAccepted = 202,
  kNonAuthoritative = 203,  // changed on the way by a proxy
  kNoContent = 204,
  kPartialContent = 206,
  kMultiStatus = 207,
  kFound = 302,
  kNotModified = 304,
  kPermanentRedirect = 308,
  kBadRequest = 400,
  kUnauthorized = 401,
  kForbidden = 403,
  kNotFound = 404,
  kMethodNotAllowed = 405,
  kRequestTimeout = 408,
  kConflict = 409,
  kGone = 410,
  kPreconditionFailed = 412,
  kContentTooLarge = 413,
  kUnsupportedMediaType = 415,
  kRangeNotSatisfiable = 416,
  kLocked = 423,
  kTooManyRequests = 429,
  kRateLimited = 498,  // Swift's, for too many changes at a time.
  kInternalServerError = 500,
  kBadGateway = 502,
  kServiceUnavailable = 503,
  kGatewayTimeout = 504,
  kInsufficientStorage = 507,
};

// Keys of class handlers.
constexpr int k2xx = 200;
constexpr int k3xx = 300;
constexpr int k4xx = 400;
constexpr int k5xx = 500;

// Key of the exact handler that takes every status without one of its own.
constexpr int kAnyStatus = -1;

constexpr int ClassOf(int status) { return status / 100 * 100; }

// Whether the server has no time now, or the item is locked.
constexpr bool SaysBusy(int status) {
  return status == kLocked || status == kTooManyRequests || status == kRateLimited ||
         status == kServiceUnavailable;
}

// Whether a GET was answered with what it asked for. A "202 Accepted" only promises that.
constexpr bool HasContent(int status) {
  return status == kOk || status == kNonAuthoritative || status == kPartialContent;
}

}  // namespace http
