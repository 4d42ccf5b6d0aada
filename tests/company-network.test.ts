// Tests a network in which a proxy is the only way out, and services have certificates of the company's own authority.
import { promises as dns } from "node:dns";
import { externalFetch } from "@tidewell/base/transports.ts";
import { expect, test, vi } from "vitest";
import { probeCloudEndpointTransport } from "../apps/server/diagnostics/probe/agent-context-transport-probe.ts";
import { createDiagnosticTextGate } from "../apps/server/diagnostics/text-safety.ts";
import {
  assertLocalManagedMcpUrl,
  createLocalManagedMcpGuardedFetch,
} from "../apps/server/mcp/managed/egress-guard.ts";
import { enterCompanyNetwork } from "./support/company-network.ts";
import { startTestServer } from "./support/server.ts";

test("requests go through the proxy, but for its exceptions", async () => {
  // The list asked collects what reaches the proxy, so it tells a request that went through it
  // from one that tried the direct way.
  const { asked } = await enterCompanyNetwork();
  const read = async (url: string) => (await externalFetch(url)).text();
  expect(await read("https://models.company.example/v1")).toBe("from the company");
  expect(await read("http://news.company.example/today")).toBe("from the company");
  await expect(read("https://elsewhere.example/")).rejects.toThrow();
  // The entry names the parent domain and must cover models.company.example as well. The direct
  // way leads nowhere in this network, so the request that worked before now fails.
  vi.stubEnv("NO_PROXY", "company.example");
  await expect(read("https://models.company.example/v1")).rejects.toThrow();
  // For HTTPS the proxy is told host and port, for plain HTTP the full address. The refused host
  // is listed because the proxy was asked; the last request is missing because it went past it.
  expect(asked).toEqual([
    "models.company.example:443",
    "http://news.company.example/today",
    "elsewhere.example:443",
  ]);
});

test("a workspace on another computer answers, its events too", async () => {
  const heard: string[] = [];
  // This handler plays the other computer. It reads the body to its end before it notes the
  // request, and leaves the event stream open, so an answer that is passed on only when complete
  // would not arrive.
  await enterCompanyNetwork(async (request, response) => {
    let body = "";
    for await (const piece of request) body += piece;
    heard.push(`${request.method} ${request.url} ${request.headers.authorization} ${body}`);
    if (!request.url?.endsWith("/event")) return response.end("planned");
    response.writeHead(200, { "content-type": "text/event-stream" });
    return response.write('data: {"type":"server.connected","properties":{}}\n\n');
  });
  const server = await startTestServer();
  const body = { baseUrl: "https://team.company.example/workspace/plans", tidewellToken: "their-token" };
  const added = await server.call("POST", "/workspaces/remote", { as: "host", body });
  const mount = `/workspace/${added.body.activeId}/opencode`;
  const planned = await server.call("POST", `${mount}/session`, { body: { title: "Plan" } });
  expect(planned).toMatchObject({ status: 200, body: "planned" });
  // The local workspace path is replaced by the remote one, and the client's token by the one
  // stored for the remote workspace. Only the last request is compared, since adding the workspace
  // may send some too.
  expect(heard.at(-1)).toBe('POST /workspace/plans/opencode/session Bearer their-token {"title":"Plan"}');

  const stream = await fetch(`${server.url}${mount}/event`, {
    headers: { authorization: "Bearer client-token" },
  });
  // Reads one chunk and stops; waiting for the end would hang, because the handler doesn't end the
  // stream.
  const { value } = (await stream.body?.getReader().read()) ?? {};
  expect(new TextDecoder().decode(value)).toContain("server.connected");
});

test("MCP servers with a sign-in are reached by names that only the proxy knows, never inside the network", async () => {
  const { asked } = await enterCompanyNetwork();
  const url = "https://mcp.company.example/mcp";
  const guardedFetch = createLocalManagedMcpGuardedFetch();
  await assertLocalManagedMcpUrl(url);
  expect(await (await guardedFetch(url, { method: "POST", body: "{}" })).text()).toBe("from the company");
  // One item although the address was also checked on its own: the check alone sends nothing to
  // the proxy.
  expect(asked).toEqual(["mcp.company.example:443"]);

  // From here the name resolves inside the network, to a private address, and the address that was
  // accepted above is refused.
  vi.spyOn(dns, "lookup").mockResolvedValue([{ address: "10.1.2.3", family: 4 }] as never);
  await expect(assertLocalManagedMcpUrl(url)).rejects.toThrow("private or reserved");
  await expect(guardedFetch(url)).rejects.toThrow("private or reserved");
  await expect(guardedFetch("https://10.1.2.3/mcp")).rejects.toThrow("private or reserved");
  // The count hasn't changed, so the refused requests were stopped before the proxy heard of them.
  expect(asked).toHaveLength(1);
});

test("the diagnosis finds no fault with a certificate that is trusted here", async () => {
  const { asked } = await enterCompanyNetwork();
  const probe = (endpointUrl: string) =>
    probeCloudEndpointTransport({
      endpointUrl,
      performProbe: true,
      textGate: createDiagnosticTextGate(),
    });
  expect(await probe("https://cloud.company.example/mcp/agent")).toMatchObject({
    ...{ verifiedHandshake: "ok", tls13Handshake: "ok", tls12Handshake: "ok" },
    ...{ dnsResolved: true, tcpConnected: true, servedChainLength: 1 },
  });
  // The handshakes may each open a connection, so the set compares where they went and not how
  // many there were.
  expect(new Set(asked)).toEqual(new Set(["cloud.company.example:443"]));
  expect(await probe("https://elsewhere.example/mcp/agent")).toMatchObject({
    ...{ verifiedHandshake: "failed", verifyErrorCode: "ECONNREFUSED", tcpConnected: false },
  });
});
