import { expect, test } from "vitest";
import { testHome } from "../../platform/store/store.fixture.ts";
import { speakingToPeople } from "./callback-page.ts";

test("whatever fails after a sign-in, a person reads words and a program gets the error", async () => {
  const { config } = testHome();
  const url = new URL("http://127.0.0.1/mcp/oauth/callback?state=s&code=c");
  const failure = new Error("The tool list broke off");
  const visit = speakingToPeople(() => Promise.reject(failure));
  const request = (accept: string) => new Request(url, { headers: { accept } });
  const page = await visit({ config, url, request: request("text/html,*/*") });
  expect(page.status).toBe(502);
  expect(await page.text()).toContain("The sign-in could not be completed.");
  await expect(visit({ config, url, request: request("application/json") })).rejects.toBe(failure);
});
