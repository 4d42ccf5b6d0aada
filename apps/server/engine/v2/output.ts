// What a process of the second-generation engine prints: the end of it for failure messages, and its address.
import type { ChildProcess } from "node:child_process";
import type { Readable } from "node:stream";
import { StringDecoder } from "node:string_decoder";
import { appendEngineOutputTail, createEngineStartupLineReader } from "../process/engine-output.ts";

const ANNOUNCEMENT = /server listening on (http:\/\/\S+)/;
const SHOWN_CHARS = 4000;

/** Reads both pipes for the life of the process, which would stop at a full one. */
export class EngineV2Output {
  /** The URL in the first line that names one. Standard error is not believed. */
  readonly announced: Promise<string>;
  stdout = "";
  stderr = "";

  constructor(child: ChildProcess) {
    this.announced = new Promise((resolve) => {
      const lines = createEngineStartupLineReader((line) => {
        const url = ANNOUNCEMENT.exec(line)?.[1];
        if (url === undefined) return;
        lines.stop();
        resolve(url);
      });
      readText(child.stdout, (text) => {
        this.stdout = appendEngineOutputTail(this.stdout, text);
        lines.write(text);
      });
    });
    readText(child.stderr, (text) => {
      this.stderr = appendEngineOutputTail(this.stderr, text);
    });
  }

  describe(): string {
    return `stdout:\n${this.stdout.slice(-SHOWN_CHARS)}\nstderr:\n${this.stderr.slice(-SHOWN_CHARS)}`;
  }
}

function readText(stream: Readable | null, onText: (text: string) => void): void {
  const decoder = new StringDecoder("utf8");
  stream?.on("data", (chunk: Buffer) => onText(decoder.write(chunk))).on("error", () => {});
}
