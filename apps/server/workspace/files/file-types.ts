// Tells the type of a file's content by its name, and how to name a download.
import { lookup } from "mime-types";

export type Preview =
  "markdown" | "sheet" | "slides" | "document" | "image" | "pdf" | "html" | "code" | "text" | "external";

const TEXT = extensions(
  "md mdx markdown mmd csv tsv json jsonc yaml yml toml xml html htm ts tsx js jsx mjs cjs css scss astro bash c cc",
  "cpp cs dart ex exs go graphql h hpp java kt kts lua php prisma py rb rs sh sql svelte swift vue zig txt log",
);

/** Endings with a content type of their own. */
const TYPED = extensions(
  "html htm svg png jpg jpeg gif webp pdf docx csv tsv xlsx xls ods pptx ppt pptm potx pot odp",
);

/** Endings of formats that are made for one kind of program, and that no program runs as code. */
const BINARY = extensions(
  "png jpg jpeg gif webp ico pdf docx odt xlsx xls ods pptx ppt odp mp3 m4a wav ogg mp4 mov webm woff woff2 ttf otf",
  "heic heif avif tif tiff bmp doc zip gz tgz xz 7z flac",
);

/** Endings of documents that are no text inside. Word and Excel do open a text, a web page or RTF as "doc" and "xls". */
const DOCUMENTS = extensions("docx xlsx pptx odt ods odp pdf");

const PREVIEWS: [Preview, ReadonlySet<string>][] = [
  ["markdown", extensions("md markdown mdx mmd")],
  ["sheet", extensions("csv tsv xlsx xls ods")],
  ["slides", extensions("ppt pptx pptm pot potx odp key sxi")],
  ["document", extensions("docx")],
  ["image", extensions("png jpg jpeg gif webp svg")],
  ["pdf", extensions("pdf")],
  ["html", extensions("html htm")],
  ["text", extensions("txt log")],
  [
    "code",
    extensions(
      "astro bash c cc cpp cs css dart ex exs go graphql h hpp java js jsx json jsonc kt kts lua mjs cjs php",
      "prisma py rb rs scss sh sql svelte swift toml ts tsx vue xml yaml yml zig",
    ),
  ],
];

/** Whether the file is read and written as text. Only these files are. */
export function isSupportedWorkspaceTextFilePath(path: string): boolean {
  return TEXT.has(extensionOf(path));
}

/** Whether the file's bytes would mean nothing to a reader. */
export function isBinaryPath(path: string): boolean {
  return BINARY.has(extensionOf(path));
}

/** Whether the file's name promises a document, and the text can't be one. An empty file promises nothing yet. */
export function isMereText(path: string, text: string): boolean {
  // A PDF can be written as text.
  return DOCUMENTS.has(extensionOf(path)) && text !== "" && !text.includes("%PDF-");
}

export function contentTypeForPath(path: string): string {
  const extension = extensionOf(path);
  const type = TYPED.has(extension) && lookup(extension);
  if (TEXT.has(extension)) return `${type || "text/plain"}; charset=utf-8`;
  // The library writes this type in small letters.
  return type ? type.replace("macroenabled", "macroEnabled") : "application/octet-stream";
}

/** Returns the viewer that fits. */
export function artifactPreviewForPath(path: string): Preview {
  const extension = extensionOf(path);
  return PREVIEWS.find(([, known]) => known.has(extension))?.[0] ?? "external";
}

/** Makes the header that names a download, for old and new clients (RFC 6266). */
export function contentDisposition(disposition: "attachment" | "inline", fileName: string): string {
  const plain = fileName.replace(/[^ -~]|["\\]/g, "_");
  const encoded = encodeURIComponent(fileName).replace(
    /[*'()]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
  return `${disposition}; filename="${plain}"; filename*=UTF-8''${encoded}`;
}

function extensions(...lists: string[]): ReadonlySet<string> {
  return new Set(lists.join(" ").split(" "));
}

/** Returns the ending. Unlike `extname`, also finds that of a file called ".md". */
function extensionOf(path: string): string {
  const name = path.slice(path.lastIndexOf("/") + 1);
  const dot = name.lastIndexOf(".");
  return dot < 0 ? "" : name.slice(dot + 1).toLowerCase();
}
