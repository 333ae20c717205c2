#include "Host/Base/HBHTTP.h"

#include <curl/curl.h>
#include <mutex>

static constexpr long kTimeLimit = 30, kSilenceLimit = 5; // seconds

static size_t receive(char* bytes, size_t size, size_t count, void* body)
{
    auto data = static_cast<HBMutableData*>(body);
    return data->append(bytes, int64_t(size * count)) ? size * count : 0;
}

// The status, 0 without an answer.
static int32_t request(const HBURL* url, HBMutableData* body)
{
    static constinit std::once_flag once;
    std::call_once(once, [] { curl_global_init(CURL_GLOBAL_DEFAULT); });
    CURL* curl = curl_easy_init();
    if (!curl)
        return 0;
    curl_easy_setopt(curl, CURLOPT_URL, url->copyAbsoluteURL()->text()->utf8());
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(curl, CURLOPT_MAXREDIRS, 10L);
    curl_easy_setopt(curl, CURLOPT_TIMEOUT, kTimeLimit);
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, kSilenceLimit);
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, kSilenceLimit);
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L); // bytes a second
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    if (body) {
        curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, receive);
        curl_easy_setopt(curl, CURLOPT_WRITEDATA, body);
    } else {
        curl_easy_setopt(curl, CURLOPT_NOBODY, 1L);
    }
    long status = 0;
    if (curl_easy_perform(curl) == CURLE_OK)
        curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    curl_easy_cleanup(curl);
    return int32_t(status);
}

int32_t HBHTTPGetStatus(const HBURL* url)
{
    return request(url, nullptr);
}

HBRef<HBData> HBHTTPGet(const HBURL* url)
{
    auto body = HBMutableDataCreate();
    return request(url, body) == 200 ? body : nullptr;
}
