<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE TS>
<TS version="2.1" language="zh">
<context>
  <name>tray::TrayMenu</name>
  <message>
    <source>Open</source>
    <translation>打开</translation>
  </message>
  <message>
    <source>Sign in</source>
    <translation>登录</translation>
  </message>
  <message>
    <source>Sign out</source>
    <translation>退出登录</translation>
  </message>
  <message>
    <source>Check for updates</source>
    <translation>检查更新</translation>
  </message>
  <message>
    <source>Quit</source>
    <translation>退出</translation>
  </message>
</context>
<context>
  <name>tray::TrayHelper</name>
  <message>
    <source>The disk that holds the cache is running out of space: %1 GB left.
%2</source>
    <translation>缓存所在的磁盘空间不足：剩余 %1 GB。
%2</translation>
  </message>
  <message>
    <source>Tessara could not be started.</source>
    <translation>无法启动 Tessara。</translation>
  </message>
</context>
</TS>
