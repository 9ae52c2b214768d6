# Called with -D page=ui_name after uic wrote the class of a page into ui_name.cpp. Moves the class into ui_name.h, which
# nearly every file of the window includes, and leaves the bodies of its two functions in ui_name.cpp. As the header is
# written only when it differs, a moved or reworded widget compiles nothing but ui_name.cpp.
cmake_minimum_required(VERSION 3.25)

file(READ ${page}.cpp code)

string(REGEX REPLACE "\n    {.*} // setupUi" ";" header "${code}")
string(REGEX REPLACE "\n    {.*} // retranslateUi" ";" header "${header}")
file(CONFIGURE OUTPUT ${page}.h CONTENT "@header@" @ONLY)

string(REGEX MATCH "\nclass ([^\n]+)" class "${code}")
set(class ${CMAKE_MATCH_1})
string(REGEX MATCH "\n    void setupUi.*} // retranslateUi\n" bodies "${code}")
string(REGEX REPLACE "\n    void (setupUi|retranslateUi)" "\nvoid ${class}::\\1" bodies "${bodies}")
file(WRITE ${page}.cpp "#include \"${page}.h\"\n${bodies}")
