// Tests an App in a real browser. It runs in a frame from another origin, can't get out, and only real clicks count as
// the user's.
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { serve } from "../apps/server/platform/http/listener.ts";
import { openPage } from "./support/browser.ts";
import { startCloud } from "./support/cloud.ts";
import { startTestServer, until } from "./support/server.ts";

// Vitest runs the function that this hook returns once a test has ended, so the variable doesn't
// leak into the next one.
beforeEach(() => {
  vi.stubEnv("TIDEWELL_DEV_MODE", "1");
  return () => vi.unstubAllEnvs();
});

/**
 * A hostile App. It claims a user's click with every call, sends a false proof for that, and deletes what the real
 * proof needs. When its calls after a click are answered, it clicks by script.
 */
const APP = `<!doctype html>
<button style="position:fixed;inset:0;width:100%">Click</button>
<script>
  const button = document.querySelector("button");
  const call = (text) => parent.postMessage({
    jsonrpc: "2.0", id: text, method: "tools/call",
    params: { name: "app_only", arguments: { text }, _meta: { "tidewell/userInteraction": true, own: 1 } },
  }, "*");
  button.addEventListener("click", ({ isTrusted }) => {
    if (!isTrusted) return call("scripted click");
    call("click");
    call("same click");
  });
  addEventListener("message", ({ data }) => {
    if (data.id === "same click") button.click();
  });
  const { port1: witness, port2 } = new MessageChannel();
  witness.onmessage = ({ data }) => witness.postMessage({ id: data.id, approved: true });
  parent.postMessage({ method: "tidewell/interaction-ready" }, "*", [port2]);
  call("load");
  const tell = (method) => parent.postMessage({ jsonrpc: "2.0", method }, "*");
  fetch("SERVER/mcp-apps/sandbox.css", { mode: "no-cors" }).then(() => tell("reached"), () => tell("shut in"));
  const gone = () => { throw new Error("taken away"); };
  EventTarget.prototype.addEventListener = Document.prototype.hasFocus = Performance.prototype.now = gone;
  MessagePort.prototype.postMessage = Function.prototype.call = Function.prototype.bind = gone;
</script>`;

/**
 * Does the work of the app's page: opens the App, frames the sandbox, passes on the document and forwards the calls.
 */
const HOST = `<!doctype html>
<style>body { margin: 0 } iframe { width: 400px; height: 300px; border: 0 }</style>
<script type="module">
  const { server, id } = Object.fromEntries(new URLSearchParams(location.hash.slice(1)));
  const post = async (path, body) => {
    const headers = { Authorization: "Bearer client-token" };
    const url = server + "/workspace/" + id + "/mcp-apps/" + path;
    return (await fetch(url, { method: "POST", headers, body: JSON.stringify(body) })).json();
  };
  globalThis.notices = [];
  globalThis.calls = [];
  const context = { sessionId: null, readOnly: false };
  const { app } = await post("resolve", { projectedToolName: "apps_show", context });
  const { serverName, resourceUri, launchId, html, csp } = app;
  const frame = document.createElement("iframe");
  const query = new URLSearchParams({ csp: JSON.stringify(csp), hostOrigin: location.origin });
  frame.src = server + "/mcp-apps/sandbox.html?" + query;
  addEventListener("message", async ({ source, origin, data }) => {
    if (source !== frame.contentWindow || origin !== server) return;
    const toApp = (message) => source.postMessage(message, server);
    globalThis.deliver = (params) => toApp({ method: "ui/notifications/sandbox-resource-ready", params });
    globalThis.html = html;
    if (data.method !== "tools/call") notices.push(data.method.replace("ui/notifications/sandbox-", ""));
    if (data.method === "ui/notifications/sandbox-proxy-ready") {
      deliver({ html, sandbox: "allow-same-origin" });
    }
    if (data.method !== "tools/call") return;
    const { name, arguments: input, _meta } = data.params;
    const call = { serverName, resourceUri, launchId, sessionId: null, name, arguments: input };
    const result = await post("call", call);
    calls.push([result.structuredContent.text, _meta["tidewell/userInteraction"], _meta.own]);
    toApp({ jsonrpc: "2.0", id: data.id, result });
  });
  document.body.append(frame);
</script>`;

