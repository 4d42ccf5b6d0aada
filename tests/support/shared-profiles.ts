import { join } from "node:path";

/** Returns the folder for the browsers of one test run, whatever temporary folder a test has. */
export function sharedProfiles(run: number): string {
  return join("/tmp", `tw-browsers-${run}`);
}
