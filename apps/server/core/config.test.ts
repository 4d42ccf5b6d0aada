/*
 * Checks how the command line, the environment and server.json are merged into one server
 * configuration, using real files in a temporary folder. Before each test the settings path is
 * pointed into a new, empty folder, so a test that never calls `save` runs without a settings
 * file. The other tests write that file with `save`, set variables with `setEnv` and pass
 * arguments to `resolveWith`, which sends them through the real argument parser. Variables and
 * folder are cleared after each test, so nothing leaks into the next one.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { parseCliArgs } from "./cli.ts";
import { resolveServerConfig } from "./config.ts";

let folder: string;
let configPath: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tidewell-config-"));
  configPath = join(folder, "server.json");
  // `resolveServerConfig` takes this path when the command line names none, which keeps the tests
  // off the settings of whoever runs them.
  vi.stubEnv("TIDEWELL_SERVER_CONFIG", configPath);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

const resolveWith = (...argv: string[]) => resolveServerConfig(parseCliArgs(argv));
const save = (content: unknown) => writeFileSync(configPath, JSON.stringify(content));
/**
 * The values stay until `afterEach`, so a second call within one test adds to the first or
 * replaces the same names.
 */
const setEnv = (values: Record<string, string>) => {
  for (const [name, value] of Object.entries(values)) vi.stubEnv(name, value);
};

describe("sources", () => {
  it("give the defaults when none says anything", async () => {
    const config = await resolveWith();
    expect(config).toMatchObject({
      host: "127.0.0.1",
      port: 8787,
      configPath,
      approval: { mode: "manual", timeoutMs: 30_000 },
      corsOrigins: ["*"],
      workspaces: [],
      authorizedRoots: [],
      readOnly: false,
      tokenSource: "generated",
      hostTokenSource: "generated",
      logFormat: "pretty",
      logRequests: true,
    });
    // Each token is drawn by its own `shortId` call. The source fields above would look the same
    // if one value were used twice.
    expect(config.token).not.toBe(config.hostToken);
  });

  it("are asked in the order command line, environment, file", async () => {
    save({
      host: "file",
      port: 1,
      token: "file",
      hostToken: "file",
      approval: { mode: "auto", timeoutMs: 1 },
    });
    setEnv({ TIDEWELL_HOST: "env", TIDEWELL_PORT: "2", TIDEWELL_TOKEN: "env" });
    // The port is in all three sources and 3 wins over 2 and 1. The host has no argument, so the
    // environment decides, and the host token is only in the file.
    expect(await resolveWith("--token", "cli", "--port", "3")).toMatchObject({
      host: "env",
      port: 3,
      token: "cli",
      tokenSource: "cli",
      hostToken: "file",
      hostTokenSource: "file",
      approval: { mode: "auto", timeoutMs: 1 },
    });
  });

  it("may give the tokens in files, which have to hold one", async () => {
    const path = join(folder, "token");
    writeFileSync(path, "from-a-file\n");
    setEnv({ TIDEWELL_TOKEN: "env" });
    // A token given directly beats its token file: `--host-token` wins and the file beside it
    // isn't read. A token file still counts as command line, so it beats TIDEWELL_TOKEN and
    // reports "cli".
    const config = await resolveWith("--token-file", path, "--host-token-file", path, "--host-token", "cli");
    expect(config).toMatchObject({ token: "from-a-file", tokenSource: "cli", hostToken: "cli" });
    // TIDEWELL_TOKEN is still set here. An empty token file must stop the start and not fall
    // through to that value.
    for (const text of ["", "two words"]) {
      writeFileSync(path, text);
      await expect(resolveWith("--token-file", path)).rejects.toThrow(`${path} does not hold one token`);
    }
    await expect(resolveWith("--token-file", folder)).rejects.toThrow(`${folder} can't be read (EISDIR)`);
  });

  it("are passed over where an address or a token is empty", async () => {
    save({ host: "file", token: "file", hostToken: "" });
    // A text of blanks counts as empty too, so " " lets the file's token through.
    setEnv({ TIDEWELL_HOST: "", TIDEWELL_TOKEN: " ", TIDEWELL_HOST_TOKEN: "" });
    const config = await resolveWith("--token", "", "--host", "");
    expect(config).toMatchObject({ host: "file", token: "file", tokenSource: "file" });
    // The host token is empty in the file as well, so no source is left and one is generated. The
    // pattern demands at least one character.
    expect(config).toMatchObject({ hostTokenSource: "generated", hostToken: expect.stringMatching(/./) });
  });

  it("give a token without the blanks around it, which no client could send", async () => {
    save({ hostToken: "file\n" });
    setEnv({ TIDEWELL_TOKEN: " env " });
    expect(await resolveWith()).toMatchObject({ token: "env", hostToken: "file" });
  });

  // Each row sets at most one variable over the file saved below. The port "abc" gives the default
  // 8787 and not the file's 9, because only the first source with a value is asked for a number.
  // The unknown format "xml" does fall through to the file's "json". The mode has to be exactly
  // "auto", so "AUTO" means manual.
  it.each([
    [{ TIDEWELL_PORT: "abc" }, { port: 8787 }],
    [{ TIDEWELL_READONLY: "off" }, { readOnly: false }],
    [{ TIDEWELL_LOG_REQUESTS: "on" }, { logRequests: true }],
    [{ TIDEWELL_LOG_FORMAT: " Text " }, { logFormat: "pretty" }],
    [{ TIDEWELL_LOG_FORMAT: "xml" }, { logFormat: "json" }],
    [{ TIDEWELL_APPROVAL_MODE: "AUTO" }, { approval: { mode: "manual", timeoutMs: 30_000 } }],
    [{}, { port: 9, readOnly: true, logRequests: false, approval: { mode: "auto", timeoutMs: 30_000 } }],
  ])("with the environment %j over the file give %j", async (env, expected) => {
    // The approval has no `timeoutMs`, so the rows that check it expect the default of 30 seconds.
    save({ port: 9, readOnly: true, logFormat: "json", logRequests: false, approval: { mode: "auto" } });
    setEnv(env);
    expect(await resolveWith()).toMatchObject(expected);
  });

  it("protect a read-only server by any word for on", async () => {
    // There is no file here, so a word that `parseFlag` didn't know would end at the default
    // `false` and leave the server writable.
    for (const word of ["on", " true", "YES", "1"]) {
      setEnv({ TIDEWELL_READONLY: word });
      expect((await resolveWith()).readOnly, word).toBe(true);
    }
  });

  it("fail the start, naming the file, when it is broken", async () => {
    // The first is not JSON, the next two are JSON but no object, and the last has a text where a
    // workspace object belongs. A missing file, in contrast, is no error.
    for (const content of ["{", "[]", '"text"', '{"workspaces": ["/a"]}']) {
      writeFileSync(configPath, content);
      await expect(resolveWith()).rejects.toThrow(configPath);
    }
  });
});

