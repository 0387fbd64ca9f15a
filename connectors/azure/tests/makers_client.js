// makers_client.js PORT KEY: everyday work on the fake of Azure Files by the maker's own client. A
// connector and its fake may share a mistake; this one doesn't. Prints what it has seen.
globalThis.crypto ??= require("node:crypto").webcrypto; // Debian's Node has it only there.
const dns = require("node:dns");
const { StorageSharedKeyCredential, ShareServiceClient } = require("@azure/storage-file-share");

const lookup = dns.lookup;
dns.lookup = (_, options, done) => lookup("127.0.0.1", options, done);

async function names(folder) {
  const found = [];
  for await (const entry of folder.listFilesAndDirectories({ includeTimestamps: true })) {
    found.push(`${entry.kind} ${entry.name} ${entry.properties.lastModified instanceof Date}`);
  }
  return found.join(", ");
}

async function work(port, key) {
  const service = new ShareServiceClient(
    `http://tess.file.localhost:${port}`,
    new StorageSharedKeyCredential("tess", key),
    { allowTrailingDot: true, allowSourceTrailingDot: true, retryOptions: { maxTries: 1 } },
  );
  for await (const share of service.listShares()) console.log("share", share.name);
  const root = service.getShareClient("share").rootDirectoryClient;
  const folder = root.getDirectoryClient("Acme Inc.");
  await folder.create();
  const file = folder.getFileClient("a b+ä.");
  await file.create(5);
  await file.uploadRange("hello", 0, 5);
  console.log((await file.getProperties()).contentLength, `${await file.downloadToBuffer(1, 3)}`);

  const copy = folder.getFileClient("copy");
  let { copyStatus } = await copy.startCopyFromURL(file.url);
  while (copyStatus === "pending") ({ copyStatus } = await copy.getProperties());
  console.log(copyStatus, `${await copy.downloadToBuffer()}`);
  console.log(await names(root));
  console.log(await names(folder));

  await file.delete();
  await folder.delete().catch((error) => console.log(error.code));
  await copy.delete();
  await folder.delete();
  console.log(await folder.exists());
}

work(...process.argv.slice(2));
