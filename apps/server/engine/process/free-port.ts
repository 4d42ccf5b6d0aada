// Finds a port that no program uses at the moment.
import { createServer } from "node:net";

const PROBES = 20;

export async function findFreePort(host: string, excludedPorts: readonly number[] = []): Promise<number> {
  const excluded = new Set(excludedPorts);
  for (let probe = 0; probe < PROBES; probe += 1) {
    const port = await findFreePortOnce(host);
    if (!excluded.has(port)) return port;
  }
  throw new Error("Failed to resolve free port outside the excluded set");
}

/**
 * Listening on port 0 lets the system choose a port. The promise resolves only after the listener
 * has closed, so the caller can bind that port, though nothing reserves it until then. An excluded
 * result costs one of the 20 probes.
 */
function findFreePortOnce(host: string): Promise<number> {
  return new Promise((resolve, reject) => {
    const listener = createServer();
    listener.once("error", reject);
    listener.listen(0, host, () => {
      const address = listener.address();
      listener.close(() => {
        if (address !== null && typeof address === "object" && address.port > 0) resolve(address.port);
        else reject(new Error("Failed to resolve free port"));
      });
    });
  });
}
