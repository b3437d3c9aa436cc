#pragma once
// A red-black tree whose nodes are members of the caller's records. The caller searches and links;
// this keeps the tree balanced.

struct rb_node {
    rb_node *rb_parent = nullptr;
    rb_node *rb_right = nullptr;
    rb_node *rb_left = nullptr;
    bool rb_black = false;
};

struct rb_root {
    rb_node *top = nullptr;
};

// Hangs a node into an empty place: *link is the parent's child pointer, or the root's pointer.
// rb_insert_color must follow.
void rb_link_node(rb_node *node, rb_node *parent, rb_node **link);
void rb_insert_color(rb_node *node, rb_root *root);
void rb_erase(rb_node *node, rb_root *root);
// Puts a node that sorts alike in the place of another.
void rb_replace_node(rb_node *victim, rb_node *replacement, rb_root *root);

// In order; null at the ends.
rb_node *rb_first(const rb_root *root);
rb_node *rb_last(const rb_root *root);
rb_node *rb_next(const rb_node *node);
rb_node *rb_prev(const rb_node *node);
