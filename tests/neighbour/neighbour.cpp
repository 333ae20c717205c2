/*
 * Writes a dictionary to property list data, reads it back and exits with 0 if both are equal.
 */
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBPropertyList.h"

int main()
{
    auto answer = HBNumberCreate(42);
    auto list = HBDictionaryCreate({{"answer"_hb, answer}});
    auto data = HBPropertyListCreateData(list);
    auto copy = HBPropertyListCreateWithData(data);
    return HBEqual(list, copy) ? 0 : 1;
}
