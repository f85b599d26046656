// Options: on the command line, in configuration files, and in the texts behind the names of filters and drivers. By
// name they are read into what the rows of a table say, by position into a list of variables.
#pragma once
#include <cstddef>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <variant>

enum m_option_flags : unsigned {
    M_OPT_MIN = 0x1,  // `min` applies
    M_OPT_MAX = 0x2,  // `max` applies
    M_OPT_RANGE = M_OPT_MIN | M_OPT_MAX,
};

struct m_option_t;

// How one kind of value is read. `parse` writes to `target` and returns false, after a message, when it can't.
struct m_option_type_t {
    const char* name;
    bool takes_value;
    bool (*parse)(const m_option_t& option, std::string_view name, std::string_view value, void* target);
};

extern const m_option_type_t m_type_int;        // int
extern const m_option_type_t m_type_float;      // float
extern const m_option_type_t m_type_double;     // double
extern const m_option_type_t m_type_string;     // std::string
extern const m_option_type_t m_type_strings;    // std::vector<std::string>, separated by commas
extern const m_option_type_t m_type_flag;       // int; needs no value and stores `max`, but `min` for "no" and "0"
extern const m_option_type_t m_type_switch;     // int; "X" stores 1, "noX" 0
extern const m_option_type_t m_type_preset;     // fills the record's fields from named presets; `priv`: m_presets_t
extern const m_option_type_t m_type_subconfig;  // value is a list of sub-options; `priv` is their m_option_t table
extern const m_option_type_t m_type_call;       // calls `priv` (a void (*)()), such as a help listing

struct m_option_t {
    const char* name;  // null ends a table
    void* target;      // the variable that it sets; null in a record's table
    const m_option_type_t* type;
    unsigned flags = 0;
    double min = 0;
    double max = 0;
    const void* priv = nullptr;
    size_t offset = 0;  // place inside the record, in a record's table
};

// A settings record that options fill by name. `create` makes one with its defaults.
struct m_struct_t {
    const char* name;
    std::shared_ptr<void> (*create)();
    const m_option_t* fields;
};

template <class Record>
std::shared_ptr<void> m_struct_defaults() {
    return std::make_shared<Record>();
}

std::shared_ptr<void> m_struct_alloc(const m_struct_t& description);
bool m_struct_set(const m_struct_t& description, void* record, std::string_view name, std::string_view value);

// Named sets of values for fields of a record, each written "w=352:h=288". A preset's row has the offset 0.
struct m_preset_t {
    const char* name;  // null ends a list
    const char* values;
};
struct m_presets_t {
    const m_struct_t* record;
    const m_preset_t* list;
};

inline bool says_no(std::string_view value) {
    return value == "no" || value == "0";
}
// The row of that name in a table ended by a null name, whatever its case; null when there is none. "noX" finds a
// switch X, and gives `value` the opposite meaning.
const m_option_t* m_option_find(const m_option_t* table, std::string_view name, std::string_view& value);
// One item of a list such as "a=1:flag:c='x:y'". A value may stand in quotes, or be written %LENGTH%TEXT, to hold
// anything. The views point into the list.
struct option_item {
    std::string_view name, value;
    bool has_value = false;
};
// Takes the first item off a list that isn't empty. False when its value is malformed.
bool take_option_item(std::string_view& list, char separator, option_item& item);

// Sets the variables of a table by a list of such items. False, after a message, at the first that is unknown or wrong.
bool m_option_set(const m_option_t* table, std::string_view list);

// Reads "a:b:c" into the variables, in their order; those whose field is missing or empty keep their values. The number
// of fields; -1, after a message that names the filter, when there are too many, or at the first that isn't a finite
// number of its kind. What could be read is in the variables even then.
using argument_target = std::variant<int*, float*, double*, std::string*>;
int read_arguments(const char* filter, std::string_view text, std::initializer_list<argument_target> targets);
