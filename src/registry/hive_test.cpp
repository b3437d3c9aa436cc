// Hive files.
#include "base/bytes.h"
#include "base/nterr.h"
#include "base/util_file.h"
#include "registry/regfio.h"
#include "registry/testing.h"
#include "security/secdesc_edit.h"
#include "text/util_str.h"

#include <fcntl.h>
#include <fstream>

namespace {

// Saves one small tree to a hive file for the tests to read, damage and restore; name is the file
// on disk and contents its undamaged bytes, which stay the same when the file is overwritten.
class Hive : public RegistryTest {
  protected:
    Hive() {
        // Names in no order, values of every length around the limits, equal and other descriptors.
        registry_key *hive = open("HKU"), *key;
        for (const char *path : {"from\\b\\deep", "from\\C", "from\\a"})
            EXPECT_EQ(reg_createkey(frame, *hive, path, REG_KEY_ALL, key), WERR_OK);
        regval_ctr values;
        // The type is the size modulo 12, giving 1, 4, 5, 0 and 8. Up to 4 bytes fit into the
        // value's own record, 5 need a cell of their own, and 5000 exceed a block of 4096.
        for (size_t size : {1, 4, 5, 12, 5000})
            regval_ctr_addvalue(values, "v" + std::to_string(size), uint32_t(size % 12),
                                DATA_BLOB(size, 0xFF));
        EXPECT_TRUE(regdb_store_values("HKU\\from\\b\\deep", values));
        EXPECT_TRUE(regdb_store_values("HKU\\from", values));
        security_descriptor sd;
        EXPECT_EQ(reg_getkeysecurity(*key, sd), WERR_OK);
        // key is from\a here, the last one created, so its descriptor alone differs. The count has
        // to shrink with the list.
        sd.dacl->aces.pop_back();
        sd.dacl->num_aces--;
        EXPECT_EQ(reg_setkeysecurity(*key, sd), WERR_OK);
        EXPECT_EQ(reg_savekey(*open("HKU\\from"), name), WERR_OK);
        contents = *file_load(name);
    }

    // The keys below a key with their values, in one text.
    static std::string described(const std::string &key) {
        regval_ctr values;
        regsubkey_ctr subkeys;
        regdb_fetch_values(key, values);
        regdb_fetch_keys(key, subkeys);
        // Sorting makes the text independent of the order in which subkeys are stored; values keep
        // theirs.
        std::sort(subkeys.subkeys.begin(), subkeys.subkeys.end(), str_case_less());
        std::string text;
        for (const regval_blob &value : values.values)
            text += value.valuename + ":" + std::to_string(value.type) + ":" +
                    data_blob_hex_string(value.data_p) + " ";
        for (const std::string &subkey : subkeys.subkeys)
            text += subkey + "{" + described(key + "\\" + subkey) + "}";
        return text;
    }
    WERROR restore(std::string_view bytes, const std::string &key = "HKCR") {
        std::ofstream(name, std::ios::binary) << bytes;
        return reg_restorekey(*open(key), name);
    }

    std::string name = dir + "/hive", contents;
};

} // namespace

TEST_F(Hive, ATreeComesBack) {
    EXPECT_EQ(reg_savekey(*open("HKU\\from"), name), map_werror_from_unix(EEXIST));
    EXPECT_EQ(file_load(name), contents) << "saving overwrites nothing";

    // A key that the hive lacks has to disappear: a restore replaces the contents and does not
    // merge.
    ASSERT_EQ(regdb_add_subkey("HKCR", "old"), WERR_OK);
    ASSERT_EQ(reg_restorekey(*open("HKCR"), name), WERR_OK);
    EXPECT_EQ(described("HKCR"), described("HKU\\from"));
}

TEST_F(Hive, Layout) {
    const auto *bytes = reinterpret_cast<const uint8_t *>(contents.data());
    uint32_t checksum = 0;
    // The word at offset 508 is the XOR of the 127 words before it, so all 128 together give 0.
    for (int word = 0; word < 128; word++)
        checksum ^= get_le32(bytes + 4 * word);
    EXPECT_EQ(checksum, 0u);
    EXPECT_EQ(contents.substr(0, 4), "regf");

    // The first cell of the first block is the root.
    const uint8_t *root = bytes + 4096 + 32;
    // A negative size marks a cell in use: 80 + 4 letters is 84, and the next multiple of 8 is 88.
    EXPECT_EQ(int32_t(get_le32(root)), -88); // 80 and the name, rounded up
    EXPECT_EQ(get_le16(root + 6), 0x2C);
    EXPECT_EQ(get_le32(root + 24), 3u);
    EXPECT_EQ(get_le32(root + 40), 5u);
    EXPECT_EQ(std::string(root + 80, root + 84), "from");
    // Offsets inside the hive count from the end of the 4096-byte header. The counter at 16 stands
    // at 4 for from, b, deep and C.
    const uint8_t *sk = bytes + 4096 + get_le32(root + 48);
    EXPECT_EQ(get_le32(sk + 16), 4u) << "one descriptor for all keys but one";
    const uint8_t *lf = bytes + 4096 + get_le32(root + 32);
    EXPECT_EQ(int32_t(get_le32(lf)), -48);
    // Entries of 8 bytes start at 8, an offset and then the start of the name; they are sorted
    // without regard to case, so C follows b.
    EXPECT_EQ(std::string(lf + 12, lf + 13) + char(lf[20]) + char(lf[28]), "abC");

    const uint8_t *list = bytes + 4096 + get_le32(root + 44);
    const uint8_t *four = bytes + 4096 + get_le32(list + 8),
                  *five = bytes + 4096 + get_le32(list + 12);
    // The top bit of the length says that the data stand in the record itself, here 4 bytes.
    EXPECT_EQ(get_le32(four + 8), 0x80000004u);
    EXPECT_EQ(get_le32(five + 8), 5u);
    EXPECT_EQ(int32_t(get_le32(bytes + 4096 + get_le32(five + 12))), -16);
}

