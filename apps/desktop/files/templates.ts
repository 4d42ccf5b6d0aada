// Word documents that the person keeps as templates, outside every workspace. A copy in a workspace is a new document.
import { constants } from "node:fs";
import { copyFile, readdir, rm } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { TemplateCopy, TemplateSave } from "@tidewell/types";
import { textOf } from "../bridge/command-table.ts";

const MAX_BYTES = 50 * 1024 * 1024;
const MAX_NAME_LENGTH = 120;
/** More copies of one template than anybody has in one folder. */
const MAX_COPIES = 10_000;

/** Keeps templates in the folder `library`, which is made for the first one. */
export function createTemplates(library: string) {
  return {
    async save(input: unknown): Promise<TemplateSave> {
      const { name: given, dataBase64 } = ensurePlainObject(input);
      const name = templateName(textOf(given));
      const refuse = (error: string) => ({ ok: false, name, error }) as const;
      if (!isDocument(name)) return refuse("Only .docx templates are supported.");
      const bytes = Buffer.from(String(dataBase64 ?? ""), "base64");
      if (bytes.length === 0 || bytes.length > MAX_BYTES) {
        return refuse("The template file is empty or too large (50 MB max).");
      }
      await writeFileAtomic(join(library, name), bytes);
      return { ok: true, name };
    },

    async copyToWorkspace(input: unknown): Promise<TemplateCopy> {
      const { name: given, workspacePath } = ensurePlainObject(input);
      const name = basename(textOf(given));
      const folder = textOf(workspacePath);
      if (!name || !folder) return { ok: false, error: "Template name and workspace path are required." };
      const template = join(library, name);
      if (!(await exists(template))) {
        return { ok: false, error: `Template "${name}" was not found in the global template library.` };
      }
      return { ok: true, targetPath: await copyUnderFreeName(template, folder) };
    },

    async list(): Promise<{ names: string[] }> {
      const names = await readdir(library).catch(() => []);
      return { names: names.filter(isDocument).sort() };
    },

    async remove(given: unknown): Promise<{ ok: true } | { ok: false; error: string }> {
      const name = basename(textOf(given));
      if (!name) return { ok: false, error: "Template name is required." };
      try {
        await rm(join(library, name), { force: true });
        return { ok: true };
      } catch (error) {
        return { ok: false, error: errorMessage(error) };
      }
    },
  };
}

/** Replaces the characters that some systems refuse in names. */
function templateName(given: string): string {
  const name = basename(given).replace(/[\\/:*?"<>|]+/g, "_");
  return name.slice(0, MAX_NAME_LENGTH) || "template.docx";
}

function isDocument(name: string): boolean {
  return name.toLowerCase().endsWith(".docx");
}

/**
 * Copies to a free name, such as "Contract (2).docx" beside a "Contract.docx" that the person has filled in, or beside
 * a link of that name.
 */
async function copyUnderFreeName(template: string, folder: string): Promise<string> {
  const ending = extname(template);
  const stem = basename(template, ending);
  for (let copy = 1; ; copy++) {
    const target = join(folder, copy === 1 ? stem + ending : `${stem} (${copy})${ending}`);
    try {
      await copyFile(template, target, constants.COPYFILE_EXCL);
      return target;
    } catch (error) {
      if (errorCode(error) !== "EEXIST" || copy === MAX_COPIES) throw error;
    }
  }
}
