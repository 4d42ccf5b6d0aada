// Node waits for its threads when it ends, and one that asks a drive that hangs would keep the process as long as that.
import { spawn } from "node:child_process";

/** What tells of a call about files that is under way, here or in a worker. */
const MAY_HANG = /^(FSReq|MessagePort)/;
/** It reads until this process has ended, or for so many seconds: on a busy computer calls take their time. */
const WATCH = `timeout 5 cat; [ $? -ne 124 ] || kill "$PPID"`;

/** To be called once. From then on the process ends within seconds of its exit, by a signal where it must. */
export function endWithoutThreads(): void {
  process.once("exit", () => {
    if (!process.getActiveResourcesInfo().some((name) => MAY_HANG.test(name))) return;
    process.removeAllListeners("SIGTERM");
    spawn("/bin/sh", ["-c", WATCH], { stdio: ["pipe", "ignore", "ignore"] }).on("error", () => {});
  });
}
