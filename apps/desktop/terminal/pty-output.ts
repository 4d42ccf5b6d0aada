// Saves the last output of a program that ends. The library stops reading when the terminal closes, though much of the
// text may still lie in the system. 200 ms later it also drops the text that a slow page has not taken.
import { readSync } from "node:fs";
import { ReadStream } from "node:tty";
import type { IPty } from "@lydell/node-pty";
import { isTerminalFile } from "./pty-input.ts";

/** More than the system keeps. The limit is needed, as a program that still runs there may write on and on. */
const MAX_LEFT_BYTES = 1024 * 1024;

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
    // Hands on the text that still waited for the page.
    while (stream.read() !== null);
    return destroy(error);
  };
}

function* readLeft(fd: number): Generator<Buffer> {
  let length = 0;
  while (length < MAX_LEFT_BYTES) {
    const chunk = Buffer.alloc(64 * 1024);
    try {
      const read = readSync(fd, chunk);
      if (read === 0) return;
      length += read;
      yield chunk.subarray(0, read);
    } catch {
      // At its end, a closed terminal fails to read instead of returning 0.
      return;
    }
  }
}
