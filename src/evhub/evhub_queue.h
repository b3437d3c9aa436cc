#pragma once
// Requests that must not run at the same time on one resource. The next one starts when the one
// before it is freed, not when it ends. Freeing the queue frees no request: those that wait in it
// then never start.
#include "evhub/evhub_req.h"

struct evhub_queue;

evhub_queue *_evhub_queue_create(HMEM_CTX *ctx, const char *name,
                                 evhub_place place = evhub_place::current());
// The trigger starts the request's work. It is called from the loop, never from inside this call.
bool evhub_queue_add(evhub_queue *queue, evhub_context *ev, evhub_req *req,
                     std::function<void(evhub_req *)> trigger);
void evhub_queue_start(evhub_queue *queue); // a new queue is running
void evhub_queue_stop(evhub_queue *queue);
size_t evhub_queue_length(const evhub_queue *queue); // the running request included

// A request that does nothing but end at a given time. True when that time has come.
evhub_req *evhub_wakeup_send(HMEM_CTX *ctx, evhub_context *ev, timeval when);
bool evhub_wakeup_recv(const evhub_req *req);
