// What the app's page can do with this computer: a shell beside the conversation, and files.
import { randomBytes } from "node:crypto";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import type { BrowserPage } from "./support/browser.ts";
import { invoke, startDesktop } from "./support/desktop.ts";
import { ask, click, clickElement, shows } from "./support/page.ts";
import { startProgram } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/**
 * The control object does not exist while a page is still loading, so the optional chaining turns
 * that moment into another try instead of an error.
 */
const isReady = (page: BrowserPage) =>
  until(() => page.evaluate('globalThis.__tidewellControl?.snapshot().phase === "ready"'));

test("a shell runs in the workspace's folder, through a reload, until the window closes", async () => {
  const desktop = await startDesktop({
    env: { SHELL: "/bin/sh", PS1: "$ " },
    // To the question whether to close the window while the agent works.
    answers: [{ kind: "message-box", answer: 0 }],
  });
  const page = await desktop.page();
  // Hides the imported function of the same name within this test, and looks only at the
  // terminal's rows. The text goes into a quoted literal, so it must hold no double quote.
  const shows = (text: string) =>
    until(() => page.evaluate(`document.querySelector(".xterm-rows")?.innerText.includes("${text}")`));
  const enter = async (line: string) => {
    await page.type(line);
    await page.press("Enter");
  };
  await isReady(page);
  // Keeps the agent working until the end, so that closing the window raises the question answered
  // above. It comes before the terminal opens, because typing goes to whatever has the focus.
  await enter("/slow 600000");
  await until(() => page.evaluate("__tidewellControl.snapshot().isWorking"));
  await page.press("Ctrl+`");
  await shows("$");
  // The folder's name proves where the shell runs. The closing cat keeps a program in the
  // foreground across the reload.
  await enter("pwd; echo pid $$; cat");
  await shows("Velmora Chat");
  // Keys for the shell must not reach the page.
  await page.press("Escape");
  await page.reload();
  await isReady(page);
  // Nothing has been typed since the reload, so this text comes from the shell that was already
  // running.
  await shows("Velmora Chat");
  await page.press("Ctrl+C");
  // Wait for the prompt: a program that is just ending could still read the next input.
  await until(() =>
    page.evaluate(`/\\^C\\s*\\$\\s*$/.test(document.querySelector(".xterm-rows").innerText)`),
  );
  // The shell drops the two quotes and writes "still" with its own process number. A background
  // sleep and a foreground cat are left running for the window's close.
  await enter("echo st''ill $$ > shell.txt; sleep 1000 & cat");
  // A missing file gives undefined and one not yet filled gives an empty text. Both count as not
  // yet, and the wait goes on.
  const written = await until(() =>
    readFile(join(desktop.home, "Velmora Chat/shell.txt"), "utf8").catch(() => undefined),
  );
  expect(written).toMatch(/^still \d+\n$/);
  // The new page learns of the turn only when it has asked the engine.
  await until(() => page.evaluate("__tidewellControl.snapshot().isWorking"));
  // The same keys close the terminal again, and the focus must return to the message field.
  await page.press("Ctrl+`");
  expect(await until(() => page.evaluate("document.activeElement.placeholder"))).toBe("Write a message");
  // Not awaited, since the page that would answer is going away. The exit code is what counts.
  void desktop.command("Page.close");
  expect(await desktop.exit).toBe(0);
  // Signal 0 sends nothing and only asks whether the process exists. From "still 4312\n" the split
  // gives "4312\n", which Number reads as 4312. ESRCH means that the shell is gone.
  expect(() => process.kill(Number(written.split(" ")[1]), 0)).toThrow("ESRCH");
});

