// A person's first day with the app, from an empty window to the sign-out, with real clicks and keys.
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { makePdf } from "../packages/pdf-attachments/pdf.fixture.ts";
import type { BrowserPage } from "./support/browser.ts";
import { type DevCloudCall, startCloud } from "./support/cloud.ts";
import { type Desktop, startDesktop } from "./support/desktop.ts";
import { ask, click, clickApp, fill, isReady, shows } from "./support/page.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/** An App that sets its size once it has its tool's answer, and changes data when it is clicked. */
const APP = `<!doctype html>
<button style="position:fixed;inset:0">Plant</button>
<script>
  const tell = (message) => parent.postMessage({ jsonrpc: "2.0", ...message }, "*");
  addEventListener("message", ({ data: { id, method, params } }) => {
    if (id === 1) tell({ method: "ui/notifications/initialized" });
    const isHeard = method === "ui/notifications/tool-result" && params.content[0].text.includes("was called");
    if (isHeard) tell({ method: "ui/notifications/size-changed", params: { height: 222 } });
  });
  document.querySelector("button").onclick = () =>
    tell({ id: 2, method: "tools/call", params: { name: "write", arguments: { text: "tulips" } } });
  tell({ id: 1, method: "ui/initialize", params: { protocolVersion: "1" } });
</script>`;

/**
 * The method is compared first, so body.params is read only for tool calls.
 */
const isWrite = ({ rpc, body }: DevCloudCall) => rpc === "tools/call" && body.params.name === "write";