describe("workspaces", () => {
  it("come from one source, with paths from the working directory, or else from the file's folder", async () => {
    const paths = async (...argv: string[]) =>
      (await resolveWith(...argv)).workspaces.map(({ path }) => path);
    save({ workspaces: [{ path: "/file" }, { path: "beside" }] });
    expect(await paths()).toEqual(["/file", join(folder, "beside")]);
    // The variable replaces the file's list and isn't added to it. The blank behind the comma is
    // not part of the path.
    setEnv({ TIDEWELL_WORKSPACES: "env, /abs" });
    expect(await paths()).toEqual([resolve("env"), "/abs"]);
    const fromCli = await resolveWith("--workspace", "cli");
    expect(fromCli.workspaces.map(({ path }) => path)).toEqual([resolve("cli")]);
    // The file lists no roots, so the named folder is the only one authorised.
    expect(fromCli.authorizedRoots).toEqual([resolve("cli")]);
  });

  it("are one for each folder, however often and in whatever spelling it is named", async () => {
    // The folder's name is stored as "u" plus a combining diaeresis, but typed below with the
    // single character. Both look alike and differ as strings, so comparing paths as typed would
    // give two workspaces.
    const stored = join(folder, "Bu\u0308ro");
    mkdirSync(stored);
    const typed = join(folder, "B\u00fcro");
    const { workspaces } = await resolveWith(
      "--workspace",
      typed,
      "--workspace",
      stored,
      "--workspace",
      `${typed}/`,
    );
    expect(workspaces.map(({ path }) => path)).toEqual([stored]);
  });

  it("never hold the server's own settings, but in the person's home", async () => {
    vi.stubEnv("HOME", join(folder, "home"));
    mkdirSync(join(folder, "home/.config/tidewell"), { recursive: true });
    symlinkSync(folder, join(folder, "home/link"));
    // The refused folders are the one with server.json, the one above it, a link that leads to it,
    // and the parent of the settings folder in the home.
    for (const path of [folder, dirname(folder), join(folder, "home/link"), join(folder, "home/.config")])
      await expect(resolveWith("--workspace", path), path).rejects.toThrow("settings and keys lie there");
    // The same "." that fails when named on the command line is only dropped with a warning when
    // it is saved, so one bad entry doesn't keep the server from starting.
    save({ workspaces: [{ path: "." }, { path: "home" }, { path: "site" }] });
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    expect((await resolveWith()).workspaces.map(({ name }) => name)).toEqual(["home", "site"]);
    expect(warn).toHaveBeenCalledOnce();
    warn.mockRestore();
  });

  it("share the server's engine, and its directory when there is one workspace", async () => {
    const engine = ["--opencode-base-url", "http://engine", "--opencode-directory", "/x"];
    const [single] = (await resolveWith("--workspace", "/a", ...engine)).workspaces;
    expect(single).toMatchObject({ baseUrl: "http://engine", directory: "/x" });
    // With two workspaces the engine's directory can't belong to both, so neither gets it. The
    // engine's address still fills the gap of "/b".
    save({ workspaces: [{ path: "/a", baseUrl: "http://own" }, { path: "/b" }] });
    const { workspaces } = await resolveWith(...engine);
    expect(workspaces.map(({ baseUrl }) => baseUrl)).toEqual(["http://own", "http://engine"]);
    expect(workspaces.every(({ directory }) => directory === undefined)).toBe(true);
  });

  it("on another host are not given the credentials of the server's engine", async () => {
    // The remote entry brings its own address, so its password stays undefined, while the local
    // one gets the server's.
    save({ workspaces: [{ workspaceType: "remote", baseUrl: "http://other" }, { path: "/a" }] });
    const { workspaces } = await resolveWith("--opencode-password", "secret");
    expect(workspaces.map(({ opencodePassword }) => opencodePassword)).toEqual([undefined, "secret"]);
  });

  it("without a path, like blank roots, authorise nothing", async () => {
    const remote = { workspaceType: "remote", baseUrl: "http://other" };
    save({ workspaces: [remote, { path: "/a" }] });
    expect((await resolveWith()).authorizedRoots).toEqual(["/a"]);
    // Resolved against the file's folder, "" would authorise that folder itself, where the
    // settings lie.
    save({ workspaces: [remote], authorizedRoots: ["", " ", "roots"] });
    expect((await resolveWith()).authorizedRoots).toEqual([join(folder, "roots")]);
  });
});
