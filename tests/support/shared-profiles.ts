import { join } from "node:path";

/** Where the browsers of one run of tests keep their files, whatever temporary folder a test has. */
export function sharedProfiles(run: number): string {
  return join("/tmp", `tw-browsers-${run}`);
}
