// Ends this program when npm ends. On SIGTERM, npm ends only the shell between itself and the program. With "nohup", npm
// ends with the terminal, and the program goes on.
import { isatty } from "node:tty";

export function endWithNpm() {
  if (!process.env.npm_lifecycle_event) return;
  const parent = process.ppid;
  let isAlone = false;
  const check = setInterval(() => {
    // Wait for the next look: the SIGHUP that has ended npm may still be on its way to this program.
    if (isAlone) {
      clearInterval(check);
      process.kill(process.pid, "SIGTERM");
    }
    isAlone = process.ppid !== parent;
  }, 250).unref();
  if (!isatty(0)) process.on("SIGHUP", () => clearInterval(check));
}
