// Tests a workspace that another server offers. Its conversations can be used from here, but everything else stays
// there.
import { once } from "node:events";
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { createServer, type RequestListener } from "node:http";
import { type AddressInfo, connect, createServer as createRelay, type Socket } from "node:net";
import { join, resolve } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { type BrowserPage, openPage } from "./support/browser.ts";
import { startDesktop } from "./support/desktop.ts";
import { ask, click, clickElement, fill, isReady, shows } from "./support/page.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

const AUTO = { TIDEWELL_APPROVAL_MODE: "auto" };

test("conversations go to the other server, and nothing else touches this computer in their place", async () => {
  const far = await startProgram({ env: AUTO });
  const home = await temporaryFolder();
  // The same path exists here, and the server may work there.
  const twin = join(home, "twin");
  await mkdir(twin);
  // Has to be written before the server starts with this home. As "/" covers the twin folder, the
  // folder can't stay empty merely because the server isn't allowed there.
  await writeFile(join(home, "server.json"), JSON.stringify({ authorizedRoots: ["/"] }));
  const near = await startProgram({ home, env: AUTO });
  const id = await addRemote(near, far, await newToken(far), twin);

  const sessions = `/workspace/${id}/opencode/session`;
  const session = (await near.call("POST", sessions, { body: {} })).body;
  // Listens before the message is sent, since events from before might be missed.
  const events = await near.events(id);
  const parts = [{ type: "text", text: "hello over there" }];
  const answer = await near.call("POST", `${sessions}/${session.id}/message`, { body: { parts } });
  expect(JSON.stringify(answer.body)).toContain("hello over there");
  // The person's message and the answer to it.
  expect((await near.call("GET", `${sessions}/${session.id}/message`)).body).toHaveLength(2);
  // The folder is the one on the other server, although the workspace was added with the path of
  // the twin.
  expect((await near.call("GET", sessions)).body).toMatchObject([{ directory: join(far.home, "work") }]);
  await until("its events arrive", () => events.some(({ type }) => type.startsWith("message.")));
  // Counts what reaches an engine, not what a server is asked. The other engine gets two calls,
  // one for the conversation and one for the message, and the engine here gets none.
  const posted = async (program: RunningProgram) =>
    (await program.engineCalls()).filter(
      ({ method, path }) => method === "POST" && path.startsWith("/session"),
    );
  expect([(await posted(near)).length, (await posted(far)).length]).toEqual([0, 2]);

  // Reading is refused as well as writing. An answer from here would describe this computer while
  // the person thinks of the other one.
  for (const [method, path, body] of [
    ["GET", "config", undefined],
    ["POST", "skills", { name: "any", content: "any" }],
    ["POST", "files/content", { path: "a.md", content: "any" }],
    ["GET", "opencode2/api/session", undefined],
    ["POST", "opencode2/api/session", {}],
    ["POST", "engine/reload", undefined],
  ] as const) {
    const refused = await near.call(method, `/workspace/${id}/${path}`, { body });
    // The path is compared along with the status only so that a failure shows which call it was.
    expect([path, refused.status]).toEqual([path, 403]);
    expect(refused.body.message).toContain("on another computer");
  }
  expect(await readdir(twin)).toEqual([]);
});

test("a person talks there in the app's page as anywhere else", async () => {
  const far = await startProgram({ env: AUTO });
  // The path is resolved from the working directory, so the test has to run at the root of the
  // project, with the page built.
  const near = await startProgram({ env: { ...AUTO, TIDEWELL_WEB_ROOT: resolve("apps/page/dist") } });
  await addRemote(near, far, await newToken(far));
  const page = await openPage(near.url);
  await isReady(page);
  // Starts with a slash but names no command, so it has to arrive as ordinary text.
  await ask(page, "/etc is a folder");
  await shows(page, "You wrote: /etc is a folder");
  expect(JSON.stringify(await far.engineCalls())).toContain("/etc is a folder");
});

