/*
 * Takes requests through their life, first by hand with the create, end, post, time-out and queue
 * calls, then as coroutines started with evhub_run. Each test gets a context of its own and runs
 * the loop turn by turn, so it can say in which turn a callback has to come. Several tests compare
 * hmem_total_blocks, the timers or the queue before and after, to show that a request freed or
 * ended at an awkward moment leaves nothing behind.
 */
#include "base/frame.h"
#include "evhub/async_sock.h"
#include "evhub/evhub_internal.h"
#include "evhub/evhub_task.h"

#include <cerrno>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

class requests : public testing::Test {
  protected:
    // The int is there because the template needs some state type; the print test looks for that
    // type's name in the text.
    evhub_req *plain() {
        int *state;
        return _evhub_req_create(frame, state);
    }
    void turns(int n) {
        while (n-- > 0)
            EXPECT_EQ(_evhub_loop_once(ev), 0);
    }
    // Has to be declared before `ev`, whose initialiser takes it as the owner.
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
};

TEST_F(requests, the_first_end_holds) {
    int calls = 0;
    evhub_req *req = plain();
    evhub_req_set_callback(req, [&](evhub_req *) { calls++; });
    // The time is long past, but a timer runs only in the loop, which this test never enters. So
    // the request is still in progress below, and its end by hand has to remove the timer.
    evhub_req_set_endtime(req, ev, timeval_zero());
    EXPECT_FALSE(_evhub_req_error(req, 0));
    EXPECT_TRUE(evhub_req_is_in_progress(req));
    NTSTATUS status;
    // A request in progress reads as an error, so a `_recv` that comes too early cannot pass for
    // success.
    EXPECT_TRUE(evhub_req_is_nterror(req, status));
    EXPECT_EQ(status, NT_STATUS_INTERNAL_ERROR);

    EXPECT_TRUE(evhub_req_nterror(req, NT_STATUS_ACCESS_DENIED));
    // Comes second and changes nothing: the status stays ACCESS_DENIED and the callback is not
    // called again.
    _evhub_req_done(req);
    EXPECT_TRUE(ev->timers.empty());
    EXPECT_EQ(evhub_req_simple_recv_ntstatus(req), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(calls, 1);
}

TEST_F(requests, a_time_out_has_two_names) {
    evhub_req *req = plain();
    evhub_req_set_endtime(req, ev, timeval_current_ofs(0, 1000));
    EXPECT_TRUE(evhub_req_poll(req, ev));
    int err;
    EXPECT_TRUE(evhub_req_is_unix_error(req, err));
    EXPECT_EQ(err, ETIMEDOUT);
    EXPECT_EQ(evhub_req_simple_recv_ntstatus(req), NT_STATUS_IO_TIMEOUT);
}

TEST_F(requests, a_posted_end_is_told_by_the_loop_unless_received) {
    for (const bool received : {false, true}) {
        int calls = 0;
        evhub_req *req = plain();
        // Ends before a callback is set, as in a `_send` that fails early. Posting puts the
        // telling off to a turn, so the callback set two lines below still hears of it.
        _evhub_req_error(req, EINVAL);
        evhub_req_post(req, ev);
        evhub_req_set_callback(req, [&](evhub_req *) { calls++; });
        EXPECT_EQ(calls, 0);
        if (received)
            evhub_req_received(req);
        else
            turns(1);
        EXPECT_EQ(calls, received ? 0 : 1);
        // The turn has used the immediate up, or evhub_req_received has taken it back.
        EXPECT_TRUE(ev->immediates.empty());
    }
}

TEST_F(requests, print) {
    const std::string text = evhub_req_print(plain());
    // State 1 is EVHUB_REQ_IN_PROGRESS, the second name of an enum that counts from 0.
    EXPECT_NE(text.find("state[1] error[0 (0x0)]  state[int ("), std::string::npos) << text;
}

TEST_F(requests, a_queue_runs_one_at_a_time) {
    evhub_queue *queue = _evhub_queue_create(frame, "queue");
    std::string log;
    evhub_req *reqs[4];
    // While the queue is stopped, added requests only line up, and the loop finds no work.
    evhub_queue_stop(queue);
    for (int i = 0; i < 4; i++) {
        reqs[i] = plain();
        evhub_queue_add(queue, ev, reqs[i], [&log, i](evhub_req *) { log += char('a' + i); });
    }
    EXPECT_EQ(_evhub_loop_once(ev), -1); // nothing to do
    evhub_queue_start(queue);
    turns(1);
    EXPECT_EQ(log, "a");
    hmem_free(reqs[1]); // one that waits
    // The three are a, which keeps the head after its trigger, and the waiting c and d.
    EXPECT_EQ(evhub_queue_length(queue), 3u);
    // The end of a request does not pass the turn on, only its freeing does: no immediate is
    // scheduled until a is freed.
    _evhub_req_done(reqs[0]); // ended, but not freed
    EXPECT_TRUE(ev->immediates.empty());
    hmem_free(reqs[0]);
    turns(1);
    EXPECT_EQ(log, "ac");
    // The queue goes before two of its requests. Freeing c afterwards must not reach for the
    // queue, and d, never triggered, is left as it was.
    hmem_free(queue);
    hmem_free(reqs[2]);
    EXPECT_TRUE(evhub_req_is_in_progress(reqs[3]));
}

TEST_F(requests, wake_up) {
    evhub_req *req = evhub_wakeup_send(frame, ev, timeval_current_ofs(0, 1000));
    EXPECT_FALSE(evhub_wakeup_recv(req));
    EXPECT_TRUE(evhub_req_poll(req, ev));
    EXPECT_TRUE(evhub_wakeup_recv(req));
}

// ---- operations

// The one that stands for all: it takes its turn, writes, reads the answer and waits a moment.
struct exchange_state {
    char answer[4];
};

evhub_task exchange_op(evhub_req *req, evhub_context *ev, exchange_state &state, evhub_queue *queue,
                       int fd) {
    // iov_base is not const, though writing only reads from it. The vector lies in the coroutine's
    // frame and so outlives the wait.
    const iovec vector{const_cast<char *>("ping"), 4};
    int err = 0;
    evhub_child sub = writev_send(req, ev, queue, fd, false, {&vector, 1});
    co_await sub;
    if (writev_recv(sub, err) == -1)
        co_return err;
    // The new request is made first, then reset frees the write request.
    sub.reset(async_recv_send(req, ev, fd, state.answer, sizeof state.answer, 0));
    co_await sub;
    if (async_recv_recv(sub, err) == -1)
        co_return err;
    co_await evhub_until(timeval_current_ofs(0, 1000));
    co_return 0;
}

TEST_F(requests, an_operation_can_be_freed_after_any_turn) {
    int fd[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fd), 0);
    evhub_queue *queue = _evhub_queue_create(frame, "queue");
    // Counted with the queue already there, so each round must come back to exactly this number.
    const size_t blocks = hmem_total_blocks(nullptr);
    bool ended = false;
    // Round n frees the request after n turns: round 0 right after the start, the next after one
    // turn, and so on until a round lasts long enough for the operation to end by itself. The
    // limit of 20 stops an operation that never ends.
    for (int n = 0; !ended; n++) {
        ASSERT_LT(n, 20);
        evhub_req *req = evhub_run(frame, ev, exchange_op, queue, fd[0]);
        evhub_req_set_callback(req, [&](evhub_req *) { ended = true; });
        for (int turn = 0; turn < n && !ended; turn++) {
            char buffer[4];
            // Plays the other side. In turns before the ping is written there is nothing to read,
            // and MSG_DONTWAIT keeps that from blocking.
            if (recv(fd[1], buffer, 4, MSG_DONTWAIT) == 4) {
                EXPECT_EQ(write(fd[1], "pong", 4), 4);
            }
            turns(1);
        }
        if (ended) {
            int err;
            EXPECT_FALSE(evhub_req_is_unix_error(req, err));
            EXPECT_EQ(std::string(evhub_req_data<exchange_state>(req).answer, 4), "pong");
        }
        hmem_free(req);
        EXPECT_TRUE(ev->fds.empty() && ev->timers.empty());
        EXPECT_EQ(evhub_queue_length(queue), 0u);
        EXPECT_EQ(hmem_total_blocks(nullptr), blocks);
        char rest[64];
        // A round cut short can leave a ping or a pong in the sockets, which the next round would
        // take for its own.
        for (int end : fd)
            while (recv(end, rest, sizeof rest, MSG_DONTWAIT) > 0)
                ;
    }
    close(fd[0]);
    close(fd[1]);
}

