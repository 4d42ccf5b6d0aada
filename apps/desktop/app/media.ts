// Microphone and camera: what the app's page may use, and what automated runs get in their place.
import type { Partition } from "../shell/index.ts";
import type { Switch } from "./devtools-port.ts";

/** The app's page may listen, for dictation; no page of this partition may see. */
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

/** Only macOS has a say of its own; there the system asks the user when the page first listens. */
export function getMicrophoneStatus(platform: NodeJS.Platform = process.platform) {
  return { platform, status: platform === "darwin" ? "unknown" : "not-mac" };
}

export function askMicrophoneAccess(platform: NodeJS.Platform = process.platform) {
  if (platform === "darwin") return { platform, before: "unknown", after: "unknown", granted: true };
  return { platform, granted: true, status: "not-mac" };
}
