#include "base/bytes.h"
#include "base/frame.h"
#include "config/testing.h"
#include "dbwrap/conn_kvs.h"
#include "messaging/messages.h"
#include "messaging/messages_local.h"

#include <cstring>
#include <sys/wait.h>
#include <unistd.h>

template <class T> static DATA_BLOB pushed(const T &record) {
    DATA_BLOB bytes;
    EXPECT_EQ(ndr_push_struct_blob(bytes, record), NDR_ERR_SUCCESS);
    return bytes;
}

TEST(messages_ndr, layout) {
    messaging_array array;
    EXPECT_EQ(pushed(array), DATA_BLOB(4));
    array.messages = {{2, MSG_PING, {100}, {200}, {'a', 'b', 'c'}}};
    EXPECT_EQ(pushed(array), (DATA_BLOB{1, 0, 0,   0, 2, 0, 0, 0, 2, 0, 0,   0,   100, 0,
                                        0, 0, 200, 0, 0, 0, 3, 0, 0, 0, 'a', 'b', 'c'}));
    for (size_t len = 0; len < 6; len++) {
        array.messages = {{2, 1, {1}, {2}, DATA_BLOB(len, 'x')}, {2, 3, {4}, {5}, {}}};
        const DATA_BLOB bytes = pushed(array);
        EXPECT_EQ(bytes.size(), 4 + 20 + (len + 3) / 4 * 4 + 20);
        messaging_array back;
        EXPECT_EQ(ndr_pull_struct_blob(bytes, back), NDR_ERR_SUCCESS);
        EXPECT_EQ(back.messages, array.messages);
        for (size_t cut = 0; cut < bytes.size(); cut++)
            EXPECT_NE(ndr_pull_struct_blob(std::span(bytes).first(cut), back), NDR_ERR_SUCCESS);
    }
    EXPECT_EQ(ndr_pull_struct_blob(DATA_BLOB(100, 0xff), array), NDR_ERR_ARRAY_SIZE);

    dbwrap_kvs2_changes changes;
    changes.name = "a";
    changes.keys = {{'k'}};
    const DATA_BLOB bytes = pushed(changes);
    EXPECT_EQ(bytes, (DATA_BLOB{'K', 'V', 'S', '2', 1, 0,   0, 0, 2, 0, 0, 0, 0, 0, 0,
                                0,   2,   0,   0,   0, 'a', 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                0,   0,   0,   0,   0, 0,   1, 0, 0, 0, 1, 0, 0, 0, 'k'}));
    EXPECT_EQ(ndr_pull_struct_blob(bytes, changes), NDR_ERR_SUCCESS);
    EXPECT_EQ(changes.magic_string + changes.name, "KVS2a");
}

struct messages : testing::Test {
    const std::string dir = suite_directory();
    hmem_frame frame;
    evhub_context *ev = nullptr;
    messaging_context *msg_ctx = nullptr;
    std::vector<std::string> seen;

    messages() {
        alarm(60); // instead of waiting for ever
        ev = v3_evhub_context_init(frame);
        msg_ctx = messaging_init(frame, procid_self(), ev);
        EXPECT_TRUE(msg_ctx);
    }

    // Notes what comes under a name.
    void listen(const char *name, uint32_t type, const void *owner = nullptr) {
        EXPECT_TRUE(NT_STATUS_IS_OK(
            messaging_register(msg_ctx, owner, type,
                               [this, name](messaging_context *, uint32_t, const server_id &,
                                            std::span<const uint8_t> data) {
                                   seen.push_back(name + std::string(data.begin(), data.end()));
                               })));
    }
    void run_until(size_t count) {
        while (seen.size() < count)
            ASSERT_EQ(_evhub_loop_once(ev), 0);
    }
    NTSTATUS send(uint32_t type, std::string_view text) {
        return messaging_send(msg_ctx, procid_self(), type, bytes_of(text));
    }
};

TEST_F(messages, come_in_order) {
    int owner;
    listen("old ", 5000);
    listen("first ", 5000, &owner);
    listen("second ", 5000, &owner); // replaces the first
    EXPECT_EQ(send(5000, "a"), NT_STATUS_OK);
    EXPECT_EQ(send(MSG_FLAG_LOWPRIORITY | 5000, "b"), NT_STATUS_OK);
    run_until(4);
    EXPECT_EQ(seen, (std::vector<std::string>{"second a", "old a", "second b", "old b"}));
    messaging_deregister(msg_ctx, 5000, &owner);
    EXPECT_EQ(send(5000, "c"), NT_STATUS_OK);
    run_until(5);
    EXPECT_EQ(seen.back(), "old c");
}

