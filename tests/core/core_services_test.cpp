#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <ctime>
#include <latch>
#include <new>
#include <numeric>
#include <thread>
#include <vector>

#include "core_controls.h"
#include "named_routines.h"

TEST(Memory, AlignsCountsAndFailsOnRequest) {
  const i64 before = core_live_blocks();
  void* empty = qor_serv_allocate(0, 128);
  core_fail_allocation(2);
  void* block = qor_serv_allocate(1000, 128);
  EXPECT_EQ(qor_serv_allocate(8, 128), nullptr);
  void* after = qor_serv_allocate(8, 128);
  EXPECT_EQ(core_live_blocks(), before + 3);
  for (void* b : {empty, block, after}) {
    ASSERT_NE(b, nullptr);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(b) % 128, 0u);
    qor_serv_deallocate(b);
  }
  EXPECT_EQ(core_live_blocks(), before);
}

TEST(Environment, GivesOnlyWholeValues) {
  char buffer[5] = "....";
  setenv("CORE_TEST", "abcd", 1);
  EXPECT_EQ(qor_serv_getenv("CORE_TEST", buffer, 5), 4);
  EXPECT_STREQ(buffer, "abcd");
  EXPECT_LE(qor_serv_getenv("CORE_TEST", buffer, 4), 0);
  setenv("CORE_TEST", "", 1);
  EXPECT_LE(qor_serv_getenv("CORE_TEST", buffer, 5), 0);
  unsetenv("CORE_TEST");
  EXPECT_LE(qor_serv_getenv("CORE_TEST", buffer, 5), 0);
}

TEST(Lock, LetsOneThreadInAtATime) {
  i32 word = 0;
  i64 sum = 0;
  const auto add = [&] {
    for (int i = 0; i < 20000; ++i) {
      qor_serv_lock(&word);
      ++sum;
      qor_serv_unlock(&word);
    }
  };
  std::thread other(add);
  add();
  other.join();
  EXPECT_EQ(sum, 40000);
}