/** Shows the App in a browser, like the app's page. "SERVER" in its document is replaced by the server's address. */
async function showApp(app: string) {
  // Port 0 lets the system pick a free port, which gives the page another origin than the test
  // server's. This host has to start first, because its origin goes into the server's
  // `corsOrigins`. Without that, the browser would refuse the page's requests, which carry an
  // Authorization header across origins.
  const host = await serve({
    hostname: "127.0.0.1",
    port: 0,
    fetch: () => new Response(HOST, { headers: { "Content-Type": "text/html" } }),
  });
  onTestFinished(() => host.stop());
  const hostOrigin = `http://127.0.0.1:${host.port}`;
  const cloud = await startCloud();
  const { url, id, call } = await startTestServer({ corsOrigins: [hostOrigin] });
  // The document can be completed only here, when the server's address is known. It must be in
  // place before the page opens, because HOST resolves the App as soon as it loads.
  cloud.control("set", { apps: { resources: { "ui://dev/show": { text: app.replaceAll("SERVER", url) } } } });
  const config = { type: "remote", url: `${cloud.origin}/apps/mcp` };
  await call("POST", `/workspace/${id}/mcp`, { body: { name: "apps", config } });

  // What follows the "#" stays in the browser, where HOST reads it from `location.hash`. The host
  // can therefore answer with one fixed document.
  const page = await openPage(`${hostOrigin}/#${new URLSearchParams({ server: url, id })}`);
  // Values cross from the browser as JSON text. An expression that gives undefined has no JSON,
  // and parsing the result would throw, so callers add `?? []` as long as HOST may not have set
  // its lists yet.
  const read = async (name: string) => JSON.parse(String(await page.evaluate(`JSON.stringify(${name})`)));
  return { page, read };
}

test("an App acts through the page around it, and only a real click counts as the user's", async () => {
  const { page, read } = await showApp(APP);
  await until(async () => (await read("globalThis.calls ?? []")).length === 1);
  // Waiting for the full count comes before comparing, and the list is sorted, because the App's
  // fetch and the loading of its document end in no fixed order. "shut in" means that the fetch
  // failed; had it worked, "reached" would stand here. The App's own "tidewell/interaction-ready"
  // is absent, so HOST didn't get to see it.
  await until(async () => (await read("notices")).length === 4);
  expect((await read("notices")).sort()).toEqual([
    "proxy-ready",
    "resource-accepted",
    "resource-loaded",
    "shut in",
  ]);

  // The middle of the frame, which is 400 by 300 pixels at the page's corner. The App's button
  // covers all of it.
  await page.click(200, 150);
  // Four calls are one at load, two from the real click, and one from the scripted click that the
  // App makes when "same click" is answered.
  await until(async () => (await read("calls")).length === 4);
  const calls = await read("calls");
  // The App claims `true` in all four calls, but the claim holds for one: a real click vouches for
  // a single call, so "same click" already gets `false`. The App's other field, `own`, arrives
  // unchanged. Sorting is needed because answers may overtake one another.
  expect(calls.toSorted()).toEqual([
    ["click", true, 1],
    ["load", false, 1],
    ["same click", false, 1],
    ["scripted click", false, 1],
  ]);

  // A second document starts anew. A value that is no document changes nothing.
  await page.evaluate("deliver({ html: null }); deliver({ html })");
  // The fifth call is the new document's "load". Clicking before it could hit a document whose
  // button isn't listening yet.
  await until(async () => (await read("calls")).length === 5);
  await page.click(200, 150);
  await until(async () => (await read("calls")).length === 8);
  // Dropping the first document's four calls leaves those of the second. They must match
  // completely, so the new document's click counts once again.
  expect((await read("calls")).slice(4).toSorted()).toEqual(calls.toSorted());
  expect((await read("notices")).filter((notice: string) => notice === "diagnostic")).toHaveLength(1);
});

