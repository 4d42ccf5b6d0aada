// Packs an app's folder into a single file that starts by itself: a script, with the packed "resources" behind it.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { closeSync, openSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

export function packOneFile(folder, file) {
  const packed = `${file}.packed`;
  // Tar writes straight into this file, as `spawnSync` would hold piped output in memory and end
  // tar beyond its `maxBuffer`.
  const output = openSync(packed, "w");
  const options = ["--sort=name", "--owner=0", "--group=0", "--numeric-owner", "-czf", "-"];
  const { status } = spawnSync("tar", [...options, "-C", folder, "resources"], {
    stdio: ["ignore", output, "inherit"],
  });
  closeSync(output);
  const content = readFileSync(packed);
  rmSync(packed);
  // Checked only after the temporary file is gone, so a failed tar leaves none behind.
  if (status !== 0) throw new Error("The app's folder could not be packed");
  const script = readFileSync(new URL("one-file.sh", import.meta.url), "utf8");
  const id = createHash("sha256").update(content).digest("hex").slice(0, 16);
  const start = script.replace("@ID@", id).replace("@LINES@", String(script.split("\n").length));
  writeFileSync(file, Buffer.concat([Buffer.from(start), content]), { mode: 0o755 });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) packOneFile(process.argv[2], process.argv[3]);
