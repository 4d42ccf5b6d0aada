// What the name of a file says of its content, and how a download carries the name.

export type Preview =
  "markdown" | "sheet" | "slides" | "document" | "image" | "pdf" | "html" | "code" | "text" | "external";

const TEXT = extensions(
  "md mdx markdown mmd csv tsv json jsonc yaml yml toml xml html htm ts tsx js jsx mjs cjs css scss astro bash c cc",
  "cpp cs dart ex exs go graphql h hpp java kt kts lua php prisma py rb rs sh sql svelte swift vue zig txt log",
);

const OFFICE = "application/vnd.openxmlformats-officedocument";

const CONTENT_TYPES = new Map([
  ["html", "text/html; charset=utf-8"],
  ["htm", "text/html; charset=utf-8"],
  ["svg", "image/svg+xml"],
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["pdf", "application/pdf"],
  ["docx", `${OFFICE}.wordprocessingml.document`],
  ["csv", "text/csv; charset=utf-8"],
  ["tsv", "text/tab-separated-values; charset=utf-8"],
  ["xlsx", `${OFFICE}.spreadsheetml.sheet`],
  ["xls", "application/vnd.ms-excel"],
  ["ods", "application/vnd.oasis.opendocument.spreadsheet"],
  ["pptx", `${OFFICE}.presentationml.presentation`],
  ["ppt", "application/vnd.ms-powerpoint"],
  ["pptm", "application/vnd.ms-powerpoint.presentation.macroEnabled.12"],
  ["potx", `${OFFICE}.presentationml.template`],
  ["pot", "application/vnd.ms-powerpoint"],
  ["odp", "application/vnd.oasis.opendocument.presentation"],
]);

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

/** Only these are read and written as text. */
export function isSupportedWorkspaceTextFilePath(path: string): boolean {
  return TEXT.has(extensionOf(path));
}

export function contentTypeForPath(path: string): string {
  const extension = extensionOf(path);
  const known = CONTENT_TYPES.get(extension);
  return known ?? (TEXT.has(extension) ? "text/plain; charset=utf-8" : "application/octet-stream");
}

/** Which viewer fits. */
export function artifactPreviewForPath(path: string): Preview {
  const extension = extensionOf(path);
  return PREVIEWS.find(([, known]) => known.has(extension))?.[0] ?? "external";
}

/** The header that names a download, for old and new clients (RFC 6266). */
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

/** Unlike `extname`, also of a file called ".md". */
function extensionOf(path: string): string {
  const name = path.slice(path.lastIndexOf("/") + 1);
  const dot = name.lastIndexOf(".");
  return dot < 0 ? "" : name.slice(dot + 1).toLowerCase();
}