test("a screen reader finds what the shell writes, and all that is typed arrives there once", async () => {
  const desktop = await startDesktop({ env: { SHELL: "/bin/sh", PS1: "$ " } });
  const page = await desktop.page();
  await isReady(page);
  await page.press("Ctrl+`");
  // Compares whole names, trimmed, so a longer line that merely contains the text does not count.
  const isRead = (text: string) =>
    until(`"${text}" can be read`, async () => {
      const { nodes } = await page.command("Accessibility.getFullAXTree", {});
      return Array.from(nodes, ({ name }) => name?.value.trim()).includes(text);
    });
  await isRead("$");
  // The typed line holds "rea''dy", so a node named "ready" can only be the shell's output. After
  // that cat takes the input as it comes.
  await page.type("echo rea''dy; cat > typed.txt");
  await page.press("Enter");
  await isRead("ready");
  const press = async (key: string, windowsVirtualKeyCode: number, more = {}) => {
    for (const type of ["keyDown", "keyUp"])
      await page.command("Input.dispatchKeyEvent", { type, key, windowsVirtualKeyCode, ...more });
  };
  await press("a", 65, { text: "a" });
  await press("ArrowLeft", 37);
  // An input method takes the keys, and gives its own text.
  await press("Process", 229);
  // The composition shows provisional text that the next line then commits. Were both sent on, the
  // file would hold the word twice.
  await page.command("Input.imeSetComposition", { text: "日本", selectionStart: 2, selectionEnd: 2 });
  await page.type("日本");
  // Waits for the composed text to be echoed before the next key, so that the order in the file is
  // certain.
  await until(() => page.evaluate(`document.querySelector(".xterm-rows").innerText.includes("日本")`));
  // Modifier 8 is Shift, so this is Shift+Tab, which a terminal sends as escape, "[Z".
  await press("Tab", 9, { modifiers: 8 });
  await press("b", 66, { text: "b" });
  await page.type("🌷");
  await page.press("Enter");
  const typed = () => readFile(join(desktop.home, "Velmora Chat/typed.txt"), "utf8").catch(() => "");
  // In order: a, the left arrow as escape and "[D", the composed word once, Shift+Tab, b, the
  // tulip, and Enter as a line end. The terminal hands cat the line only at Enter, so until then
  // the file is empty and the wait goes on.
  expect(await until("the line has arrived", typed)).toBe("a\x1b[D日本\x1b[Zb🌷\n");
});

test("a file that the agent names opens from its answer", async () => {
  const desktop = await startDesktop();
  const page = await desktop.page();
  await isReady(page);
  const plan = join(desktop.home, "Velmora Chat/plan.md");
  const gone = join(desktop.home, "Velmora Chat/gone.md");
  // Both files must be there before the answer comes, because a name is marked only if its file
  // exists then.
  for (const file of [plan, gone]) await writeFile(file, "");
  await page.type("See `Node.js`, `plan.md:3` and `gone.md`");
  await page.press("Enter");
  // Tries until the name is marked in an answer, and clicks it in the same step. The menu entry is
  // then looked up once, so it must already be there.
  const choose = async (file: string, entry: string) => {
    await until(() =>
      page.evaluate(`(() => {
        const name = document.querySelector('.answer [data-file="${file}"]');
        name?.click();
        return name !== null;
      })()`),
    );
    await page.evaluate(
      `[...document.querySelectorAll(".file-menu button")].find((one) => one.innerText === "${entry}").click()`,
    );
  };
  // The file is found as "plan.md", though the answer shows "plan.md:3": the line number is not
  // part of the path.
  await choose("plan.md", "Open");
  expect(await until(async () => (await desktop.shown())[0])).toMatchObject({ kind: "open", target: plan });
  const marked = () =>
    page.evaluate(
      `[...document.querySelectorAll(".answer [data-file]")].map((one) => one.innerText).join(" ")`,
    );
  await until("both files are marked", async () => (await marked()) === "plan.md:3 gone.md");
  // This answer arrives before the file exists. The file is then made, and only the later answer
  // is required to mark the name.
  await ask(page, "This becomes `new.md`");
  await shows(page, "You wrote: This becomes");
  await writeFile(join(desktop.home, "Velmora Chat/new.md"), "");
  await ask(page, "This is `new.md`");
  await until("it is marked where it was there", () =>
    page.evaluate(`[...document.querySelectorAll(".answer")]
      .some((one) => one.innerText.includes("This is new.md") && one.querySelector("[data-file]"))`),
  );
  // The name stays marked after its file is gone, so the failure shows only on opening, as a
  // notice.
  await rm(gone);
  await choose("gone.md", "Open");
  await until(() =>
    page.evaluate("document.querySelector('.notice-error')?.innerText.includes('not found')"),
  );
});

