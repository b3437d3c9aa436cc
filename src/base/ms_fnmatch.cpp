#include "base/ms_fnmatch.h"
#include "base/charcnv.h"
#include "base/util_str.h"
#include "base/util_unistr.h"
#include <algorithm>
#include <vector>

namespace {

constexpr size_t npos = std::u16string_view::npos;

std::u16string translated(std::u16string pattern) {
    for (size_t i = 0; i < pattern.size(); i++) {
        char16_t next = i + 1 < pattern.size() ? pattern[i + 1] : u'\0';
        if (pattern[i] == '?')
            pattern[i] = '>';
        else if (pattern[i] == '.' && (next == '?' || next == '*' || !next))
            pattern[i] = '"';
        else if (pattern[i] == '*' && next == '.')
            pattern[i] = '<';
    }
    return pattern;
}

class matcher {
  public:
    matcher(std::u16string_view pattern, std::u16string_view name, bool case_sensitive)
        : pattern_(pattern), name_(name), last_dot_(name.rfind(u'.')),
          case_sensitive_(case_sensitive), failed_(pattern.size()) {}

    // Does the pattern from p on match the name from n on?
    bool matches(size_t p, size_t n) {
        for (; p < pattern_.size(); p++) {
            char16_t c = pattern_[p];
            bool end = n == name_.size();
            switch (c) {
            case '*':
                return star(p, n);
            case '<':
                return up_to_last_dot(p, n);
            case '?':
                if (end)
                    return false;
                n++;
                break;
            case '>':
                if (end || (name_[n] == '.' && n + 1 == name_.size() && empty(p + 1)))
                    return empty(p + 1);
                if (name_[n] != '.')
                    n++;
                break;
            case '"':
                if (end)
                    return empty(p + 1);
                if (name_[n] != '.')
                    return false;
                n++;
                break;
            default:
                if (end || !same(c, name_[n]))
                    return false;
                n++;
            }
        }
        return n == name_.size();
    }

  private:
    // Where the rest of the pattern behind a wildcard is known to fail, so that no place is tried
    // twice: from before_dot on, and from after_dot up to the last dot.
    struct limits {
        size_t before_dot = npos, after_dot = npos;
    };

    bool same(char16_t a, char16_t b) const {
        return a == b || (!case_sensitive_ && toupper_w(a) == toupper_w(b));
    }

    // Can the pattern from p on match nothing at all?
    bool empty(size_t p) const { return pattern_.find_first_not_of(u"*<>\"", p) == npos; }

    bool star(size_t p, size_t n) {
        if (n < failed_[p].before_dot) {
            for (size_t i = n; i < name_.size(); i++)
                if (matches(p + 1, i))
                    return true;
            failed_[p].before_dot = std::min(failed_[p].before_dot, n);
        }
        return empty(p + 1);
    }

    bool up_to_last_dot(size_t p, size_t n) {
        if (n >= failed_[p].before_dot)
            return empty(p + 1);
        if (last_dot_ != npos && n >= failed_[p].after_dot && n <= last_dot_)
            return false;
        for (size_t i = n; i < name_.size(); i++) {
            if (matches(p + 1, i))
                return true;
            if (i == last_dot_) {
                if (matches(p + 1, i + 1))
                    return true;
                failed_[p].after_dot = std::min(failed_[p].after_dot, n);
                return false;
            }
        }
        failed_[p].before_dot = std::min(failed_[p].before_dot, n);
        return empty(p + 1);
    }

    std::u16string_view pattern_, name_;
    size_t last_dot_;
    bool case_sensitive_;
    std::vector<limits> failed_; // by place in the pattern
};

} // namespace

int ms_fnmatch(std::string_view pattern, std::string_view name, bool translate,
               bool case_sensitive) {
    if (name == "..")
        name = ".";
    if (pattern.find_first_of("<>*?\"") == pattern.npos)
        return case_sensitive ? pattern.compare(name) : StrCaseCmp(pattern, name);
    std::u16string wide_pattern, wide_name;
    push_ucs2_hmem(wide_pattern, pattern);
    push_ucs2_hmem(wide_name, name);
    if (translate)
        wide_pattern = translated(wide_pattern);
    return matcher(wide_pattern, wide_name, case_sensitive).matches(0, 0) ? 0 : -1;
}

int gen_fnmatch(std::string_view pattern, std::string_view name) {
    return ms_fnmatch(pattern, name, true, false);
}
