// Finds from the statistics of each picture where film frames end, and chooses the fields to show at a given rate.
#pragma once
#include "engine/video/filters/telecine/field_statistics.h"

// Where the last film frame ended. The numbers are shown to people, and the first four count fields.
enum film_break {
    between_fields = 1,
    before_picture = 2,
    interlaced = 3,
    before_previous_field = 4,
    no_break = 8,
    unclear_woven = 9,
    unclear_whole = 10
};

class film_cadence {
  public:
    film_cadence(int inputs = 5, int outputs = 4);  // the ratio of the rates; both above 0

    // The fields to show, newest first from bit 0: two of this picture, two of the previous one. 0 shows nothing.
    int decide(const frame_stats& s, const frame_stats& previous, bool repeats_field);
    void report() const;  // the last decision
    int64_t pictures() const { return inputs_; }
    double lead() const { return double(balance_) / double(half_field_); }

  private:
    film_break classify(const frame_stats& s, const frame_stats& previous) const;
    film_break classify_by_detail(const frame_stats& s) const;
    film_break follow_pattern(film_break code, const frame_stats& s, const frame_stats& previous) const;
    int choose_fields(const frame_stats& previous);
    void count(bool repeats_field);

    int64_t half_field_, output_cost_, balance_ = 0;  // inputs add to the balance, outputs take from it
    int64_t inputs_ = 0, outputs_ = 0, breaks_ = 0;
    int64_t fields_ = 3, previous_fields_ = 0, unshown_ = 0;  // of this film frame, of the one before
    int code_ = 0, mask_ = 0;
    int64_t dropped_ = 0;
    bool irregular_ = false;
};