test("a refusal or an outage of the other server is reported as its own, not as this server's", async () => {
  const far = await startProgram({ env: AUTO });
  const near = await startProgram({ env: AUTO });
  // Gives the status and the code of the error. A successful answer has no code, hence the
  // `undefined` below.
  const read = async (id: string) => {
    const { status, body } = await near.call("GET", `/workspace/${id}/opencode/session`);
    return [status, body.code];
  };
  const issued = (await far.call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).body;
  const revoked = await addRemote(near, far, issued.token);
  // Withdrawn only after the workspace was added, because adding it needs a valid token. The
  // refusal then comes as 502, so it can't be mistaken for one of this server.
  await far.call("DELETE", `/tokens/${issued.id}`, { as: "host" });
  expect(await read(revoked)).toEqual([502, "remote_workspace_refused"]);
  const id = await addRemote(near, far, await newToken(far));
  const wrong = { baseUrl: `${far.url}/workspace/${far.ids[0]}`, tidewellToken: issued.token };
  const refused = await near.call("POST", "/workspaces/remote", { as: "host", body: wrong });
  expect([refused.status, refused.body.code]).toEqual([502, "tidewell_workspace_discovery_failed"]);
  // The failed attempt with the withdrawn token must not disturb the workspace that was added
  // before, though both lead to the same place.
  expect(await read(id)).toEqual([200, undefined]);
  // An error about a conversation is passed on with its own status and code. Only a refused access
  // turns into 502.
  const missing = await near.call("GET", `/workspace/${id}/opencode/session/ses_none`);
  expect([missing.status, missing.body.code]).toEqual([404, "session_not_found"]);
  // The other server still runs here and can refuse. Only after it has ended, below, does the code
  // become "unreachable", so the two steps can't be swapped.
  await far.call("DELETE", `/workspaces/${far.ids[0]}`, { as: "host" });
  expect(await read(id)).toEqual([502, "remote_workspace_refused"]);
  far.kill("SIGTERM");
  await far.exit;
  expect(await read(id)).toEqual([502, "remote_workspace_unreachable"]);
});

test("a proxy's page about the other computer is not taken for its answer", async () => {
  // Gives the same page for every request, whatever its target. The server is led here by
  // `http_proxy`, so the far address never has to exist.
  const proxy = createServer((_request, response) =>
    response.writeHead(503, { "Content-Type": "text/html" }).end("<h1>No route</h1>"),
  );
  await once(proxy.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void proxy.close());
  const { port } = proxy.address() as AddressInfo;
  const near = await startProgram({ env: { ...AUTO, http_proxy: `http://127.0.0.1:${port}` } });
  const body = { baseUrl: "http://far.example/workspace/any", tidewellToken: "any" };
  // The id is needed for the request below, so adding the workspace must work even though only the
  // proxy's page comes back.
  const { activeId } = (await near.call("POST", "/workspaces/remote", { as: "host", body })).body;
  const answer = await near.call("GET", `/workspace/${activeId}/opencode/session`);
  expect([answer.status, answer.body.code]).toEqual([502, "remote_workspace_unreachable"]);
});

test("the window adds a workspace of another computer, says when that one is lost, and comes back to it", async () => {
  const far = await startProgram({ env: AUTO });
  // The window is given the address of the cable, not that of the server, so that the connection
  // can be lost while the server goes on running.
  const cable = await layCable(far.url);
  const desktop = await startDesktop();
  const page = await desktop.page();
  await isReady(page);
  await click(page, "Velmora Chat");
  // The fields belong to a section that is opened by its title, so this comes before they are
  // filled.
  await clickElement(page, "the form's title", `document.querySelector(".remote-form summary")`);
  await fill(page, "Address of the other computer's server", cable.host);
  await fill(page, "Access token of that server", await newToken(far));
  await click(page, "Add");
  // The page is ready with the former workspace already. Without this wait the next check could
  // pass before the window has changed over.
  await until("the workspace is open", () =>
    page.evaluate("__tidewellControl.snapshot().workspace?.isRemote === true"),
  );
  await isReady(page);
  // Whoever works there alone finds the way back all the same.
  await click(page, "work");
  // Takes away the workspace of this computer, so that only the remote one is left when the window
  // starts again.
  await click(page, "Take Velmora Chat from the list");
  await click(page, "Take from the list");
  await until("the other one is left", async () => (await workspaces(page)).length === 1);
  await isReady(page);
  await click(page, "New conversation");
  // The turn has to last beyond the outage and the restart of the window, as the end of the test
  // expects it to be still running.
  await ask(page, "/talk 600000");
  await until("the agent works", () => page.evaluate("__tidewellControl.snapshot().isWorking"));

  cable.cut();
  await shows(page, `The other computer (${cable.host}), where "work" is, can't be reached.`);
  // A restart would end the turns on this computer.
  expect(await page.evaluate("document.querySelector('.notices').innerText")).not.toContain("Restart");
  // Not awaited, because the page may be gone before it can answer. The exit code shows that the
  // window closes properly even while the other computer is out of reach.
  void desktop.command("Page.close");
  expect(await desktop.exit).toBe(0);
  cable.mend();

  // The same home, so the new window finds the list that the first one has left.
  const again = await startDesktop({ home: desktop.home });
  const nextPage = await again.page();
  await isReady(nextPage);
  expect(await nextPage.evaluate("__tidewellControl.snapshot().workspace")).toMatchObject({
    computer: cable.host,
  });
  // The turn was begun from the window that is closed now. It runs on the other computer, so
  // neither the outage nor the closing may have ended it.
  await until("it still works there", () => nextPage.evaluate("__tidewellControl.snapshot().isWorking"));
  expect(await workspaces(nextPage)).toHaveLength(1);
});

