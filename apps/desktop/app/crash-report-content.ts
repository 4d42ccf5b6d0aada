// What a crash report may say: which code failed, in which build, for whom. Messages, paths and addresses can hold
// anything that the user works with, so a report consists of what is named here and of nothing else.
import type { ErrorEvent, Event, Exception, NodeOptions } from "@sentry/node";
import { errorCode } from "@tidewell/base/errors.ts";

type TransactionEvent = Parameters<NonNullable<NodeOptions["beforeSendTransaction"]>>[0];

const TAGS = ["app", "app_version", "distribution", "packaged", "org_id", "surface", "route", "method"];

export function errorReport(event: ErrorEvent, failure: unknown): ErrorEvent {
  const values = event.exception?.values?.map(exceptionReport) ?? [];
  const last = values.at(-1);
  // The error's code stands in for a system error's message, which would hold a path.
  if (last) last.value = /^[A-Z][A-Z0-9_]{2,40}$/.exec(errorCode(failure) ?? "")?.[0];
  return { type: undefined, ...commonReport(event), exception: { values } };
}

/** Reports how long something took. A request is named by its kind, anything else by its operation. */
export function transactionReport(event: TransactionEvent): TransactionEvent {
  const [, method, path] = /^([A-Z]+) (\/.*)$/.exec(event.transaction ?? "") ?? [];
  return {
    type: "transaction",
    ...commonReport(event),
    start_timestamp: event.start_timestamp,
    transaction: path ? `${method} ${routeKind(path)}` : event.contexts?.trace?.op,
  };
}

/** Turns "/workspace/ws_1/files/letter.txt" into its kind, "/workspace/:id/files". */
export function routeKind(route: string): string {
  const [, first = "", , family = ""] = route.split("/");
  const kind = first === "workspace" || first === "w" ? `/${first}/:id/${family}` : `/${first}`;
  return /^[a-z0-9/:-]{1,60}$/.test(kind) ? kind : "/:other";
}

function commonReport(event: Event): Omit<Event, "type"> {
  const {
    event_id,
    timestamp,
    level,
    platform,
    release,
    environment,
    tags = {},
    user,
    contexts = {},
  } = event;
  const { trace } = contexts;
  return {
    event_id,
    timestamp,
    level,
    platform,
    release,
    environment,
    tags: Object.fromEntries(Object.entries(tags).filter(([name]) => TAGS.includes(name))),
    user: user && { id: user.id },
    contexts: {
      app: contexts.app,
      tidewell_cloud: contexts.tidewell_cloud,
      trace: trace && {
        trace_id: trace.trace_id,
        span_id: trace.span_id,
        op: trace.op,
        status: trace.status,
      },
    },
  };
}

function exceptionReport({ type = "", stacktrace, mechanism }: Exception): Exception {
  const frames = stacktrace?.frames?.map(({ function: name, filename, lineno, colno, in_app }) => ({
    function: name,
    // Only the file's name: the folders above it name the user.
    filename: filename?.split(/[\\/]/).at(-1),
    lineno,
    colno,
    in_app,
  }));
  return {
    type: /^[A-Z][A-Za-z]{0,49}$/.test(type) ? type : "Error",
    mechanism: mechanism && { type: mechanism.type, handled: mechanism.handled },
    stacktrace: { frames },
  };
}
