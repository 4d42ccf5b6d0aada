// Routes that say by themselves who may call them, which workspace they are about and what their body holds.

import { ApiError } from "@tidewell/base/errors.ts";
import { asText, ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import * as z from "zod";
import { requireClientScope } from "../core/auth.ts";
import { type AccessLevel, addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import { ensureWritable, readJsonBody } from "../platform/http/http.ts";
import { whileFolderAnswers } from "../platform/model/silent-drive.ts";
import type { ServerConfig, TokenScope, WorkspaceInfo } from "../platform/model/types.ts";
import { resolveWorkspace } from "./resolve.ts";

/** Checked in the order of its members; whatever is refused has changed nothing. */
export interface RouteRule {
  /** "client" unless said otherwise. */
  access?: AccessLevel;
  /** Refused on a read-only server. Everything but GET, and what checks no login, unless said otherwise. */
  writes?: boolean;
  /** What the caller's token must allow: "collaborator" for a client's write, else any, unless said otherwise. */
  scope?: TokenScope;
  /** How the workspace of "/workspace/:id" is found, where not as usual. */
  workspace?: (config: ServerConfig, id: string, context: RouteContext) => Promise<WorkspaceInfo>;
  /** The members of a JSON body. Without it the handler reads the body itself, if there is one. */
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

/** Adds routes to the table; a pattern is written "GET /workspace/:id/skills". */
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

/** The body by its schema, whose messages are the refusals. A body that is not an object has no members. */
export async function readFields<Schema extends z.ZodType>(
  request: Request,
  schema: Schema,
): Promise<z.output<Schema>> {
  const { data, error } = schema.safeParse(ensurePlainObject(await readJsonBody(request)));
  if (!error) return data;
  throw new ApiError(400, "invalid_payload", error.issues[0]?.message ?? "The body is not as expected");
}

// Members as clients have always been free to send them: a value that is not text counts as missing.

/** The trimmed text, or undefined if it is blank. */
export const optionalText = z.unknown().optional().transform(nonBlank);

export const requiredText = (message: string) => z.preprocess(nonBlank, z.string(message));

/** Numbers and the like become texts; empty for nothing. */
export const looseText = z.unknown().optional().transform(asText);

/** For a value that is checked later. */
export const anyValue = z.unknown().optional();
export const anyFields = z.looseObject({});
