// Creates a PNG file from a prompt in a workspace, with the credential of the image service that the user has saved.
import { lstat } from "node:fs/promises";
import { join, resolve } from "node:path";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { envText } from "@tidewell/base/env.ts";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { slugOf } from "@tidewell/base/slug.ts";
import { externalFetch } from "@tidewell/base/transports.ts";
import {
  ensurePlainObject,
  isRecord,
  type JsonRecord,
  nonBlank,
  withoutTrailingSlashes,
} from "@tidewell/base/values.ts";
import { ensureWritable } from "../../platform/http/http.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { workspaceHolding } from "../../platform/model/workspace-lookup.ts";
import { findManagedEngineWorkspace } from "../../platform/model/workspace-records.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import { noteWriting } from "../../workspace/files/left-over-files.ts";
import { traversal } from "../../workspace/files/paths.ts";
import { requireRealPathWithin } from "../../workspace/files/real-place.ts";
import { replaceWithContent } from "../../workspace/files/replace-file.ts";
import type { ActionCall, ExtensionAction } from "./contracts.ts";
import { readAnswerJson, refusedBy } from "./remote-answer.ts";

export const OPENAI_IMAGE_GENERATION_EXTENSION_ID = "openai-image-generation";
const OPENAI_IMAGE_MODEL = "gpt-image-2";
const OPENAI_IMAGE_API_TIMEOUT_MS = 60_000;
const DEFAULT_API_BASE = "https://api.openai.com";
/** Several times the size of the largest picture that the service makes. */
const MAX_ANSWER_BYTES = 64 * 1024 * 1024;
const KEY_NAMES = ["TIDEWELL_OPENAI_IMAGE_API_KEY", "OPENAI_API_KEY"];
const MAX_SLUG_LENGTH = 48;
const storing = new KeyedChain();

export const OPENAI_IMAGE_GENERATION_EXTENSION_ACTIONS: readonly ExtensionAction[] = [
  {
    extensionId: OPENAI_IMAGE_GENERATION_EXTENSION_ID,
    action: "status",
    title: "OpenAI image generation status",
    description:
      "Check whether OpenAI image generation is configured and ready for Velmora extension actions.",
    inputSchema: { type: "object", properties: {}, additionalProperties: false },
  },
  {
    extensionId: OPENAI_IMAGE_GENERATION_EXTENSION_ID,
    action: "image_generate",
    title: "Generate image artifact",
    description: "Generate a PNG image artifact using OpenAI image generation with gpt-image-2.",
    inputSchema: {
      type: "object",
      properties: {
        prompt: { type: "string", description: "Image prompt to turn into an artifact." },
        filename: { type: "string", description: "Optional output filename without extension." },
      },
      required: ["prompt"],
      additionalProperties: false,
    },
  },
];

export async function callOpenAiImageGenerationExtensionAction(
  config: ServerConfig,
  env: EnvService,
  { action, args, context }: ActionCall,
): Promise<unknown> {
  const answer = { ok: true, extensionId: OPENAI_IMAGE_GENERATION_EXTENSION_ID, action };
  if (action === "status") return { ...answer, result: await openAiImageGenerationStatus(env), context };
  if (action !== "image_generate") return undefined;
  const result = await generateOpenAiImageArtifact(config, env, args, context);
  return { ...answer, path: result.path, result, context };
}

/** Returns the status without asking the service: a saved credential counts as a connection. */
async function openAiImageGenerationStatus(env: EnvService) {
  const status = (configured: boolean, error: string | null) => ({
    configured,
    connected: configured,
    model: OPENAI_IMAGE_MODEL,
    error,
  });
  try {
    return status((await resolveOpenAiImageApiKey(env)) !== undefined, null);
  } catch (error) {
    return status(false, errorMessage(error));
  }
}

