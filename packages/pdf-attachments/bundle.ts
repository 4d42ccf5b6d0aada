// Stores copies of an attached PDF, its text and its page images below a root, for people and for the agent's file
// tools. Here, only the copy of the attachment is read back, and only if its digest is right.
import { join } from "node:path";
import { errorCode } from "@tidewell/base/errors.ts";
import type { DerivedPdf } from "./derived-pdf.ts";
import {
  bundlePath,
  MANIFEST_FILENAME,
  MATERIALIZED_DIR,
  manifestText,
  materializedNames,
  TEXT_FILENAME,
} from "./formats.ts";
import type { PageRender } from "./read-pdf.ts";
import {
  confinedDirectory,
  existingSha,
  readUnchanged,
  sourceFileOf,
  writeVerifiedFile,
} from "./verified-files.ts";

const SHA256_OF_NOTHING = "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855";

/** Stores the unchanged attachment, unless it is there already. Returns its path below the root. */
export async function materializePdf(
  root: string,
  safeName: string,
  digest: string,
  bytes: Uint8Array,
): Promise<string> {
  const directory = await confinedDirectory(root, join(root, MATERIALIZED_DIR));
  for (const name of materializedNames(digest, safeName)) {
    if (await holdsPdf(directory, name, digest, bytes)) return `${MATERIALIZED_DIR}/${name}`;
  }
  throw new Error("A different PDF attachment already exists at the materialized path.");
}

/** Reads the attachment from its copy. Returns undefined if that is gone or has changed. */
export async function readMaterializedPdf(
  root: string,
  safeName: string,
  digest: string,
): Promise<Uint8Array | undefined> {
  for (const name of materializedNames(digest, safeName)) {
    const bytes = await readUnchanged(join(root, MATERIALIZED_DIR, name), digest);
    if (bytes) return bytes;
  }
  return undefined;
}

/** Writes the attachment under this name if it is free. Returns false if another file has the name. */
async function holdsPdf(
  directory: string,
  name: string,
  digest: string,
  bytes: Uint8Array,
): Promise<boolean> {
  if (sourceFileOf(bytes)?.path === join(directory, name)) return true;
  const lookUp = () => existingSha(directory, join(directory, name), bytes.length);
  const found = await lookUp();
  if (found === digest) return true;
  // An empty file may be replaced. An earlier write has left it when it failed, for instance on a full disk.
  if (found !== null && found !== SHA256_OF_NOTHING) return false;
  try {
    await writeVerifiedFile(directory, name, bytes, found === null ? "create" : "replace");
    return true;
  } catch (error) {
    // Another process was first, perhaps with the same attachment.
    if ((await lookUp()) === digest) return true;
    if (errorCode(error) === "EEXIST") return false;
    throw error;
  }
}

/** Makes the bundle's folder with text and manifest. Returns the path of the text below the root. */
export async function writeBundle(root: string, derived: DerivedPdf): Promise<string> {
  const directory = await bundleDirectory(root, derived);
  await writeVerifiedFile(directory, TEXT_FILENAME, derived.text, "replace");
  const textPath = `${bundlePath(derived.sha256, derived.filename)}/${TEXT_FILENAME}`;
  await writeVerifiedFile(directory, MANIFEST_FILENAME, manifestText(derived), "replace");
  return textPath;
}

/** Stores a copy of a page image. A failure is ignored, as the model gets its images from memory. */
export async function storePageImage(root: string, derived: DerivedPdf, render: PageRender): Promise<void> {
  await storeExtra(root, derived, render.page.fileName, render.image);
}

export async function updateManifest(root: string, derived: DerivedPdf): Promise<void> {
  await storeExtra(root, derived, MANIFEST_FILENAME, manifestText(derived));
}

async function storeExtra(
  root: string,
  derived: DerivedPdf,
  name: string,
  content: string | Uint8Array,
): Promise<void> {
  if (root === "" || derived.directory === null) return;
  try {
    await writeVerifiedFile(await bundleDirectory(root, derived), name, content, "replace");
  } catch {}
}

function bundleDirectory(root: string, { sha256, filename }: DerivedPdf): Promise<string> {
  return confinedDirectory(root, join(root, bundlePath(sha256, filename)));
}
