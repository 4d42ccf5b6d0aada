// Serves the small sites on a port that is easy to remember, as long as the program that started this runs.
import { startSites } from "./sites.mjs";

const PORT = 4480;

process.on("disconnect", () => process.exit());
try {
  const { url } = await startSites(PORT);
  console.log(`Sites to try the built-in browser with: ${url}`);
} catch (error) {
  // The port is taken, so another app already serves the sites.
  if (error.code !== "EADDRINUSE") throw error;
  process.exit();
}
