// Threaded loops. The caller takes part as thread 0, and a pool's threads join him if the loop lasts. They serve one
// loop at a time: a loop that is entered from inside a loop, or while another caller has the pool, runs on the thread
// that enters it.
#include <pthread.h>
#include <signal.h>

#include <algorithm>
#include <atomic>
#include <cfenv>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <exception>
#include <mutex>
#include <new>
#include <numbers>
#include <numeric>
#include <thread>
#include <utility>

#include "core_controls.h"
#include "named_routines.h"

namespace {

std::atomic<i64> set_threads{0};
std::atomic<bool> shuffle{false};

i64 get_num_threads() {
  // Threads may count at the same time: a child that is forked meanwhile would wait forever for a lock around this.
  static std::atomic<i64> processors{0};
  if (processors == 0) processors = std::max<i64>(std::thread::hardware_concurrency(), 1);
  const i64 set = set_threads;
  return set > 0 ? set : i64(processors);
}

enum class Kind { plain, with_ordered_section, region };

// Threads that take items at the same moment wait for each other, so they take them in batches.
constexpr i64 batches_per_thread = 16;

struct Loop {
  Kind kind;
  i64 items;
  i64 threads;
  void* context;
  ThreaderCallback* worker;
  i64 stride = 0;                    // not 0: the items are shuffled, and follow each other at this distance
  std::atomic<i64> handed_out{0};    // how many items threads have taken
  std::atomic<i64> next_ordered{0};  // the item whose ordered section comes next

  i64 item_at(i64 k) const { return stride == 0 ? k : i64((static_cast<__int128>(k) * stride + items - 1) % items); }
  void run(i64 thread);
  void run_item(i64 item, i64 thread);
  void run_ordered(i64 item, auto section);
};

thread_local Loop* current = nullptr;  // the loop that this thread is running

void Loop::run_ordered(i64 item, auto section) {
  for (i64 other = next_ordered; other != item; other = next_ordered) next_ordered.wait(other);
  section();
  next_ordered = item + 1;
  next_ordered.notify_all();
}

void Loop::run_item(i64 item, i64 thread) {
  worker(item, kind == Kind::region ? item : thread, threads, context);
  if (kind == Kind::with_ordered_section && next_ordered <= item) {  // it had no ordered section
    run_ordered(item, [] {});
  }
}

void Loop::run(i64 thread) {
  Loop* const outer = std::exchange(current, this);
  const i64 batches = batches_per_thread * (threads > 0 ? threads : get_num_threads());
  const i64 batch = kind == Kind::plain && stride == 0 ? std::max<i64>(items / batches, 1) : 1;
  for (i64 begin = handed_out.fetch_add(batch); begin < items; begin = handed_out.fetch_add(batch)) {
    for (i64 k = begin; k < std::min(begin + batch, items); ++k) run_item(item_at(k), thread);
  }
  current = outer;
}

// Near the golden section of `items`, which scatters its multiples, and without a common divisor, so that they reach
// every item.
i64 shuffling_stride(i64 items) {
  i64 stride = i64(double(items) / std::numbers::phi) + 1;
  while (std::gcd(stride, items) != 1) ++stride;
  return stride;
}

// While this lives, the calling thread takes no signals. Threads that it starts meanwhile never do, so that signals
// reach the program's own threads. Left are those that a thread causes itself: faults, and a profiler's ticks.
class SignalsBlocked {
 public:
  SignalsBlocked() {
    sigset_t signals;
    sigfillset(&signals);
    for (const int own : {SIGBUS, SIGFPE, SIGILL, SIGPROF, SIGSEGV, SIGSYS, SIGTRAP}) sigdelset(&signals, own);
    pthread_sigmask(SIG_BLOCK, &signals, &before_);
  }
  ~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
  SignalsBlocked(const SignalsBlocked&) = delete;

 private:
  sigset_t before_;
};

// To wake threads and to wait for them takes longer than many a loop. So the caller starts alone. One of the pool's
// threads, the lookout, naps as long as loops keep coming, and lets the others in when it finds one that has lasted.
// Without loops all threads sleep.
//
// A loop that comes while they sleep and lasts 400 us, with typical times:
//     0 us   the caller wakes the lookout, and starts
//    35 us   the lookout is awake, and naps; even the shortest nap takes 65 us
//   100 us   it finds the loop still running, wakes the others, and takes part
//   130 us   the others take part
class Pool {
 public:
  static constexpr i64 most_threads = 64;

  // Runs the loop on up to `threads` threads, the caller being one of them. With `all_take_part` it waits for them
  // first.
  void run(Loop& loop, i64 threads, bool all_take_part) {
    const std::unique_lock one_loop_at_a_time(callers_, std::try_to_lock);
    if (!one_loop_at_a_time) return loop.run(0);
    std::unique_lock lock(mutex_);
    grow(threads - 1);
    loop_ = &loop;
    began_ = Clock::now();
    next_thread_ = 1;
    end_thread_ = std::min(threads, size_ + 1);
    if (!std::exchange(looking_out_, true) || all_take_part) wake_lookout_.notify_one();
    if (all_take_part) {
      open();
      changed_.wait(lock, [this] { return next_thread_ == end_thread_; });
    }
    lock.unlock();
    loop.run(0);
    lock.lock();
    loop_ = nullptr;
    open_ = false;
    changed_.wait(lock, [this] { return running_ == 0; });
  }

