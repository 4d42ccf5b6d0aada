// Runs the provider sync with a real store, and with a control plane and an engine in memory. A server can be killed
// between any two of its steps. The next one begins with the files of that moment.
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Transport } from "@tidewell/base/transports.ts";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { onTestFinished } from "vitest";
import type { RolloverOutcome } from "../../engine/process/pool/types.ts";
import { testConfig } from "../../platform/model/config.fixture.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import { readGlobalRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { EnvService } from "../../platform/store/env-store.ts";
import { readTidewellWorkspaceConfig } from "../../platform/store/workspace-config.ts";
import { syncManagedProviderAuth } from "./credential-delivery.ts";
import { resetManagedProviderAuthCache } from "./credential-pass.ts";
import { OWNERSHIP_RECORD_ID } from "./ownership-ledger.ts";
import { CloudProviderSync } from "./provider-sync.ts";

const ENGINE = "http://127.0.0.1:1";
const ORVIK = "https://orvik.example";
/** In memory where that is possible, as every step waits for the disk several times. */
const SCRATCH = existsSync("/dev/shm") ? "/dev/shm" : tmpdir();

/**
 * The control plane picks the offer by `orgId`, not by the token. For an organisation with an
 * offer, a token that ends with "revoked" is answered with 401.
 */
export const sessionOf = (orgId: string, token = `token-${orgId}`) => ({ baseUrl: ORVIK, orgId, token });

/**
 * One offered provider. An `id` that begins with "ipr_" is shown as a gateway provider, and a null
 * `apiKey` means that the organisation brings no key.
 */
export interface Row {
  id: string;
  source?: string;
  env: string[];
  apiKey: string | null;
}

/**
 * The control plane answers 503, the engine answers 500 to PUT and DELETE, a reload throws, or a
 * write to the variables throws. Faults can be combined. They outlive a restart, as they belong to
 * the world and not to a server.
 */
type Fault = "controlPlane" | "credentials" | "reload" | "variables";

/**
 * Holds what outlives a server: offers, faults, recorded calls and the engine's memory. A restart
 * replaces `server`, so a test must read it again afterwards, as an `env` or `sync` taken earlier
 * belongs to the killed one.
 */
export class World {
  /** The providers that each organisation offers. */
  readonly organisations = new Map<string, { llm: Row[]; gateway: Row[] | null }>();
  readonly faults = new Set<Fault>();
  /**
   * All calls: "GET <path>" and "cancelled: <reason>" for the control plane, "PUT …", "DELETE …" and "reload" for the
   * engine.
   */
  readonly calls: string[] = [];
  readonly engine = {
    isBusy: false,
    credentials: new Map<string, string>(),
    /** The engine's settings when it was last built. */
    built: "",
    outcome: undefined as RolloverOutcome | undefined,
    // Runs during the reload, before `built` is taken, and also when the reload is about to fail.
    // A test can thus act at the moment when the engine reads its settings.
    onReload: () => {},
  };
  /** Every call to the control plane waits for this promise. */
  gate: Promise<unknown> = Promise.resolve();
  readonly #folder = mkdtempSync(join(SCRATCH, "provider-sync-"));
  #lives = 0;
  /**
   * Must come after the other fields, as #start() uses them while the instance is still being
   * built.
   */
  server = this.#start();

