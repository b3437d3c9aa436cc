#include "auth/schannel_store.h"

#include "base/debug.h"
#include "base/frame.h"
#include "config/loadparm.h"
#include "text/charcnv.h"

#include <fcntl.h>

// ---- the file

static bool check_version(kvs_context *kvs, const char *path) {
    constexpr const char *key = "SCHANNEL_STORE_VERSION";
    constexpr uint32_t current = 1, begin_anew = 2;
    if (const std::optional<DATA_BLOB> value = kvs_fetch_bystring(kvs, key)) {
        uint32_t version;
        if (!kvs_read_number(*value, version)) {
            DEBUG(0, "open_schannel_session_store: wrong version number size %d in %s\n",
                  int(value->size()), path);
            return false;
        }
        if (version == current)
            return true;
        DEBUG(0, "open_schannel_session_store: wrong version number %d in %s\n", int(version),
              path);
        if (version != begin_anew || kvs_lockall(kvs) != 0)
            return false;
        // Another process may have been faster, and have stored something since.
        const bool wiped = kvs_fetch_bystring(kvs, key) != value || kvs_wipe_all(kvs) == 0;
        if (kvs_unlockall(kvs) != 0 || !wiped)
            return false;
    }
    return kvs_store_bystring(kvs, key, kvs_number(current), KVS_REPLACE) == 0;
}

kvs_wrap *open_schannel_session_store(HMEM_CTX *mem_ctx) {
    const std::string path = lp_private_dir() + "/schannel_store.kvs";
    kvs_wrap *store = kvs_wrap_open(mem_ctx, path.c_str(), 0, 0, O_RDWR | O_CREAT, 0600);
    if (!store) {
        DEBUG(0, "open_schannel_session_store: Failed to open %s\n", path.c_str());
        return nullptr;
    }
    if (!check_version(store->kvs, path.c_str())) {
        hmem_unlink(mem_ctx, store);
        return nullptr;
    }
    return store;
}

// ---- chains

static std::string key_of(const std::string &computer) {
    return strupper_hmem("SECRETS/SCHANNEL/" + computer);
}

NTSTATUS schannel_store_session_key_kvs(kvs_wrap *store,
                                        const netlogon_creds_CredentialState &creds) {
    const std::string key = key_of(creds.computer_name);
    DATA_BLOB value;
    if (ndr_error_code error = ndr_push_struct_blob(value, creds); error != NDR_ERR_SUCCESS)
        return ndr_map_error2ntstatus(error);
    const bool stored = kvs_store_bystring(store->kvs, key.c_str(), value, KVS_REPLACE) == 0;
    data_blob_clear_free(value); // it holds the session key
    if (!stored) {
        DEBUG(0, "Unable to add %s to session key db - %s\n", key.c_str(),
              kvs_errorstr(store->kvs));
        return NT_STATUS_INTERNAL_DB_CORRUPTION;
    }
    DEBUG(3, "schannel_store_session_key_kvs: stored schannel info with key %s\n", key.c_str());
    return NT_STATUS_OK;
}

NTSTATUS schannel_fetch_session_key_kvs(kvs_wrap *store, const std::string &computer,
                                        netlogon_creds_CredentialState &creds) {
    const std::string key = key_of(computer);
    creds = {};
    std::optional<DATA_BLOB> value = kvs_fetch_bystring(store->kvs, key.c_str());
    if (!value) {
        DEBUG(0, "schannel_fetch_session_key_kvs: Failed to find entry with key %s\n", key.c_str());
        return NT_STATUS_OBJECT_NAME_NOT_FOUND;
    }
    const ndr_error_code error = ndr_pull_struct_blob(*value, creds);
    data_blob_clear_free(*value);
    if (error != NDR_ERR_SUCCESS) {
        creds = {};
        return ndr_map_error2ntstatus(error);
    }
    DEBUG(3, "schannel_fetch_session_key_kvs: restored schannel info key %s\n", key.c_str());
    return NT_STATUS_OK;
}

NTSTATUS schannel_creds_server_step_check_kvs(kvs_wrap *store, const std::string &computer,
                                              bool schannel_required, bool schannel_in_use,
                                              const netr_Authenticator &received,
                                              netr_Authenticator &answer,
                                              netlogon_creds_CredentialState *creds) {
    answer = {};
    if (kvs_transaction_start(store->kvs) != 0)
        return NT_STATUS_INTERNAL_DB_CORRUPTION;
    netlogon_creds_CredentialState stored;
    netr_Authenticator next;
    NTSTATUS status = schannel_fetch_session_key_kvs(store, computer, stored);
    if (schannel_required && !schannel_in_use) {
        DEBUG(0,
              "schannel_creds_server_step_check_kvs: client %s not using schannel for netlogon, "
              "despite negotiating it\n",
              computer.c_str());
        status = NT_STATUS_ACCESS_DENIED;
    }
    if (NT_STATUS_IS_OK(status))
        status = netlogon_creds_server_step_check(&stored, &received, &next);
    if (NT_STATUS_IS_OK(status))
        status = schannel_store_session_key_kvs(store, stored);
    if (!NT_STATUS_IS_OK(status)) {
        kvs_transaction_cancel(store->kvs);
        return status;
    }
    if (kvs_transaction_commit(store->kvs) != 0)
        return NT_STATUS_INTERNAL_DB_CORRUPTION;
    answer = next;
    if (creds)
        *creds = std::move(stored);
    return NT_STATUS_OK;
}

NTSTATUS schannel_store_session_key(const netlogon_creds_CredentialState &creds) {
    hmem_frame frame;
    kvs_wrap *store = open_schannel_session_store(frame);
    return store ? schannel_store_session_key_kvs(store, creds) : NT_STATUS_ACCESS_DENIED;
}

NTSTATUS schannel_fetch_session_key(const std::string &computer,
                                    netlogon_creds_CredentialState &creds) {
    creds = {};
    hmem_frame frame;
    kvs_wrap *store = open_schannel_session_store(frame);
    return store ? schannel_fetch_session_key_kvs(store, computer, creds) : NT_STATUS_ACCESS_DENIED;
}