/**
 * A constant that stands below its first use. This works because the tests run only after the
 * whole module has been read.
 */
const workspaces = async (page: BrowserPage) =>
  (await page.evaluate("__tidewellControl.query({ id: 'workspaces' }).result")) as unknown[];

test("what was refused while the other computer was away is not done once it is back", async () => {
  const far = await startProgram({ env: AUTO });
  const cable = await layCable(far.url);
  const near = await startProgram({ env: AUTO });
  // Only the address is replaced, so the workspace is reached through the cable. The token and the
  // engine's calls still come from the other server directly.
  const id = await addRemote(near, { ...far, url: `http://${cable.host}` }, await newToken(far));
  const sessions = `/workspace/${id}/opencode/session`;
  const session = (await near.call("POST", sessions, { body: {} })).body;
  const send = (text: string) =>
    near.call("POST", `${sessions}/${session.id}/message`, { body: { parts: [{ type: "text", text }] } });

  cable.cut();
  const refused = await send("meanwhile");
  expect([refused.status, refused.body.code]).toEqual([502, "remote_workspace_unreachable"]);
  // This also delivers what was held back, so bytes of the refused message may reach the other
  // server now. Its engine must not get them as a message all the same.
  cable.mend();
  // The first attempts may still fail, so it is sent until one succeeds. The text can arrive more
  // than once, which is why the check only asks whether it is there.
  await until("it is back", async () => (await send("afterwards")).status === 200);
  const calls = JSON.stringify(await far.engineCalls());
  expect([calls.includes("meanwhile"), calls.includes("afterwards")]).toEqual([false, true]);
});

test("a command is accepted there or not at all", async () => {
  const near = await startProgram({ env: AUTO });
  const { id } = await addStandIn(near, ({ method }, response) => {
    const answer = () => response.writeHead(404, { "Content-Type": "application/json" }).end("{}");
    // A POST is answered after 300 milliseconds, anything else without delay. A server that
    // reported success before the other's answer would not give the expected 404.
    setTimeout(answer, method === "POST" ? 300 : 0);
  });
  const path = `/workspace/${id}/opencode/session/ses_1/command`;
  expect((await near.call("POST", path, { body: { command: "init" } })).status).toBe(404);
});

test("trouble with the other computer's engine is not told of this one's", async () => {
  const near = await startProgram({ env: { ...AUTO, TIDEWELL_WEB_ROOT: resolve("apps/page/dist") } });
  const { host } = await addStandIn(near, (_request, response) =>
    response
      .writeHead(502, { "Content-Type": "application/json" })
      .end(JSON.stringify({ code: "opencode_unreachable" })),
  );
  // The notice must begin with the address of the other computer, or the person would look for the
  // fault here.
  await shows(await openPage(near.url), `${host}: The engine doesn't answer.`);
});

