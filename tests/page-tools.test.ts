// A site's tool in the whole app: offered by a page, used by the agent, decided on by the person.
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startSites } from "../tools/dev-sites/sites.mjs";
import { startDesktop } from "./support/desktop.ts";
import { until } from "./support/until.ts";

test("a person decides on the run of a site's tool, and on what the agent gets of it", async () => {
  const { url, close } = await startSites();
  // Registered at once, so the sites are closed even if a later step fails.
  onTestFinished(close);
  const desktop = await startDesktop();
  const page = await desktop.page();
  const shows = (text: string) =>
    until(() => page.evaluate(`document.body?.innerText.includes(${JSON.stringify(text)})`));
  // Looks for an enabled button by its label or its text and clicks it within the same evaluation,
  // so it can't vanish in between. Until there is one, nothing is clicked and the search goes on.
  const press = (name: string) =>
    until(`"${name}" can be pressed`, () =>
      page.evaluate(`(() => {
        const button = [...document.querySelectorAll("button:enabled")]
          .find((one) => [one.ariaLabel, one.innerText.trim()].includes(${JSON.stringify(name)}));
        button?.click();
        return button !== undefined;
      })()`),
    );
  await until(() => page.evaluate('globalThis.__tidewellControl?.snapshot().phase === "ready"'));
  await page.type("Good morning");
  await page.press("Enter");
  const sessionId = await until(() => page.evaluate("__tidewellControl.context().conversationId"));

  const discovery = await readFile(join(desktop.userData, "tidewell-ui-control.json"), "utf8");
  const { baseUrl, token } = JSON.parse(discovery);
  // Calls the app as the agent would, with the address and token from the app's own file. Each
  // call carries the id of the conversation begun above.
  const ask = async (path: string, body: object) => {
    const headers = { Authorization: `Bearer ${token}` };
    const request = { method: "POST", headers, body: JSON.stringify({ sessionId, ...body }) };
    return Object(await (await fetch(baseUrl + path, request)).json());
  };
  await ask("/browser/task", { operation: "open", args: { url } });
  await press("Tools of this site: 1");
  await shows("Find a price");

  const { tools } = await ask("/webmcp/tools", {});
  const use = { toolId: tools[0].toolId, input: { item: "Honey" } };
  // Not awaited, as the answer comes only after two decisions: to run the tool, and to share its
  // result.
  const running = ask("/webmcp/execute", use);
  await shows(`Allow ${new URL(url).origin} to run “find_price”?`);
  await press("Allow once");
  await shows("7.50 €");
  await press("Share result");
  expect(await running).toMatchObject({ ok: true, result: "Honey\t7.50 €" });

  // The same call again. "Allow once" covered one run only, so the person is asked anew.
  const refused = ask("/webmcp/execute", use);
  await shows("Allow website action?");
  await press("Deny");
  expect(await refused).toMatchObject({ ok: false, code: "user_denied" });
});
