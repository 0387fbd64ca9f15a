# Everything that comes from outside. The packages behind these are listed in packages.txt.
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(CURL REQUIRED)                     # CURL::libcurl
find_package(OpenSSL REQUIRED)                  # OpenSSL::Crypto, OpenSSL::SSL
find_package(ZLIB REQUIRED)                     # ZLIB::ZLIB
find_package(LibXml2 REQUIRED)                  # LibXml2::LibXml2
find_package(ICU REQUIRED COMPONENTS uc i18n)   # ICU::uc, ICU::i18n
pkg_check_modules(JsonCpp REQUIRED IMPORTED_TARGET jsoncpp)
pkg_check_modules(Event REQUIRED IMPORTED_TARGET libevent libevent_pthreads)
pkg_check_modules(Fuse REQUIRED IMPORTED_TARGET fuse)
pkg_check_modules(Zmq REQUIRED IMPORTED_TARGET libzmq)
# It names the folders of what it uses itself with -isystem. CMake gives these another place on the
# command line from its second run on, so all would be compiled again.
set_target_properties(PkgConfig::Zmq PROPERTIES INTERFACE_COMPILE_OPTIONS ""
                      INTERFACE_INCLUDE_DIRECTORIES "${Zmq_INCLUDEDIR}")
pkg_check_modules(Xcb REQUIRED IMPORTED_TARGET xcb)
pkg_check_modules(SqlCipher REQUIRED IMPORTED_TARGET sqlcipher)
pkg_check_modules(IsaL REQUIRED IMPORTED_TARGET libisal)
find_package(Qt5 5.15 REQUIRED COMPONENTS       # Qt5::Core ...
             Core Concurrent DBus Gui Network Qml Quick QuickControls2 Script Svg Test WebSockets Widgets)
find_package(QCoro5 REQUIRED COMPONENTS Coro Core)  # QCoro5::Core

if(TESSARA_TESTS)
  find_package(GTest REQUIRED)
  enable_testing()
endif()
