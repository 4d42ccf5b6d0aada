// Says from which browsers the app can take over sign-ins.
export interface SourceAvailability {
  browser: string;
  importable: boolean;
}

/**
 * Tells which browsers can be read. "chrome" stands for its whole family. Outside macOS, no other program gets the key
 * to its cookies.
 */
export function importSourceAvailability(platform: string): SourceAvailability[] {
  return [
    { browser: "chrome", importable: platform === "darwin" },
    { browser: "firefox", importable: true },
  ];
}
