// Adds routes with a rule that says who may call them, which workspace they concern and what their body holds.

import { ApiError } from "@tidewell/base/errors.ts";
import { asText, ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import * as z from "zod";
import { requireClientScope } from "../core/auth.ts";
import { type AccessLevel, addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import { ensureWritable, readJsonBody } from "../platform/http/http.ts";
import { whileFolderAnswers } from "../platform/model/silent-drive.ts";
import type { ServerConfig, TokenScope, WorkspaceInfo } from "../platform/model/types.ts";
import { resolveWorkspace } from "./resolve.ts";

/** The checks before a handler runs, in the order of these members. A refused request has changed nothing. */
export interface RouteRule {
  /** Who may call the route; "client" by default. */
  access?: AccessLevel;
  /**
   * True if a read-only server must refuse the route. By default true for all methods but GET, and false for routes
   * without a login.
   */
  writes?: boolean;
  /** The least scope of the caller's token. By default "collaborator" for a client's write, and any scope otherwise. */
  scope?: TokenScope;
  /** Finds the workspace of "/workspace/:id", if the usual way doesn't fit. */
  workspace?: (config: ServerConfig, id: string, context: RouteContext) => Promise<WorkspaceInfo>;
  /** The members of a JSON body. Without this schema, the handler reads the body itself. */
  body?: z.ZodType;
  closesOnFailure?: boolean;
}

type ParamName<Pattern extends string> = Pattern extends `${string}:${infer Rest}`
  ? Rest extends `${infer Name}/${infer After}`
    ? Name | ParamName<After>
    : Rest
  : never;

type Context<Pattern extends string, Rule> = Omit<RouteContext, "params"> & {
  params: Record<ParamName<Pattern>, string>;
} & (Pattern extends `${string} /workspace/:id${string}` ? { workspace: WorkspaceInfo } : unknown) &
  (Rule extends { body: infer Schema } ? { body: z.output<Schema> } : unknown);

type Answer = Response | Promise<Response>;

type AnyHandler = (context: RouteContext & { workspace?: WorkspaceInfo; body?: unknown }) => Answer;

/** Adds a route to the table. A pattern looks like "GET /workspace/:id/skills". */
export type AddRoute = ReturnType<typeof routeAdder>;

export function routeAdder(routes: Route[]) {
  function add<Pattern extends string>(
    pattern: Pattern,
    handler: (context: Context<Pattern, RouteRule>) => Answer,
  ): void;
  function add<Pattern extends string, Rule extends RouteRule>(
    pattern: Pattern,
    rule: Rule,
    handler: (context: Context<Pattern, Rule>) => Answer,
  ): void;
  function add(pattern: string, ...given: [AnyHandler] | [RouteRule, AnyHandler]): void {
    const [rule, handler] = given.length === 1 ? [{}, given[0]] : given;
    const [method = "", path = ""] = pattern.split(" ");
    const { access = "client", writes = method !== "GET" && access !== "none", closesOnFailure } = rule;
    const scope = rule.scope ?? (writes && access === "client" ? "collaborator" : undefined);
    const namesWorkspace = path.startsWith("/workspace/:id");
    const findWorkspace = rule.workspace ?? resolveWorkspace;

    const answer = async (context: RouteContext) => {
      if (writes) ensureWritable(context.config);
      if (scope) requireClientScope(context, scope);
      const { config, params } = context;
      const workspace = namesWorkspace ? await findWorkspace(config, params.id ?? "", context) : undefined;
      const body = rule.body && (await readFields(context.request, rule.body));
      const handle = () => handler({ ...context, workspace, body });
      const isHere = workspace && workspace.workspaceType !== "remote";
      return isHere ? whileFolderAnswers(workspace.path, handle) : handle();
    };
    addRoute(routes, method, path, access, answer, { closesOnFailure });
  }
  return add;
}

/** Reads the body by a schema, whose messages become the errors. A body that is not an object counts as empty. */
export async function readFields<Schema extends z.ZodType>(
  request: Request,
  schema: Schema,
): Promise<z.output<Schema>> {
  const { data, error } = schema.safeParse(ensurePlainObject(await readJsonBody(request)));
  if (!error) return data;
  throw new ApiError(400, "invalid_payload", error.issues[0]?.message ?? "The body is not as expected");
}

// Schemas for loose members. Clients have always been free to send other values, so a value that is not text counts as
// missing.

/** Gives the trimmed text, or undefined if it is blank. */
export const optionalText = z.unknown().optional().transform(nonBlank);

export const requiredText = (message: string) => z.preprocess(nonBlank, z.string(message));

/** Turns numbers and other simple values into texts. A missing value becomes an empty text. */
export const looseText = z.unknown().optional().transform(asText);

/** Accepts a value that is checked later. */
export const anyValue = z.unknown().optional();
export const anyFields = z.looseObject({});
