import { writeFile } from "node:fs/promises";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { connect, rootCertificates } from "node:tls";
import { expect, onTestFinished, test } from "vitest";
import { cert, key } from "../../apps/desktop/shell/certificate.fixture.ts";
import { temporaryFolder } from "../../tests/support/server.ts";
import { readSystemCaCertificates, trusting } from "./system-authorities.ts";

test("reads the first bundle that holds certificates, and trusts them whatever else lies there", async () => {
  const folder = await temporaryFolder();
  const [empty, bundle] = [join(folder, "empty"), join(folder, "bundle")];
  const broken = "-----BEGIN CERTIFICATE-----\nTm90IG9uZQ==\n-----END CERTIFICATE-----";
  await writeFile(empty, "# none");
  await writeFile(bundle, `# Ours\n${broken}\n${cert}\n\n${rootCertificates[0]}\n`);
  const read = () => readSystemCaCertificates([join(folder, "missing"), empty, bundle]);
  expect(await read()).toEqual([broken, cert, rootCertificates[0]]);

  const server = createServer({ key, cert });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const secureContext = await trusting(read);
  const isTrusted = await new Promise((resolve, reject) => {
    const socket = connect({ port, servername: "localhost", secureContext });
    socket.on("secureConnect", () => resolve(socket.authorized)).on("error", reject);
    onTestFinished(() => void socket.destroy());
  });
  expect(isTrusted).toBe(true);
});