  constructor() {
    onTestFinished(() => {
      this.server.end();
      return rm(this.#folder, { recursive: true, force: true, maxRetries: 20 });
    });
  }

  /** Kills the server, and starts it again. */
  restart(): void {
    this.server.end();
    this.server = this.#start();
  }

  /**
   * Each life gets its own folder, a copy of the one before: "0" at first, "1" after one restart.
   * Disk work that the killed server still has under way lands in the old folder and can't reach
   * the new server.
   */
  #start() {
    const home = join(this.#folder, String(this.#lives));
    if (this.#lives > 0) cpSync(join(this.#folder, String(this.#lives - 1)), home, { recursive: true });
    else mkdirSync(home);
    this.#lives += 1;
    const path = join(this.#folder, "0", "work");
    const workspace: WorkspaceInfo = { id: "ws", name: "ws", path, preset: "", workspaceType: "local" };
    const configPath = join(home, "server.json");
    const config = testConfig({ configPath, workspaces: [workspace], opencodeBaseUrl: ENGINE });
    const env = new UnreliableEnv({ path: join(home, "env.json") });
    env.hasFailed = () => this.faults.has("variables");
    // Each server has its own flag. Once it is over, new requests and reloads of the killed server
    // throw, so its leftover promises can't start anything on the engine that the next server
    // uses.
    const life = { isOver: false };
    const fetchImpl: Transport = async (input, init) => {
      if (life.isOver) throw new Error("killed");
      const url = new URL(String(input));
      return url.origin === ENGINE ? this.#answerEngine(url, init) : this.#answerControlPlane(url, init);
    };
    // The call is noted first, so failed reloads count too. `built` comes last: a fault or a
    // prepared `outcome` leaves the engine with its older settings.
    const reloadEngine = async () => {
      if (life.isOver) throw new Error("killed");
      this.calls.push("reload");
      this.engine.onReload();
      if (this.faults.has("reload")) throw new Error("the engine is away");
      if (this.engine.outcome) return this.engine.outcome;
      this.engine.built = this.#engineKnows(home);
      return { action: "reloaded_in_place" } as const;
    };
    const engineBusy = async () => this.engine.isBusy;
    const sync = new CloudProviderSync({ config, env, fetchImpl, reloadEngine, engineBusy });
    // A restart happens within one process, where the module's cache would survive. The new server
    // must know no more than its files tell.
    resetManagedProviderAuthCache();
    void sync.start();
    // Not awaited, so a test can act while the server is still starting.
    void syncManagedProviderAuth({ config, env, fetchImpl }).then(
      ({ delivered, removed }) => delivered.length + removed.length > 0 && sync.markReloadPending(),
    );
    return {
      config,
      env,
      sync,
      providers: async (): Promise<JsonRecord> =>
        (await readGlobalRuntimeOpencodeConfig(config)).provider ?? {},
      variables: async () => Object.fromEntries((await env.list()).map(({ key, value }) => [key, value])),
      ledger: () => readTidewellWorkspaceConfig(config, OWNERSHIP_RECORD_ID),
      /** Whether the engine has read all present settings. */
      isUpToDate: () => !sync.status().reloadPending && this.engine.built === this.#engineKnows(home),
      end: () => {
        life.isOver = true;
        sync.stop();
      },
    };
  }

  /**
   * Describes what the engine would read now, to be compared with `built`. The credentials are
   * sorted, as a different order of delivery would otherwise look like a change.
   */
  #engineKnows(home: string): string {
    const file = ensurePlainObject(
      JSON.parse(readFileSync(join(home, "runtime-opencode-config.json"), "utf8")),
    );
    return JSON.stringify([file.provider, [...this.engine.credentials].sort()]);
  }

  /**
   * The call is noted before the fault is checked, so refused attempts can be counted. Any method
   * other than PUT removes the credential.
   */
  #answerEngine({ pathname }: URL, init: RequestInit = {}): Response {
    const id = decodeURIComponent(pathname.replace("/auth/", ""));
    this.calls.push(`${init.method} ${id}`);
    if (this.faults.has("credentials")) return Response.json({}, { status: 500 });
    if (init.method === "PUT") this.engine.credentials.set(id, JSON.parse(String(init.body)).key);
    else this.engine.credentials.delete(id);
    return Response.json(true);
  }

  async #answerControlPlane({ pathname }: URL, init: RequestInit = {}): Promise<Response> {
    this.calls.push(`GET ${pathname}`);
    const { signal } = init;
    signal?.addEventListener("abort", () => this.calls.push(`cancelled: ${signal.reason.message}`));
    // The offer is looked up after this wait, so a change made while the request is held shows in
    // the answer. An abort rejects with the signal's reason, as fetch does.
    await Promise.race([this.gate, aborted(signal)]);
    const offered = this.organisations.get(new Headers(init.headers).get("x-tidewell-org-id") ?? "");
    if (this.faults.has("controlPlane") || !offered) return Response.json({}, { status: 503 });
    if (new Headers(init.headers).get("authorization")?.endsWith("revoked")) {
      return Response.json({}, { status: 401 });
    }
    // "/v1/llm-providers/lpr_x" splits into "", "v1", "llm-providers" and "lpr_x". A listing has
    // no fourth part, so `id` is undefined.
    const [, , family, id] = pathname.split("/");
    const isGateway = family === "inference-providers";
    const rows = isGateway ? offered.gateway : offered.llm;
    // A null list is missing and gives 404, while an empty one is a valid answer without
    // providers.
    if (!rows) return Response.json({}, { status: 404 });
    if (!id) return Response.json({ [isGateway ? "inferenceProviders" : "llmProviders"]: rows.map(shown) });
    const row = rows.find((candidate) => candidate.id === id);
    return Response.json({ [isGateway ? "inferenceProvider" : "llmProvider"]: row && shown(row) });
  }
}

class UnreliableEnv extends EnvService {
  hasFailed = () => false;

  /**
   * The fault is checked when the queued operation runs, not when it is requested. The operation
   * is then not begun, so nothing of it is stored.
   */
  override enqueueMutation<T>(operation: () => Promise<T>): Promise<T> {
    return super.enqueueMutation(() => {
      if (this.hasFailed()) throw new Error("the disk is full");
      return operation();
    });
  }
}

/**
 * Rows share the model and package. A gateway row also gives its key under each variable name,
 * such as `{ IPR_B_API_KEY: "tw_gw_b" }`.
 */
function shown({ id, source, env, apiKey }: Row) {
  const isGateway = id.startsWith("ipr_");
  const model = "gwm_01hzx3v9k2m4n6p8q0r2s4t6v8_01hzx3v9k2m4n6p8q0r2s4t6v8_01hzx3v9k2m4n6p8q0r2s4t6v8";
  const details = {
    upstreamModelId: "m",
    modelGroupId: "g",
    modelGroupName: "g",
    credentialSetId: "c",
    credentialSetName: "c",
  };
  return {
    id,
    providerId: "openai",
    name: id,
    source,
    providerConfig: { env, npm: "@ai-sdk/openai", options: { baseURL: `https://${id}.example/api/v1` } },
    models: [{ id: model, name: "M", config: { id: model }, ...details }],
    apiKey,
    ...(isGateway && {
      credentialStatus: "ready",
      apiKeys: Object.fromEntries(env.map((name) => [name, apiKey])),
    }),
  };
}

/**
 * Never resolves. Without a signal it stays pending, and the gate alone decides the race.
 */
function aborted(signal?: AbortSignal | null): Promise<never> {
  return new Promise((_resolve, reject) => {
    signal?.addEventListener("abort", () => reject(signal.reason), { once: true });
  });
}
