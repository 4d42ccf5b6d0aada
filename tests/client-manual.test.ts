// Tests the promises of docs/clients.md to people who write a client.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { startProgram } from "./support/program.ts";

const manual = await readFile("docs/clients.md", "utf8");

test("the example holds a conversation, and each route of the tables is there", async () => {
  const program = await startProgram({ env: { TIDEWELL_APPROVAL_MODE: "auto" } });
  const here = `/workspace/${program.ids[0]}`;
  await program.call("PUT", `${here}/permissions/mode`, { body: { mode: "approve" } });

  // Another conversation waits for an answer that is not the example's to give.
  const { id: other } = (await program.call("POST", `${here}/opencode/session`, { body: {} })).body;
  const askOther = `ask $here/session/${other}/prompt_async -d '{"parts":[{"type":"text","text":"/run echo other"}]}'
    until ask $here/permission | grep ${other}; do :; done >&2`;

  const [, example = ""] = /```sh\n([\s\S]*?)```/.exec(manual) ?? [];
  // Every user of the computer can read a program's options.
  expect(example).not.toMatch(/curl.*\$token/);
  const script = example
    .replace("http://127.0.0.1:8787", program.url)
    .replace("token=…", "token=client-token")
    .replace("ask $here/session/$session/prompt_async", (own) => `${askOther}\n${own}`)
    .replace("What lies here?", "/run echo allowed");
  const shell = spawn("bash", ["-c", script], { stdio: ["ignore", "pipe", "ignore"] });
  const ended = once(shell, "exit");
  expect(await text(shell.stdout)).toContain("allowed");
  expect(await ended).toEqual([0, null]);
  const waiting = (await program.call("GET", `${here}/opencode/permission`)).body;
  expect(waiting).toEqual([expect.objectContaining({ sessionID: other })]);
  await program.call("POST", `${here}/opencode/session/${other}/abort`);

  const { id } = (await program.call("GET", `${here}/opencode/session`)).body[0];
  const [ofEngine = "", ofServer = ""] = manual.split("These are the server's own:");
  const routesIn = (tables: string) => [...tables.matchAll(/^\| `([A-Z]+) ([^`]+)` \|(?: `([^`]+)`)?/gm)];
  for (const [, method = "", path = ""] of routesIn(ofEngine)) {
    if (method !== "GET" || path === "/event") continue;
    const answer = await program.call(method, `${here}/opencode${path.replace("<id>", id)}`);
    expect([path, answer.status, typeof answer.body]).toEqual([path, 200, "object"]);
  }
  expect(routesIn(ofServer).length).toBeGreaterThan(5);
  for (const [, method = "", path = "", sample] of routesIn(ofServer)) {
    const target = path.replace("/workspace/<id>", here).replace("<id>", "none");
    const filled = sample?.replace("https://…", "http://127.0.0.1:9").replaceAll("…", "sample");
    const answer = await program.call(method, target, {
      as: path.startsWith("/tokens") ? "host" : "client",
      body: filled && JSON.parse(filled),
    });
    expect(answer.body?.code, `${method} ${path}`).not.toBe("not_found");
    if (sample) expect([path, answer.status < 300]).toEqual([path, true]);
  }
});
