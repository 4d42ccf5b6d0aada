// Writes what the user types into a terminal. The library's own function waits until the program there has read the
// text, and this whole process would wait with it. After a large paste into a program that reads nothing, it would wait
// for good.
import { writeSync } from "node:fs";
import type { IPty } from "@lydell/node-pty";
import { errorCode } from "@tidewell/base/errors.ts";

const RETRY_MS = 10;

/** Members that the library has beyond its types, on systems where terminals are files. */
interface TerminalFile {
  fd: number;
  on(name: "close", handler: () => void): void;
}

export function createInput(pty: IPty): (text: string) => void {
  return isTerminalFile(pty) ? writeWithoutWaiting(pty) : (text) => pty.write(text);
}

function writeWithoutWaiting(terminal: TerminalFile): (text: string) => void {
  const waiting: Buffer[] = [];
  let timer: NodeJS.Timeout | undefined;
  let isClosed = false;
  terminal.on("close", () => {
    // From now on, the number `fd` may belong to another file.
    isClosed = true;
    clearTimeout(timer);
  });
  const flush = () => {
    timer = undefined;
    try {
      for (let next = waiting[0]; next; next = waiting[0]) {
        const written = writeSync(terminal.fd, next);
        if (written === next.length) waiting.shift();
        else waiting[0] = next.subarray(written);
      }
    } catch (error) {
      if (errorCode(error) === "EAGAIN") timer = setTimeout(flush, RETRY_MS);
      // The program in the terminal is gone.
      else waiting.length = 0;
    }
  };
  return (text) => {
    if (isClosed || text === "") return;
    waiting.push(Buffer.from(text));
    if (!timer) flush();
  };
}

export function isTerminalFile(pty: object): pty is TerminalFile {
  const isFile = process.platform !== "win32" && "fd" in pty && typeof pty.fd === "number";
  return isFile && "on" in pty && typeof pty.on === "function";
}
