<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE TS>
<TS version="2.1" language="ko">
<context>
  <name>tray::TrayMenu</name>
  <message>
    <source>Open</source>
    <translation>열기</translation>
  </message>
  <message>
    <source>Sign in</source>
    <translation>로그인</translation>
  </message>
  <message>
    <source>Sign out</source>
    <translation>로그아웃</translation>
  </message>
  <message>
    <source>Check for updates</source>
    <translation>업데이트 확인</translation>
  </message>
  <message>
    <source>Quit</source>
    <translation>종료</translation>
  </message>
</context>
<context>
  <name>tray::TrayHelper</name>
  <message>
    <source>The disk that holds the cache is running out of space: %1 GB left.
%2</source>
    <translation>캐시가 있는 디스크의 공간이 부족합니다. 남은 공간: %1GB
%2</translation>
  </message>
  <message>
    <source>Tessara could not be started.</source>
    <translation>Tessara를 시작하지 못했습니다.</translation>
  </message>
</context>
</TS>
