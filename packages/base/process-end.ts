// Ends the process even while one of its threads asks a drive that hangs. By itself, Node would wait for that thread.
import { spawn } from "node:child_process";

/** Resources that stand for a call about files that is under way, here or in a worker. */
const MAY_HANG = /^(FSReq|MessagePort)/;
/** Waits until this process has ended, and kills it after some seconds: on a busy computer, calls take their time. */
const WATCH = `timeout 5 cat; [ $? -ne 124 ] || kill "$PPID"`;

/** Must be called once. From then on the process ends within seconds of its exit, by a signal if it must. */
export function endWithoutThreads(): void {
  process.once("exit", () => {
    if (!process.getActiveResourcesInfo().some((name) => MAY_HANG.test(name))) return;
    process.removeAllListeners("SIGTERM");
    spawn("/bin/sh", ["-c", WATCH], { stdio: ["pipe", "ignore", "ignore"] }).on("error", () => {});
  });
}