evhub_task turn_op(evhub_req *, evhub_context *, evhub_queue *queue) {
    co_await evhub_turn(queue);
    co_return 0;
}

TEST_F(requests, a_turn_that_comes_after_the_end_time) {
    evhub_queue *queue = _evhub_queue_create(frame, "queue");
    evhub_queue_stop(queue);
    evhub_req *late = evhub_run(frame, ev, turn_op, queue);
    evhub_req *next = evhub_run(frame, ev, turn_op, queue);
    // Set after the start, when the operation already waits in the stopped queue; its turn cannot
    // come first.
    evhub_req_set_endtime(late, ev, timeval_zero());
    EXPECT_TRUE(evhub_req_poll(late, ev));
    evhub_queue_start(queue);
    turns(1); // its turn has come, and nobody is there to take it
    EXPECT_EQ(evhub_req_simple_recv_ntstatus(late), NT_STATUS_IO_TIMEOUT);
    // The request that timed out has held the head of the queue until now; freeing it lets `next`
    // have its turn.
    hmem_free(late);
    EXPECT_TRUE(evhub_req_poll(next, ev));
    EXPECT_EQ(evhub_req_simple_recv_ntstatus(next), NT_STATUS_OK);
}

evhub_task at_once_op(evhub_req *, evhub_context *, int result) { co_return result; }