// The exit status of a forked child that does this, or -1 if a signal ends it, as it does after 20 seconds.
int in_a_child(auto work) {
  const pid_t child = fork();
  if (child == 0) {
    alarm(20);
    work();
    _exit(0);
  }
  int status = -1;
  waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

TEST(Lock, IsFreeInAForkedChild) {
  i32 word = 0;
  qor_serv_lock(&word);
  EXPECT_EQ(in_a_child([&] { qor_serv_lock(&word); }), 0);
  qor_serv_unlock(&word);
}

TEST(RoutinesByName, AreFoundUnlessHidden) {
  EXPECT_EQ(qor_serv_load_thread_fun("qor_lapack_ps_ddtsvb"), reinterpret_cast<void*>(qor_lapack_ps_ddtsvb));
  EXPECT_EQ(qor_serv_load_thread_fun("qor_blas_dgemm"), nullptr);
  core_hide_routine("qor_blas_dtrmm");
  core_hide_routine("qor_blas_strmm");
  EXPECT_EQ(qor_serv_load_thread_fun("qor_blas_dtrmm"), nullptr);
  EXPECT_NE(qor_serv_load_thread_fun("qor_blas_dptrmm"), nullptr);
  core_hide_routine(nullptr);
  EXPECT_NE(qor_serv_load_thread_fun("qor_blas_dtrmm"), nullptr);
}

// What a loop's workers saw. Each item and each thread counts in its own plain cell, so that two threads with one
// index lose counts, and the thread checker sees them.
struct Seen {
  explicit Seen(i64 items = 0) : runs(items), by_thread(64) {}
  std::vector<int> runs;
  std::vector<i64> by_thread;
  std::vector<i64> in_order;
  std::atomic<i64> wrong_third{0};
  i64 threads = 0;

  static void count(i64 item, i64 thread, i64 third, void* context) {
    Seen& seen = *static_cast<Seen*>(context);
    ++seen.runs[item];
    ++seen.by_thread[thread];
    seen.wrong_third += third != seen.threads;
  }
};

TEST(Threads, RunEveryItemOnce) {
  const ThreaderServices& core = *core_services();
  for (const bool shuffled : {false, true}) {
    core_shuffle_items(shuffled);
    for (const i64 items : {0, 1, 2, 3, 8, 9, 1000, 4096}) {
      for (const i64 threads : {0, 1, 2, 7, 16}) {
        Seen seen(items);
        seen.threads = threads;
        core.parallel_for(items, threads, &seen, Seen::count);
        EXPECT_EQ(seen.runs, std::vector<int>(items, 1)) << items << " items, " << threads << " threads";
        EXPECT_EQ(std::accumulate(seen.by_thread.begin(), seen.by_thread.end(), i64(0)), items);
        EXPECT_EQ(seen.wrong_third, 0);
      }
    }
  }
  core_shuffle_items(0);
}

TEST(Threads, OrderedSectionsRunInItemOrderEvenWhenSomeItemsHaveNone) {
  const ThreaderServices& core = *core_services();
  core_shuffle_items(1);
  Seen seen(500);
  core.parallel_for_ordered(500, 8, &seen, [](i64 item, i64 thread, i64 third, void* context) {
    if (item % 3 == 0) return;
    core_services()->ordered(item, thread, third, context, [](i64 item, i64, i64, void* context) {
      static_cast<Seen*>(context)->in_order.push_back(item);
    });
  });
  core_shuffle_items(0);
  std::vector<i64> expected;
  for (i64 item = 0; item < 500; ++item) {
    if (item % 3) expected.push_back(item);
  }
  EXPECT_EQ(seen.in_order, expected);
}

TEST(Threads, LoopsInsideLoopsRunWhereTheyAreEntered) {
  const ThreaderServices& core = *core_services();
  std::vector<Seen> inner(20);
  core.parallel_region(20, &inner, [](i64 part, i64 same, i64 parts, void* context) {
    Seen& seen = (*static_cast<std::vector<Seen>*>(context))[part];
    EXPECT_EQ(part, same);
    EXPECT_EQ(parts, 20);
    seen.threads = 4;
    seen.runs.resize(30);
    core_services()->parallel_for(30, 4, &seen, Seen::count);
  });
  for (const Seen& seen : inner) {
    EXPECT_EQ(seen.runs, std::vector<int>(30, 1));
    EXPECT_EQ(seen.by_thread[0], 30);
  }
}

// Each item waits for all the others, so the loop ends only if every thread joins it: out of sleep, and in the wake of
// short loops.
TEST(Threads, AllJoinALoopThatLasts) {
  const ThreaderServices& core = *core_services();
  for (int round = 0; round < 200; ++round) {
    for (int i = 0; i < round % 20; ++i) core.parallel_for(4, 4, nullptr, [](i64, i64, i64, void*) {});
    if (round % 3 == 0) std::this_thread::sleep_for(std::chrono::microseconds(round));
    const i64 threads = 2 + round % 7;
    std::latch all_here(threads);
    core.parallel_for(threads, threads, &all_here,
                      [](i64, i64, i64, void* latch) { static_cast<std::latch*>(latch)->arrive_and_wait(); });
  }
}

// Runs a loop that waits inside for `meanwhile`, which another thread does.
void during_a_loop(auto meanwhile) {
  std::latch began(1), done(1);
  std::thread other([&] {
    began.wait();
    meanwhile();
    done.count_down();
  });
  const auto loop = [&] {
    began.count_down();
    done.wait();
  };
  core_services()->parallel_for(2, 2, const_cast<void*>(static_cast<const void*>(&loop)),
                                [](i64 item, i64, i64, void* context) {
                                  if (item == 0) (*static_cast<decltype(loop)*>(context))();
                                });
  other.join();
}

TEST(Threads, CallersDontWaitForEachOther) {
  during_a_loop([] {
    Seen seen(100);
    seen.threads = 4;
    core_services()->parallel_for(100, 4, &seen, Seen::count);
    EXPECT_EQ(seen.runs, std::vector<int>(100, 1));
  });
}

// The thread checker asks this. Without it, it ends a forked child that starts threads.
extern "C" const char* __tsan_default_options() { return "die_after_fork=0"; }

// The core library takes these, too. Inlined, they would have GCC warn that new and free don't match.
static bool no_memory = true;
[[gnu::noinline]] void* operator new(std::size_t bytes, const std::nothrow_t&) noexcept {
  return no_memory ? nullptr : std::malloc(bytes);
}
[[gnu::noinline]] void* operator new(std::size_t bytes) {
  void* const block = operator new(bytes, std::nothrow);
  return block ? block : throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, std::size_t) noexcept { std::free(block); }
// While the core library loads, a program's allocator isn't ready.
[[gnu::constructor(101)]] static void get_ready() { no_memory = false; }

// Also where it gets no threads, for a limit as in a container or for lack of memory.
TEST(Threads, AForkedChildComputes) {
  enum class Lack { nothing, threads, memory };
  for (const Lack lack : {Lack::nothing, Lack::threads, Lack::memory}) {
    during_a_loop([=] {
      const int status = in_a_child([=] {
        const rlimit none{0, 0};
        if (lack == Lack::threads && (setrlimit(RLIMIT_NPROC, &none) || (geteuid() == 0 && setuid(65534)))) _exit(2);
        Seen seen(1000);
        seen.threads = 4;
        no_memory = lack == Lack::memory;
        core_services()->parallel_for(1000, 4, &seen, Seen::count);
        no_memory = false;
        _exit(seen.runs != std::vector<int>(1000, 1));
      });
      EXPECT_EQ(status, 0);
    });
  }
}

// A program's allocator may have a lock, which another thread may hold.
TEST(Threads, AForkTakesNoMemory) {
  no_memory = true;
  const int status = in_a_child([] {});
  no_memory = false;
  EXPECT_EQ(status, 0);
}

// The system gives the program's signals to any thread that doesn't block them. A thread that blocks its own faults
// ends the program without asking the handler.
TEST(Threads, LeaveSignalsToTheProgram) {
  struct Masks {
    std::latch all_here{4};
    sigset_t of_thread[4];
  } masks;
  core_services()->parallel_for(4, 4, &masks, [](i64, i64 thread, i64, void* context) {
    Masks& masks = *static_cast<Masks*>(context);
    pthread_sigmask(SIG_BLOCK, nullptr, &masks.of_thread[thread]);
    masks.all_here.arrive_and_wait();
  });
  for (int thread = 0; thread < 4; ++thread) {
    const bool is_callers = thread == 0;
    EXPECT_EQ(sigismember(&masks.of_thread[thread], SIGTERM), is_callers ? 0 : 1);
    EXPECT_EQ(sigismember(&masks.of_thread[thread], SIGSEGV), 0);
  }
}

TEST(Threads, ShortLoopsRarelyWakeAnyone) {
  const auto times_asleep = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_nvcsw;
  };
  const int loops = 20000;
  const long before = times_asleep();
  for (int i = 0; i < loops; ++i) core_services()->parallel_for(8, 8, nullptr, [](i64, i64, i64, void*) {});
  EXPECT_LT(times_asleep() - before, loops / 2);
}

TEST(Threads, IdleOnesSleep) {
  core_services()->parallel_for(8, 8, nullptr, [](i64, i64, i64, void*) {});
  bool quiet = false;
  for (int attempt = 0; attempt < 100 && !quiet; ++attempt) {  // they take a moment to fall asleep
    const std::clock_t before = std::clock();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    quiet = std::clock() - before < CLOCKS_PER_SEC / 1000;
  }
  EXPECT_TRUE(quiet);
}

TEST(Threads, CountCanBeSet) {
  core_set_threads(5);
  EXPECT_EQ(core_services()->get_num_threads(), 5);
  EXPECT_EQ(qor_kiv_serv_threader_get_num_threads_limit(), 5);
  Seen seen(40);
  seen.threads = 5;
  qor_kiv_serv_threader_for(
      40, 0, &seen, [](int item, int thread, int count, void* context) { Seen::count(item, thread, count, context); });
  EXPECT_EQ(seen.runs, std::vector<int>(40, 1));
  EXPECT_EQ(seen.wrong_third, 0);
  core_set_threads(0);
  EXPECT_GE(core_services()->get_num_threads(), 1);
}
