// Gives each test a home of its own, and access to its database from outside the store.
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "libsql";
import { onTestFinished } from "vitest";
import { testConfig } from "../model/config.fixture.ts";
import type { ServerConfig } from "../model/types.ts";

export interface TestHome {
  folder: string;
  database: string;
  config: ServerConfig;
}

/** Makes an empty folder, in which the state directory does not exist yet. */
export function testHome(overrides: Partial<ServerConfig> = {}): TestHome {
  const folder = mkdtempSync(join(tmpdir(), "tidewell-store-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 20 }));
  const configPath = join(folder, "state", "server.json");
  return {
    folder,
    database: join(folder, "state", "runtime.sqlite"),
    config: testConfig({ configPath, ...overrides }),
  };
}

/** Works on the file over a separate connection, as another program would. */
export function byHand<T>(path: string, work: (database: Database.Database) => T): T {
  const database = new Database(path);
  try {
    return work(database);
  } finally {
    database.close();
  }
}
