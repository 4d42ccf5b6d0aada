// A folder becomes another repository, by the agent's work or the person's. Its conversations stay in the window.
import { execFileSync } from "node:child_process";
import { rename, symlink } from "node:fs/promises";
import { join } from "node:path";
import { onTestFinished, test } from "vitest";
import { startDesktop } from "./support/desktop.ts";
import { ask, click, clickElement, isReady, shows } from "./support/page.ts";
import { endProcessesOf } from "./support/processes.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder } from "./support/server.ts";

/** Makes the folder a repository with a first commit of its own, by which the engine tells projects apart. */
const MAKE_ANEW =
  "rm -rf .git && git init -q && git -c user.name=A -c user.email=a@b.example commit -q --allow-empty -m $(date +%N)";

test("a folder keeps its conversations, whatever repository it becomes, and they go on", async () => {
  const [{ env }, home] = await Promise.all([useRealEngine(), temporaryFolder()]);
  onTestFinished(() => endProcessesOf(`HOME=${home}`));
  const folder = join(home, "Velmora Chat");
  const open = async () => {
    const desktop = await startDesktop({ env, home });
    const page = await desktop.page();
    await isReady(page);
    return { desktop, page };
  };
  let { desktop, page } = await open();
  execFileSync("sh", ["-c", MAKE_ANEW], { cwd: folder });
  for (const name of ["Tulips", "Roses"]) {
    await click(page, "New conversation");
    await ask(page, name);
    await shows(page, `You wrote: ${name}`);
  }
  await ask(page, `/run ${MAKE_ANEW}`);
  await shows(page, "The tool answered");

  const moved = join(home, "moved");
  const changes = [async () => {}, () => rename(folder, moved).then(() => symlink(moved, folder))];
  for (const [index, change] of changes.entries()) {
    desktop.kill("SIGTERM");
    await desktop.exit;
    await change();
    ({ desktop, page } = await open());
    for (const name of ["Tulips", "Roses"]) {
      const row = `[...document.querySelectorAll(".conversations > li > button")].find((one) => one.innerText.includes("${name}"))`;
      await clickElement(page, name, row);
      await shows(page, `You wrote: ${name}`);
      await ask(page, `More ${name}, ${index}`);
      await shows(page, `You wrote: More ${name}, ${index}`);
    }
  }
});
