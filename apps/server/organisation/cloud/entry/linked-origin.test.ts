import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { testHome } from "../../../platform/store/store.fixture.ts";
import { exactEnterpriseOrigin, readLinkedOrvikOrigin } from "./linked-origin.ts";

it.each([
  ["https://Acme.example", "https://acme.example"],
  ["https://acme.example:8443/api/orvik/", "https://acme.example:8443"],
  ["http://acme.example", null],
  ["https://user:word@acme.example", null],
  ["https://acme.example/?next=1", null],
  ["https://acme.example/#top", null],
  ["not-a-url", null],
  [42, null],
])("takes %s for %s", (value, origin) => {
  expect(exactEnterpriseOrigin(value)).toBe(origin);
});

it("trusts the organisation's control plane once the desktop has recorded a completed link", async () => {
  const path = join(testHome().folder, "desktop-bootstrap.json");
  const linked = async (text: string) => {
    await writeFile(path, text);
    return readLinkedOrvikOrigin({ path });
  };
  const baseUrl = "https://acme.example/api/orvik";
  const link = { completedAt: "2026-01-01T00:00:00Z", baseUrl };
  await expect(readLinkedOrvikOrigin({ path })).resolves.toBeNull();
  await expect(linked(`{ /* ours */ "organizationLink": ${JSON.stringify(link)} }`)).resolves.toBe(
    "https://acme.example",
  );
  await expect(linked(JSON.stringify({ baseUrl }))).resolves.toBeNull();
  await expect(
    linked(JSON.stringify({ organizationLink: { ...link, completedAt: " " } })),
  ).resolves.toBeNull();
  await expect(linked("{ not json")).resolves.toBeNull();
  await expect(readLinkedOrvikOrigin({ path: join(path, "..") })).resolves.toBeNull();
  const reason = new Error("too late");
  await expect(readLinkedOrvikOrigin({ path, signal: AbortSignal.abort(reason) })).rejects.toBe(reason);
});
