/*
 * Tests what happens to workspaces when a drive that they lie on, or that their links lead to,
 * stops answering or is unplugged. The tests plug in a drive, use the folder while it works, and
 * then take the drive away. They check that requests about the folder end with a clear answer, and
 * that other folders, the agent and the window go on. isAtRest comes before some of the hangs, so
 * that the engine's own calls are over by then, and goOn lets a hanging drive answer again.
 */
import { mkdir, readdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { describe, expect, test } from "vitest";
import { useTool } from "./support/agent.ts";
import { invoke, startDesktop } from "./support/desktop.ts";
import { HAS_DRIVES, plugIn } from "./support/drive.ts";
import { click, isReady, shows } from "./support/page.ts";
import { type RunningProgram, readRecords, startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { call, temporaryFolder, until } from "./support/server.ts";

/**
 * Compared with toMatchObject, so an answer may have further fields, such as a message.
 */
const INACCESSIBLE = { status: 409, body: { code: "workspace_inaccessible" } };

describe.runIf(HAS_DRIVES)("a workspace on a drive", () => {
  test("that hangs is inaccessible until the drive is back, and harms no other", async () => {
    const home = await temporaryFolder();
    // The system knows the top of a drive without asking the drive.
    const folders = ["a", "drive/work", "b"].map((name) => join(home, name));
    const drive = await plugIn(join(home, "drive"), "work/");
    const args = folders.flatMap((path) => ["--workspace", path]);
    // Both starts share the home and the arguments, so the second one meets the same workspaces
    // under the same ids.
    const start = () => startProgram({ home, args, env: { TIDEWELL_FOLDER_ANSWER_MS: "8000" } });
    const program = await start();
    const { ids, call } = program;
    // The ids follow the order of the arguments: the first belongs to "a", the second to the
    // folder on the drive.
    const [other = "", id = ""] = ids;
    const reads = (of: string) =>
      Promise.all(["commands", "opencode/session"].map((path) => call("GET", `/workspace/${of}/${path}`)));
    const served = [{ status: 200 }, { status: 200 }];
    expect([...(await reads(id)), ...(await reads(other))]).toMatchObject([...served, ...served]);

    await isAtRest(program);
    await drive.hang();
    // Deliberately not awaited. The requests up to the check of this promise run while these two
    // still wait for the drive, which shows that the waiting blocks neither another workspace nor
    // changes to the list.
    const refused = reads(id);
    const host = { as: "host" } as const;
    expect(await reads(other)).toMatchObject(served);
    const renamed = { ...host, body: { displayName: "Other" } };
    expect(await call("PATCH", `/workspaces/${other}/display-name`, renamed)).toMatchObject({ status: 200 });
    const added = { ...host, body: { folderPath: join(home, "new") } };
    expect(await call("POST", "/workspaces/local", added)).toMatchObject({ status: 201 });
    expect(await call("DELETE", `/workspaces/${other}`, host)).toMatchObject({ status: 200 });
    expect(await refused).toMatchObject([INACCESSIBLE, INACCESSIBLE]);

    drive.goOn();
    // The same server must serve the folder again by itself, without a restart or a new request to
    // open it.
    await until(async () => (await reads(id)).every(({ status }) => status === 200));

    await isAtRest(program);
    await drive.hang();
    expect(await reads(id)).toMatchObject([INACCESSIBLE, INACCESSIBLE]);
    program.kill("SIGTERM");
    // Stopping must not wait for the drive either, so the exit code is checked while it still
    // hangs.
    expect(await program.exit).toBe(0);
    const again = await start();
    // This workspace was deleted above. The arguments of the new start name its folder again, so
    // it is back under the same id.
    expect(await again.call("GET", `/workspace/${other}/commands`)).toMatchObject({ status: 200 });
    expect(await again.call("GET", `/workspace/${id}/commands`)).toMatchObject(INACCESSIBLE);
    again.kill("SIGTERM");
    expect(await again.exit).toBe(0);
  });

  test("to which only links among a folder's files for the agent lead holds up nobody when it hangs", async () => {
    const home = await temporaryFolder();
    const drive = await plugIn(join(home, "drive"), "office/", "seller.md");
    const own = join(home, "work/.opencode");
    for (const folder of ["agent", "modes", "mode", "commands", "skills"])
      await mkdir(join(own, folder), { recursive: true });
    // Here "agents" itself is the link, so it is missing from the folders made above. The next
    // link lies one level deeper, within a real folder.
    await symlink(join(home, "drive/office"), join(own, "agents"));
    await symlink(join(home, "drive/office"), join(own, "agent/office"));
    // Many links make waiting for them one after another show, as each could use up the time limit
    // of its own.
    for (let n = 0; n < 20; n += 1) await symlink(join(home, "drive/office"), join(own, `skills/office${n}`));
    for (const folder of ["modes", "commands"])
      await symlink(join(home, "drive/seller.md"), join(own, folder, "seller.md"));
    // The settings of a repository stay there.
    await mkdir(join(home, "work/.git"));
    // A third way to the drive, besides linked folders and linked files: a setting that takes its
    // text from a file there.
    const agent = { seller: { prompt: `{file:${home}/drive/office/seller.txt}` } };
    await writeFile(join(home, "work/opencode.json"), JSON.stringify({ agent }));
    // The only one of these files that doesn't lie on the drive. Its rule must still be found when
    // all the others can't be read.
    await writeFile(join(own, "mode/reader.md"), "---\npermission:\n  edit: deny\n---\n");
    const program = await startProgram({
      home,
      args: ["work", "other"].flatMap((folder) => ["--workspace", join(home, folder)]),
      env: { TIDEWELL_GLOBAL_ENGINE_CONFIG: "1", TIDEWELL_FOLDER_ANSWER_MS: "2000" },
    });
    const [id, other] = program.ids;
    // The engine has loaded the folder, and goes on there.
    expect(await program.call("GET", `/workspace/${id}/opencode/agent`)).toMatchObject({ status: 200 });
    await isAtRest(program);
    await drive.hang();
    const pages = ["permissions/rules", "permissions/mode", "commands", "skills", "opencode/agent"];
    // The server has far fewer threads for files.
    const requests = Array.from({ length: 20 }, () => pages).flat();
    // 100 requests at once, 20 for each of the five pages. They stay pending while the other
    // workspace is asked.
    const answers = Promise.all(requests.map((page) => program.call("GET", `/workspace/${id}/${page}`)));
    const isServed = async () => (await program.call("GET", `/workspace/${other}/commands`)).status === 200;
    expect(await isServed()).toBe(true);
    // The first request is for permissions/rules, as that page leads the list.
    const [rules, ...others] = await answers;
    // The array must match in length too, so the reader's rule has to be the only one.
    expect(rules?.body.items).toMatchObject([{ agent: "reader", permission: "edit" }]);
    expect(new Set(others.map(({ status }) => status))).toEqual(new Set([200]));
    // Asked once more after all the answers, as reads that still hang could have used up the
    // threads by then.
    expect(await isServed()).toBe(true);
    drive.goOn();
  });

  test("behind a folder's link keeps the app in that folder, which opens with the drive", async () => {
    const place = await temporaryFolder();
    const drive = await plugIn(join(place, "drive"), "office/");
    await mkdir(join(place, "work/.claude/skills"), { recursive: true });
    await symlink(join(place, "drive/office"), join(place, "work/.claude/skills/office"));
    const answers = [{ kind: "open-dialog", answer: [join(place, "work")] }];
    const env = { TIDEWELL_FOLDER_ANSWER_MS: "8000" };
    const first = await startDesktop({ answers, env });
    const page = await first.page();
    await isReady(page);
    await click(page, "Velmora Chat");
    await click(page, "Open a folder");
    await shows(page, "What shall we do in work?");
    await isReady(page);
    // The first app has to be gone before the drive hangs, so that the second one meets the
    // hanging drive from its very start.
    first.kill("SIGTERM");
    await first.exit;
    await drive.hang();
    // Gets the same home but no answer for a dialog, so the app must return to the folder by
    // itself.
    const again = await (await startDesktop({ home: first.home, env })).page();
    await shows(again, "What shall we do in work?");
    await shows(again, "skills/office leads to a drive that doesn't answer.");
    drive.goOn();
    // The page becomes ready only now that the drive answers, without a click or a reload.
    await isReady(again);
  });

  test("that hangs while the window shows it keeps nobody from opening another folder", async () => {
    const place = await temporaryFolder();
    const drive = await plugIn(join(place, "drive"), "work/");
    const answers = [{ kind: "open-dialog", answer: [join(place, "drive/work")] }];
    const desktop = await startDesktop({ answers });
    const page = await desktop.page();
    await isReady(page);
    await click(page, "Velmora Chat");
    await click(page, "Open a folder");
    await shows(page, "What shall we do in work?");
    await isReady(page);
    // The server is asked directly from here on, not through the window, which shows the folder on
    // the hanging drive. That needs its address and both tokens.
    const { baseUrl, ownerToken, hostToken } = Object(await invoke(page, "tidewellServerInfo"));
    // The desktop has no engineCalls of its own, so one is made from the log in its home.
    await isAtRest({ engineCalls: () => readRecords(join(desktop.home, "engine/calls.jsonl")) });
    await drive.hang();
    const ask = (method: string, path: string, body?: object) =>
      call(`${baseUrl}${path}`, method, {
        as: ownerToken,
        headers: { "X-TideWell-Host-Token": hostToken },
        body,
      });
    // Adding a folder also makes it the active workspace, so the answer's activeId is the id of
    // the new one.
    const { activeId } = (await ask("POST", "/workspaces/local", { folderPath: join(place, "new") })).body;
    expect(await ask("GET", `/workspace/${activeId}/opencode/session`)).toMatchObject({ status: 200 });
    drive.goOn();
  });

  test("that hangs within a workspace holds up neither the agent nor other workspaces", async () => {
    const [{ env }, home] = await Promise.all([useRealEngine(), temporaryFolder()]);
    // In a glob pattern "[1]" stands for the single character 1. The name fails any tool that uses
    // the path as a pattern without escaping it.
    const place = join(home, "work/office [1]");
    const drive = await plugIn(place, "letter.txt");
    await mkdir(join(home, "other"));
    for (const folder of ["work", "other"])
      await writeFile(join(home, folder, "note.txt"), "This is a note.");
    // The second workspace reaches the same drive through a link, the first one has it as a folder
    // within.
    await symlink(place, join(home, "other/office"));
    const program = await startProgram({
      home,
      args: ["work", "other"].flatMap((folder) => ["--workspace", join(home, folder)]),
      env: { ...env, TIDEWELL_FOLDER_ANSWER_MS: "8000" },
    });
    // The same program with the first id dropped, which makes useTool work in the folder "other".
    const elsewhere = { ...program, ids: program.ids.slice(1) };
    const search = () => useTool(program, "grep", { pattern: "This is" });
    // Shows that the search does find the letter while the drive answers. Otherwise its absence
    // below would prove nothing.
    expect(await search()).toContain("letter.txt");
    expect(await useTool(elsewhere, "read", { filePath: "note.txt" })).toContain("a note");

    await drive.hang();
    const left = `(Left out, as the drive doesn't answer: ${place})`;
    // Only note.txt is left of the two files with this text, as the letter lies on the drive.
    expect(await search()).toMatch(/^Found 1 matches\n/);
    expect(await search()).toContain(left);
    expect(await useTool(program, "glob", { pattern: "**/*.txt" })).toContain(left);
    // Here the tools are pointed at the drive itself, by a file, a folder and an absolute pattern.
    // There is nothing else to search, so the agent is told to go on without it.
    for (const [tool, input] of [
      ["read", { filePath: "office/letter.txt" }],
      ["grep", { pattern: "This", path: "office" }],
      ["glob", { pattern: join(home, "other/office/*.txt") }],
    ] as const)
      expect(await useTool(elsewhere, tool, input)).toContain("doesn't answer. Go on without it");
    for (const one of [program, elsewhere])
      expect(await useTool(one, "read", { filePath: "note.txt" })).toContain("a note");

    drive.goOn();
    await until(async () => (await search()).includes("letter.txt:"));
  });

  test("that was unplugged is not served from the folder that is left, unless it is opened anew", async () => {
    const home = await temporaryFolder();
    const folder = join(home, "drive");
    const config = ({ ids, call }: RunningProgram) => call("GET", `/workspace/${ids[0]}/config`);
    // Asks the agent to write a file. Only the answer to the message is returned, so a refusal is
    // checked on the very request that would write.
    const prompt = async ({ ids, call }: RunningProgram) => {
      const sessions = `/workspace/${ids[0]}/opencode/session`;
      const { body } = await call("POST", sessions, { body: {} });
      const parts = [{ type: "text", text: "/write notes.md Hello" }];
      return call("POST", `${sessions}/${body.id}/message`, { body: { parts } });
    };
    const first = await plugIn(folder);
    const args = ["--workspace", folder];
    const program = await startProgram({ home, args });
    expect(await config(program)).toMatchObject({ status: 200 });
    await first.unplug();
    // An ordinary empty folder is left where the drive was. It can be read, so the server has to
    // notice that it is not the folder it opened.
    expect(await config(program)).toMatchObject(INACCESSIBLE);
    expect(await prompt(program)).toMatchObject(INACCESSIBLE);
    program.kill("SIGTERM");
    await program.exit;

    const again = await startProgram({ home, args });
    // A new process must know this too, although it has never seen the drive itself.
    expect(await config(again)).toMatchObject(INACCESSIBLE);
    const second = await plugIn(folder);
    // Plugging a drive in at the same place is enough, and the running server takes the workspace
    // up again.
    await until(async () => (await config(again)).status === 200);
    await second.unplug();
    expect(await config(again)).toMatchObject(INACCESSIBLE);
    // The refused prompt would have written notes.md here. An empty folder proves that nothing got
    // into the place of the drive.
    expect(await readdir(folder)).toEqual([]);

    // Removing and adding the workspace is the user's decision to use the folder as it is now, so
    // both reading and writing work afterwards.
    await again.call("DELETE", `/workspaces/${again.ids[0]}`, { as: "host" });
    await again.call("POST", "/workspaces/local", { as: "host", body: { folderPath: folder } });
    expect(await config(again)).toMatchObject({ status: 200 });
    expect(await prompt(again)).toMatchObject({ status: 200 });
  });
});

/** Waits for the engine's last calls. One about the folder would make the whole development engine hang with it. */
async function isAtRest({ engineCalls }: Pick<RunningProgram, "engineCalls">): Promise<void> {
  // No count equals -1, so even an engine without any call is counted twice. With counts of 0 and
  // 0, the first pass compares 0 with -1 and goes on, the second compares 0 with 0 and ends.
  let seen = -1;
  await until(async () => {
    const before = seen;
    seen = (await engineCalls()).length;
    // Comes after the count, so two compared counts are at least this far apart.
    await sleep(300);
    return seen === before;
  });
}
