/*
 * Keeps a red-black tree balanced under insertion and removal and walks it in order. Three rules
 * hold once a change is complete: the top node is black, a red node has no red child, and every
 * path down passes the same number of black nodes. rb_insert_color repairs a red pair and rb_erase
 * a missing black node, climbing from the change towards the top. Both use rotate, which changes
 * links but no colours.
 */
#include "base/rbtree.h"

#include <utility>

namespace {

// The two sides mirror each other, so every step is written once for a side and its opposite.
using side = rb_node *rb_node::*;
constexpr side left = &rb_node::rb_left, right = &rb_node::rb_right;
constexpr side opposite(side s) { return s == left ? right : left; }
side side_of(const rb_node *node) { return node->rb_parent->rb_left == node ? left : right; }

bool is_red(const rb_node *node) { return node && !node->rb_black; }

// The pointer that leads to a node.
rb_node *&link_to(rb_node *node, rb_root *root) {
    return node->rb_parent ? node->rb_parent->*side_of(node) : root->top;
}

// Puts a node, which may be null, in the place of another.
void transplant(rb_node *old, rb_node *node, rb_root *root) {
    // Only the parent's link and the new node's parent change. The old node keeps its own fields,
    // which rb_erase and rb_replace_node still read afterwards.
    link_to(old, root) = node;
    if (node)
        node->rb_parent = old->rb_parent;
}

// Moves a node down to one side; its child on the other side takes its place.
void rotate(rb_node *node, side down, rb_root *root) {
    const side up = opposite(down);
    rb_node *child = node->*up;
    // Must come before node gets its new parent, because the link is found through the old one.
    transplant(node, child, root);
    node->*up = child->*down;
    if (node->*up)
        (node->*up)->rb_parent = node;
    child->*down = node;
    node->rb_parent = child;
}

// The paths through a node, which may be null, lack a black node.
void restore_black(rb_node *node, rb_node *parent, rb_root *root) {
    while (parent && !is_red(node)) {
        const side near = parent->rb_left == node ? left : right, far = opposite(near);
        // Never null: the paths on this side hold one black node more than those through node.
        rb_node *sibling = parent->*far;
        if (is_red(sibling)) {
            sibling->rb_black = true;
            parent->rb_black = false;
            rotate(parent, near, root);
            sibling = parent->*far;
        }
        if (!is_red(sibling->rb_left) && !is_red(sibling->rb_right)) {
            // Both sides are now equally short, so the shortage moves up to the parent. If that is
            // red, the loop ends and it turns black.
            sibling->rb_black = false;
            node = parent;
            parent = node->rb_parent;
            continue;
        }
        // When only the near nephew is red, a turn first brings a red node to the far side, where
        // the last step needs it.
        if (!is_red(sibling->*far)) {
            (sibling->*near)->rb_black = true;
            sibling->rb_black = false;
            rotate(sibling, far, root);
            sibling = parent->*far;
        }
        // The turn puts a black parent on the short side as the missing node, and the far nephew
        // turns black to make up for the sibling.
        sibling->rb_black = parent->rb_black;
        parent->rb_black = (sibling->*far)->rb_black = true;
        rotate(parent, near, root);
        return;
    }
    if (node)
        node->rb_black = true;
}

rb_node *outermost(rb_node *node, side s) {
    while (node && node->*s)
        node = node->*s;
    return node;
}

rb_node *neighbour(const rb_node *node, side s) {
    if (node->*s)
        return outermost(node->*s, opposite(s));
    // Climbs out of the subtree that ends with this node. From the outermost node this reaches the
    // top, whose parent is null.
    while (node->rb_parent && side_of(node) == s)
        node = node->rb_parent;
    return node->rb_parent;
}

} // namespace

// A new node is red. That leaves the black counts alone, so only a red parent or a red top needs
// repair.
void rb_link_node(rb_node *node, rb_node *parent, rb_node **link) {
    *node = {parent, nullptr, nullptr, false};
    *link = node;
}

void rb_insert_color(rb_node *node, rb_root *root) {
    while (is_red(node->rb_parent)) {
        rb_node *parent = node->rb_parent, *grandparent = parent->rb_parent;
        const side near = side_of(parent), far = opposite(near);
        if (rb_node *uncle = grandparent->*far; is_red(uncle)) {
            parent->rb_black = uncle->rb_black = true;
            grandparent->rb_black = false;
            node = grandparent;
            continue;
        }
        if (side_of(node) == far) {
            rotate(parent, near, root);
            // Swaps the names after the turn, so that parent is again the upper of the two red
            // nodes.
            std::swap(node, parent);
        }
        parent->rb_black = true;
        grandparent->rb_black = false;
        rotate(grandparent, far, root);
    }
    root->top->rb_black = true;
}

void rb_erase(rb_node *node, rb_root *root) {
    if (node->rb_left && node->rb_right) { // changes places with its successor, which has one child
        rb_node *next = rb_next(node), *parent = next->rb_parent, *child = next->rb_right;
        // The colour that leaves the tree is that of next, which takes over the colour of node, so
        // it is read before being overwritten.
        const bool black = next->rb_black;
        if (parent == node) {
            parent = next;
        } else {
            transplant(next, child, root);
            next->rb_right = node->rb_right;
            next->rb_right->rb_parent = next;
        }
        transplant(node, next, root);
        next->rb_left = node->rb_left;
        next->rb_left->rb_parent = next;
        next->rb_black = node->rb_black;
        if (black)
            restore_black(child, parent, root);
        return;
    }
    rb_node *child = node->rb_left ? node->rb_left : node->rb_right;
    transplant(node, child, root);
    if (node->rb_black)
        restore_black(child, node->rb_parent, root);
}

void rb_replace_node(rb_node *victim, rb_node *replacement, rb_root *root) {
    transplant(victim, replacement, root);
    *replacement = *victim;
    for (side s : {left, right}) {
        if (victim->*s)
            (victim->*s)->rb_parent = replacement;
    }
}

rb_node *rb_first(const rb_root *root) { return outermost(root->top, left); }
rb_node *rb_last(const rb_root *root) { return outermost(root->top, right); }
rb_node *rb_next(const rb_node *node) { return neighbour(node, right); }
rb_node *rb_prev(const rb_node *node) { return neighbour(node, left); }
