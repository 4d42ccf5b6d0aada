// Tests our plugins and plugins of other authors in the real engine.
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { dirname, join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { PNG } from "pngjs";
import { expect, onTestFinished, test } from "vitest";
import { describeStep } from "../apps/page/src/view/step-words.ts";
import { placeForResult } from "../apps/server/engine/calls/kept-copies.ts";
import { cloudEntry } from "../apps/server/organisation/cloud/cloud.fixture.ts";
import { TIDEWELL_CLOUD_EXPECTED_TOOLS } from "../apps/server/organisation/cloud/contracts.ts";
import { makePdf } from "../packages/pdf-attachments/pdf.fixture.ts";
import { attachCopy } from "./support/attach.ts";
import { startCloud } from "./support/cloud.ts";
import { invoke, startDesktop } from "./support/desktop.ts";
import { ask, click, isReady, shows } from "./support/page.ts";
import { startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { call, until } from "./support/server.ts";

const GATEWAY = "ipr_01hzx3v9k2m4n6p8q0r2s4t6v9";

/** One workspace of a server, as its owner uses it. */
function workspaceAt(url: string, token: string) {
  // Every call through this helper has to succeed: any other status than 200 fails the test, and
  // the body is shown as the reason. A call that is meant to be refused can't go through it.
  const send = async (method: string, path: string, body?: unknown) => {
    const answer = await call(`${url}/${path}`, method, { as: token, body });
    expect(answer.status, JSON.stringify(answer.body)).toBe(200);
    return answer.body;
  };
  // Each call makes a new conversation, and the model is fixed for all that its `say` sends.
  // Whoever needs another model makes another conversation. The path is relative to the workspace,
  // so it can be given to `send` as it is.
  const converse = async (model = { providerID: "scripted", modelID: "demo" }) => {
    const path = `opencode/session/${(await send("POST", "opencode/session", {})).id}`;
    /** Sends a message. Returns the last text of the answer, or the error's message. */
    const say = async (text: string, ...files: object[]): Promise<string> => {
      const body = { model, parts: [{ type: "text", text }, ...files] };
      const { info, parts } = await send("POST", `${path}/message`, body);
      // A turn that failed still comes with status 200 and carries its error in `info`, so this is
      // looked at first. Parts with no text or an empty one are passed over.
      return info.error?.data.message ?? parts.findLast((part: { text?: string }) => part.text).text;
    };
    return { path, say };
  };
  return { send, converse };
}

test("the agent gets every kind of file, our tools and the organisation's", async () => {
  const cloud = await startCloud();
  // `requests` grows while the test runs. `requests.at(-1)` therefore has to be read before
  // anything else asks the model.
  const { env, requests } = await useRealEngine({ providers: [GATEWAY], hasCatalogue: false });
  const config = JSON.parse(env.OPENCODE_CONFIG_CONTENT ?? "");
  const options = { baseURL: `${cloud.origin}/api/v1/providers/${GATEWAY}`, apiKey: "tw_gw_dev" };
  // The program gets its configuration through the environment when it starts, so the provider has
  // to be in it by then. The last lines of the test use it.
  config.provider[GATEWAY] = { npm: "@ai-sdk/openai-compatible", options, models: { echo: {} } };
  const program = await startProgram({
    env: {
      ...env,
      OPENCODE_CONFIG_CONTENT: JSON.stringify(config),
      TIDEWELL_APPROVAL_MODE: "auto",
      TIDEWELL_OPENAI_IMAGE_API_BASE: `${cloud.origin}/openai`,
      OPENAI_API_KEY: "sk-test-1234567890",
    },
  });
  const { send, converse } = workspaceAt(`${program.url}/workspace/${program.ids[0]}`, "client-token");
  const work = join(program.home, "work");
  // Writes straight to the disk, past the server, and returns a message part that points to the
  // file. The type matters only where this part is sent; elsewhere just the file is needed.
  const put = async (name: string, content: string | Buffer, mime = "") => {
    const path = join(work, name);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, content);
    return { type: "file", mime, filename: name, url: pathToFileURL(path).href };
  };

  const first = await converse();
  const word = { type: "file", mime: "application/msword", filename: "a.doc", url: "data:;base64,UEsAAA==" };
  // Unlike `put`, this gives the file to the app, which keeps a copy. `path` is where that copy
  // lies, and the checks of deletion below rely on it.
  const attach = (text: string, name: string, type: string) =>
    attachCopy(program, new File([text], name, { type }));
  const data = await attach('{"sum":42}', "my data.json", "application/json");
  const logo = await attach("<svg/>", "logo.svg", "image/svg+xml");
  const heard = await first.say("Three files", data.part, logo.part, word);
  // `[\s\S]*` also matches line breaks. The name, the JSON and the drawing have to come in the
  // order in which they were attached.
  expect(heard).toMatch(/my data\.json[\s\S]*\{"sum":42\}[\s\S]*<svg\/>/);
  // This file was sent as data and had no path, so only the answer tells where it has been put.
  // The bytes read there must be those of the data URL.
  const [, document = ""] = /lies at (\S+a\.doc)\./.exec(heard) ?? [];
  expect(await readFile(document, "latin1")).toBe("PK\0\0");
  await until("it has its title", async () => (await send("GET", first.path)).title === "Three files");
  // Exactly one request may contain the guidance, and it has to be one that offers tools. As the
  // title has been awaited, a request made for it would be in the list by now and would count.
  const guided = requests.filter(({ body }) => JSON.stringify(body).includes("What the app can do"));
  expect(guided.map(({ body }) => "tools" in body)).toEqual([true]);

  const dot = `data:image/png;base64,${PNG.sync.write(new PNG({ width: 1, height: 1 })).toString("base64")}`;
  // One picture more than the limit. `say` would return the model's refusal if all 101 were passed
  // on, so the expected text shows that the request was made to fit.
  const dots = Array.from({ length: 101 }, () => ({ type: "file", mime: "image/png", url: dot }));
  // The model refuses more than 100 images, as providers do.
  expect(await (await converse()).say("Many pictures", ...dots)).toContain("You wrote: Many pictures");

  const second = await converse();
  // Lists the folder three levels above the copy: for a/b/c/logo.svg it gives the entries of a.
  const kept = () => readdir(resolve(dirname(logo.path), "../.."));
  // Taken after the second conversation was made but before it has a file. The message below adds
  // one entry, though it reads a copy of the first conversation as well, and the deletion must
  // bring back exactly this list.
  const before = await kept();
  await second.say(`/read ${logo.path}`, await put("dot.pdf", makePdf([{}]), "application/pdf"));
  expect(await kept()).toHaveLength(before.length + 1);
  await send("DELETE", second.path);
  expect(await kept()).toEqual(before);
  // Asks the server's own function for the place, so the test follows if the naming of these
  // places changes.
  const result = placeForResult(data.path, work) ?? "";
  const edit = async (oldString: string, newString: string) =>
    first.say(`/tool edit ${JSON.stringify({ filePath: data.path, oldString, newString })}`);
  expect(await edit("42", "43")).toContain(`Copy it to ${result}`);
  // This file is what changes the answer: the first edit is told where to copy the result, the
  // second that a result lies there already.
  await writeFile(result, "What the person has corrected");
  expect(await edit("43", "44")).toContain(`The result lies at ${result} already`);
  // The fork has to exist before the first conversation is deleted. From then on two conversations
  // refer to the files, and deleting one of them must leave all three in place.
  const fork = await send("POST", `${first.path}/fork`, {});
  await send("DELETE", first.path);
  const areThere = () => [data.path, logo.path, document].map((path) => existsSync(path));
  expect(areThere()).toEqual([true, true, true]);
  // What the agent has changed is the person's work, and the question before the deletion names it.
  const { folders } = await send("GET", `attached-files/changed?conversation=${fork.id}`);
  expect(folders).toEqual([dirname(data.path)]);
  await send("DELETE", `opencode/session/${fork.id}`);
  // In the order of `areThere`: the JSON file, which the agent has edited, outlives the last
  // conversation, while the untouched drawing and document go with it.
  expect(areThere()).toEqual([true, false, false]);

  const { path, say } = await converse();
  // Five pages, of which only the first and the last have text. Pages 2, 3 and 4 give the three
  // images counted below and the "pages 2-4" of the summary.
  const report = makePdf([{ lines: ["Sales went up"] }, {}, {}, {}, { lines: ["Signed"] }]);
  await put("report.pdf", report);
  const cover = makePdf([{ lines: ["Cover"] }]);
  // The two PDFs reach the conversation in different ways: the cover is attached to a message, the
  // report is only read by its path.
  await say("Keep this", await put("cover.pdf", cover, "application/pdf"));
  expect(await say(`/read ${work}/report.pdf`)).toContain("--- page 1 ---\nSales went up");
  const stored = async () => JSON.stringify(await send("GET", `${path}/message`));
  expect(await stored()).not.toContain("base64");
  // Store the whole file, as earlier versions did.
  const [{ parts }] = await send("GET", `${path}/message`);
  const part = parts.find(({ type }: { type: string }) => type === "file");
  const whole = { mime: "application/pdf", url: `data:application/pdf;base64,${cover.toString("base64")}` };
  await send("PATCH", `${path}/message/${part.messageID}/part/${part.id}`, { ...part, ...whole });
  // Makes sure that the PDF really is in the stored message again. Otherwise the wait below would
  // end at once and prove nothing.
  expect(await stored()).toContain("base64");
  expect(await say("What did I give you?")).toContain("What did I give you?");
  // The file may be taken out only after the answer has been given, so this is awaited and not
  // checked once.
  await until("the file is out of the message", async () => !(await stored()).includes("base64"));
  expect(await say('/tool tidewell_pdf_pages {"pages":[5]}')).toContain("Its image follows.\nSigned");
  // The images are those of the first pages without a text, and of the requested page.
  expect(JSON.stringify(requests.at(-1)).match(/data:image\/png/g)).toHaveLength(3 + 1);
  await send("POST", `${path}/summarize`, { providerID: "scripted", modelID: "demo" });
  // The request for the summary offers no tools, whether the list is missing or empty. The last
  // such request is taken because earlier ones may look the same.
  const summedUp = JSON.stringify(requests.findLast(({ body }) => !body.tools?.length));
  expect(summedUp).toContain("There is no text on pages 2-4: tidewell_pdf_pages gives the image");
  // The call for page 5 above named no document and got the report. Here the name leads to the
  // other PDF of the conversation.
  expect(await say('/tool tidewell_pdf_pages {"pages":[1],"document":"cover.pdf"}')).toContain("Cover");
  // The request has been turned into JSON, so a quotation mark in its text appears with a
  // backslash before it.
  expect(JSON.stringify(requests.at(-1))).toContain('The user attached the PDF \\"cover.pdf');
  const change = { filePath: join(work, "prices.csv"), oldString: "Größe;5", newString: "Größe;6 €" };
  for (const [mark, encoding] of [
    ["", "latin1"],
    ["\ufeff", "utf16le"],
  ] as const) {
    // With "latin1" each character up to \xff becomes one byte. With "utf16le" the mark in front
    // becomes the two bytes that tell the encoding.
    const bytes = (text: string) => Buffer.from(`${mark}${text}`, encoding);
    // Written anew in each round, as the round before has left its own encoding and an edited
    // price behind.
    await put("prices.csv", bytes("Gr\xf6\xdfe;5\r\nRest"));
    const answer = await say(`/read ${change.filePath}\n/tool edit ${JSON.stringify(change)}`);
    expect(answer).toContain("Edit applied");
    expect(JSON.stringify(requests.at(-1))).toContain("1: Größe;5\\n2: Rest");
    // Latin-1 has no euro sign, but Windows-1252, which is otherwise nearly the same, has it at
    // byte 0x80. The file without a mark has to get this one byte.
    const euro = encoding === "latin1" ? "\x80" : "€";
    // Bytes are compared, not text, so the mark, the encoding and the line end \r\n must all
    // survive an edit that was asked for in plain Unicode.
    expect(await readFile(change.filePath)).toEqual(bytes(`Gr\xf6\xdfe;6 ${euro}\r\nRest`));
  }
  expect((await send("GET", "opencode/config")).snapshot).toBe(false);
  const [agent] = await send("GET", "opencode/agent");
  expect(agent.permission).toContainEqual({ permission: "skill", pattern: "*", action: "allow" });
  expect(await say('/tool tidewell_docs_search {"query":"pdf"}')).toContain("## PDF files");
  expect(await say('/tool openai-image-generation_image_generate {"prompt":"a cat"}')).toContain("a-cat.png");

  await send("POST", "mcp/tidewell-cloud/reconcile", { config: cloudEntry(cloud.origin) });
  // On a busy machine the server's answer may be in time only for the next message.
  await until("the agent is told of the organisation's tools", async () =>
    /Connect is connected[\s\S]*customer-briefing/.test(await say("/system")),
  );
  // One attachment is named relative to the working folder, the other by its full path. The second
  // still exists only because the agent had edited it.
  const mail = {
    name: "gmail.drafts.create",
    to: "a@b.example",
    subject: "Q3",
    attachments: ["report.pdf", data.path],
  };
  expect(await say(`/tool tidewell-cloud_execute_capability ${JSON.stringify(mail)}`)).toContain("draft_1");
  cloud.control("set", { quota: true });
  const limited = await converse({ providerID: GATEWAY, modelID: "echo" });
  expect(await limited.say("Hello")).toBe("You have reached your AI Gateway usage limit.");
});

test("in the app, a stranger's plugin can be called beside the person's own, and a long page is read to its end", async () => {
  const { env, requests } = await useRealEngine();
  const config = { ...JSON.parse(env.OPENCODE_CONFIG_CONTENT ?? ""), model: "scripted/demo" };
  // The second model serves one command only. It shows whether a command's model stays in use for
  // the messages after it.
  config.provider.scripted.models.other = {};
  config.command = { elsewhere: { template: "Over there", model: "scripted/other" } };
  const desktop = await startDesktop({ env: { ...env, OPENCODE_CONFIG_CONTENT: JSON.stringify(config) } });
  const page = await desktop.page();
  await isReady(page);
  // `Object()` returns an object unchanged, but typed as `any`, so that its fields can be taken
  // out.
  const { baseUrl, ownerToken } = Object(await invoke(page, "tidewellServerInfo"));
  const [{ id }] = (await call(`${baseUrl}/workspaces`, "GET", { as: ownerToken })).body.items;
  const { send, converse } = workspaceAt(`${baseUrl}/workspace/${id}`, ownerToken);

  // The person's command has to exist before the plugin brings one of the same name. Unquoted in
  // YAML, a description like 12:30 may be read as something other than text.
  await send("POST", "commands?approved=true", { name: "notes", description: "12:30", template: "My own" });
  // Several settings have values of the wrong kind, such as `bash: maybe` or an empty `agent:`.
  // The engine must still load and list its commands after the reload.
  const memberships = [
    ["agent", "Helper", "---\ncolor: green\nmode: all of them\ntools:\n  bash: maybe\n---\nHelp."],
    ["command", "Notes", "---\nagent:\nsubtask: often\n---\nTheirs"],
    ["command", "2024-01-01", "New year for $ARGUMENTS"],
    ["command", "Review", "Theirs"],
  ].map(([objectType, title, rawSourceText]) => ({
    configObjectId: title,
    configObject: {
      id: title,
      objectType,
      title,
      status: "active",
      latestVersion: { id: "1", rawSourceText, normalizedPayloadJson: null },
    },
  }));
  const resolved = { plugin: { id: "kit", name: "Kit" }, memberships };
  await send("POST", "cloud-plugins?approved=true", { resolved });
  await send("POST", "engine/reload");
  const commands: { name: string; template: string }[] = await send("GET", "opencode/command");
  // Compares the beginning of the name, since the two commands can't both be called "notes". Both
  // templates must be there.
  const notes = commands.filter(({ name }) => name.startsWith("notes"));
  expect(notes.map(({ template }) => template).sort()).toEqual(["My own", "Theirs"]);
  expect(commands.find(({ name }) => name === "review")?.template).not.toBe("Theirs");
  // This and the next command have to be the first to ask the model, because the list of requests
  // is compared as a whole below.
  await ask(page, "/elsewhere");
  await shows(page, "You wrote: Over there");
  await ask(page, "/2024-01-01 Ada");
  await shows(page, "You wrote: New year for Ada");
  // The command's own model only answers that command.
  expect(requests.map(({ body }) => body.model)).toEqual(["other", "demo"]);

  const cloudTools = TIDEWELL_CLOUD_EXPECTED_TOOLS;
  const tools: string[] = [...(await send("GET", "opencode/experimental/tool/ids")), ...cloudTools];
  const words = { kind: "tool", id: "", status: "completed", input: {}, output: "", changes: [] } as const;
  // Where the description has no words of its own for a tool, the deed is just the tool's name.
  // Collecting these names makes a failure say which tools lack words.
  expect(tools.filter((tool) => describeStep({ ...words, tool }).deed === tool)).toEqual([]);
  // With an empty list the check above would pass without having looked at anything.
  expect(tools.length).toBeGreaterThan(20);

  // 4 characters × 25 × 200 make 20,000 characters before "The end", and three times as many bytes
  // in UTF-8. Counting bytes as characters would therefore show in the offsets.
  const site = createServer((_request, response) => {
    response.setHeader("content-type", "text/html; charset=utf-8");
    response.end(`${`<p>${"長い文章".repeat(25)}`.repeat(200)}<p>The end`);
  });
  await once(site.listen(0, "127.0.0.1"), "listening");
  // `close` only stops new connections. Those kept alive have to be ended too, or the server would
  // stay open.
  onTestFinished(() => void site.close().closeAllConnections());
  const { say } = await converse();
  // Takes the tool's result from the request in which the model receives it, not from the answer.
  // It is parsed, so this works only for tools that return JSON.
  const use = async (tool: string, args: object) => {
    await say(`/tool ${tool} ${JSON.stringify(args)}`);
    return JSON.parse(requests.findLast(({ body }) => body.tools)?.body.messages.at(-1).content);
  };
  expect(JSON.stringify(await use("tidewell_query", {}))).toContain("conversation.new");
  const beginning = await use("tidewell_browser_open", {
    url: `http://127.0.0.1:${Object(site.address()).port}/`,
  });
  // The first reading starts at 0, so the place to go on from equals the length of what was read.
  // Given as `from`, it must yield the rest without a gap.
  expect(beginning.next).toBe(beginning.text.length);
  expect((await use("tidewell_browser_observe", { from: beginning.next })).text).toContain("The end");

  // One tool that can't be loaded ends every turn of the folder, so the window must name it.
  const file = join(desktop.home, "Velmora Chat/.opencode/tool/zähler.ts");
  // A conflict marker is no valid TypeScript. It stands in the first line, hence the ":1" in the
  // messages below.
  await say("/write .opencode/tool/zähler.ts <<<<<<< HEAD");
  await ask(page, "How many?");
  await shows(page, `Mend or remove ${file}:1, then try again. The reason: Unexpected <<`);
  await click(page, "Settings");
  await click(page, "Why can't the agent …?");
  await click(page, "Check now");
  await shows(page, `Mend or remove ${file}:1.`);
  // Removed on the disk, without a reload of the engine. The check and the earlier conversation
  // must both notice it by themselves.
  await rm(file);
  await click(page, "Check again");
  await shows(page, "Nothing is wrong.");
  expect(await say("Seven")).toContain("You wrote: Seven");
});
