// Serves the small sites on a port that is easy to remember, for as long as the program that started this runs.
import { startSites } from "./sites.mjs";

const PORT = 4480;

process.on("disconnect", () => process.exit());
try {
  const { url } = await startSites(PORT);
  console.log(`Sites to try the built-in browser with: ${url}`);
} catch (error) {
  // Those of another app that runs already will do.
  if (error.code !== "EADDRINUSE") throw error;
  process.exit();
}
