/*
 * Runs the address lookup on a table of environments and replaced probes, and compares the address
 * it settles on. Rows that should be decided by the environment alone leave out the probe and get
 * one that rejects.
 */
import { buildSettings } from "@tidewell/types";
import { expect, it } from "vitest";
import { LOCAL_MODELS_URL, resolveOpencodeModelsUrl } from "./models-url.ts";

const PRODUCTION_MODELS_URL = buildSettings().modelsUrl;
const developer = { TIDEWELL_DEV_MODE: "1" };
const answering = (status: number) => async () => new Response("{}", { status });

// The hanging row runs on real timers, so it takes the probe's whole limit of one second before
// the lookup falls back.
it.each<[string, NodeJS.ProcessEnv, string, (() => Promise<Response>)?]>([
  ["an explicit URL", { ...developer, OPENCODE_MODELS_URL: " http://a " }, "http://a"],
  ["a blank URL", { OPENCODE_MODELS_URL: " " }, PRODUCTION_MODELS_URL],
  ["another value of the developer mode", { TIDEWELL_DEV_MODE: "true" }, PRODUCTION_MODELS_URL],
  ["a local catalog", developer, LOCAL_MODELS_URL, answering(200)],
  ["a local catalog that fails", developer, PRODUCTION_MODELS_URL, answering(503)],
  ["no local catalog", developer, PRODUCTION_MODELS_URL, () => Promise.reject(new Error("refused"))],
  ["a local catalog that hangs", developer, PRODUCTION_MODELS_URL, () => new Promise(() => {})],
])("%s", async (_name, env, url, fetchModels = () => Promise.reject(new Error("No request expected"))) => {
  expect(await resolveOpencodeModelsUrl({ env, fetchModels })).toBe(url);
});