 private:
  using Clock = std::chrono::steady_clock;
  using Lock = std::unique_lock<std::mutex>;

  // How long a loop at least runs on the caller's thread alone: about what it costs to bring in the others.
  static constexpr std::chrono::microseconds head_start{30};

  // Starts threads until there are `wanted` of them, or until the system gives no more.
  void grow(i64 wanted) {
    wanted = std::min(wanted, largest_size_);
    if (size_ >= wanted) return;
    const SignalsBlocked signals_blocked;
    try {
      for (; size_ < wanted; ++size_) {
        std::thread(size_ == 0 ? &Pool::look_out : &Pool::help, this).detach();
      }
    } catch (const std::exception&) {
      largest_size_ = size_;
    }
  }

  bool has_room() const { return open_ && next_thread_ < end_thread_; }

  void open() {
    open_ = true;
    wake_helpers_.notify_all();
  }

  void take_part(Lock& lock) {
    Loop& loop = *loop_;
    const i64 thread = next_thread_++;
    ++running_;
    if (next_thread_ == end_thread_) changed_.notify_one();
    lock.unlock();
    loop.run(thread);
    lock.lock();
    if (--running_ == 0) changed_.notify_one();
  }

  void look_out() {
    std::fesetenv(FE_DFL_ENV);
    Lock lock(mutex_);
    while (true) {
      wake_lookout_.wait(lock, [this] { return looking_out_; });
      const Clock::time_point began = began_;
      wake_lookout_.wait_until(lock, began + head_start, [this] { return has_room(); });
      if (began_ != began) continue;  // another loop has come
      looking_out_ = false;
      if (loop_ && !open_) open();
      if (has_room()) take_part(lock);
    }
  }

  void help() {
    std::fesetenv(FE_DFL_ENV);
    Lock lock(mutex_);
    while (true) {
      wake_helpers_.wait(lock, [this] { return has_room(); });
      take_part(lock);
    }
  }

  std::mutex callers_;
  std::mutex mutex_;  // guards what follows
  std::condition_variable wake_lookout_, wake_helpers_, changed_;
  i64 size_ = 0;                          // threads started
  i64 largest_size_ = most_threads;       // less once the system has refused one
  bool looking_out_ = false;              // the lookout will look at the latest loop without being woken
  Loop* loop_ = nullptr;                  // null between loops
  Clock::time_point began_;               // of the latest loop
  bool open_ = false;                     // the pool's threads may join it
  i64 next_thread_ = 0, end_thread_ = 0;  // the numbers that are left for them
  i64 running_ = 0;                       // how many of them are in it
};

// This process's pool. It is never destroyed, as its threads wait on it until the process ends. A forked child has none
// of these threads, and one of them may have held a lock, so the child makes the pool anew. It does so in the same
// place: to ask for memory may take such a lock, too. And while the library loads, the program's allocator may not be
// ready.
alignas(Pool) std::byte pool_memory[sizeof(Pool)];
Pool* const pool = new (pool_memory) Pool;
[[maybe_unused]] const int registered = pthread_atfork(nullptr, nullptr, [] { new (pool) Pool; });

void run_loop(Kind kind, i64 items, i64 threads, void* context, ThreaderCallback* worker) {
  if (items <= 0) return;
  Loop loop{kind, items, threads, context, worker};
  const i64 wanted = std::min({threads > 0 ? threads : get_num_threads(), items, Pool::most_threads});
  if (current || wanted == 1) return loop.run(0);
  const bool shuffled = shuffle;
  if (shuffled && kind != Kind::with_ordered_section) loop.stride = shuffling_stride(items);
  pool->run(loop, wanted, shuffled);
}

void parallel_for(i64 items, i64 threads, void* context, ThreaderCallback* worker) {
  run_loop(Kind::plain, items, threads, context, worker);
}

void parallel_for_ordered(i64 items, i64 threads, void* context, ThreaderCallback* worker) {
  run_loop(Kind::with_ordered_section, items, threads, context, worker);
}

void parallel_region(i64 parts, void* context, ThreaderCallback* worker) {
  run_loop(Kind::region, parts, parts, context, worker);
}

void ordered(i64 item, i64 thread, i64 threads, void* context, ThreaderCallback* worker) {
  current->run_ordered(item, [=] { worker(item, thread, threads, context); });
}

}  // namespace

extern "C" {

const ThreaderServices* core_services() {
  static constexpr ThreaderServices services{parallel_for, parallel_for_ordered, parallel_region, ordered,
                                             get_num_threads};
  return &services;
}

void core_set_threads(i64 threads) { set_threads = threads; }
void core_shuffle_items(int on) { shuffle = on != 0; }

int qor_kiv_serv_threader_get_num_threads_limit() { return int(get_num_threads()); }

void qor_kiv_serv_threader_for(int items, int, void* context, NamedWorker* worker) {
  struct Call {
    void* context;
    NamedWorker* worker;
  } call{context, worker};
  parallel_for(items, get_num_threads(), &call, [](i64 item, i64 thread, i64 threads, void* context) {
    const Call& call = *static_cast<Call*>(context);
    call.worker(int(item), int(thread), int(threads), call.context);
  });
}
}
