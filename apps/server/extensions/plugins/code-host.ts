// The code host's two public services: the API lists the files of a repository, the other one serves them.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { envText } from "@tidewell/base/env.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { externalFetch } from "@tidewell/base/transports.ts";
import {
  ensurePlainObject,
  isRecord,
  nonBlank,
  parseJsonOrNothing,
  withoutTrailingSlashes,
} from "@tidewell/base/values.ts";
import { sanitizeDiagnosticString } from "../../platform/redaction/diagnostic-text.ts";
import { MAX_COMPONENT_BYTES } from "./contracts.ts";

export interface Repository {
  owner: string;
  repo: string;
  /** Ends every request when it fires. */
  signal?: AbortSignal;
}

export interface RepositoryTree {
  /** The sha of each file, by its path from the repository's root, in the host's order. */
  files: ReadonlyMap<string, string>;
  /** True if the host has left files out. */
  truncated: boolean;
}

const API = { name: "TIDEWELL_GITHUB_API_BASE", fallback: "https://api.github.com" };
const RAW = { name: "TIDEWELL_GITHUB_RAW_BASE", fallback: "https://raw.githubusercontent.com" };
const REQUEST_TIMEOUT_MS = 20_000;
/** Limit for a listing. The host itself cuts listings short before this. */
const MAX_LISTING_BYTES = 32 * 1024 * 1024;
const MAX_REFUSAL_BYTES = 4 * 1024;

export async function fetchDefaultBranch(repository: Repository): Promise<string> {
  const answer = await fetchJson(repository, "").catch(() => {
    repository.signal?.throwIfAborted();
    return undefined;
  });
  return nonBlank(ensurePlainObject(answer).default_branch) ?? "main";
}

export async function fetchTree(repository: Repository, ref: string): Promise<RepositoryTree> {
  const answer = await fetchJson(repository, `/git/trees/${encodeURIComponent(ref)}?recursive=1`);
  const { tree, truncated } = ensurePlainObject(answer);
  const entries = (Array.isArray(tree) ? tree : []).filter(isRecord).flatMap(({ type, path, sha }) => {
    const isFile = type === "blob" && typeof path === "string" && typeof sha === "string";
    return isFile ? [[path, sha] as const] : [];
  });
  return { files: new Map(entries), truncated: truncated === true };
}

/** Fetches a file. Returns undefined for one that is larger than any part of a plugin may be. */
export async function fetchFile(
  repository: Repository,
  ref: string,
  path: string,
): Promise<string | undefined> {
  const segments = [repository.owner, repository.repo, ...ref.split("/"), ...path.split("/")];
  const url = `${baseOf(RAW)}/${segments.map(encodeURIComponent).join("/")}`;
  return fetchText(url, { accept: "text/plain", what: "file", maxBytes: MAX_COMPONENT_BYTES }, repository);
}

async function fetchJson(repository: Repository, path: string): Promise<unknown> {
  const { owner, repo } = repository;
  const url = `${baseOf(API)}/repos/${encodeURIComponent(owner)}/${encodeURIComponent(repo)}${path}`;
  const accept = "application/vnd.github+json";
  const text = await fetchText(url, { accept, what: "data", maxBytes: MAX_LISTING_BYTES }, repository);
  const value = parseJsonOrNothing(text ?? "");
  if (value === undefined) throw fetchFailed(`${url} did not answer with a usable listing`);
  return value;
}

async function fetchText(
  url: string,
  { accept, what, maxBytes }: { accept: string; what: string; maxBytes: number },
  { signal }: Repository,
): Promise<string | undefined> {
  /** Throws the reason of the abort if the caller has aborted the request, else a failure of the network. */
  const unreachable = () => {
    signal?.throwIfAborted();
    throw fetchFailed(`${new URL(url).host} can't be reached. Check the internet connection and try again.`);
  };
  const response = await externalFetch(url, {
    headers: { Accept: accept, "User-Agent": "tidewell-server" },
    signal: deadlineSignal(REQUEST_TIMEOUT_MS, signal),
  }).catch(unreachable);
  if (!response.ok) {
    const body = await readBoundedBody(response.body, MAX_REFUSAL_BYTES).catch(() => undefined);
    const detail = body?.toString("utf8") || url;
    throw fetchFailed(`Failed to fetch plugin ${what} (${response.status}): ${detail}`);
  }
  const body = await readBoundedBody(response.body, maxBytes).catch(unreachable);
  // Decoding removes the byte order mark that some editors put before a text.
  return body && new TextDecoder().decode(body);
}

function fetchFailed(message: string): ApiError {
  return new ApiError(502, "plugin_fetch_failed", sanitizeDiagnosticString(message));
}

function baseOf({ name, fallback }: typeof API): string {
  return withoutTrailingSlashes(envText(name) ?? fallback);
}
