#include "filesystem/serverops/path_op_chain.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "common/path.h"
#include "filesystem/base/bindings.h"
#include "filesystem/serverops/path_op_ticket.h"
#include "filesystem/serverops/server_places.h"
#include "filesystem/serverops/server_return.h"
#include "filesystem/tests/memory_server.h"
#include "tests/support/support.h"

namespace {

using namespace std::chrono_literals;
using test::Op;
using test::Tree;

constexpr char kScope[] = "/Volumes/Work";
constexpr unsigned long long kLong = 30'000;
constexpr unsigned long long kShort = 30;

class Chain : public testing::Test {
 protected:
  Chain() {
    IAsyncQ* created = nullptr;
    InitAsyncQ(16, &created, 0);
    queue = ShareRefObject(created);
    BindMetaQueue(created);
    // It may have the address of an earlier test's.
    ServerReturn::Instance().Forget(*server);
    ServerPlaces::Instance().Forget(*server);
  }
  ~Chain() override {
    server->Heal();
    EXPECT_TRUE(chain.WaitIdle(kLong));
    EXPECT_THAT(chain.PendingKeys(kScope), testing::IsEmpty());
    queue->Uninitialize();
    BindMetaQueue(nullptr);
  }

  std::string Id(const std::string& path) const { return JoinPath(server->IdOf(""), path); }
  _FS_FILE_V2 Item(const std::string& path) const {
    _FS_FILE_V2 item;
    item.id = Id(path);
    item.name = get_file_name(path);
    return item;
  }
  void Delete(const std::string& path, DeleteGuard guard = {}) {
    chain.QueueDelete(kScope, Id(path), server, Item(path), std::move(guard));
  }
  // Of a new file "temp" over "doc".
  ServerMove PrepareSave() {
    server->Put("doc", "old");
    server->Put("temp", "new text");
    ServerMove move{.source_id = Id("temp"), .target_dir = server->IdOf("")};
    EXPECT_EQ(LookUpItem(*server, Id("temp"), {}, &move.item), AERROR::SUCCESS);
    EXPECT_EQ(LookUpItem(*server, Id("doc"), {}, &move.replaced), AERROR::SUCCESS);
    move.item.name = "doc";
    return move;
  }
  std::future<MoveOutcome> Move(const std::string& from, const std::string& to) {
    const auto ended = std::make_shared<std::promise<MoveOutcome>>();
    std::future<MoveOutcome> outcome = ended->get_future();
    chain.QueueMove(kScope, Id(from), server->IdOf(""), Id(to), server, Item(to),
                    [ended](const MoveOutcome& result) { ended->set_value(result); });
    return outcome;
  }

