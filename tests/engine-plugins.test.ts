// Tests the built plugins in an engine, with a server and an organisation's cloud.
import { cp, readFile, rename, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { expect, it } from "vitest";
import { cloudEntry } from "../apps/server/organisation/cloud/cloud.fixture.ts";
import { makePdf } from "../packages/pdf-attachments/pdf.fixture.ts";
import { startCloud } from "./support/cloud.ts";
import { invoke, startDesktop } from "./support/desktop.ts";
import { click, isReady } from "./support/page.ts";
import { startProgram } from "./support/program.ts";
import { call, temporaryFolder, until } from "./support/server.ts";

/**
 * Takes the last part that has text, so tool parts and empty ones are passed over. When no part
 * has text, the result is undefined and the assertion on it fails.
 */
const wordsOf = ({ parts }: { parts: { text?: string }[] }) => parts.findLast(({ text }) => text)?.text;

async function start(env: Record<string, string> = {}) {
  const program = await startProgram({ env: { TIDEWELL_APPROVAL_MODE: "auto", ...env } });
  const workspace = `/workspace/${program.ids[0]}`;
  // Throws through `expect` on any status but 200 and shows the answer's body as the message, so a
  // failed step names its cause where it happens and not in a later assertion.
  const ask = async (method: string, path: string, body?: unknown) => {
    const answer = await program.call(method, `${workspace}/${path}`, { body });
    expect(answer.status, JSON.stringify(answer.body)).toBe(200);
    return answer.body;
  };
  // One session serves all calls of `say` in a test. That's why a document attached to the first
  // message can still be asked about in the next ones.
  const { id } = await ask("POST", "opencode/session", {});
  const say = async (text: string, ...files: object[]) =>
    wordsOf(
      await ask("POST", `opencode/session/${id}/message`, { parts: [{ type: "text", text }, ...files] }),
    );
  const signIn = (origin: string) =>
    ask("POST", "mcp/tidewell-cloud/reconcile", { config: cloudEntry(origin) });
  return { work: join(program.home, "work"), ask, say, signIn };
}

it("reads an attached PDF to the agent, and shows it the pages that it asks for", async () => {
  const { say } = await start();
  // The middle page has no lines, so page 2 is the one that the answer has to report as having no
  // text, while pages 1 and 3 can be read.
  const pdf = makePdf([{ lines: ["Sales went up"] }, {}, { lines: ["Signed by Ada"] }]);
  const url = `data:application/pdf;base64,${pdf.toString("base64")}`;
  const file = { type: "file", mime: "application/pdf", filename: "report.pdf", url };
  const first = await say("What is in it?", file);
  expect(first).toMatch(/"report.pdf" with 3 pages.*no text on page 2[\s\S]*--- page 1 ---\nSales went up/);
  // The call names no document. With a single PDF in the session, the page number is enough to
  // find it.
  expect(await say('/tool tidewell_pdf_pages {"pages":[3]}')).toContain("Signed by Ada");
  // Page 9 is beyond the three pages and page 2 has no text. The answer has to name the wrong
  // number and still deliver the page that exists, as an image.
  expect(await say('/tool tidewell_pdf_pages {"pages":[2,9],"document":"report.pdf"}')).toMatch(
    /has 3 pages, not 9\.\n\nPage 2 .* Its image follows\.\nIt has no text/,
  );
});

it("makes images and drafts of mails through the server", async () => {
  const cloud = await startCloud();
  const { work, say, signIn } = await start({
    TIDEWELL_OPENAI_IMAGE_API_BASE: `${cloud.origin}/openai`,
    OPENAI_API_KEY: "sk-test-1234567890",
  });
  await say('/tool openai-image-generation_image_generate {"prompt":"a lighthouse"}');
  // A PNG file starts with one byte that isn't a letter, followed by the letters PNG. The range
  // from 1 up to, but not including, 4 reads just these three.
  expect((await readFile(join(work, "artifacts/a-lighthouse.png"))).toString("latin1", 1, 4)).toBe("PNG");

  // The image above needed no sign-in, as it's made with the key from the environment. The draft
  // goes through the cloud's entry, so this must come before it.
  await signIn(cloud.origin);
  await writeFile(join(work, "plan.txt"), "The plan");
  const mail = { name: "gmail.drafts.create", to: "a@b.example", subject: "Plan", attachments: ["plan.txt"] };
  expect(await say(`/tool tidewell-cloud_execute_capability ${JSON.stringify(mail)}`)).toContain("draft_1");
  expect(await say("/system")).toMatch(/Connect is connected[\s\S]*customer-briefing[\s\S]*aut_1/);
});

it("a missing plugin is named in the health report, whose advice helps", async () => {
  const cloud = await startCloud();
  const plugins = await temporaryFolder();
  // The test takes a plugin away, so it works on a copy. Renaming in `dist` would disturb other
  // tests that use the built plugins.
  await cp(resolve("dist/opencode-plugins"), plugins, { recursive: true });
  const { ask, signIn } = await start({ TIDEWELL_EXTENSIONS_PLUGIN_DIR: plugins });
  expect(await signIn(cloud.origin)).toMatchObject({ phase: "ready" });

  const file = join(plugins, "tidewell-capabilities-knowledge.js");
  const health = () => ask("GET", "mcp/tidewell-cloud/health");
  const reload = () => ask("POST", "engine/reload");
  // Moving the file has to be followed by a reload, since the running engine has loaded the plugin
  // already and would go on offering its tool.
  await rename(file, `${file}.away`);
  await reload();
  expect((await health()).firstFailure).toMatchObject({
    code: "extensions_plugin_missing",
    recommendedAction: expect.stringContaining("Reinstall"),
    details: { missing: ["tidewell_docs_search"] },
  });
  await rename(`${file}.away`, file);
  // The file is back, but the engine still runs without it. The advice must therefore change from
  // reinstalling to reloading, which is what the test does next.
  expect((await health()).firstFailure.recommendedAction).toMatch(/^Reload/);
  await reload();
  // On a busy computer, the engine's entry is delivered once more.
  await until("all is well again", async () => (await health()).phase === "ready");
});

it("lets the agent see and drive the desktop app that it belongs to", async () => {
  const desktop = await startDesktop();
  const page = await desktop.page();
  const control = "globalThis.__tidewellControl";
  // The `?.` covers the time before the page has set up its control object: the expression is then
  // false and the wait goes on instead of failing.
  await until(() => page.evaluate(`${control}?.snapshot().phase === "ready"`));
  await page.type("/tool tidewell_query {}");
  await page.press("Enter");
  // The typed command doesn't contain "run.stop", so finding it among the messages shows that the
  // tool's result has arrived in the conversation.
  await until(() =>
    page.evaluate(`JSON.stringify(${control}.query({ id: "messages" })).includes("run.stop")`),
  );
  // The id is kept before the command, because the proof that the agent has operated the app is
  // that the page shows another conversation afterwards.
  const conversation = await page.evaluate(`${control}.context().conversationId`);
  await page.type('/tool tidewell_execute {"operation":"conversation.new"}');
  await page.press("Enter");
  await until(async () => (await page.evaluate(`${control}.context().conversationId`)) !== conversation);
});

it("keeps the agent out of the folder that the person has turned to meanwhile, and from what is said there", async () => {
  const folder = await temporaryFolder();
  // The folder dialog is answered in advance with the second folder, so the click on "Open a
  // folder" further down needs nobody to choose one.
  const desktop = await startDesktop({ answers: [{ kind: "open-dialog", answer: [folder] }] });
  const page = await desktop.page();
  await isReady(page);
  const { baseUrl, ownerToken } = Object(await invoke(page, "tidewellServerInfo"));
  const ask = async (method: string, path: string, body?: object) =>
    (await call(baseUrl + path, method, { as: ownerToken, body })).body;
  // The session is made over the server's own interface and not in the page. It thus stays with
  // the first workspace when the page turns to another folder.
  const [{ id }] = (await ask("GET", "/workspaces")).items;
  const session = await ask("POST", `/workspace/${id}/opencode/session`, {});
  const path = `/workspace/${id}/opencode/session/${session.id}/message`;
  const answer = async (text: string) =>
    wordsOf(await ask("POST", path, { parts: [{ type: "text", text }] }));
  const send = '/tool tidewell_execute {"operation":"prompt.send","args":{"text":"Change this folder"}}';
  const read = '/tool tidewell_query {"id":"messages"}';
  // Both wishes succeed while the page shows the session's own folder. Without this, the refusals
  // at the end could have some other cause.
  for (const wish of [send, read]) expect(await answer(wish)).toContain('"ok":true');
  // The system prompt sends it there.
  const propose = '/tool tidewell_execute {"operation":"automation.propose","args":{"name":"Monday"}}';
  expect(await answer(propose)).toContain("Automations are made on the organisation's own page");

  await click(page, "Velmora Chat");
  await click(page, "Open a folder");
  const shown = () => page.evaluate("__tidewellControl.snapshot().workspace?.path");
  // The click returns before the folder is open. Asking the agent too early would meet the old
  // workspace, where the wishes are still granted.
  await until("the other folder is open", async () => (await shown()) === folder);
  await isReady(page);
  // Session and wishes are the same as before, and just the folder in the page differs. Sending
  // would now act in that folder and reading would reveal its messages, so both are refused.
  for (const wish of [send, read]) expect(await answer(wish)).toContain('"ok":false');
});