evhub_task outer_op(evhub_req *req, evhub_context *ev, int result) {
    evhub_child sub = evhub_run(req, ev, at_once_op, result);
    co_await sub; // has ended, but its callback is still to come
    int err = 0;
    if (evhub_req_is_unix_error(sub, err))
        co_return err;
    co_await sub; // over and told: goes on at once
    co_return NT_STATUS_OK;
}

TEST_F(requests, an_operation_that_never_waits_is_posted) {
    for (const int result : {0, EIO}) {
        // `err` has to start at 0, because it is written only for an error and is compared with a
        // result of 0 too.
        int calls = 0, err = 0;
        evhub_req *req = evhub_run(frame, ev, outer_op, result);
        evhub_req_set_callback(req, [&](evhub_req *) { calls++; });
        EXPECT_EQ(calls, 0);
        // One turn is enough for both requests: the inner one's posted callback resumes outer_op,
        // which then ends inside the loop and tells its caller directly.
        turns(1);
        EXPECT_EQ(calls, 1);
        EXPECT_EQ(evhub_req_is_unix_error(req, err), result != 0);
        EXPECT_EQ(err, result);
    }
}

struct first_state {
    evhub_req *a, *b; // ended by the test
    std::string log;
};

evhub_task first_op(evhub_req *req, evhub_context *, first_state &state) {
    int *unused;
    evhub_child a = _evhub_req_create(req, unused), b = _evhub_req_create(req, unused);
    state.a = a;
    state.b = b;
    evhub_req *which = co_await evhub_first(a, b);
    state.log += which == a ? "a" : "b";
    co_await a; // the end of b must not end this wait
    state.log += "a";
    evhub_req *again = co_await evhub_first(a, b); // both have ended
    state.log += again == a ? "a" : "b";
    co_return 0;
}

