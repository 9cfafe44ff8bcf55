/*
 * Feeds JSON requests and answers to an RPC channel and compares the text it sends back. Process
 * parses a message, hands it to the channel and returns what the outlet collected meanwhile, so an
 * answer has to be sent before ProcessMessage returns. Handlers on the server report a failure by
 * returning false or by throwing; the client is checked for matching answers to requests by id.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>

#include "src/host/NaClJSON.h"
#include "src/host/RPCMessageChannel.h"
#include "tests/host/log_lines.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// A channel whose messages are collected as text without line feeds. Experiment 7 exists; it is
// never looked into.
class Rpc : public testing::Test {
 protected:
  Rpc() {
    mOutlet->Connect([this](const pp::Var& message, const pp::Receipt&) {
      std::string text = NaClJSON::ToJSON(message);
      std::erase(text, '\n');
      mSent.push_back(text);
    });
  }

  static std::shared_ptr<qor::Experiment> Find(uint32_t id) {
    if (id != 7) throw std::runtime_error("experiment id " + std::to_string(id) + " is not valid.");
    // Sharing an empty owner gives a pointer that isn't null but owns nothing, so the static int
    // is never deleted. The tests look at whether the pointer is set and not at what it points to.
    return {std::shared_ptr<void>(), reinterpret_cast<qor::Experiment*>(&sExperiment)};
  }

  std::vector<std::string> Process(const std::string& text) {
    const pp::VarDictionary body(NaClJSON::ToVar(text));
    RPCMessage message(body);
    mChannel.ProcessMessage(message);
    return std::exchange(mSent, {});
  }

  static std::string Error(int64_t id, int code, const std::string& message) {
    return "{\"error\": {\"code\": " + std::to_string(code) + ",\"message\": \"" + message +
           "\"},\"id\": " + std::to_string(id) + ",\"jsonrpc\": \"2.0\"}";
  }

  static inline int sExperiment = 0;
  LogLines mLog;
  std::vector<std::string> mSent;
  // The outlet comes before the channel, which is built from it, and after mSent, which its
  // connected function fills.
  const std::shared_ptr<pp::Outlet> mOutlet = std::make_shared<pp::Outlet>();
  RPCMessageChannel mChannel{mOutlet, Find};
};

TEST_F(Rpc, AnswersEveryRefusedRequestOnce) {
  RPCMessageServer& server = mChannel.GetServer();
  // False becomes Invalid Parameter(s), the text of an invalid_argument is passed on to the
  // caller, and the runtime_error is answered with Internal Error, without its text.
  server.AddMethod("params", [](const pp::VarDictionary& params, int) {
    if (params.HasKey("throw")) throw std::invalid_argument("Bad value.");
    if (params.HasKey("fail")) throw std::runtime_error("secret");
    return false;
  });
  // A second handler under the same name doesn't replace the first. This one would return true and
  // send nothing, and the cases below would get no answer from it.
  server.AddMethod("params", [](RPCMessageServer&, RPCRequest&) { return true; });
  server.AddMethod("experiment", [](const pp::VarDictionary&, int,
                                    std::shared_ptr<qor::Experiment>) { return false; });

  // An id that is missing or a string is answered as 0, 3.7 as 3, and one beyond 32 bits comes
  // back whole. An experimentId of -1 turns into 4294967295, which Find refuses; 7.9 is cut to 7
  // and found, so there the handler's own false decides the answer.
  const struct {
    std::string request, answer;
  } cases[] = {
      {R"("id": 4, "method": "zz")", Error(4, -32601, "Method not found [method:'zz']")},
      {R"("id": "4", "method": 5)", Error(0, -32601, "Method not found [method:'']")},
      {R"("id": 1766812345678, "method": "zz")",
       Error(1766812345678, -32601, "Method not found [method:'zz']")},
      {R"("id": 3.7, "method": "params")",
       Error(3, -32602, "Expecting params to be a dictionary. [method:'params']")},
      {R"("method": "params", "params": [])",
       Error(0, -32602, "Expecting params to be a dictionary. [method:'params']")},
      {R"("method": "params", "params": {})",
       Error(0, -32602, "Invalid Parameter(s) [method:'params']")},
      {R"("method": "params", "params": {"throw": 1})",
       Error(0, -32602, "Bad value. [method:'params']")},
      {R"("id": 9, "method": "params", "params": {"fail": 1})", Error(9, -32603, "Internal Error")},
      {R"("method": "experiment", "params": {})",
       Error(0, -32602,
             "Params missing `experimentId` (Var(UNDEFINED)). This is a required property for "
             "this RPC. [method:'experiment']")},
      {R"("method": "experiment", "params": {"experimentId": -1})",
       Error(0, -32602, "experiment id 4294967295 is not valid. [method:'experiment']")},
      {R"("method": "experiment", "params": {"experimentId": 7.9})",
       Error(0, -32602, "Invalid Parameter(s) [method:'experiment']")},
  };
  for (const auto& c : cases) EXPECT_THAT(Process("{" + c.request + "}"), ElementsAre(c.answer));
}

TEST_F(Rpc, HandsHandlersWhatTheyAskFor) {
  RPCMessageServer& server = mChannel.GetServer();
  server.AddMethod("request", [](RPCMessageServer& server, RPCRequest& request) {
    server.SendResponse(request.GetId(), request.GetParams());
    return true;
  });
  server.AddMethod("experiment", [](RPCMessageServer& server, const pp::VarDictionary& params,
                                    int id, std::shared_ptr<qor::Experiment> experiment) {
    server.SendResponse(id, experiment ? params.Get("experimentId") : pp::Var());
    return true;
  });
  EXPECT_THAT(Process(R"({"id": 5, "method": "request"})"),
              ElementsAre(R"({"id": 5,"jsonrpc": "2.0","result": null})"));
  EXPECT_THAT(Process(R"({"id": 6, "method": "experiment", "params": {"experimentId": 7}})"),
              ElementsAre(R"({"id": 6,"jsonrpc": "2.0","result": 7})"));
}

TEST_F(Rpc, MatchesAnswersToItsOwnRequests) {
  std::string answer;
  mChannel.GetClient().SendRequest(
      "ask", [&](RPCResponse& response) { answer += response.GetBody().Get("result").AsString(); });
  ASSERT_EQ(mSent.size(), 1u);
  const int id = pp::VarDictionary(NaClJSON::ToVar(mSent[0])).Get("id").AsInt();
  EXPECT_GE(id, 10000);
  mSent.clear();
  const std::string reply = "{\"result\": \"yes\", \"id\": " + std::to_string(id) + "}";
  // Id 1 belongs to no request. The first reply uses up the handler, so the second does nothing
  // and the answer is yes and not yesyes.
  EXPECT_THAT(Process(R"({"result": "no", "id": 1})"), IsEmpty());
  EXPECT_THAT(Process(reply), IsEmpty());
  EXPECT_THAT(Process(reply), IsEmpty());
  EXPECT_EQ(answer, "yes");
}

TEST_F(Rpc, NotificationsHaveNoId) {
  mChannel.GetClient().SendNotification("x");
  EXPECT_THAT(mSent, ElementsAre(R"({"jsonrpc": "2.0","method": "x","params": null})"));
  // The free function isn't bound to this channel, so mSent still holds just the notification from
  // above.
  SendNotification("nobody hears this");
  EXPECT_EQ(mSent.size(), 1u);
}

TEST(RPCErrorCode, HasATextForEveryCode) {
  EXPECT_EQ(to_string(RPCErrorCode::kParseError), "Parse error");
  EXPECT_EQ(to_string(RPCErrorCode::kInvalidRequest), "Invalid Request");
  EXPECT_EQ(to_string(RPCErrorCode::kCallFailed), "Call Failed");
  EXPECT_EQ(to_string(RPCErrorCode{1}), "Server Error: code=1");
  // This code has a name but no text of its own, so it reads like an unknown one.
  EXPECT_EQ(to_string(RPCErrorCode::kNotInitialized), "Server Error: code=-32001");
}

}  // namespace
