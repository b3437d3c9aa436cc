/*
 * Connects the waits of a coroutine with the loop: each await_suspend leaves a handler on a
 * request, descriptor, timer or queue, and that handler calls evhub_req_resume for the waiting
 * request. The request and its context come from the promise. Timers and descriptor events belong
 * to the request, and their awaitables free them too.
 */
#include "evhub/evhub_task.h"

// When `sub` ends, the operation goes on.
static void wake_after(evhub_req *sub, evhub_req *waiting) {
    evhub_req_set_callback(sub, [waiting](evhub_req *) { evhub_req_resume(waiting); });
}

// The member changes before the old request is freed, so it never points to a freed one.
void evhub_child::reset(evhub_req *req) { hmem_free(std::exchange(req_, req)); }
bool evhub_child::await_ready() const { return !evhub_req_will_call_back(req_); }
void evhub_child::await_suspend(evhub_operation waiting) {
    wake_after(req_, waiting.promise().req);
}

void evhub_ready::await_suspend(evhub_operation waiting) {
    const auto &[req, ev] = waiting.promise();
    const auto handler = [this, req = req](evhub_context *, evhub_fd *, uint16_t ready) {
        // Until now these were the wanted flags; await_resume returns them as the ready ones.
        flags_ = ready;
        evhub_req_resume(req);
    };
    event_ = _evhub_add_fd(ev, req, fd_, flags_, handler, "evhub_ready");
}

void evhub_until::await_suspend(evhub_operation waiting) {
    const auto &[req, ev] = waiting.promise();
    const auto handler = [req = req](evhub_context *, evhub_timer *, timeval) {
        evhub_req_resume(req);
    };
    timer_ = _evhub_add_timer(ev, req, when_, handler, "evhub_until");
}

void evhub_turn::await_suspend(evhub_operation waiting) {
    const auto &[req, ev] = waiting.promise();
    evhub_queue_add(queue_, ev, req, evhub_req_resume);
}

// The callbacks come off both requests: a later one would end a wait for something else.
void evhub_first::stop() {
    if (!std::exchange(waiting_, false))
        return;
    evhub_req_set_callback(a_, nullptr);
    evhub_req_set_callback(b_, nullptr);
}

bool evhub_first::await_ready() {
    // When both have ended, a_ is the answer.
    ended_ = !evhub_req_will_call_back(a_) ? a_ : !evhub_req_will_call_back(b_) ? b_ : nullptr;
    return ended_;
}

void evhub_first::await_suspend(evhub_operation waiting) {
    waiting_ = true;
    for (evhub_req *sub : {a_, b_})
        evhub_req_set_callback(sub, [this, req = waiting.promise().req](evhub_req *ended) {
            // Stored first, because await_resume reads it during the resume.
            ended_ = ended;
            evhub_req_resume(req);
        });
}

evhub_req *evhub_first::await_resume() {
    stop();
    return ended_;
}