test("the other server can't turn what is meant for it against a workspace of this computer", async () => {
  const near = await startProgram({ env: AUTO });
  const sessions = `/workspace/${near.ids[0]}/opencode/session`;
  // A real conversation of this computer. It has to exist first, as the redirect below points to
  // it.
  const own = `${sessions}/${(await near.call("POST", sessions, { body: {} })).body.id}`;
  // Status 307 keeps the method. If the server followed the redirect, the DELETE below would
  // remove the conversation of this computer.
  const { id } = await addStandIn(near, (_request, response) =>
    response.writeHead(307, { Location: near.url + own, "Clear-Site-Data": "*" }).end(),
  );
  const answer = await near.call("DELETE", `/workspace/${id}/opencode/session/ses_1`);
  // The redirect is handed back unfollowed, but the header that would make a browser drop its
  // stored data is left out.
  expect([answer.status, answer.headers.get("clear-site-data")]).toEqual([307, null]);
  expect((await near.call("GET", own)).status).toBe(200);
});

/**
 * Makes a connection to a server that can be interrupted like a pulled cable, which neither side notices. Data that is
 * sent meanwhile arrives late, even if its sender has given up.
 */
async function layCable(url: string) {
  const { hostname, port } = new URL(url);
  // Holds both sockets of every connection, so that the end of the test can close those that were
  // left open.
  const ends = new Set<Socket>();
  const late: (() => void)[] = [];
  let isCut = false;
  const relay = createRelay((near) => {
    const far = connect(Number(port), hostname);
    // The same handling for both directions: what arrives at one end is written to the other.
    for (const [end, other] of [
      [near, far],
      [far, near],
    ] as const) {
      ends.add(end);
      const pass = (chunk: Buffer) => void other.write(chunk);
      // Decided for each chunk when it arrives. A held chunk remembers its own connection, so
      // several can wait in one list in the order of their arrival.
      end.on("data", (chunk) => (isCut ? late.push(() => pass(chunk)) : pass(chunk)));
      // A socket's error without a listener would be thrown and end the test run. The "close" that
      // follows does what is needed.
      end.on("error", () => {});
      // While the cable is cut, one side must not learn that the other has closed. It isn't told
      // after the mending either, so such a socket stays open until it closes itself or the test
      // ends.
      end.on("close", () => void (isCut || other.destroy()));
    }
  });
  await once(relay.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => {
    // `relay.close()` waits for open connections, so they are destroyed first.
    for (const end of ends) end.destroy();
    relay.close();
  });
  return {
    host: `127.0.0.1:${(relay.address() as AddressInfo).port}`,
    cut() {
      isCut = true;
    },
    mend() {
      isCut = false;
      // `splice(0)` empties the list while handing it over, so a second mending sends nothing
      // twice. The loop runs without a pause, so no new chunk can overtake the late ones.
      for (const pass of late.splice(0)) pass();
    },
  };
}

/** Adds a workspace whose server is replaced by this listener. */
async function addStandIn(near: RunningProgram, listener: RequestListener) {
  const far = createServer(listener);
  await once(far.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void far.close());
  const host = `127.0.0.1:${(far.address() as AddressInfo).port}`;
  const body = { baseUrl: `http://${host}/workspace/any`, tidewellToken: "any" };
  // The listeners answer with 404, 502 or a redirect, so adding the workspace must not depend on a
  // good answer from the other side.
  const { activeId: id } = (await near.call("POST", "/workspaces/remote", { as: "host", body })).body;
  return { host, id };
}

/**
 * Makes a new token each time, so one can be withdrawn without affecting another workspace.
 */
async function newToken(far: RunningProgram): Promise<string> {
  return (await far.call("POST", "/tokens", { as: "host", body: { scope: "collaborator" } })).body.token;
}

/**
 * Adds the first workspace of the other server and returns the id by which the near server knows
 * it. Paths on the near server need this id, not the one used over there.
 */
async function addRemote(near: RunningProgram, far: RunningProgram, token: string, directory?: string) {
  const body = { baseUrl: `${far.url}/workspace/${far.ids[0]}`, tidewellToken: token, directory };
  const added = await near.call("POST", "/workspaces/remote", { as: "host", body });
  expect(added.status).toBe(201);
  return added.body.activeId;
}
