// Microphone and camera: what the app's page may use, and what automated runs get in their place.
import type { Partition } from "../shell/index.ts";
import type { Switch } from "./devtools-port.ts";

/** Lets the app's page use the microphone, for dictation. No page of this partition may use the camera. */
export async function installMediaPermissionHandlers(
  partition: Pick<Partition, "setPermission">,
  pageUrl: string,
): Promise<void> {
  const { protocol, origin } = new URL(pageUrl);
  await partition.setPermission("camera", "denied");
  await partition.setPermission("microphone", "granted", protocol === "file:" ? "file:///" : origin);
}

export const FAKE_MEDIA_SWITCHES: Switch[] = [
  ["use-fake-device-for-media-stream"],
  ["use-fake-ui-for-media-stream"],
];

/**
 * Reports "unknown" on macOS, where the system asks the user when the page first listens. Other systems have no such
 * permission.
 */
export function getMicrophoneStatus(platform: NodeJS.Platform = process.platform) {
  return { platform, status: platform === "darwin" ? "unknown" : "not-mac" };
}

export function askMicrophoneAccess(platform: NodeJS.Platform = process.platform) {
  if (platform === "darwin") return { platform, before: "unknown", after: "unknown", granted: true };
  return { platform, granted: true, status: "not-mac" };
}
