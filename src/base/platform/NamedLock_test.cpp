/*
 * Tries the named lock between processes, between threads and between guards in one thread. Each
 * test points the data folder at its own test folder, where the lock files are then made and can
 * be looked for. Separate calls of Open give separate lock objects, which exclude each other only
 * through the file.
 */
#include <atomic>
#include <csignal>
#include <memory>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

#include "base/core/String.h"
#include "base/platform/Locks.h"
#include "base/platform/Platform_test.h"
#include "base/platform/WaitObject.h"

namespace {

class NamedLocks : public TestFolder {
 protected:
  static std::unique_ptr<BVWaitObject> Open(const char* name) {
    return std::unique_ptr<BVWaitObject>(OpenNamedLock(name));
  }
  const TestVariable variable{"XDG_DATA_HOME", folder};
};

// A process that dies with the lock must not block the others for good.
TEST_F(NamedLocks, AreFreeWhenTheirHolderIsKilled) {
  // The child writes its byte once it has the lock, so the parent does not ask too early.
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  const pid_t child = fork();
  if (child == 0) {
    const std::unique_ptr<BVWaitObject> lock = Open("a/b");
    lock->Wait(kWaitForever);
    if (write(ready[1], "x", 1) != 1) _exit(1);
    // The child must neither release the lock nor return into the test program; only the signal
    // ends it.
    for (;;) pause();
  }
  char byte;
  ASSERT_EQ(read(ready[0], &byte, 1), 1);
  const std::unique_ptr<BVWaitObject> lock = Open("a/b");
  EXPECT_FALSE(lock->Wait(0));
  EXPECT_FALSE(lock->Wait(50));
  // Both names turn into a_b in the file name; the hash at its end keeps them apart.
  EXPECT_TRUE(Open("a_b")->Wait(0)) << "another name";
  std::thread killer([child] {
    usleep(20000);
    kill(child, SIGKILL);
  });
  EXPECT_TRUE(lock->Wait(100000));
  killer.join();
  waitpid(child, nullptr, 0);
  close(ready[0]);
  close(ready[1]);
}

// Lock files come and go while others wait for them; still only one may be inside.
TEST_F(NamedLocks, LetOneInAtATime) {
  std::atomic<int> inside = 0, most = 0;
  const std::unique_ptr<BVWaitObject> shared = Open("turns");
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t) {
    threads.emplace_back([&, t] {
      for (int i = 0; i < 300; ++i) {
        const std::unique_ptr<BVWaitObject> own = Open("turns");
        // Odd threads share one object, even ones open and close their own each turn, so files
        // vanish while others wait. Threads 0 to 3 wait without end, the rest with a time-out,
        // which covers both ways of waiting.
        BVWaitObject& lock = t % 2 ? *shared : *own;
        ASSERT_TRUE(lock.Wait(t < 4 ? kWaitForever : 200000));
        const int now = ++inside;
        if (now > most) most = now;
        --inside;
        lock.Release();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(most, 1);
}

TEST_F(NamedLocks, LeaveNoFileBehind) {
  // The temporary goes at the end of the statement, and its destructor removes the file.
  Open("gone")->Wait(0);
  EXPECT_TRUE(std::filesystem::is_empty(folder + "Brenvolt/locks"));
}

TEST_F(NamedLocks, GuardsSayWhetherTheyHoldOne) {
  const BVSemaphoreLock holder("guard", 1, kWaitForever, true);
  EXPECT_TRUE(holder.IsHeld());
  const BVSemaphoreLock late("guard", 1, 20, false);
  EXPECT_FALSE(late.IsHeld());
  try {
    BVSemaphoreLock("guard", 1, 20, true);
    ADD_FAILURE() << "a time-out must raise here";
  } catch (const BVError& error) {
    EXPECT_EQ(error.GetCode(), BVError::Timeout);
  }
}

}  // namespace
