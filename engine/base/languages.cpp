// ISO 639: the codes of two letters, and those of three that libraries use.
#include "engine/base/languages.h"

#include <cstdint>

#include "engine/base/text.h"

namespace {

// Each entry is a key, a colon and three letters, with a space behind. language_code() looks for
// the key with its colon, so the letters on the right are never taken for a key.
constexpr std::string_view codes_of_two =
    "aa:aar ab:abk ae:ave af:afr ak:aka am:amh an:arg ar:ara as:asm av:ava ay:aym az:aze ba:bak be:bel bg:bul bh:bih "
    "bi:bis bm:bam bn:ben bo:tib br:bre bs:bos ca:cat ce:che ch:cha co:cos cr:cre cs:cze cu:chu cv:chv cy:wel da:dan "
    "de:ger dv:div dz:dzo ee:ewe el:gre en:eng eo:epo es:spa et:est eu:baq fa:per ff:ful fi:fin fj:fij fo:fao fr:fre "
    "fy:fry ga:gle gd:gla gl:glg gn:grn gu:guj gv:glv ha:hau he:heb hi:hin ho:hmo hr:hrv ht:hat hu:hun hy:arm hz:her "
    "ia:ina id:ind ie:ile ig:ibo ii:iii ik:ipk io:ido is:ice it:ita iu:iku ja:jpn jv:jav ka:geo kg:kon ki:kik kj:kua "
    "kk:kaz kl:kal km:khm kn:kan ko:kor kr:kau ks:kas ku:kur kv:kom kw:cor ky:kir la:lat lb:ltz lg:lug li:lim ln:lin "
    "lo:lao lt:lit lu:lub lv:lav mg:mlg mh:mah mi:mao mk:mac ml:mal mn:mon mr:mar ms:may mt:mlt my:bur na:nau nb:nob "
    "nd:nde ne:nep ng:ndo nl:dut nn:nno no:nor nr:nbl nv:nav ny:nya oc:oci oj:oji om:orm or:ori os:oss pa:pan pi:pli "
    "pl:pol ps:pus pt:por qu:que rm:roh rn:run ro:rum ru:rus rw:kin sa:san sc:srd sd:snd se:sme sg:sag si:sin sk:slo "
    "sl:slv sm:smo sn:sna so:som sq:alb sr:srp ss:ssw st:sot su:sun sv:swe sw:swa ta:tam te:tel tg:tgk th:tha ti:tir "
    "tk:tuk tl:tgl tn:tsn to:ton tr:tur ts:tso tt:tat tw:twi ty:tah ug:uig uk:ukr ur:urd uz:uzb ve:ven vi:vie vo:vol "
    "wa:wln wo:wol xh:xho yi:yid yo:yor za:zha zh:chi zu:zul ";

// Twenty languages have another one, from their own name for themselves.
constexpr std::string_view codes_of_speakers =
    "sqi:alb hye:arm eus:baq mya:bur zho:chi ces:cze nld:dut fra:fre kat:geo deu:ger ell:gre isl:ice mkd:mac mri:mao "
    "msa:may fas:per ron:rum slk:slo bod:tib cym:wel ";

bool has_region(std::string_view tag) {
    return tag.find_first_of("-_") != tag.npos;
}

}  // namespace

// "de-AT" loses its region, and "de" is found as "de:ger". "ger" itself is no key and comes back
// as it is; "English" comes back in small letters.
std::string language_code(std::string_view tag) {
    std::string language(tag.substr(0, tag.find_first_of("-_")));
    // The cast matters for bytes above 127: std::tolower is undefined for negative characters.
    for (char& c : language) c = char(std::tolower(uint8_t(c)));
    // The tables stay apart because a key of two letters would also match the end of one of three:
    // "ye:" stands in "hye:arm".
    const std::string_view table = language.size() == 2 ? codes_of_two : codes_of_speakers;
    // Other lengths mustn't be looked up: "a" would be found in "aa:aar", and an empty text at the
    // first colon.
    const size_t found = language.size() == 2 || language.size() == 3 ? table.find(language + ':') : table.npos;
    return found == table.npos ? language : std::string(table.substr(found + language.size() + 1, 3));
}

bool is_language(std::string_view language, std::string_view wanted) {
    if (language.empty() || wanted.empty()) return false;
    // With a region on both sides the region counts, so "pt-BR" doesn't answer "pt-PT". If one
    // side has none, the language alone decides, and "pt" answers "pt-BR".
    if (has_region(language) && has_region(wanted)) return starts_ignoring_case(language, wanted);
    if (language_code(language) == language_code(wanted)) return true;
    // Only a longer word is compared by its beginning; a code of two or three letters has to match
    // as a whole.
    const bool is_name = language.size() > 3 && !has_region(language);  // "English"
    return is_name && starts_ignoring_case(language, wanted);
}
