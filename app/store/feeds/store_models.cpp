/*
 * Runs the loading of a list: load() calls the subclass's start(), which hands request() an
 * address, a reader that turns bytes into records, and a `take` that stores them. The records
 * travel inside a std::any, which is empty after a failure.
 */
#include "app/store/feeds/store_models.h"

#include "app/store/feeds/store_addresses.h"
#include "app/store/feeds/store_answer_parser.h"

namespace {

template <class List>
std::any contentOf(const std::optional<List>& list) {
    return list ? std::any(*list) : std::any();
}

// List must be the very type that the reader put in, or any_cast throws.
template <class List>
List listIn(const std::any& content) {
    return content.has_value() ? std::any_cast<List>(content) : List();
}

}  // namespace

void StoreModel::load(CachePolicy policy) {
    if (state_ == State::loading) return;
    if (query_.isEmpty()) return setState(State::loaded);
    // Starting comes first, so a request must not answer from within its constructor; otherwise
    // `loading` would overwrite the final state.
    start(policy);
    setState(State::loading);
}

void StoreModel::request(const QString& address, CachePolicy policy, StoreRequest::Reader read,
                         std::function<void(const std::any&)> take) {
    request_ = std::make_unique<StoreRequest>(address, policy, std::move(read), [this, take](const auto& answer) {
        // Cleared before take runs, so that a request_ found afterwards is a new one made by take,
        // and the load goes on.
        request_.reset();
        take(answer.content);
        if (request_) return;
        if (answer.content.has_value()) loadedTime_ = answer.time;
        setState(answer.content.has_value() ? State::loaded : State::failed);
    });
}

void StoreModel::setState(State state) {
    state_ = state;
    emit changed();
}

StoreRequest::Reader StoreListModel::reader() const {
    // Copies the type, because the reader runs in the background and must not touch the model.
    return [type = type_](const QByteArray& body) { return contentOf(StoreAnswerParser::parse(body, type)); };
}

void StoreListModel::start(CachePolicy policy) {
    request(query(), policy, reader(), [this, policy](const std::any& content) {
        const auto found = listIn<StoreItems>(content);
        // Only a good but empty answer leads to the second search; a failure ends the load and
        // empties the list.
        if (type_ == StoreContentType::movieSearch && content.has_value() && found.isEmpty())
            return searchAllMedia(policy);
        feeds_ = found;
    });
}

// The store has been seen to find no films when asked for films alone, but to list them among everything else.
void StoreListModel::searchAllMedia(CachePolicy policy) {
    request(store_address::withoutMedia(query()), policy, reader(), [this](const std::any& content) {
        feeds_ = listIn<StoreItems>(content);
        // The cast holds because answers to a movieSearch are read by SearchParser.
        feeds_.removeIf(
            [](const auto& feed) { return static_cast<const SearchResult&>(*feed).kind != "feature-movie"; });
    });
}

void GenreListModel::start(CachePolicy policy) {
    request(
        query(), policy,
        [genre = superGenre_](const QByteArray& body) {
            return contentOf(StoreAnswerParser::parseGenres(body, genre));
        },
        [this](const std::any& content) { subGenres_ = listIn<QList<StoreGenre>>(content); });
}
