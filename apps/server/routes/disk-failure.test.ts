/*
 * Throws errors shaped like those of the file system and SQLite from a small route, and checks
 * which status and message the client gets.
 */
import { expect, it, vi } from "vitest";
import { serveRoutes } from "./routes.fixture.ts";

/**
 * This test's own folder and file, so the paths in the rows exist.
 */
const [FOLDER, FILE] = [import.meta.dirname, import.meta.filename];

// The code alone doesn't decide: EACCES on opening a file is a 403, but on spawning a program or
// connecting it stays an unexpected 500.
it.each([
  [{ code: "EACCES", syscall: "open", path: FILE }, 403, `permissions of ${FILE}`],
  [{ code: "EROFS", syscall: "open", path: `${FOLDER}/.a.md.1.0.tmp` }, 403, `disk of ${FOLDER} can`],
  [{ code: "ENOSPC", syscall: "write" }, 507, "disk is full"],
  [{ code: "SQLITE_CANTOPEN", path: `${FOLDER}/a.lock` }, 403, `permissions of ${FOLDER} `],
  [{ code: "SQLITE_FULL" }, 507, "disk is full"],
  [{ code: "SQLITE_BUSY" }, 503, "Another program"],
  [{ code: "UNKNOWN_SQLITE_ERROR_1544" }, 403, "folder can only be read"],
  [{ code: "SQLITE_READONLY_DBMOVED" }, 503, "Start the server again"],
  [{ code: "EACCES", syscall: "spawn opencode", path: "opencode" }, 500, "Unexpected"],
  [{ code: "EACCES", syscall: "connect" }, 500, "Unexpected"],
  [{ code: "EIO", syscall: "read" }, 500, "Unexpected"],
])("tells of %j with status %i", async (facts, status, message) => {
  // Keeps the errors thrown on purpose out of the test output.
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { call } = serveRoutes({}, (route) =>
    route("GET /a", { access: "none" }, () => {
      // Puts the row's fields on a plain Error, just as Node adds code, syscall and path.
      throw Object.assign(new Error("failed"), facts);
    }),
  );
  expect(await call("GET", "/a")).toMatchObject({
    status,
    body: { message: expect.stringContaining(message) },
  });
});
