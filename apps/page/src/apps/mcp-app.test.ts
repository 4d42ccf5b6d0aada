/*
 * Sends link requests through answerApp with a real Consent, recording both the address in the
 * question and the one opened.
 */
import { expect, test } from "vitest";
import { Consent } from "./consent.ts";
import { answerApp } from "./mcp-app.ts";

test("an App's link is shown as the browser will read it, and that is what opens", async () => {
  const seen: string[] = [];
  // The length after a push is above 0, so each question gets a yes.
  const host = {
    consent: new Consent(async ({ details }) => seen.push(details) > 0),
    openLink: async (url: string) => void seen.push(url),
  };
  const place = { address: { baseUrl: "", token: "" }, workspaceId: "w", conversationId: null };
  const names = { serverName: "", toolName: "", resourceUri: "", reference: { projectedToolName: "" } };
  const app = { ...names, launchId: "", lease: { id: "", place, endsAt: 0 }, html: "", csp: {} };
  const open = (url: string) => answerApp({ method: "ui/open-link", params: { url } }, { place, app, host });
  await open("https://good.example\t\n.evil.example");
  // One entry comes from the question, the other from openLink.
  expect(seen).toEqual(Array(2).fill("https://good.example.evil.example/"));
  // Passes the scheme pattern but has no host, so it can't be parsed.
  await expect(open("https://")).rejects.toThrow("Only pages of the web");
});