TEST_F(Hive, DescriptorsOfOtherObjectsAreNotShared) {
    auto sd = security_descriptor_dacl_create(
        0, nullptr, nullptr, {{"S-1-1-0", SEC_ACE_TYPE_ACCESS_ALLOWED_OBJECT, 1, 0}});
    GUID &object = sd->dacl->aces[0].object.type;
    sd->dacl->aces[0].object.flags = SEC_ACE_OBJECT_TYPE_PRESENT;
    regsubkey_ctr subkeys;
    regsubkey_ctr_addkey(subkeys, "b");
    REGF_FILE file;
    ASSERT_TRUE(regfio_open(file, name, O_RDWR | O_CREAT | O_TRUNC, 0600));
    auto root = regfio_write_key(file, "root", {}, subkeys, &*sd, nullptr);
    // object refers into sd, so the second key gets a descriptor that differs from the first in
    // this GUID alone; comparing without it would hand the key the root's descriptor.
    object.time_low = 7;
    auto key = regfio_write_key(file, "b", {}, {}, &*sd, &*root);
    EXPECT_EQ(key->sec_desc->dacl->aces[0].object.type.time_low, 7u);
    EXPECT_EQ(regfio_close(file), 0);
}

TEST_F(Hive, DamagedFilesStoreNothing) {
    ASSERT_EQ(regdb_add_subkey("HKCR", "old"), WERR_OK);
    for (size_t size = 0; size < contents.size(); size += 997)
        EXPECT_NE(restore(contents.substr(0, size)), WERR_OK) << size;

    const size_t root = 4096 + 32;
    auto word = [&](size_t place) {
        return get_le32(reinterpret_cast<const uint8_t *>(&contents[place]));
    };
    auto changed = [&](size_t place, uint32_t value) {
        std::string copy = contents;
        put_le32(reinterpret_cast<uint8_t *>(&copy[place]), value);
        return copy;
    };
    const size_t list = 4096 + word(root + 32),
                 first_value = 4096 + word(4096 + word(root + 44) + 4);
    EXPECT_NE(restore(changed(508, 0)), WERR_OK) << "checksum";
    // The last free cell gives 12 bytes to a new cell at the end of the file. The sizes still add
    // up, so the odd size, no multiple of 8, is what has to be noticed.
    const size_t free = contents.rfind("\xFF\xFF\xFF\xFF") - 4;
    std::string odd = changed(free, word(free) - 12);
    put_le32(reinterpret_cast<uint8_t *>(&odd[odd.size() - 12]), 12);
    const std::pair<const char *, std::string> damaged[] = {
        {"a cell of size 0", changed(root, 0)},
        {"a cell of 12 bytes", odd},
        {"the size without an absolute value", changed(root, 0x80000000)},
        {"a key below itself", changed(list + 8, 32)},
        {"a key twice", changed(list + 8, word(list + 16))},
        {"more subkeys than the list", changed(root + 24, 4)},
        {"more values than their list", changed(root + 40, 7)},
        {"a name longer than its cell", changed(root + 76, 0xFFFF)},
        {"inline data of 5 bytes", changed(first_value + 8, 0x80000005)},
        {"data without an end", changed(first_value + 8, 0x7FFFFFFF)},
    };
    for (const auto &[what, bytes] : damaged)
        EXPECT_EQ(restore(bytes), WERR_REG_FILE_INVALID) << what;
    EXPECT_EQ(described("HKCR"), "old{}");

    // Whatever a byte may be, reading ends, and inside the file.
    std::ofstream(name, std::ios::binary) << contents;
    std::fstream hive(name, std::ios::binary | std::ios::in | std::ios::out);
    // Flushed at once, because regfio_open reads the file through another descriptor.
    auto put = [&](size_t place, char byte) { hive.seekp(place).put(byte).flush(); };
    // The header stays whole so that opening succeeds; one byte at a time is inverted, read and
    // put back.
    for (size_t place = 4096; place < contents.size(); place += 3) {
        put(place, char(~contents[place]));
        REGF_FILE file;
        ASSERT_TRUE(regfio_open(file, name, O_RDONLY, 0));
        // The result does not matter, as a changed byte may still give a readable tree.
        regfio_rootkey(file);
        regfio_close(file);
        put(place, contents[place]);
    }
}