test("a first day: folder, key, answer, tools, organisation, a PDF, an App, a diagnosis", async () => {
  const cloud = await startCloud();
  // The last part of the path is what the window names later, in "What shall we do in garden?".
  const folder = join(await temporaryFolder(), "garden");
  await mkdir(folder);
  // The answer to the folder dialog is given before the app starts, so the folder has to exist by
  // then.
  const desktop = await startDesktop({
    answers: [{ kind: "open-dialog", answer: [folder] }],
    env: { TIDEWELL_ALLOW_PRIVATE_MCP_URLS: "1", TIDEWELL_ENCRYPTION_KEY: "any text" },
  });
  const page = await desktop.page();
  await isReady(page);

  await click(page, "Velmora Chat");
  await click(page, "Open a folder");
  await shows(page, "What shall we do in garden?");
  await isReady(page);

  // A value set by script fires no event, so the script below dispatches the change itself. It
  // gives false until the list has the option, and dispatchEvent then gives true unless a handler
  // cancels the event, which ends the wait.
  await click(page, "Settings");
  // Choose by script, as a click doesn't open the list in a browser without a window.
  await until("the engine's own provider is offered", () =>
    page.evaluate(`(() => {
      const list = document.querySelector("#provider");
      if (!list?.querySelector("[value=dev]")) return false;
      list.value = "dev";
      return list.dispatchEvent(new Event("change", { bubbles: true }));
    })()`),
  );
  await fill(page, "Key", "sk-of-the-first-day");
  // Enter goes to whatever has the focus, so this relies on the Key field still having it after
  // fill.
  await page.press("Enter");
  await shows(page, "DEV_API_KEY");
  await page.press("Escape");
  await ask(page, "Good morning");
  await shows(page, "credential stored");
  await shows(page, "You wrote: Good morning");

  await page.press("Ctrl+,");
  await click(page, "MCP servers");
  await fill(page, "Name", "notes");
  await fill(page, "Address or command", `${cloud.origin}/mcp`);
  await page.evaluate(`document.querySelector(".check input").click()`);
  await click(page, "Add");
  // The first server is connected only after a sign-in, so this has to come before the wait for
  // "Connected".
  await signInInBrowser(desktop);
  await shows(page, "Connected");
  await fill(page, "Name", "apps");
  await fill(page, "Address or command", `${cloud.origin}/apps/mcp`);
  await click(page, "Add");
  // Waiting for the text "Connected" alone would pass at once, as the first server already shows
  // it. Counting the exact labels makes the test wait for the second one too.
  await until("both servers are connected", () =>
    page.evaluate(
      `[...document.querySelectorAll(".item-state")].filter((one) => one.innerText === "Connected").length === 2`,
    ),
  );

  await click(page, "Organisation");
  await fill(page, "Document", await (await fetch(`${cloud.origin}/handover`)).text());
  // The form is found through the focused element, so nothing may take the focus after the
  // Document field is filled. Unlike submit, requestSubmit runs the form's validation and its
  // submit handlers.
  await page.evaluate(`document.activeElement.form.requestSubmit()`);
  await shows(page, "You are signed in to Dev Organisation.");
  await shows(page, "Anthropic");
  await shows(page, "Ready");

  await click(page, "Back");
  const letter = join(folder, "letter.pdf");
  await writeFile(letter, makePdf([{ lines: ["Tulips arrive on Monday"] }]));
  await attach(page, letter);
  // The question doesn't contain the line from the PDF, so a mere echo of it can't satisfy the
  // next wait.
  await ask(page, "What does the letter say?");
  await shows(page, "Tulips arrive on Monday");

  // The App's page has to be in place before the tool is called, because the call is what brings
  // the App up.
  cloud.control("set", { apps: { resources: { "ui://dev/show": { text: APP } } } });
  await ask(page, "/tool apps_show {}");
  // The App sets this size only after it has got the tool's answer.
  const isSized = `document.querySelector(".app iframe")?.clientHeight === 222`;
  // While there is no frame, the optional chain gives undefined, which isn't 222, so the wait goes
  // on.
  await until("the App has its size", () => page.evaluate(isSized));
  // With the agent's turn over, the question about write comes from the click in the App and not
  // from a turn that is still running.
  await until("the agent is done", () => page.evaluate("!__tidewellControl.snapshot().isWorking"));
  await clickApp(page, "The App of apps wants to use write");
  // The question is already open here, yet the cloud must not have received the call. Only the
  // click on "Allow once" may let it through, and it arrives a little later, hence the wait after
  // it.
  expect(cloud.calls.some(isWrite)).toBe(false);
  await click(page, "Allow once");
  await until("the App's tool was called", () => cloud.calls.some(isWrite));

  // The token is revoked while the app is running, so the check below has a failure to find.
  cloud.control("set", { tokens: { tw_mcp_at_member: "revoked" } });
  await page.press("Ctrl+,");
  await click(page, "Why can't the agent …?");
  await click(page, "Check now");
  // The wait hands back the first truthy result, so finding is the element's text. Until the
  // element exists the script gives undefined.
  const finding = await until("a finding", () =>
    page.evaluate(`document.querySelector(".finding-failed")?.innerText`),
  );
  expect(finding).toContain("doesn't let you use its tools");

  await click(page, "Organisation");
  // Wait for both, as they move the buttons below them.
  await shows(page, "Not usable");
  await shows(page, "Give consent");
  // Signing out takes two clicks. The request to paste a document then shows that the page is back
  // where it was before the organisation was joined.
  await click(page, "Sign out");
  await click(page, "Sign out everywhere here");
  await shows(page, "Paste what your organisation has handed out.");
});

/** Does what the person's own browser does with the page that the app has opened in it. */
async function signInInBrowser(desktop: Desktop): Promise<void> {
  // The list of what the app has opened is asked for anew on each try, as the address appears only
  // some time after the click on "Add".
  const { target } = await until("the sign-in page is opened", async () =>
    (await desktop.shown()).find(({ target }) => String(target).includes("/authorize")),
  );
  // By default fetch follows redirects, so this one request goes from the authorize address to the
  // last page, whose text is checked.
  expect(await (await fetch(target)).text()).toContain("is ready in TideWell");
}

/**
 * A page's own script may not put a path into a file input, so this goes through the browser's
 * debugging protocol. The document has to be asked for first, because its root node is where the
 * search for the input starts.
 */
async function attach({ command }: BrowserPage, path: string): Promise<void> {
  const { root } = await command("DOM.getDocument", {});
  const { nodeId } = await command("DOM.querySelector", {
    nodeId: root.nodeId,
    selector: ".composer input[type=file]",
  });
  await command("DOM.setFileInputFiles", { nodeId, files: [path] });
}
