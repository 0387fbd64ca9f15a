<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE TS>
<TS version="2.1" language="ja">
<context>
  <name>tray::TrayMenu</name>
  <message>
    <source>Open</source>
    <translation>開く</translation>
  </message>
  <message>
    <source>Sign in</source>
    <translation>サインイン</translation>
  </message>
  <message>
    <source>Sign out</source>
    <translation>サインアウト</translation>
  </message>
  <message>
    <source>Check for updates</source>
    <translation>アップデートを確認</translation>
  </message>
  <message>
    <source>Quit</source>
    <translation>終了</translation>
  </message>
</context>
<context>
  <name>tray::TrayHelper</name>
  <message>
    <source>The disk that holds the cache is running out of space: %1 GB left.
%2</source>
    <translation>キャッシュのあるディスクの空き容量が不足しています（残り %1 GB）。
%2</translation>
  </message>
  <message>
    <source>Tessara could not be started.</source>
    <translation>Tessara を起動できませんでした。</translation>
  </message>
</context>
</TS>
