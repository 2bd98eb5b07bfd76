// Threaded loops. One loop runs at a time; the caller takes part as thread 0, and pool threads join it while items
// are left. A loop entered from inside a loop runs on the thread that enters it.
#include <algorithm>
#include <atomic>
#include <cfenv>
#include <condition_variable>
#include <mutex>
#include <numeric>
#include <thread>
#include <utility>

#include "core_controls.h"
#include "named_routines.h"

namespace {

std::atomic<i64> set_threads{0};
std::atomic<bool> shuffle{false};

i64 get_num_threads() {
  static const i64 processors = std::max<i64>(std::thread::hardware_concurrency(), 1);
  const i64 set = set_threads;
  return set > 0 ? set : processors;
}

enum class Kind { plain, with_ordered_section, region };

struct Loop {
  Kind kind;
  i64 items;
  i64 threads;
  void* context;
  ThreaderCallback* worker;
  i64 first = 0, stride = 1;  // the k-th item handed out is first + k * stride, modulo items
  std::atomic<i64> next{0};   // how many were handed out
  std::atomic<i64> turn{0};   // the item whose ordered section comes next

  void run(i64 thread);
  void run_item(i64 item, i64 thread);
  void run_ordered(i64 item, auto section);
};

thread_local Loop* current = nullptr;  // the loop that this thread is running

void Loop::run_ordered(i64 item, auto section) {
  for (i64 other; (other = turn) != item;) turn.wait(other);
  section();
  turn = item + 1;
  turn.notify_all();
}

void Loop::run_item(i64 item, i64 thread) {
  worker(item, kind == Kind::region ? item : thread, threads, context);
  if (kind == Kind::with_ordered_section && turn <= item) {  // it had no ordered section
    run_ordered(item, [] {});
  }
}

void Loop::run(i64 thread) {
  Loop* const outer = std::exchange(current, this);
  // Many items are taken several at a time, since threads wait for each other when they take some.
  const i64 sharing = threads > 0 ? threads : get_num_threads();
  const i64 batch = kind == Kind::plain && stride == 1 ? std::max<i64>(items / (16 * sharing), 1) : 1;
  for (i64 begin; (begin = next.fetch_add(batch)) < items;) {
    for (i64 k = begin; k < std::min(begin + batch, items); ++k) {
      run_item(i64((static_cast<__int128>(k) * stride + first) % items), thread);
    }
  }
  current = outer;
}

// A number without a common divisor with `items`, so that its multiples reach every item.
i64 shuffling_stride(i64 items) {
  i64 stride = i64(0.618 * double(items)) + 1;
  while (std::gcd(stride, items) != 1) ++stride;
  return stride;
}

class Pool {
 public:
  // Runs the loop on up to `threads` threads, the caller being one of them.
  void run(Loop& loop, i64 threads) {
    std::lock_guard one_loop_at_a_time(callers_);
    {
      std::lock_guard lock(mutex_);
      for (; size_ < threads - 1; ++size_) std::thread([this] { serve(); }).detach();
      loop_ = &loop;
      next_thread_ = 1;
      end_thread_ = threads;
    }
    wake_.notify_all();
    if (shuffle) {  // let every thread have a part in even the shortest loop
      std::unique_lock lock(mutex_);
      changed_.wait(lock, [this] { return next_thread_ == end_thread_; });
    }
    loop.run(0);
    std::unique_lock lock(mutex_);
    end_thread_ = next_thread_;
    changed_.wait(lock, [this] { return running_ == 0; });
  }

 private:
  void serve() {
    std::fesetenv(FE_DFL_ENV);
    std::unique_lock lock(mutex_);
    while (true) {
      wake_.wait(lock, [this] { return next_thread_ < end_thread_; });
      Loop& loop = *loop_;
      const i64 thread = next_thread_++;
      ++running_;
      changed_.notify_one();
      lock.unlock();
      loop.run(thread);
      lock.lock();
      --running_;
      changed_.notify_one();
    }
  }

  std::mutex callers_;
  std::mutex mutex_;  // guards what follows
  std::condition_variable wake_, changed_;
  Loop* loop_ = nullptr;
  i64 size_ = 0;  // threads started
  i64 next_thread_ = 0, end_thread_ = 0;
  i64 running_ = 0;
};

void run_loop(Kind kind, i64 items, i64 threads, void* context, ThreaderCallback* worker) {
  if (items <= 0) {
    return;
  }
  Loop loop{kind, items, threads, context, worker};
  const i64 wanted = std::min({threads > 0 ? threads : get_num_threads(), items, i64(64)});
  if (current || wanted == 1) {
    loop.run(0);
    return;
  }
  if (shuffle && kind != Kind::with_ordered_section) {
    loop.first = items - 1;
    loop.stride = shuffling_stride(items);
  }
  static Pool& pool = *new Pool;  // never destroyed, as its threads wait on it until the process ends
  pool.run(loop, wanted);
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

void ordered(i64 item, i64 thread, i64 third, void* context, ThreaderCallback* worker) {
  current->run_ordered(item, [=] { worker(item, thread, third, context); });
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
