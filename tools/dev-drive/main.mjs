// Plays a drive with a few small files, by way of FUSE. While this program is stopped, the drive hangs as a network
// drive does. Once the program has ended, all who wait for the drive get an error. A name with a slash at
// its end stands for an empty folder.
//
//   node tools/dev-drive/main.mjs <folder> <name>…
import { spawn } from "node:child_process";
import { openSync, read, writeSync } from "node:fs";

const [mountPoint = "", ...names] = process.argv.slice(2);
const files = names.map((given) => {
  const isFolder = given.endsWith("/");
  const name = isFolder ? given.slice(0, -1) : given;
  return { name, isFolder, content: Buffer.from(isFolder ? "" : `This is ${name}.\n`) };
});

const OPERATION = {
  LOOKUP: 1,
  FORGET: 2,
  GETATTR: 3,
  MKNOD: 8,
  MKDIR: 9,
  OPEN: 14,
  READ: 15,
  STATFS: 17,
  RELEASE: 18,
  FLUSH: 25,
  INIT: 26,
  OPENDIR: 27,
  READDIR: 28,
  RELEASEDIR: 29,
  CREATE: 35,
  INTERRUPT: 36,
  BATCH_FORGET: 42,
};
const [ENOENT, EROFS, ENOSYS] = [2, 30, 38];
const HEADER_BYTES = 40;
/** The number of the drive's own folder; those of the files follow. */
const ROOT = 1;
const FIRST_FILE = 2;

const device = openSync("/dev/fuse", "r+");
// The kernel takes the device as a descriptor of the program that mounts it.
const options = "fd=3,rootmode=40000,user_id=0,group_id=0";
spawn("mount", ["-i", "-t", "fuse", "-o", options, "dev-drive", mountPoint], {
  stdio: ["ignore", "inherit", "inherit", device],
}).on("exit", (code) => {
  if (code !== 0) process.exit(1);
  if (process.send) process.send("mounted");
  else console.log(`${mountPoint} is a drive now. To make it hang: kill -STOP ${process.pid}`);
});
process.on("message", hangWhenQuiet);
process.on("disconnect", () => process.exit());
const QUIET_MS = 100;
let lastRequest = 0;
answerNext(Buffer.alloc(1024 * 1024 + 4096));

function answerNext(buffer) {
  read(device, buffer, 0, buffer.length, null, (error, size) => {
    // The drive was unmounted.
    if (error?.code === "ENODEV") process.exit();
    if (!error) answer(buffer.subarray(0, size));
    answerNext(buffer);
  });
}

/** Stops this program only while no request is open: a process whose request has been read can't even be killed. */
function hangWhenQuiet() {
  const quiet = setInterval(() => {
    if (performance.now() - lastRequest < QUIET_MS) return;
    clearInterval(quiet);
    process.send?.("hangs", () => process.kill(process.pid, "SIGSTOP"));
  }, 10);
}

function answer(request) {
  lastRequest = performance.now();
  const operation = request.readUInt32LE(4);
  const node = Number(request.readBigUInt64LE(16));
  const result = resultOf(operation, node, request.subarray(HEADER_BYTES));
  if (result === undefined) return;
  const isFailure = typeof result === "number";
  const content = isFailure ? Buffer.alloc(0) : result;
  const header = Buffer.alloc(16);
  header.writeUInt32LE(header.length + content.length, 0);
  header.writeInt32LE(isFailure ? -result : 0, 4);
  request.copy(header, 8, 8, 16);
  try {
    writeSync(device, Buffer.concat([header, content]));
  } catch {
    // The process that has asked doesn't wait any more.
  }
}

/** The answer's content, the number of a failure, or nothing where no answer is expected. */
function resultOf(operation, node, body) {
  switch (operation) {
    case OPERATION.INIT:
      return fields(64, { 0: 7, 4: 31, 20: 4096 });
    case OPERATION.GETATTR:
      return Buffer.concat([Buffer.alloc(16), attributes(node)]);
    case OPERATION.LOOKUP: {
      const wanted = body.subarray(0, -1).toString();
      const place = files.findIndex(({ name }) => name === wanted);
      if (node !== ROOT || place === -1) return ENOENT;
      return Buffer.concat([fields(40, { 0: place + FIRST_FILE }), attributes(place + FIRST_FILE)]);
    }
    case OPERATION.OPEN:
    case OPERATION.OPENDIR:
      return Buffer.alloc(16);
    case OPERATION.READ: {
      const start = Number(body.readBigUInt64LE(8));
      return files[node - FIRST_FILE].content.subarray(start, start + body.readUInt32LE(16));
    }
    case OPERATION.READDIR:
      return node === ROOT && body.readBigUInt64LE(8) === 0n
        ? Buffer.concat(files.map(entry))
        : Buffer.alloc(0);
    case OPERATION.STATFS:
      return Buffer.alloc(80);
    case OPERATION.FLUSH:
    case OPERATION.RELEASE:
    case OPERATION.RELEASEDIR:
      return Buffer.alloc(0);
    case OPERATION.FORGET:
    case OPERATION.BATCH_FORGET:
    case OPERATION.INTERRUPT:
      return undefined;
    case OPERATION.MKNOD:
    case OPERATION.MKDIR:
    case OPERATION.CREATE:
      return EROFS;
    default:
      return ENOSYS;
  }
}

function attributes(node) {
  const { isFolder, content } = files[node - FIRST_FILE] ?? { isFolder: true, content: "" };
  return fields(88, { 0: node, 8: content.length, 60: isFolder ? 0o40755 : 0o100644, 64: 1 });
}

function entry({ name, isFolder }, place) {
  const text = Buffer.from(name);
  const [FOLDER, REGULAR_FILE] = [4, 8];
  const head = {
    0: place + FIRST_FILE,
    8: place + 1,
    16: text.length,
    20: isFolder ? FOLDER : REGULAR_FILE,
  };
  return Buffer.concat([fields(24, head), text, Buffer.alloc(-text.length & 7)]);
}

/** Numbers of 32 bits by their places. */
function fields(size, values) {
  const buffer = Buffer.alloc(size);
  for (const [place, value] of Object.entries(values)) buffer.writeUInt32LE(value, Number(place));
  return buffer;
}
