// Crash reports of this process and its server. They leave it only in a build that names a service for them, and only
// while someone is signed in.
import { join } from "node:path";
import { envText, parseFlag } from "@tidewell/base/env.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, nonBlank, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { DesktopDistribution } from "@tidewell/types";
import type { CommandHandlers } from "../bridge/command-table.ts";
import { errorReport, routeKind, transactionReport } from "./crash-report-content.ts";
import type { Installation } from "./installation.ts";

type Client = typeof import("@sentry/node");
type CrashReportCommand = "desktopCrashReportsSetSession" | "desktopCrashReportsClearSession";

export interface CrashReportOptions {
  installation: Pick<Installation, "isPackaged" | "rootPath" | "version">;
  distribution: DesktopDistribution;
  env?: NodeJS.ProcessEnv;
}

const MAX_CONFIG_BYTES = 64 * 1024;
const DEFAULT_TRACES_SAMPLE_RATE = 0.01;

/** The crash reports of one process: the client works for the whole process, so there is only one. */
export class CrashReports {
  #client: Client | undefined;
  #isSending = false;

  /** Returns false when this build or this start wants no reports. The client is then not even loaded. */
  async init({ installation, distribution, env = process.env }: CrashReportOptions): Promise<boolean> {
    const { dsn, tracesSampleRate } = await readBuildConfig(installation);
    if (!dsn || parseFlag(env.TIDEWELL_DESKTOP_CRASH_REPORTS_DISABLED)) return false;
    const client = await import("@sentry/node");
    const { isPackaged, version } = installation;
    const { appIdentifier, appName, flavor } = distribution;
    client.init({
      dsn,
      release: envText("TIDEWELL_CRASH_REPORTS_RELEASE", env) ?? `tidewell-desktop@${version}`,
      environment:
        envText("TIDEWELL_DESKTOP_CRASH_REPORTS_ENVIRONMENT", env) ??
        (isPackaged ? "production" : "development"),
      // The client's default integrations collect data that no report may hold, or slow the program down.
      defaultIntegrations: false,
      integrations: [
        client.dedupeIntegration(),
        client.onUncaughtExceptionIntegration(),
        client.onUnhandledRejectionIntegration(),
        client.httpIntegration({
          breadcrumbs: false,
          sessions: false,
          tracePropagation: false,
          maxRequestBodySize: "none",
        }),
      ],
      includeServerName: false,
      sendClientReports: false,
      enableRuntimeChannelInjection: false,
      traceLifecycle: "static",
      tracesSampler: () => (this.#isSending ? tracesSampleRate : 0),
      beforeSend: (event, { originalException }) =>
        this.#isSending ? errorReport(event, originalException) : null,
      beforeSendTransaction: (event) => (this.#isSending ? transactionReport(event) : null),
      initialScope: {
        tags: { app: "desktop", app_version: version, distribution: flavor, packaged: String(isPackaged) },
        contexts: { app: { app_identifier: appIdentifier, app_name: appName, app_version: version } },
      },
    });
    this.#client = client;
    const telemetry = {
      captureException: this.captureException.bind(this),
      setSession: this.setSession.bind(this),
      clearSession: this.clearSession.bind(this),
    };
    globalThis.__tidewellDesktopTelemetry = telemetry;
    return true;
  }

  /** Notes that someone has signed in. Returns false when an id is missing or reports are off. */
  setSession(session: { userId?: unknown; orgId?: unknown }): boolean {
    const [userId, orgId] = [nonBlank(session.userId), nonBlank(session.orgId)];
    if (!userId || !orgId || !this.#client) return false;
    this.#isSending = true;
    const scope = this.#client.getGlobalScope();
    scope.setUser({ id: userId });
    scope.setTag("org_id", orgId);
    scope.setContext("tidewell_cloud", { organization_id: orgId, user_id: userId });
    return true;
  }

  clearSession(): boolean {
    this.#isSending = false;
    if (!this.#client) return false;
    const scope = this.#client.getGlobalScope();
    scope.setUser(null);
    scope.setContext("tidewell_cloud", null);
    return true;
  }

  /** Returns whether the failure was reported. */
  captureException(error: unknown, { surface, route, method }: Record<string, unknown> = {}): boolean {
    if (!this.#client || !this.#isSending) return false;
    const tags = { surface, route: nonBlank(route) && routeKind(String(route)), method };
    const given = Object.entries(tags).flatMap(([name, value]) => (value ? [[name, String(value)]] : []));
    this.#client.captureException(error, { captureContext: { tags: Object.fromEntries(given) } });
    return true;
  }
}

export function crashReportCommands(reports: CrashReports): CommandHandlers<CrashReportCommand> {
  return {
    desktopCrashReportsSetSession: (_, session) => ({
      enabled: reports.setSession(ensurePlainObject(session)),
    }),
    desktopCrashReportsClearSession: () => ({ enabled: reports.clearSession() }),
  };
}

/** Reads the settings that the build has written. Without the address of a service, nothing is ever sent. */
async function readBuildConfig({ isPackaged, rootPath }: CrashReportOptions["installation"]) {
  const folder = isPackaged ? rootPath : join(rootPath, "apps/desktop/dist");
  const path = join(folder, "tidewell-crash-reports.json");
  const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_CONFIG_BYTES }).catch(() => "");
  const { dsn, tracesSampleRate } = ensurePlainObject(parseJsonOrNothing(text));
  // The rate may come as a number or as text; blank text is no rate.
  const rate = typeof tracesSampleRate === "number" ? tracesSampleRate : Number(nonBlank(tracesSampleRate));
  return {
    dsn: nonBlank(dsn),
    tracesSampleRate: rate >= 0 && rate <= 1 ? rate : DEFAULT_TRACES_SAMPLE_RATE,
  };
}