TEST_F(requests, the_first_of_two) {
    evhub_req *req = evhub_run(frame, ev, first_op);
    auto &state = evhub_req_data<first_state>(req);
    evhub_req *a = state.a, *b = state.b;
    // The callback resumes the operation inside this call, so the log can be read without a turn
    // of the loop.
    _evhub_req_done(b);
    EXPECT_EQ(state.log, "b");
    // Ends the wait for a and logs "a". The last evhub_first then finds both ended, takes a as the
    // first it looks at and logs "a" again, which makes "baa".
    _evhub_req_done(a);
    EXPECT_EQ(state.log, "baa");
    EXPECT_FALSE(evhub_req_is_in_progress(req));
    // Cancelled in the middle of the wait.
    hmem_free(evhub_run(frame, ev, first_op));
}

struct hook_state {
    std::function<void(evhub_req *)> hook;
};

evhub_task hook_op(evhub_req *req, evhub_context *, hook_state &state) {
    // Returns control to the test, which sets the hook only after evhub_run has come back.
    co_await evhub_until(timeval_zero());
    state.hook(req);
    co_await evhub_until(timeval_zero());
    co_return 0;
}

// What an operation calls may end or free its request: that takes effect at its next wait.
TEST_F(requests, ended_or_freed_while_running) {
    const size_t blocks = hmem_total_blocks(nullptr);
    for (const bool with_owner : {false, true}) {
        HMEM_CTX *owner = hmem_new(frame);
        evhub_req *req = evhub_run(owner, ev, hook_op);
        evhub_req_set_callback(req, [](evhub_req *) { FAIL() << "nobody wants it any more"; });
        // Frees either the request itself or the block above it, in both cases while the operation
        // that called the hook is still running.
        evhub_req_data<hook_state>(req).hook = [&](evhub_req *self) {
            with_owner ? hmem_free(owner) : hmem_free(self);
        };
        // The timer resumes the operation, the hook runs, and the operation is gone at its second
        // wait, so no new timer may be left.
        turns(1);
        EXPECT_TRUE(ev->timers.empty());
        if (!with_owner)
            hmem_free(owner);
        EXPECT_EQ(hmem_total_blocks(nullptr), blocks);
    }
    evhub_req *req = evhub_run(frame, ev, hook_op);
    int calls = 0;
    // Here the request ends instead, and its own callback frees it from within the running
    // operation.
    evhub_req_set_callback(req, [&](evhub_req *self) {
        calls++;
        hmem_free(self);
    });
    evhub_req_data<hook_state>(req).hook = [](evhub_req *self) { _evhub_req_error(self, EIO); };
    turns(1);
    EXPECT_EQ(calls, 1);
    EXPECT_TRUE(ev->timers.empty());
    EXPECT_EQ(hmem_total_blocks(nullptr), blocks);
}

TEST_F(requests, an_exception_leaves_through_the_loop) {
    evhub_req *req = evhub_run(frame, ev, hook_op);
    // The promise rethrows what the operation throws, so it passes through the resuming handler to
    // the caller of the loop.
    evhub_req_data<hook_state>(req).hook = [](evhub_req *) { throw std::bad_alloc(); };
    EXPECT_THROW(_evhub_loop_once(ev), std::bad_alloc);
}

evhub_task frame_op(evhub_req *, evhub_context *) {
    // Opened on purpose against the rule for operations: the program has to die at the first wait,
    // inside evhub_run, before a turn is run.
    hmem_stackframe();
    co_await evhub_until(timeval_zero());
    co_return 0;
}

TEST_F(requests, an_open_frame_across_a_wait_shows_at_once) {
    EXPECT_DEATH(evhub_run(frame, ev, frame_op), "");
}

} // namespace
