#include "evhub/evhub_queue.h"

#include <list>

struct evhub_queue_entry;

struct evhub_queue {
    std::string name;
    evhub_place place;
    bool running = true;
    evhub_immediate *immediate = nullptr; // starts the first entry
    std::list<evhub_queue_entry *> entries = {};
};

struct evhub_queue_entry { // a child of its request, so it goes when that is freed
    evhub_queue *queue;
    evhub_context *ev;
    evhub_req *req;
    std::function<void(evhub_req *)> trigger;
    bool triggered = false;
    std::list<evhub_queue_entry *>::iterator position = {};
};

static void start_first(evhub_queue *queue) {
    if (!queue->running || queue->entries.empty() || queue->entries.front()->triggered)
        return;
    const auto trigger = [queue](evhub_context *, evhub_immediate *) {
        if (!queue->running || queue->entries.empty())
            return;
        evhub_queue_entry *entry = queue->entries.front();
        entry->triggered = true;
        const auto start = std::exchange(entry->trigger, nullptr);
        start(entry->req); // which may free the request, or the queue
    };
    _evhub_schedule_immediate(queue->immediate, queue->entries.front()->ev, trigger,
                              "evhub_queue_immediate_trigger");
}

static int queue_destructor(evhub_queue *queue) {
    queue->running = false;
    while (!queue->entries.empty())
        hmem_free(queue->entries.front());
    return 0;
}

static int entry_destructor(evhub_queue_entry *entry) {
    entry->queue->entries.erase(entry->position);
    start_first(entry->queue);
    return 0;
}

evhub_queue *_evhub_queue_create(HMEM_CTX *ctx, const char *name, evhub_place place) {
    auto *queue = hmem_make<evhub_queue>(ctx, name, place);
    queue->immediate = _evhub_create_immediate(queue);
    hmem_set_destructor(queue, queue_destructor);
    return queue;
}

bool evhub_queue_add(evhub_queue *queue, evhub_context *ev, evhub_req *req,
                     std::function<void(evhub_req *)> trigger) {
    auto *entry = hmem_make<evhub_queue_entry>(req, queue, ev, req, std::move(trigger));
    entry->position = queue->entries.insert(queue->entries.end(), entry);
    hmem_set_destructor(entry, entry_destructor);
    start_first(queue);
    return true;
}

void evhub_queue_start(evhub_queue *queue) {
    if (queue->running)
        return;
    queue->running = true;
    start_first(queue);
}

void evhub_queue_stop(evhub_queue *queue) { queue->running = false; }
size_t evhub_queue_length(const evhub_queue *queue) { return queue->entries.size(); }

evhub_req *evhub_wakeup_send(HMEM_CTX *ctx, evhub_context *ev, timeval when) {
    evhub_req *req = evhub_req_make(ctx);
    evhub_req_set_endtime(req, ev, when);
    return req;
}

bool evhub_wakeup_recv(const evhub_req *req) {
    evhub_req_state state;
    uint64_t error;
    return evhub_req_is_error(req, state, error) && state == EVHUB_REQ_TIMED_OUT;
}