test("in a workspace on another computer nobody meets the files and the shell of this one", async () => {
  const desktop = await startDesktop();
  const other = await startProgram();
  const page = await desktop.page();
  await isReady(page);
  const shells = `document.querySelectorAll(".terminal-toggle").length`;
  // The starting point: the button exists in a local workspace, so its absence further down is due
  // to the remote one.
  expect(await page.evaluate(shells)).toBe(1);
  const remote = { baseUrl: `${other.url}/workspace/${other.ids[0]}`, tidewellToken: "client-token" };
  await page.evaluate(`__TIDEWELL_DESKTOP__.invokeDesktop("tidewellServerInfo")
    .then(({ baseUrl, ownerToken, hostToken }) => fetch(baseUrl + "/workspaces/remote", {
      method: "POST",
      headers: { Authorization: "Bearer " + ownerToken, "X-TideWell-Host-Token": hostToken },
      body: JSON.stringify(${JSON.stringify(remote)}),
    }))
    .then((answer) => answer.json())
    .then(({ activeId }) => { globalThis.added = activeId; })`);
  // Read before the reload, which clears the page's globals.
  const id = await until("the workspace is added", () => page.evaluate("globalThis.added"));
  await page.reload();
  await isReady(page);
  // A page that has been open for a second comes back with the workspace that it showed.
  await page.evaluate(`void __tidewellControl.execute("workspace.select", { id: "${id}" })`);
  await until("the workspace is open", () =>
    page.evaluate("globalThis.__tidewellControl?.snapshot().workspace?.isRemote === true"),
  );
  await isReady(page);
  expect(await page.evaluate(shells)).toBe(0);
  await ask(page, "Read [the notes](notes.md)");
  // The name is still offered as a file here. Opening it gives an explanation instead of a file of
  // this computer.
  await clickElement(page, "the file", `document.querySelector(".answer [data-file]")`);
  await click(page, "Open");
  await shows(page, "This file is on another computer.");
  // Builds the paste in the page, with a file on its clipboard. The outer braces keep the
  // constants out of the page's global scope.
  await page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(["Tulips"], "plan.txt"));
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.querySelector(".composer textarea").dispatchEvent(event);
  }`);
  await shows(page, "From here only its conversations can be used.");
});

test("a file of another server's workspace arrives whole, once, and from nowhere else", async () => {
  const desktop = await startDesktop();
  const other = await startProgram();
  // With random bytes a lost, repeated or re-encoded piece would show up in the comparison.
  const bytes = randomBytes(3_000_000);
  await writeFile(join(other.home, "work/film.bin"), bytes);
  const page = await desktop.page();
  await isReady(page);
  // Makes the other server known to the desktop. Downloads are accepted from its address as it was
  // given here.
  await invoke(page, "workspaceCreateRemote", JSON.stringify({ baseUrl: other.url }));
  const destinationPath = join(desktop.home, "Velmora Chat/film.bin");
  const film = {
    url: `${other.url}/workspace/${other.ids[0]}/files/raw?path=film.bin`,
    destinationPath,
    headers: { Authorization: "Bearer client-token" },
    transferId: "film",
  };
  expect(await invoke(page, "__downloadBinary", JSON.stringify(film))).toEqual({
    path: destinationPath,
    bytes: 3_000_000,
  });
  expect(bytes.equals(await readFile(destinationPath))).toBe(true);
  expect(await invoke(page, "__downloadBinary", JSON.stringify(film))).toContain("already exists");
  // The same server under another name is refused. The target file still exists, yet the complaint
  // is about the address, so that is checked first.
  const elsewhere = { ...film, url: film.url.replace("127.0.0.1", "localhost") };
  expect(await invoke(page, "__downloadBinary", JSON.stringify(elsewhere))).toContain("remote workspace");
  // Passed as source text, so the array of one byte over 200 million is made in the page and not
  // here.
  const tooLarge = `{ url: "${other.url}", size: 200000001, bytes: new Uint8Array(200000001) }`;
  expect(await invoke(page, "__uploadMultipart", tooLarge)).toContain("limit");
});

test("a workspace is exported as one file, and imported into another folder", async () => {
  const home = await temporaryFolder();
  // The archive is named without an ending. The export adds ".zip", which is why the open dialog
  // answers with the longer name.
  const [archive, target] = [join(home, "office"), join(home, "twin")];
  const desktop = await startDesktop({
    answers: [
      { kind: "save-dialog", answer: archive },
      { kind: "open-dialog", answer: [`${archive}.zip`] },
      { kind: "open-dialog", answer: [target] },
      // To the questions whether to trust what this test has written, and what the file brings.
      { kind: "message-box", answer: 0 },
      { kind: "message-box", answer: 0 },
    ],
  });
  const page = await desktop.page();
  await isReady(page);
  // Only the skill may travel. The tool contains a password, so the export counts one file and
  // names the tool separately.
  const files = {
    "skills/tides/SKILL.md": "---\nname: tides\ndescription: Tides\n---\nLook.",
    "tools/ask.ts": 'const password = "Tulips";',
  };
  for (const [name, text] of Object.entries(files)) {
    const path = join(desktop.home, "Velmora Chat/.opencode", name);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, text);
  }
  await click(page, "Settings");
  await click(page, "Export and import");
  await click(page, "Export this workspace");
  await shows(page, `1 file is in ${archive}.zip.`);
  await shows(page, ".opencode/tools/ask.ts");
  await mkdir(target);
  await click(page, "Import");
  // The import switches to the new workspace by itself. JSON.stringify quotes the path for use in
  // the page's source.
  await until("the other folder is open", () =>
    page.evaluate(`__tidewellControl.snapshot().workspace?.path === ${JSON.stringify(target)}`),
  );
  await isReady(page);
  expect(await readFile(join(target, ".opencode/skills/tides/SKILL.md"), "utf8")).toContain("Look.");
});
