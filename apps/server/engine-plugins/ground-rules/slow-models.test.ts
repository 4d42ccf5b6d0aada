/*
 * Checks that providers reached over plain http get half an hour to begin an answer, wherever
 * their address stands, and that others get no limit.
 */
import { expect, test } from "vitest";
import { waitForSlowModels } from "./slow-models.ts";

test.each<[entry: object, ms: number | undefined]>([
  [{ options: { baseURL: "http://127.0.0.1:11434/v1" } }, 1_800_000],
  [{ api: "http://office:8000/v1" }, 1_800_000],
  [{ options: { baseURL: "http://localhost:1234/v1", headerTimeout: 5 } }, 5],
  [{ options: { baseURL: "https://models.example/v1" } }, undefined],
  [{ options: { apiKey: "key" } }, undefined],
])("with the settings %j the engine waits for an answer for %s ms", (entry, headerTimeout) => {
  const own = { options: {}, ...structuredClone(entry) };
  // The empty entry has to be passed over without an error.
  waitForSlowModels({ provider: { own, broken: null } });
  // What the person has set stays, so a timeout of 5 isn't raised.
  expect(own).toMatchObject(entry);
  expect(Object(own.options).headerTimeout).toBe(headerTimeout);
});
