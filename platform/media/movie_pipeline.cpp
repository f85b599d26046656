// What the threads share, and the one that reads.
#include "platform/media/movie_pipeline.h"

#include <algorithm>
#include <thread>

namespace {

constexpr double localSeconds = 1, remoteSeconds = 10;  // read ahead for each track
constexpr double uneven = 4;                            // times as much of the pictures, while there is no sound
// keep() charges a packet its size plus this overhead and takePacket() gives the same sum back, so
// the two have to count alike, or waitingBytes drifts.
constexpr size_t mostBytes = 48 << 20, packetOverhead = 256;

// QuickTime's timed text: the length, the words, then styles.
std::string wordsOf(const AVPacket& packet) {
    // The length is two bytes, the higher one first: 1 and 44 make 300. A packet that claims more
    // than it holds gives what is there, and one too short for a length gives no words.
    if (packet.size < 2) return {};
    const int length = std::min(packet.data[0] << 8 | packet.data[1], packet.size - 2);
    return {reinterpret_cast<const char*>(packet.data) + 2, size_t(length)};
}

}  // namespace

void MoviePipeline::seek(double position) {
    // Of several seeks in a row the first one counts, since the record isn't ready again before
    // the new place is decoded.
    if (isReady()) waitsSince = std::chrono::steady_clock::now();
    // A thread compares this number with the one it last served. That is how readPackets() notices
    // that a packet it read without the lock belongs to an older place.
    seeks++;
    target = position;
    for (Lane* lane : {&video, &audio}) {
        lane->packets.clear();
        lane->isReady = lane->hasEnded = false;
    }
    waitingBytes = 0;
    picturesEnd = 0;
    pictures.clear();
    wayThere.reset();
    soundLeads = hasPassedOn = false;
    clock.setLimit();
    // Comes after the lanes have lost their readiness, so that the clock stands still until they
    // are ready again. It wakes the sound thread too, which the lines below therefore leave out.
    settle();
    clock.set(position);
    video.wake.notify_one();
    wakeReader.notify_one();
}

void MoviePipeline::stop() {
    stopped = true;
    for (std::condition_variable* wake : {&video.wake, &audio.wake, &wakeReader}) wake->notify_one();
}

void MoviePipeline::fail() {
    hasFailed = true;
    stop();
    tell();
}

void MoviePipeline::settle() {
    // While the sound leads, the clock keeps the speed that is heard. A new one reaches it by way
    // of the sound thread, which is woken here and hands it to the device.
    clock.run(!paused && isReady(), soundLeads ? clock.speed() : speed);
    audio.wake.notify_one();
}

void MoviePipeline::becomeReady(Lane& lane) {
    // Takes effect once for each seek, since seek() clears the flag.
    if (std::exchange(lane.isReady, true)) return;
    settle();
    tell();
}

bool MoviePipeline::hasReadEnough(double share) const {
    // With a share of 1, a remote movie wants 10 seconds of both tracks. Reading also stops when
    // more than 40 seconds of pictures wait, or more than 48 MiB of everything.
    const double wanted = share * (request.address.starts_with('/') ? localSeconds : remoteSeconds);
    // On a slow processor pictures are late. Those don't count, or they would keep the sound from being read.
    const double late = video.isReady && !video.packets.empty() ? position() - video.packets.front().time : 0;
    // Packets from 10 to 15 seconds at position 12 are 5 seconds waiting, 2 late and 3 ahead. A
    // front packet that is still to come makes the lateness negative, which must not add to what
    // is ahead.
    const double ahead = video.waitingSeconds() - std::max(late, 0.0);
    if (ahead > uneven * wanted || double(waitingBytes) > share * mostBytes) return true;
    // Sound may pile up further: a decoder holds several pictures back, and in a slide show those are minutes.
    return (!video.isUsed() || ahead >= wanted) && (!audio.isUsed() || audio.waitingSeconds() >= wanted);
}

bool MoviePipeline::isFillingUp() const {
    return waitingBytes > mostBytes / 2;
}

libav::Packet MoviePipeline::takePacket(Lane& lane) {
    // The lane must not be empty. A null packet marks the end of the file; keep() charged nothing
    // for it, so nothing is given back.
    libav::Packet packet = std::move(lane.packets.front().packet);
    lane.packets.pop_front();
    if (packet) waitingBytes -= size_t(packet->size) + packetOverhead;
    // The reader rests at the full share and is woken below 0.6 of it, for a remote movie at about
    // 6 seconds, or when a lane runs dry.
    if (lane.packets.empty() || !hasReadEnough(0.6)) wakeReader.notify_one();  // not for every packet
    return packet;
}