/** Generates a picture. Nothing is sent without a prompt, a credential and a place for the picture. */
async function generateOpenAiImageArtifact(
  config: ServerConfig,
  env: EnvService,
  args: JsonRecord,
  context: JsonRecord,
) {
  ensureWritable(config);
  const prompt = nonBlank(args.prompt);
  if (!prompt) throw new ApiError(400, "invalid_payload", "prompt is required");
  const apiKey = await resolveOpenAiImageApiKey(env);
  if (!apiKey) {
    const message =
      "OpenAI API key missing. Save OPENAI_API_KEY in Velmora Environment Variables or configure the OpenAI Image Gen extension.";
    throw new ApiError(400, "openai_api_key_missing", message);
  }
  const workspace = await workspaceForContext(config, context);
  const root = resolve(workspace.path);
  const given = nonBlank(args.filename);
  const name = slugifyImageArtifactName(given ?? prompt);
  await refuseLinks(root, pathOf(name));
  const image = await fetchOpenAiImage(apiKey, prompt);
  // One after the other: if two pictures are ready together, the second must see the first one's name.
  const path = await storing.run(root, async () => {
    const path = isWholeName(given, name) ? pathOf(name) : await freePath(root, name);
    await refuseLinks(root, path);
    await noteWriting(config, workspace, join(root, path));
    await replaceWithContent({ root, path: join(root, path) }, image);
    return path;
  });
  return { path, bytes: image.length, model: OPENAI_IMAGE_MODEL, workspaceId: workspace.id };
}

/**
 * Whether the name stands for exactly what the agent has chosen, so that the picture may replace the one before. Two
 * long names may begin alike, and of two in another script only the same digits may be left.
 */
function isWholeName(given: string | undefined, name: string): boolean {
  return given !== undefined && /^[ -~]*$/.test(given) && slugOf(given) === name;
}

const pathOf = (name: string): string => `artifacts/${name}.png`;

/**
 * Finds a free name. A name that nobody has chosen must not replace an earlier picture, not even that of another
 * prompt.
 */
async function freePath(root: string, name: string): Promise<string> {
  for (let count = 1; ; count++) {
    const path = pathOf(count === 1 ? name : `${name}-${count}`);
    if (!(await lstat(join(root, path)).catch(ifMissing))) return path;
  }
}

/** Finds the key. Keys that were saved for the server, under either name, win over the process's environment. */
async function resolveOpenAiImageApiKey(env: EnvService): Promise<string | undefined> {
  const saved = await env.values();
  const values = [...KEY_NAMES.map((name) => saved.get(name)), ...KEY_NAMES.map((name) => process.env[name])];
  return values.map(nonBlank).find(Boolean);
}

/** Finds the workspace that holds the caller's folder, or else takes the first one. */
async function workspaceForContext(
  config: ServerConfig,
  { directory, worktree }: JsonRecord,
): Promise<WorkspaceInfo> {
  for (const folder of [directory, worktree].map(nonBlank)) {
    const found = folder && (await workspaceHolding(config, folder));
    if (found) return found;
  }
  const first = findManagedEngineWorkspace(config.workspaces);
  if (first) return first;
  throw new ApiError(404, "workspace_not_found", "Workspace not found for OpenAI image generation");
}

function slugifyImageArtifactName(text: string): string {
  return slugOf(text).slice(0, MAX_SLUG_LENGTH) || "tidewell-image";
}

/** Refuses links that lead out of the workspace, and any link in the picture's own place. */
async function refuseLinks(root: string, path: string): Promise<void> {
  const file = join(root, path);
  await requireRealPathWithin(root, file);
  if ((await lstat(file).catch(ifMissing))?.isSymbolicLink()) throw traversal();
}

async function fetchOpenAiImage(apiKey: string, prompt: string): Promise<Buffer> {
  const base = withoutTrailingSlashes(envText("TIDEWELL_OPENAI_IMAGE_API_BASE") ?? DEFAULT_API_BASE);
  const signal = deadlineSignal(OPENAI_IMAGE_API_TIMEOUT_MS);
  const response = await externalFetch(`${base}/v1/images/generations`, {
    method: "POST",
    headers: { Authorization: `Bearer ${apiKey}`, "Content-Type": "application/json" },
    body: JSON.stringify({ model: OPENAI_IMAGE_MODEL, prompt }),
    signal,
  }).catch((error) => {
    if (!signal.aborted) throw error;
    throw new Error("OpenAI image generation timed out. Check your connection and try again.");
  });
  const answer = ensurePlainObject(await readAnswerJson(response, MAX_ANSWER_BYTES));
  if (response.ok) return imageDataFromPayload(answer);
  const messages = [ensurePlainObject(answer.error).message, answer.message];
  const message = messages.find((text) => typeof text === "string") ?? "OpenAI image generation failed.";
  throw refusedBy(response, "openai_image_generation_failed", message);
}

function imageDataFromPayload({ data }: JsonRecord): Buffer {
  const first = Array.isArray(data) ? data.find(isRecord) : undefined;
  const image = Buffer.from(nonBlank(first?.b64_json) ?? "", "base64");
  if (image.length > 0) return image;
  throw new ApiError(502, "openai_image_invalid_response", "OpenAI did not return image data.");
}
