/*
 * Exits with 0 if a script can create a node whose default opacity is 1.
 */
#include "ZandorKit/Scripts.h"

int main()
{
    auto context = VORJSBGlobalContext::context();
    VORInitializeJavascriptContext(context);
    auto sum = context->evaluateScript("new VORNode().opacity + 1"_hb);
    return sum && sum->numberValue() == 2 ? 0 : 1;
}
