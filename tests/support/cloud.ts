// Runs the development cloud in the test's own process, and closes it when the test ends.
import { onTestFinished } from "vitest";
import { type DevCloud, type DevCloudOptions, startDevCloud } from "../../tools/dev-cloud/cloud.mjs";

export type { DevCloud, DevCloudCall } from "../../tools/dev-cloud/cloud.mjs";

export async function startCloud(options: DevCloudOptions = {}): Promise<DevCloud> {
  const cloud = await startDevCloud(options);
  onTestFinished(() => cloud.close());
  return cloud;
}