  PathOpChain& chain = PathOpChain::Instance();
  const std::shared_ptr<test::MemoryServer> server =
      std::make_shared<test::MemoryServer>(test::kPathIds);
  std::shared_ptr<IAsyncQ> queue;
};

TEST_F(Chain, FormsOfOnePathShareAKey) {
  EXPECT_EQ(PathOpChain::MakeKey(kScope, "//Docs///ÄB/"), PathOpChain::MakeKey(kScope, "docs/äb"));
  EXPECT_EQ(PathOpChain::MakeKey(kScope, "///"), PathOpChain::MakeKey(kScope, ""));
  EXPECT_NE(PathOpChain::MakeKey(kScope, "a"), PathOpChain::MakeKey("/Volumes/Home", "a"));
}

TEST_F(Chain, AMoveWaitsForBothPathsAndHoldsBoth) {
  server->Put("doc", "old");
  server->Put("temp", "new");
  server->Put("other", "");
  const auto gate = server->Hold(Op::kMove, "doc", 1);
  Move("doc", "backup");
  Move("temp", "doc");
  Delete("backup");
  Delete("other");
  ASSERT_TRUE(gate->WaitForArrival());
  ASSERT_TRUE(test::Eventually([&] { return chain.PendingCount() == 3; }));
  EXPECT_EQ(server->Content(), (Tree{{"doc", "old"}, {"temp", "new"}}));
  EXPECT_TRUE(chain.IsPendingMove(kScope, Id("DOC")));
  EXPECT_TRUE(chain.IsPendingDelete(kScope, Id("backup")));

  gate->Open();
  ASSERT_TRUE(chain.WaitIdle(kLong));
  EXPECT_EQ(server->Content(), (Tree{{"doc", "new"}}));
}

TEST_F(Chain, FourOperationsRunAtOnce) {
  const auto gate = server->Hold(Op::kDelete);
  server->Put("stays/x", "");
  for (int i = 0; i < 9; ++i) server->Put("dir/" + std::to_string(i), "");
  for (int i = 0; i < 9; ++i) Delete("dir/" + std::to_string(i));
  ASSERT_TRUE(gate->WaitForArrival(4));
  EXPECT_FALSE(chain.WaitUnder(kScope, Id("dir"), kShort));
  EXPECT_FALSE(chain.WaitUnder(kScope, Id(""), kShort));
  EXPECT_TRUE(chain.WaitUnder(kScope, Id("di"), kShort));
  EXPECT_EQ(server->Count(Op::kDelete), 4);

  gate->Open();
  EXPECT_TRUE(chain.WaitUnder(kScope, Id("dir"), kLong));
  EXPECT_EQ(server->Content(), (Tree{{"dir/", ""}, {"stays/", ""}, {"stays/x", ""}}));
}

TEST_F(Chain, ATicketThatGaveUpDoesNotFreeThePath) {
  server->Put("a", "");
  const auto gate = server->Hold(Op::kDelete);
  Delete("a");
  EXPECT_FALSE(PathOpTicket(kScope, Id("a"), kShort).ready());
  EXPECT_FALSE(PathOpTicket(kScope, Id("b"), Id("a"), kShort).ready());
  PathOpTicket last(kScope, Id("a"), kShort);
  EXPECT_FALSE(last.ready());

  gate->Open();
  EXPECT_TRUE(last.Wait(kLong));
  EXPECT_FALSE(chain.IsPending(kScope, Id("b")));
}

TEST_F(Chain, ARenameOfCaseDoesNotWaitForItself) {
  server->Put("a", "x");
  EXPECT_EQ(Move("a", "A").get().result, AERROR::SUCCESS);
}

TEST_F(Chain, AnExistingTargetDoesNotProveAMove) {
  server->Put("doc", "old");
  server->Put("temp", "new");
  server->Fail(Op::kMove, AERROR::ACCESS_DENIED);
  const MoveOutcome refused = Move("temp", "doc").get();
  EXPECT_EQ(refused.result, AERROR::ACCESS_DENIED);
  EXPECT_FALSE(refused.source_lost);
  EXPECT_EQ(server->Count(Op::kMove), 1);

  server->FailAfterDoing(Op::kMove, AERROR::TIMEDOUT);
  EXPECT_EQ(Move("temp", "doc").get().result, AERROR::SUCCESS);
  EXPECT_EQ(server->Count(Op::kMove), 2);

  EXPECT_TRUE(Move("temp", "elsewhere").get().source_lost);
}

TEST_F(Chain, AMoveThatTheConnectionHasSentTwiceIsDone) {
  const ServerMove move = PrepareSave();
  server->FailAfterDoing(Op::kMove, AERROR::FILE_NOT_FOUND);
  EXPECT_EQ(RunServerMove(server, move, "MOVE").result, AERROR::SUCCESS);
  EXPECT_EQ(server->Content(), (Tree{{"doc", "new text"}}));
}

TEST_F(Chain, ARepeatedMoveSparesWhatSomebodyHasSavedMeanwhile) {
  AERROR refusal = AERROR::SUCCESS;
  bool others_save = false;
  server->OnCall(Op::kMove, [&](const test::Call&) {
    if (others_save) server->Put("doc", "theirs");
    return std::exchange(refusal, AERROR::SUCCESS);
  });
  for (const AERROR first : {AERROR::RETRY, AERROR::PENDING, AERROR::TIMEDOUT}) {
    for (const bool saved : {false, true}) {
      const ServerMove move = PrepareSave();
      refusal = first;
      others_save = saved;
      EXPECT_EQ(RunServerMove(server, move, "MOVE").result,
                saved ? AERROR::ALREADY_EXISTS : AERROR::SUCCESS);
      EXPECT_EQ(server->ContentOf("doc"), saved ? "theirs" : "new text");
    }
  }
}

// Some servers clear the new name before they look for the old one.
TEST_F(Chain, AMoveThatIsFoundDoneOnlyLaterIsNotSentAgain) {
  for (const bool name_looked_free : {false, true}) {
    ServerMove move = PrepareSave();
    if (name_looked_free) move.replaced = {};
    const int before = server->Count(Op::kMove);
    server->FailAfterDoing(Op::kMove, AERROR::TIMEDOUT);
    server->Fail(Op::kInfo, AERROR::TIMEDOUT);
    EXPECT_EQ(RunServerMove(server, move, "MOVE").result, AERROR::SUCCESS);
    EXPECT_EQ(server->Count(Op::kMove), before + 1);
    EXPECT_EQ(server->Content(), (Tree{{"doc", "new text"}}));
  }
}

TEST_F(Chain, WhereAMoveCopiesOnesOwnCopyIsNobodyElsesSave) {
  const auto store_held = std::make_shared<test::MemoryServer>(test::kStoredPaths);
  test::MemoryServer& store = *store_held;
  store.Put("doc", "old");
  store.Put("temp", "new text");
  ServerMove move{.source_id = store.IdOf("temp"), .target_dir = store.IdOf("")};
  EXPECT_EQ(LookUpItem(store, move.source_id, {}, &move.item), AERROR::SUCCESS);
  EXPECT_EQ(LookUpItem(store, store.IdOf("doc"), {}, &move.replaced), AERROR::SUCCESS);
  move.item.name = "doc";
  store.MoveItem("doc", "aside");
  bool is_cut = true;  // The copy is made, and the source still there.
  store.OnCall(Op::kMove, [&](const test::Call&) {
    if (!std::exchange(is_cut, false)) {
      store.Remove("doc");  // The connector knows its copy, and goes on.
      return AERROR::SUCCESS;
    }
    store.Put("doc", "new text");
    return AERROR::TIMEDOUT;
  });
  EXPECT_EQ(RunServerMove(store_held, move, "MOVE").result, AERROR::SUCCESS);
  EXPECT_EQ(store.Content(), (Tree{{"aside", "old"}, {"doc", "new text"}}));
}

TEST_F(Chain, WhereIdsLastAMoveIsProvedByTheItemsNewPlace) {
  const auto ids_held = std::make_shared<test::MemoryServer>(test::kRealIds);
  test::MemoryServer& ids = *ids_held;
  ids.Put("a", "x");
  ids.MakeFolder("dir");
  ServerMove move{
      .source_id = ids.IdOf("a"), .target_dir = ids.IdOf("dir"), .changes_folder = true};
  EXPECT_EQ(LookUpItem(ids, move.source_id, {}, &move.item), AERROR::SUCCESS);
  ids.Fail(Op::kMove, AERROR::FAILED, 3);
  EXPECT_EQ(RunServerMove(ids_held, move, "MOVE").result, AERROR::FAILED);
  ids.FailAfterDoing(Op::kMove, AERROR::FAILED);
  EXPECT_EQ(RunServerMove(ids_held, move, "MOVE").result, AERROR::SUCCESS);
  EXPECT_EQ(ids.ContentOf("dir/a"), "x");
}

TEST_F(Chain, ADeleteIsRepeatedOnlyWhileThatCanHelp) {
  for (const char* name : {"passing", "refused", "answer lost"}) server->Put(name, "");
  server->Fail(Op::kDelete, AERROR::FAILED, 1, "passing");
  server->Fail(Op::kDelete, AERROR::ACCESS_DENIED, 1, "refused");
  server->FailAfterDoing(Op::kDelete, AERROR::TIMEDOUT, 1, "answer lost");
  for (const char* name : {"passing", "refused", "answer lost"}) Delete(name);
  ASSERT_TRUE(chain.WaitIdle(kLong));
  EXPECT_EQ(server->Content(), (Tree{{"refused", ""}}));
  EXPECT_EQ(server->Count(Op::kDelete), 4);
}

// All is answered in the end, but a colleague may have saved the file meanwhile. A look for each
// delete on a server that is merely slow would double the time.
TEST_F(Chain, ADeleteLooksFirstIfTheServerWasSilentWhileItWaited) {
  for (const auto silence : {300ms, 3000ms}) {
    SCOPED_TRACE(silence.count());
    const bool is_long = silence > 1s;
    server->Put("doc", "old");
    _FS_FILE_V2 doc;
    ASSERT_EQ(LookUpItem(*server, Id("doc"), {}, &doc), AERROR::SUCCESS);
    server->ForgetCalls();
    const auto gate = server->Hold(Op::kDelete);
    for (const char* name : {"1", "2", "3", "4"}) Delete(name);
    ASSERT_TRUE(gate->WaitForArrival(4));
    chain.QueueDelete(kScope, doc.id, server, doc, {});
    platform::AdvanceClockForTest(silence);
    if (is_long) server->Put("doc", "a colleague's");
    gate->Open();
    ASSERT_TRUE(chain.WaitIdle(kLong));
    EXPECT_EQ(server->Content(), is_long ? (Tree{{"doc", "a colleague's"}}) : Tree{});
    EXPECT_EQ(server->Count(Op::kInfo, "doc"), is_long ? 1 : 0);
  }
}

TEST_F(Chain, ALeftoverIsSparedOnceItsNameIsTaken) {
  server->Put("a", "x");
  std::atomic<bool> taken = false;
  server->OnCall(Op::kDelete, [&](const test::Call&) {
    taken = true;
    return AERROR::TIMEDOUT;
  });
  chain.QueueUnlinkedUploadDelete(kScope, Id("a"), server, Item("a"),
                                  {.still_unclaimed = [&] { return !taken; }});
  ASSERT_TRUE(chain.WaitIdle(kLong));
  EXPECT_EQ(server->Count(Op::kDelete), 1);
}

TEST_F(Chain, AMoveThatStoppedWaitingCallsTheLeftoverDeleteOff) {
  server->Put("a", "x");
  {
    const PathOpTicket upload(kScope, Id("a"), kShort);
    chain.QueueUnlinkedUploadDelete(kScope, Id("a"), server, Item("a"),
                                    {.still_unclaimed = [] { return true; }});
    EXPECT_FALSE(chain.WaitUnlinkedUploadDeleteBeforeMove(kScope, Id("a"), kShort));
  }
  ASSERT_TRUE(chain.WaitIdle(kLong));
  EXPECT_EQ(server->ContentOf("a"), "x");
}

TEST_F(Chain, AStoppedQueueLetsGoOfAnyNumberOfOperations) {
  queue->Uninitialize();
  {
    const PathOpTicket first(kScope, Id("a"), kShort);
    for (int i = 0; i < 30'000; ++i) Delete("a");
  }
  EXPECT_EQ(chain.PendingCount(), 0);
  EXPECT_EQ(server->Count(Op::kDelete), 0);
}

}  // namespace
