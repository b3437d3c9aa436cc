#include "base/frame.h"
#include "config/testing.h"
#include "kvs/util_kvs.h"
#include "messaging/g_lock.h"

#include <sys/wait.h>
#include <unistd.h>

struct g_lock : testing::Test {
    const std::string dir = suite_directory();
    hmem_frame frame;
    evhub_context *ev = nullptr;
    messaging_context *msg = nullptr;
    g_lock_ctx *ctx = nullptr;

    int cue[2];

    g_lock() {
        EXPECT_EQ(pipe(cue), 0);
        alarm(60); // instead of waiting for ever
        ev = v3_evhub_context_init(frame);
        msg = messaging_init(frame, procid_self(), ev);
        ctx = g_lock_ctx_init(frame, msg);
        EXPECT_TRUE(ctx);
    }

    // A child that has the lock until `cue` is closed, and then gives it back or just dies.
    pid_t holder(uint32_t type, bool unlocks) {
        int ready[2];
        EXPECT_EQ(pipe(ready), 0);
        const pid_t child = fork();
        if (child == 0) {
            close(cue[1]);
            bool good = NT_STATUS_IS_OK(reinit_after_fork(msg, ev, false)) &&
                        NT_STATUS_IS_OK(g_lock_lock(ctx, "L", type, {10, 0}));
            char byte;
            (void)!write(ready[1], "", 1);
            (void)!read(cue[0], &byte, 1);
            if (unlocks)
                good &= NT_STATUS_IS_OK(g_lock_unlock(ctx, "L"));
            _exit(!good);
        }
        char byte;
        EXPECT_EQ(read(ready[0], &byte, 1), 1);
        close(ready[0]);
        close(ready[1]);
        return child;
    }
    // Closes `cue` a moment later, when this process waits.
    void give_cue_soon() {
        const pid_t child = fork();
        if (child == 0) {
            usleep(1000);
            _exit(0);
        }
        close(cue[1]);
    }
    static void expect_success(pid_t child) {
        int status;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
};

TEST_F(g_lock, readers_share_a_writer_waits) {
    const pid_t one = holder(G_LOCK_READ, true), two = holder(G_LOCK_READ, true);
    server_id found;
    EXPECT_EQ(g_lock_get(ctx, "L", found), NT_STATUS_OK);
    EXPECT_EQ(procid_to_pid(found), one);
    EXPECT_EQ(g_lock_lock(ctx, "L", G_LOCK_WRITE, {0, 0}), NT_STATUS_LOCK_NOT_GRANTED);
    give_cue_soon();
    EXPECT_EQ(g_lock_lock(ctx, "L", G_LOCK_WRITE, {30, 0}), NT_STATUS_OK);
    expect_success(one);
    expect_success(two);
    int entries = 0;
    EXPECT_EQ(g_lock_dump(ctx, "L",
                          [&](const server_id &pid, uint32_t type) {
                              entries++;
                              EXPECT_EQ(pid, procid_self());
                              EXPECT_EQ(type, G_LOCK_WRITE);
                              return 0;
                          }),
              NT_STATUS_OK);
    EXPECT_EQ(entries, 1);
    EXPECT_EQ(g_lock_unlock(ctx, "L"), NT_STATUS_OK);
    EXPECT_EQ(g_lock_unlock(ctx, "L"), NT_STATUS_INTERNAL_ERROR);
    EXPECT_EQ(g_lock_get(ctx, "L", found), NT_STATUS_NOT_FOUND);
    EXPECT_EQ(g_lock_lock(ctx, "L", 2, {0, 0}), NT_STATUS_INVALID_PARAMETER);
}

TEST_F(g_lock, can_be_awaited_inside_a_handler) {
    const pid_t other = holder(G_LOCK_WRITE, true);
    give_cue_soon();
    NTSTATUS status = NT_STATUS_UNSUCCESSFUL;
    _evhub_add_timer(
        ev, frame, timeval_zero(),
        [&](evhub_context *, evhub_timer *, timeval) {
            status = g_lock_lock(ctx, "L", G_LOCK_WRITE, {30, 0});
        },
        "lock");
    EXPECT_EQ(_evhub_loop_once(ev), 0);
    EXPECT_EQ(status, NT_STATUS_OK);
    expect_success(other);
}

TEST_F(g_lock, the_dead_hold_nothing) {
    const pid_t dead = holder(G_LOCK_WRITE, false);
    EXPECT_EQ(g_lock_lock(ctx, "L", G_LOCK_READ, {0, 0}), NT_STATUS_LOCK_NOT_GRANTED);
    close(cue[1]);
    expect_success(dead);
    EXPECT_EQ(g_lock_lock(ctx, "L", G_LOCK_WRITE, {0, 0}), NT_STATUS_OK);
}

TEST_F(g_lock, is_free_also_when_a_waiter_cannot_be_told) {
    EXPECT_EQ(g_lock_lock(ctx, "L", G_LOCK_WRITE, {0, 0}), NT_STATUS_OK);
    const int32_t entries[] = {G_LOCK_WRITE, getpid(), G_LOCK_WRITE | G_LOCK_PENDING, 1};
    kvs_context *kvs = kvs_find_open((dir + "/g_lock.kvs").c_str());
    EXPECT_EQ(kvs_store_bystring(kvs, "L", {entries, sizeof entries}, KVS_REPLACE), 0);
    EXPECT_EQ(g_lock_unlock(ctx, "L"), NT_STATUS_OK);
}

TEST_F(g_lock, a_damaged_record) {
    kvs_context *kvs = kvs_find_open((dir + "/g_lock.kvs").c_str());
    EXPECT_EQ(kvs_store_bystring(kvs, "L", std::string_view("twelve bytes"), 0), 0);
    EXPECT_EQ(g_lock_dump(ctx, "L", [](const server_id &, uint32_t) { return 0; }),
              NT_STATUS_INTERNAL_ERROR);
    for (int32_t nobody : {0, -1}) { // to signals these are groups of processes, which live
        const int32_t entry[] = {G_LOCK_WRITE, nobody};
        EXPECT_EQ(kvs_store_bystring(kvs, "L", {entry, sizeof entry}, 0), 0);
        EXPECT_EQ(g_lock_lock(ctx, "L", G_LOCK_WRITE, {0, 0}), NT_STATUS_OK);
    }
}
