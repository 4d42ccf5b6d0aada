// A network whose only way out is a proxy. Its services have a certificate of the network's own authority. Through the
// proxy, every name below "company.example" leads to one service on this computer. Without the proxy, these names lead
// nowhere.
import { writeFile } from "node:fs/promises";
import { createServer, type RequestListener } from "node:http";
import { createServer as createTlsServer } from "node:https";
import { type AddressInfo, connect, type Server, type Socket } from "node:net";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { temporaryFolder } from "./server.ts";

/** Key for tests alone; its certificate is valid until 2126. */
const KEY = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgHUqzfJPsZXOsE0Yf
JNetH2th6+g1vfdWdEe09UqAGmKhRANCAARuZGFOGdiabMqr25MyRjrW3lhuE9jv
GIdjoSnedFY2ppV8WC4tuC5Uct3xYPogRszzeszz4yKLUUc/aWPvUpRa
-----END PRIVATE KEY-----`;
const CERTIFICATE = `-----BEGIN CERTIFICATE-----
MIIBvDCCAWKgAwIBAgIUJdvtqzwxrVm99Y9NuTtcKiaRjWcwCgYIKoZIzj0EAwIw
GjEYMBYGA1UEAwwPY29tcGFueS5leGFtcGxlMCAXDTI2MTIyNzE2NTEzN1oYDzIx
MjYxMjAzMTY1MTM3WjAaMRgwFgYDVQQDDA9jb21wYW55LmV4YW1wbGUwWTATBgcq
hkjOPQIBBggqhkjOPQMBBwNCAARuZGFOGdiabMqr25MyRjrW3lhuE9jvGIdjoSne
dFY2ppV8WC4tuC5Uct3xYPogRszzeszz4yKLUUc/aWPvUpRao4GDMIGAMB0GA1Ud
DgQWBBRdaaWtfHwDuzc6NxMwkulq4gcN/TAfBgNVHSMEGDAWgBRdaaWtfHwDuzc6
NxMwkulq4gcN/TAPBgNVHRMBAf8EBTADAQH/MC0GA1UdEQQmMCSCD2NvbXBhbnku
ZXhhbXBsZYIRKi5jb21wYW55LmV4YW1wbGUwCgYIKoZIzj0EAwIDSAAwRQIgSw6j
oHfPGWNNcP0gtSveQCB19IE5p3+JUjyJ+PeLbCYCIQDdl51IPLIPCukcKWO4jZkF
/c2u8at+gw4CfLxC6+iB5g==
-----END CERTIFICATE-----`;

export interface CompanyNetwork {
  /** Requests to the proxy: "mcp.company.example:443" for a tunnel, or a whole address without encryption. */
  asked: string[];
  /** File with the authority's certificate, which stands in for the system's own list. */
  authorityFile: string;
}

/** Sets the environment for the current test. It counts for modules that send their first request after this. */
export async function enterCompanyNetwork(
  serve: RequestListener = (_request, response) => response.end("from the company"),
): Promise<CompanyNetwork> {
  const service = createTlsServer({ key: KEY, cert: CERTIFICATE }, serve);
  const servicePort = await listen(service);
  const asked: string[] = [];
  const proxy = createServer((request, response) => {
    asked.push(request.url ?? "");
    serve(request, response);
  });
  proxy.on("connect", ({ url = "" }, client) => {
    asked.push(url);
    if (!/^([\w-]+\.)*company\.example:/.test(url)) {
      client.end("HTTP/1.1 403 Forbidden\r\n\r\n");
      return;
    }
    client.write("HTTP/1.1 200 OK\r\n\r\n");
    const way = connect(servicePort, "127.0.0.1");
    for (const end of [way, client]) end.on("error", () => [way, client].map((one) => one.destroy()));
    client.pipe(way).pipe(client);
  });
  const proxyPort = await listen(proxy);
  const authorityFile = join(await temporaryFolder(), "authority.pem");
  await writeFile(authorityFile, CERTIFICATE);
  for (const name of ["http_proxy", "https_proxy", "no_proxy", "HTTP_PROXY", "NO_PROXY"])
    vi.stubEnv(name, "");
  vi.stubEnv("HTTPS_PROXY", `127.0.0.1:${proxyPort}`);
  vi.stubEnv("HTTP_PROXY", `http://127.0.0.1:${proxyPort}`);
  vi.stubEnv("NODE_EXTRA_CA_CERTS", authorityFile);
  onTestFinished(() => void vi.unstubAllEnvs());
  return { asked, authorityFile };
}

async function listen(server: Server): Promise<number> {
  const sockets = new Set<Socket>();
  server.on("connection", (socket) => sockets.add(socket));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    for (const socket of sockets) socket.destroy();
    server.close();
  });
  return (server.address() as AddressInfo).port;
}