TEST_F(messages, between_processes) {
    listen("pong ", MSG_PONG);
    listen("levels ", MSG_DEBUGLEVEL);
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t child = fork();
    if (child == 0) {
        alarm(60);
        EXPECT_TRUE(NT_STATUS_IS_OK(reinit_after_fork(msg_ctx, ev, false)));
        (void)!write(ready[1], "", 1);
        for (;;)
            _evhub_loop_once(ev);
    }
    char byte;
    ASSERT_EQ(read(ready[0], &byte, 1), 1);
    EXPECT_EQ(messaging_send(msg_ctx, {child}, MSG_PING, bytes_of("hello")), NT_STATUS_OK);
    run_until(1);
    EXPECT_EQ(seen[0], "pong hello");
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    EXPECT_EQ(messaging_send(msg_ctx, {child}, MSG_PING, {}), NT_STATUS_INVALID_HANDLE);
}

TEST_F(messages, never_go_to_a_group_of_processes) {
    for (int pid : {-1, 0})
        EXPECT_EQ(messaging_send(msg_ctx, {pid}, MSG_PING, {}), NT_STATUS_INVALID_PARAMETER);
}

TEST_F(messages, a_signal_after_the_end_kills_nobody) {
    in_child([&] {
        hmem_free(msg_ctx);
        raise(SIGUSR1);
    });
}

// "No such process" would make a broadcast forget everybody.
TEST_F(messages, without_a_queue_nobody_is_called_dead) {
    EXPECT_TRUE(lp_do_parameter(-1, "lock directory", dir + "/messages.kvs"));
    EXPECT_FALSE(NT_STATUS_IS_OK(messaging_reinit(msg_ctx)));
    EXPECT_EQ(send(MSG_PING, ""), NT_STATUS_UNSUCCESSFUL);
}

TEST_F(messages, a_full_queue_takes_only_what_is_important) {
    messaging_array full;
    full.messages.resize(1001);
    kvs_context *kvs = kvs_find_open((dir + "/messages.kvs").c_str());
    const std::string key = message_key_pid(procid_self());
    EXPECT_TRUE(NT_STATUS_IS_OK(messaging_kvs_store(kvs, key, full)));
    EXPECT_EQ(send(MSG_FLAG_LOWPRIORITY | 5000, "a"), NT_STATUS_INSUFFICIENT_RESOURCES);
    EXPECT_EQ(send(5000, "a"), NT_STATUS_OK);
}

TEST_F(messages, the_memory_report_begins_with_the_total) {
    listen("", MSG_POOL_USAGE);
    EXPECT_EQ(send(MSG_REQ_POOL_USAGE, ""), NT_STATUS_OK);
    run_until(1);
    EXPECT_TRUE(seen[0].starts_with("full hmem report on 'null_context' (total ")) << seen[0];
    EXPECT_NE(seen[0].find(" blocks)\n    "), std::string::npos); // what it contains is indented
    EXPECT_EQ(seen[0].rfind("full hmem report"), 0u);
}

// Only those who asked for the kind; the record of a dead process goes.
TEST_F(messages, to_all) {
    const auto add = [&](int32_t pid, uint32_t flags) {
        DATA_BLOB value(564);
        const int32_t self = -1;
        memcpy(&value[4], &pid, 4);
        memcpy(&value[8], &self, 4);
        memcpy(&value[560], &flags, 4);
        hmem_frame frame;
        db_record *rec = connections_fetch_entry(frame, -1, std::to_string(pid));
        ASSERT_TRUE(rec);
        EXPECT_TRUE(NT_STATUS_IS_OK(rec->store(value, 0)));
    };
    const pid_t dead = fork();
    if (dead == 0)
        _exit(0);
    waitpid(dead, nullptr, 0);
    add(getpid(), 0x21);
    add(dead, 0x1);
    listen("got ", 700);
    int sent = 0;
    EXPECT_TRUE(message_send_all(msg_ctx, 700, "x", 1, &sent));
    EXPECT_EQ(sent, 2);
    run_until(1);
    EXPECT_TRUE(message_send_all(msg_ctx, 700, "x", 1, &sent));
    EXPECT_EQ(sent, 1);
    EXPECT_TRUE(message_send_all(msg_ctx, 2001, "x", 1, &sent));
    EXPECT_EQ(sent, 0);
    EXPECT_FALSE(message_send_all(msg_ctx, 1000, "x", 1, &sent));
    EXPECT_FALSE(message_send_all(msg_ctx, 5000, "x", 1, &sent));
}