void MoviePipeline::read() {
    const bool opened = file.open(request, stopped);
    // Must stand before the lock: on return the lock goes first, then these are joined. The other
    // way round they would wait for a mutex that this thread holds.
    std::vector<std::jthread> others;
    Lock lock(mutex);
    if (!opened) return fail();
    if (const MovieTrack* track = file.info().enabled(MovieTrack::video)) video.track = track->id;
    if (const MovieTrack* track = file.info().enabled(MovieTrack::audio)) audio.track = track->id;
    length = file.length();
    isOpen = true;
    if (video.isUsed()) others.emplace_back([this] { decodePictures(); });
    if (audio.isUsed()) others.emplace_back([this] { playSound(); });
    // Measuring has a thread and a MovieFile of its own, so playing goes on meanwhile. The length
    // is atomic and needs no lock; the places do, and the reader takes them up at its next seek.
    if (file.lengthIsGuessed() && request.address.starts_with('/')) {
        others.emplace_back([this] {
            MovieFile again;
            if (!again.open(request, stopped)) return;
            MovieFile::Measured found = again.measure();
            length = found.length;
            const Lock lock(mutex);
            places = std::move(found.places);
        });
    }
    const auto isText = [](const MovieTrack& track) { return track.kind == MovieTrack::text; };
    if (request.sound && request.address.starts_with('/') && std::ranges::any_of(file.info().tracks, isText))
        others.emplace_back([this] { readTexts(); });
    readPackets(lock);
}

void MoviePipeline::readTexts() {
    MovieFile again;
    if (!again.open(request, stopped)) return;
    again.choose(-1, -1);
    while (const libav::Packet packet = again.read()) {
        // Taken for one packet at a time, so that nobody waits for the disk behind this thread.
        const Lock lock(mutex);
        keepText(*packet);
    }
    const Lock lock(mutex);
    hasAllTexts = true;
    tell();
}

void MoviePipeline::readPackets(Lock& lock) {
    std::optional<unsigned> served;
    bool atEnd = false;
    while (true) {
        // After the end of the file only a seek or a stop wakes the reader for good.
        wakeReader.wait(lock, [&] { return stopped || served != seeks || (!atEnd && !hasReadEnough()); });
        if (stopped) return;
        const bool isFirst = !served, moves = std::exchange(served, seeks) != seeks;
        // With the sound 2 seconds late, what is heard at 10 stands at 8 in the file, so reading
        // begins there. Sound that comes early needs no earlier start.
        const double from = target - std::max(soundDelay, 0.0);
        // Done for each seek, because enableTrack() changes a lane's track and then seeks.
        if (moves) file.choose(video.track, audio.track);
        if (moves && !places.empty()) file.goBy(std::exchange(places, {}));

        lock.unlock();
        // A file just opened is read from where it stands, unless the movie begins later or is a
        // piece.
        if (moves && (!isFirst || from > 0 || request.pieceStart)) file.seek(from);
        libav::Packet packet = file.read();
        lock.lock();

        // A seek came during the reading: the lanes are already emptied for the new place, and
        // this packet must not get in.
        if (served != seeks) continue;
        atEnd = !packet;
        if (atEnd && file.hasFailed()) return fail();
        keep(std::move(packet));
        if (!hasReadEnough()) continue;
        // No more comes for now, so neither track may wait for the other.
        if (audio.packets.empty()) audio.wake.notify_one();
        if (video.isUsed() && video.packets.empty()) becomeReady(video);
    }
}

void MoviePipeline::keep(libav::Packet packet) {
    for (Lane* lane : {&video, &audio}) {
        if (!lane->isUsed() || (packet && packet->stream_index != lane->track)) continue;
        // Packets come in the order of decoding, so the lanes go by that time. One without it
        // takes the time of its predecessor, or the target in an empty lane.
        double time = packet ? file.seconds(lane->track, packet->dts) : NAN;
        if (std::isnan(time)) time = lane->packets.empty() ? target : lane->packets.back().time;
        if (lane->packets.empty()) lane->wake.notify_one();
        if (!packet) {
            lane->packets.push_back({nullptr, time});
            continue;
        }
        if (lane == &video && packet->pts != AV_NOPTS_VALUE) {
            int64_t end = av_sat_add64(packet->pts, packet->duration);
            // What an edit list hides tells how long the picture before it is seen, at most until the list ends.
            if (const AVStream& stream = file.stream(lane->track); packet->flags & AV_PKT_FLAG_DISCARD)
                end = std::min(end, av_sat_add64(stream.start_time, stream.duration));
            picturesEnd = std::max(picturesEnd, file.seconds(lane->track, end));
        }
        // Has to come before the next line, which moves the packet away.
        waitingBytes += size_t(packet->size) + packetOverhead;
        return lane->packets.push_back({std::move(packet), time});
    }
    if (packet) keepText(*packet);
}

void MoviePipeline::keepText(const AVPacket& packet) {
    const int track = packet.stream_index;
    if (packet.pts == AV_NOPTS_VALUE || file.stream(track).codecpar->codec_id != AV_CODEC_ID_MOV_TEXT) return;
    // The start is the key, so a text that is read again, after a seek or by readTexts(), replaces
    // itself.
    texts[track][file.seconds(track, packet.pts)] = {file.seconds(track, av_sat_add64(packet.pts, packet.duration)),
                                                     wordsOf(packet)};
}
