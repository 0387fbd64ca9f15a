<?php
// Each request of the server that start/sabredav describes.
error_reporting(E_ERROR);
require 'Sabre/autoload.php';

use Sabre\DAV;

class Locked extends DAV\Exception {
  function getHTTPCode() {
    return 423;
  }
}

class TooManyRequests extends DAV\Exception {
  function getHTTPCode() {
    return 429;
  }
}

// Until the request ends. Who reads a file shares it and the folders above it.
function lock(string $path, bool $to_read): void {
  static $held = [];
  for (; strlen($path) > strlen(getenv('DAV_FOLDER')); $path = dirname($path)) {
    $lock = $held[$path] ?? fopen(getenv('DAV_STATE') . '/locks/' . md5($path), 'c');
    $held[$path] = $lock;
    if (!flock($lock, ($to_read ? LOCK_SH : LOCK_EX) | LOCK_NB)) throw new Locked("$path is locked");
    if (!$to_read) return;
  }
}

function checkMayWrite(string $path): void {
  if (str_contains("$path/", '/read-only/')) throw new DAV\Exception\Forbidden();
}

function tagOf(string $path): string {
  clearstatcache();
  return '"' . md5(fileinode($path) . ' ' . filemtime($path) . ' ' . md5_file($path)) . '"';
}

class File extends DAV\FS\File {
  function put($data) {
    checkMayWrite($this->path);
    lock($this->path, false);
    parent::put($data);
    return tagOf($this->path);
  }
  function get() {
    lock($this->path, true);
    return parent::get();
  }
  function getETag() {
    return tagOf($this->path);
  }
  function delete() {
    checkMayWrite($this->path);
    lock($this->path, false);
    parent::delete();
  }
  function setName($name) {
    checkMayWrite($this->path);
    lock($this->path, false);
    parent::setName($name);
  }
}

class Folder extends DAV\FS\Directory {
  function getChild($name) {
    $path = $this->path . '/' . $name;
    if (!file_exists($path)) throw new DAV\Exception\NotFound("$path is missing");
    return is_dir($path) ? new Folder($path) : new File($path);
  }
  function createFile($name, $data = null) {
    checkMayWrite($this->path);
    parent::createFile($name, $data);
    return tagOf($this->path . '/' . $name);
  }
  function createDirectory($name) {
    checkMayWrite($this->path);
    parent::createDirectory($name);
  }
  function delete() {
    checkMayWrite($this->path);
    lock($this->path, false);
    parent::delete();
  }
  function setName($name) {
    checkMayWrite($this->path);
    lock($this->path, false);
    parent::setName($name);
  }
}

class Home extends Folder {
  function getName() {
    return getenv('DAV_NAME');
  }
}

// Moves by renaming; its parent's way is to copy.
class Tree extends DAV\ObjectTree {
  function move($from, $to) {
    $path = fn($uri) => getenv('DAV_FOLDER') . substr($uri, strlen('files/' . getenv('DAV_NAME')));
    foreach ([$from, $to] as $uri) {
      checkMayWrite($path($uri));
      lock($path($uri), false);
    }
    if (!rename($path($from), $path($to))) throw new DAV\Exception\Conflict();
    $this->markDirty(dirname($from));
    $this->markDirty(dirname($to));
  }
}

class Accounts extends DAV\Auth\Backend\AbstractBasic {
  protected function validateUserPass($user, $password) {
    $log = getenv('DAV_STATE') . '/refused';
    $recent = fn($line) => (int)$line > time() - 1800;
    if (count(array_filter(@file($log) ?: [], $recent)) > 10) throw new TooManyRequests();
    $current = @file_get_contents(getenv('DAV_STATE') . '/password') ?: getenv('DAV_PASSWORD');
    if ($user === getenv('DAV_USER') && $password === $current) return true;
    file_put_contents($log, time() . "\n", FILE_APPEND | LOCK_EX);
    return false;
  }
}

$home = new Home(getenv('DAV_FOLDER'));
$tree = new Tree(new DAV\SimpleCollection('', [new DAV\SimpleCollection('files', [$home])]));
$server = new DAV\Server($tree);
$server->setBaseUri('/dav/');
$server->addPlugin(new DAV\Auth\Plugin(new Accounts(), 'peer'));
$tell_id = function ($uri) use ($server) {
  $path = getenv('DAV_FOLDER') . substr($uri, strlen('files/' . getenv('DAV_NAME')));
  clearstatcache();
  $server->httpResponse->setHeader('OC-FileId', sprintf('%08dpeer', fileinode($path)));
};
$server->subscribeEvent('afterBind', $tell_id);
$server->subscribeEvent('afterWriteContent', $tell_id);
$server->exec();
