// A whole small app, which tests start as a process of its own. It reads and writes lines of JSON.
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { createApp, createWindow } from "./index.ts";

const [userData = "", proxy = ""] = process.argv.slice(2);
const tell = (fact: Record<string, unknown>) => console.log(JSON.stringify(fact));

const app = createApp({ name: "Shell Test", version: "1", isPackaged: false, appPath: userData });
app.setPath("userData", userData);
app.appendSwitch("headless");
app.appendSwitch("disable-gpu");
app.appendSwitch("proxy-server", proxy);

// The first process to get the lock runs the app. Another one on the same folder says so and ends
// with code 3, while the first reports the last argument of that launch.
if (await app.requestSingleInstanceLock()) {
  app.on("second-instance", ({ argv }) => tell({ launched: argv.at(-1) }));
  app.on("window-all-closed", () => app.quit());
  app.on("will-quit", () => tell({ event: "will-quit" }));
  app.quitOnSignals();
  await app.ready();
  const window = await createWindow({ host: app, title: "Test", width: 400, height: 300 });
  await window.page.load("data:text/html,<title>Test</title>");
  await window.show();
  tell({ event: "shown" });
  // A relaunched copy leaves a file as proof that it ran, then quits without waiting for input.
  if (process.argv.includes("again")) {
    await writeFile(join(userData, "again"), "");
    app.quit();
  }
  createInterface(process.stdin).on("line", (line) => {
    // Any line closes the window, which ends the app through "window-all-closed". The old
    // arguments come first, so folder and proxy keep their positions.
    if (line === "relaunch") app.relaunch({ args: [...process.argv.slice(1), "again"] });
    void window.close();
  });
} else {
  tell({ event: "second" });
  app.exit(3);
}
