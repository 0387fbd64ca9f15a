// Talks to the user's mount service, or agent, from the command line.
//
//   ts3request < REQUEST.json   prints the reply; fails when that reports a failure
//   ts3request --events         prints the drives' events, one a line, until it is stopped
//   ts3request --agent < REQUEST.json   the first, with the agent
#include <iostream>
#include <iterator>

#include "common/control/client_session.h"
#include "common/control/result_codes.h"
#include "common/json_object.h"
#include "common/places.h"
#include "common/process_waiter.h"

namespace {

enum ExitStatus { kDone = 0, kRefused = 1, kBadInput = 2, kNoService = 3 };

constexpr std::pair<int, const char*> kExplanations[] = {
    {ret_code::kFailed, "refused; for a mount: the user name or password is wrong"},
    {ret_code::kPathNotFound, "the folder does not exist on the storage"},
    {ret_code::kConnectFailed, "the storage could not be reached, or refused the sign-in"},
    {ret_code::kAlreadyMounted, "something is mounted there already"},
    {ret_code::kMountFailed, "the volume could not be mounted"},
    {ret_code::kNoSession, "no drive is mounted there, or its process failed"},
    {ret_code::kNoAnswer, "the drive does not answer"},
    {ret_code::kUploadsRunning, "uploads are still running"},
    {ret_code::kTimedOut, "it took too long"},
    {ret_code::kSecondFactorRequired, "a two-factor code is needed"},
    {ret_code::kConnectorMissing, "the connector's library is missing or has been altered"},
    {ret_code::kException, "a member of the request is of the wrong kind"},
    {ret_code::kBadArgument, "the request is incomplete"},
    {ret_code::kCacheUnusable, "the cache folder or the drive's name can't be used"},
    {ret_code::kUnknownType, "there is no such type of drive"},
    {ret_code::kFSKitUnavailable, "the file system extension is not enabled"},
    {ret_code::kHelperUnreachable, "the mount-point helper is not running"},
};

int Fail(ExitStatus status, const std::string& reason) {
  std::cerr << "ts3request: " << reason << "\n";
  return status;
}

int NoService() { return Fail(kNoService, "the mount service does not answer"); }

int Judge(const JsonObject& reply) {
  if (!reply.Find("data")) return Fail(kRefused, "the service does not understand this request");
  const long long code = reply.NumberAt("data/ret_code");
  if (code >= 0) return kDone;
  if (const std::string message = reply.TextAt("data/message"); !message.empty()) {
    return Fail(kRefused, message);
  }
  if (code == ret_code::kCertificateError) {
    return Fail(
        kRefused,
        "the server's certificate is not trusted, or it has another SSH key than before; if it "
        "was reinstalled, delete its file in '" +
            GetKnownHostsPath() + "' and send the request again");
  }
  for (const auto& [known, explanation] : kExplanations) {
    if (code == known) return Fail(kRefused, explanation);
  }
  return kRefused;
}

int JudgeAgent(const JsonObject& reply) {
  const long long code = reply.NumberAt("data/code", ret_code::kFailed);
  // That command's code is a status, not a result.
  if (code == 0 || reply.TextAt("response_of") == "get_agent_status") return kDone;
  return Fail(kRefused, reply.TextAt("data/message", "the agent answers " + std::to_string(code)));
}

int SendRequest(CZClientSession& server, bool is_agent) {
  const std::string text(std::istreambuf_iterator<char>(std::cin), {});
  if (!JsonObject::Parse(text)) return Fail(kBadInput, "the request is not JSON");
  const auto reply = server.Request(text, Deadline::Never());
  if (!reply) return is_agent ? Fail(kNoService, "the agent does not answer") : NoService();
  std::cout << *reply << std::endl;
  return (is_agent ? JudgeAgent : Judge)(JsonObject::Parse(*reply).value_or(JsonObject()));
}

int PrintEvents(CZClientSession& service) {
  const auto print = [](const std::string& event) {
    // The other kinds carry tokens.
    if (JsonObject(event).TextAt("cmd") == "fs_event") std::cout << event << std::endl;
  };
  ProcessWaiter::NotifyOnSigterm();
  if (!service.Subscribe(print, Deadline(std::chrono::seconds(3)))) return NoService();
  ProcessWaiter::GetInstance().Wait();
  return kDone;
}

}  // namespace

int main(int argc, char** argv) {
  const std::string_view option = argc == 2 ? argv[1] : "";
  const bool to_agent = option == "--agent";
  CZClientSession server(GetSettingsPath(to_agent ? "tsagent.ini" : "ts3svc.ini"));
  if (argc == 1 || to_agent) return SendRequest(server, to_agent);
  if (option == "--events") return PrintEvents(server);
  return Fail(kBadInput, "usage: ts3request [--agent] < REQUEST.json, or ts3request --events");
}
