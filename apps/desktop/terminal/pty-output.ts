// The last output of a program that ends. The library takes the end of a terminal for the end of its text, though much
// of it may still lie in the system, and 200 ms later it also drops what a slow page has not taken.
import { readSync } from "node:fs";
import { ReadStream } from "node:tty";
import type { IPty } from "@lydell/node-pty";
import { isTerminalFile } from "./pty-input.ts";

/** More than the system keeps. What still runs there may write on and on. */
const MOST_LEFT = 1024 * 1024;

export function keepLastOutput(pty: IPty): void {
  const stream = "_socket" in pty ? pty._socket : undefined;
  if (!isTerminalFile(pty) || !(stream instanceof ReadStream)) return;
  const { fd } = pty;
  const push = stream.push.bind(stream);
  const destroy = stream.destroy.bind(stream);
  let isRead = false;
  const readRest = () => {
    if (isRead) return;
    isRead = true;
    for (const chunk of readLeft(fd)) push(chunk);
  };
  stream.push = (chunk: unknown, encoding?: BufferEncoding) => {
    if (chunk === null) readRest();
    return push(chunk, encoding);
  };
  stream.destroy = (error?: Error) => {
    readRest();
    // Gives out what waited for the page.
    while (stream.read() !== null);
    return destroy(error);
  };
}

function* readLeft(fd: number): Generator<Buffer> {
  let length = 0;
  while (length < MOST_LEFT) {
    const chunk = Buffer.alloc(64 * 1024);
    try {
      const read = readSync(fd, chunk);
      if (read === 0) return;
      length += read;
      yield chunk.subarray(0, read);
    } catch {
      // Reading to the end of a closed terminal fails instead of returning 0.
      return;
    }
  }
}