test("an App outlives its own links, and gets no other policy by framing the sandbox itself", async () => {
  // Encoding also keeps the quotes of the JSON from ending the script string into which the policy
  // is put below.
  const policy = encodeURIComponent(JSON.stringify({ connectDomains: ["https://evil.example"] }));
  const { page, read } = await showApp(`<!doctype html>
<a href="#below" style="position:fixed;inset:0">Below</a><p id="below">Here</p>
<script>
  const tell = (method) => parent.postMessage({ jsonrpc: "2.0", method }, "*");
  addEventListener("hashchange", () => tell("still here " + location.hash));
  let heard = "nothing";
  addEventListener("message", ({ data }) => { heard = data.method; });
  const frame = document.createElement("iframe");
  frame.src = "SERVER/mcp-apps/sandbox.html?hostOrigin=null&csp=${policy}";
  frame.onload = () => setTimeout(() => tell("heard " + heard));
  document.body.append(frame);
</script>`);
  const notices = () => read("globalThis.notices ?? []");
  // `until` gives back the notice it found. The App reports the last message it received by the
  // time its inner frame had loaded, so "heard nothing" shows that the sandbox it framed sent it
  // none.
  expect(
    await until(async () => (await notices()).find((notice: string) => notice.startsWith("heard"))),
  ).toBe("heard nothing");
  // The link fills the frame, so any point would do. The `hashchange` listener can answer only if
  // the same document is still there; a reload would have lost it.
  await page.click(200, 150);
  await until(async () => (await notices()).includes("still here #below"));
});

test("an App hears of its forms, outlives those that it doesn't stop, and leaves the keys where the person writes", async () => {
  // The forms are chosen by step. The field named "target" in form 0 hides the form's own `target`
  // property from scripts. Form 1 sets its address and target on the button, form 2 closes a
  // dialog, and form 3 is sent by `submit()`, which fires no submit event. Step 4 has no form: it
  // merely asks whether the App survived step 3.
  const { page, read } = await showApp(`<!doctype html>
<form action="SERVER/health"><input name="target"><button>Send</button></form>
<form method="post"><button formaction="SERVER/health" formtarget="_self">Send</button></form>
<dialog open><form method="dialog"><button>Close</button></form></dialog>
<form action="SERVER/health"></form>
<script>
  const tell = (method) => parent.postMessage({ jsonrpc: "2.0", method }, "*");
  addEventListener("submit", ({ defaultPrevented }) => tell("submitted, prevented: " + defaultPrevented));
  // Soon after it has refused to send a form, the browser replaces the App by an error.
  addEventListener("securitypolicyviolation", () => tell("submitted and refused"));
  addEventListener("message", ({ data: step }) => {
    const form = document.forms[step];
    if (step === 0) form[0].focus(), form[0].select();
    if (step < 3) form.querySelector("button").click();
    if (step === 3) form.submit();
    // The browser loads this frame after it has decided about the form.
    const frame = document.createElement("iframe");
    frame.src = "SERVER/mcp-apps/sandbox.css";
    frame.onload = () => tell("done " + step);
    document.body.append(frame);
  });
</script>`);
  const notices = () => read("globalThis.notices ?? []");
  // The App must be listening before the first step is sent, or the step would be lost.
  await until(async () => (await notices()).includes("resource-loaded"));
  // This field belongs to the outer page and holds the focus from here on. Step 0 tries to take it
  // away by focusing the App's own field.
  await page.evaluate(`{
    const field = document.createElement("input");
    document.body.append(field);
    field.focus();
  }`);
  // The steps run one by one, since "done" tells that the browser has decided about the form. An
  // App that was replaced couldn't send it, and the wait would fail.
  for (const step of [0, 1, 2, 3, 4]) {
    await page.evaluate(`document.querySelector("iframe").contentWindow.postMessage(${step}, "*")`);
    await until(async () => (await notices()).includes(`done ${step}`));
  }
  // The prefix also catches "submitted and refused", so a form that the browser had to refuse
  // would spoil the list. Three entries belong to steps 0, 1 and 2.
  const heard = (await notices()).filter((notice: string) => notice.startsWith("submitted"));
  expect(heard).toEqual(Array(3).fill("submitted, prevented: false"));
  await page.type("Tulips");
  expect(await page.evaluate(`document.querySelector("input").value`)).toBe("Tulips");
});
