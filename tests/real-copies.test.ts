// Attaches files in folders of others, with the real engine.
import { execFileSync } from "node:child_process";
import { chmod, mkdir, readdir, realpath, stat, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { placeForResult } from "../apps/server/engine/calls/kept-copies.ts";
import { makePdf } from "../packages/pdf-attachments/pdf.fixture.ts";
import { attachCopy } from "./support/attach.ts";
import { startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { call, temporaryFolder } from "./support/server.ts";

test("attached files are for the agent of their workspace alone, whatever a team's rules say, and none is left there", async () => {
  const disk = await temporaryFolder();
  const home = join(disk, "home");
  await mkdir(join(disk, "real"));
  await symlink("real", home);
  const [team, own] = [join(home, "team"), join(home, "own")];
  await mkdir(team);
  await mkdir(own);
  // The team's own rules allow everything on `disk`, where both workspaces lie. A refusal of the
  // other workspace's file further down therefore comes from elsewhere than these rules.
  const permission = { external_directory: { "*": "deny", [`${disk}/*`]: "allow" } };
  const agent = {
    strict: { mode: "primary", prompt: "Be strict.", permission: { "*": "deny", read: "allow" } },
  };
  await writeFile(join(team, "opencode.json"), JSON.stringify({ permission, agent }));
  const git = (...args: string[]) => execFileSync("git", args, { cwd: team, encoding: "utf8" });
  git("init", "-q");
  // With all of the team's files committed, `git status` at the end is empty unless something was
  // added or changed. Name and address come with the command, so the commit doesn't depend on the
  // machine's settings.
  git("add", "-A");
  git("-c", "user.name=a", "-c", "user.email=a@b.example", "commit", "-qm", "First");

  const { env, requests } = await useRealEngine();
  const program = await startProgram({ home, env, args: ["--workspace", team, "--workspace", own] });
  const original = join(home, "a.csv");
  await writeFile(original, "");
  await chmod(original, 0o664);
  const salaries = await attachCopy(program, new File(["Clara;5000"], "Salaries.csv"), { original });
  const plan = await attachCopy(
    program,
    new File([new Uint8Array(makePdf([{ lines: ["Tulips"] }]))], "plan.pdf", { type: "application/pdf" }),
  );
  // Attached in the second workspace, `own`, while all calls below go to the engine of the first,
  // whose agent must not read it.
  const others = await attachCopy(program, new File(["Clara;6000"], "Others.csv"), { workspace: 1 });

  const engine = `${program.url}/workspace/${program.ids[0]}/opencode`;
  const send = async (path: string, body: object) =>
    (await call(`${engine}${path}`, "POST", { as: "client-token", body })).body;
  const { id } = await send("/session", {});
  const say = async (text: string, options: object = {}, ...files: object[]): Promise<string> => {
    const model = { providerID: "scripted", modelID: "demo" };
    const parts = [{ type: "text", text }, ...files];
    const answer = await send(`/session/${id}/message`, { model, parts, ...options });
    return JSON.stringify(answer.parts);
  };
  /** Has the agent call a tool. Returns what the tool answers. */
  const use = async (tool: string, args: object, options?: object): Promise<string> => {
    // The engine adds words of its own for the plan agent, which the last call gets.
    await say(`/tool ${tool} ${JSON.stringify(args)}\n/read nothing`, options);
    // Each message has two calls, the wanted one and `read nothing`, so the wanted one is the last
    // but one of the whole conversation. A refused call has no output, and its error is returned
    // instead.
    const { body } = await call(`${engine}/session/${id}/message`, "GET", { as: "client-token" });
    const calls = body.flatMap(({ parts }: { parts: { type: string }[] }) =>
      parts.filter(({ type }) => type === "tool"),
    );
    const { output, error } = calls.at(-2).state;
    return output ?? error;
  };

  // The agent gets both contents with the message, the PDF's as text. `JSON.stringify` writes line
  // breaks as escapes, so the dot in the pattern can pass over them.
  expect(await say("Look", {}, salaries.part, plan.part)).toMatch(/Clara;5000.*Tulips/);
  for (const options of [{}, { agent: "plan" }, { agent: "explore" }, { agent: "strict" }]) {
    expect(await use("read", { filePath: salaries.path }, options), JSON.stringify(options)).toContain(
      "5000",
    );
    const refused = await use("read", { filePath: others.path }, options);
    expect(refused, JSON.stringify(options)).toContain("a rule which prevents you");
  }
  // The home folder is a link, so each file has two names.
  expect(await use("read", { filePath: await realpath(others.path) })).toContain("a rule which prevents you");
  const folder = dirname(salaries.path);
  expect(await use("grep", { pattern: "Clara", path: folder })).toContain("Clara;5000");
  expect(await use("glob", { pattern: "*.csv", path: folder })).toContain("Salaries.csv");
  // Colleagues can read what the agent copies into the team's folder.
  const command = `umask 022; cp '${salaries.path}' a; cat a; stat -c %a a; rm a`;
  // `cp` gives the new file the copy's mode less the umask: 664 without 022 is 644, whereas a copy
  // kept at 600 would stay closed to colleagues. The file has no line break at its end, so the
  // mode follows 5000 directly.
  expect(await use("bash", { command, description: "Copy" })).toContain("Clara;5000644");
  expect(await use("bash", { command: `cat '${others.path}'`, description: "Read" })).not.toContain("6000");

  await send(`/session/${id}/summarize`, { providerID: "scripted", modelID: "demo" });
  await say("And now?");
  // After the summary the model can't rely on the earlier messages for where the files are, so the
  // next request has to name each path and the place for its result again. The doubled backslash
  // below finds a line break as JSON writes it.
  const told = JSON.stringify(requests.at(-1)?.body);
  const root = await realpath(team);
  for (const { path } of [salaries, plan])
    expect(told).toContain(`\\n${path} (result: ${placeForResult(path, root)})`);

  expect(git("status", "--porcelain")).toBe("");
  // `git status` leaves out ignored files, so the folder itself is searched as well.
  expect(await readdir(team, { recursive: true })).not.toContainEqual(
    expect.stringMatching(/tidewell|csv|pdf/),
  );
  // The mode 700 on the top folder keeps other users out of all copies, however open the modes of
  // the files inside are.
  const all = join(folder, "../../..");
  expect((await stat(all)).mode & 0o777).toBe(0o700);
  // Links would lead the agent out of the folder without a question.
  expect(execFileSync("find", [all, "-type", "l"], { encoding: "utf8" })).toBe("");
});
