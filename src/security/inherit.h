#pragma once
// What a new object inherits from its container, and the order in which entries belong.
#include "security/secdesc.h"

// The descriptor of an object made inside parent. Where nothing can be inherited it has a NULL
// DACL.
security_descriptor se_create_child_secdesc(size_t &sd_size, const security_descriptor &parent,
                                            const std::optional<dom_sid> &owner_sid,
                                            const std::optional<dom_sid> &group_sid,
                                            bool container);
sec_desc_buf se_create_child_secdesc_buf(const security_descriptor &parent, bool container);
bool sd_has_inheritable_components(const security_descriptor &parent, bool container);

int nt_ace_inherit_comp(const security_ace &a, const security_ace &b); // explicit entries first
int nt_ace_canon_comp(const security_ace &a, const security_ace &b);   // denials first
void dacl_sort_into_canonical_order(std::span<security_ace> aces);

// A changed descriptor over a stored one: what the new one lacks stays. There is no SACL.
sec_desc_buf sec_desc_merge(const sec_desc_buf &new_sdb, const sec_desc_buf &old_sdb);

security_descriptor samr_make_sam_obj_sd(size_t &sd_size); // the default of accounts
