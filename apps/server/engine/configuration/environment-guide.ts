// Tells the agent about the machine it works on, and how to make Office documents there.
import { envText } from "@tidewell/base/env.ts";

/** LibreOffice takes a table for one in an encoding of Windows, unless it is told: 76 means UTF-8. */
export const WITHOUT_GENERATOR =
  "Without a document generator, write RTF or CSV. If LibreOffice is installed, convert that: `soffice --headless --convert-to docx letter.rtf`, `soffice --headless --infilter=CSV:59,34,76 --convert-to xlsx table.csv` (59 for semicolons, 44 for commas). If it isn't, leave the RTF or CSV, and say so. If the user may have changed a document since you made it, convert it back into another folder (`--outdir`), go on from that text, and give the new one another name.";

/** Returns a section of the prompt that ends with a blank line. */
export function environmentGuide(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string {
  // One flag picks both the facts and the conversion advice, so the two can't contradict each
  // other. "darwin", for example, gets otherFacts and OTHER_CONVERSION.
  const windows = platform === "win32";
  // The constants used here are declared further down. That works because this function runs only
  // after the module has loaded; a call from the top level above them would throw. The blank line
  // before the closing backtick is part of the result, as the caller puts its next heading right
  // behind it.
  return `## Environment

${windows ? WINDOWS_FACTS : otherFacts(platform)}
${generatorGuide(env)}
${windows ? WINDOWS_CONVERSION : OTHER_CONVERSION}
- Choose the format by the content: Word for contracts, statutes and other legal texts; Excel for tables and numbers; PowerPoint for slides; Markdown for working notes; CSV only for a plain table, with a byte-order mark (U+FEFF) only if it is for Excel: many other programs take that for a part of the first column's name.

`;
}

/**
 * Each line is a list item of its own, like the other pieces, because environmentGuide joins them
 * with single line breaks. Wording that applies to Windows alone belongs here or in
 * WINDOWS_CONVERSION, not in the shared parts, which every system receives.
 */
const WINDOWS_FACTS = `- The workspace runs on Windows, with its tools installed: \`node\` is on the PATH, and Word, Excel and PowerPoint are installed.
- The \`python\` on the PATH is only a placeholder of the Microsoft Store and does not work. Never call \`python\`, \`python3\`, \`py\` or \`pip\`.
- Save a PowerShell script that writes text with diacritic letters as UTF-8 **with** a byte-order mark, and do not nest double quotes inside double-quoted strings. The console may garble such text: check the written file, not the console.`;

/**
 * Reached for every platform but "win32", which environmentGuide handles itself.
 */
function otherFacts(platform: NodeJS.Platform): string {
  // Platforms without a name of their own here still get a true sentence: "freebsd" becomes "a
  // Unix system".
  const system = platform === "darwin" ? "macOS" : platform === "linux" ? "Linux" : "a Unix system";
  return `- The workspace runs on ${system}. The document generators below run with \`node\`.
- Do not count on Word, Excel or PowerPoint being installed, and do not use commands that exist only on Windows.`;
}

/**
 * Keeps to the rule of generatorGuide that new files come from the generators, and leaves Office
 * itself only the work on files that exist.
 */
const WINDOWS_CONVERSION = `- COM automation of Word, Excel and PowerPoint is allowed only to convert or inspect a file that already exists, for example to export it as PDF. Never create a file with it.`;

const OTHER_CONVERSION = `- To convert a finished document, for example to PDF, use an installed converter. If there is none, say so; the document itself is still complete.`;

/**
 * Builds each command once and repeats it in the examples, so that all examples for a format name
 * the same script. The Word command appears four times, the other two twice each.
 */
function generatorGuide(env: NodeJS.ProcessEnv): string {
  // The quotes keep a path with spaces together as one argument, as in `node "/my tools/word.mjs"
  // --schema`.
  const docx = `node "${docxToolPath(env)}"`;
  const xlsx = `node "${xlsxToolPath(env)}"`;
  const pptx = `node "${pptxToolPath(env)}"`;
  // The commands are indented by six spaces: two for the list item they belong to and four that
  // make them a code block in Markdown. The paragraphs after them are indented by two, which keeps
  // them in the same item. WITHOUT_GENERATOR is inserted behind a dash, so it has to remain a
  // single line without a dash of its own.
  return `- **Never produce Office files with a script of your own.** The format is zipped XML, and improvised code for it is slow and full of errors. Three generators produce these files quickly, with the right encoding and the same result every time.
- First print the exact shape of the JSON spec. Then write the spec, and run the generator **once**:

      ${docx} --schema
      ${docx} --input "contract.json" --output "contract.docx"

      ${xlsx} --schema
      ${xlsx} --input "table.json" --output "table.xlsx"

      ${pptx} --schema
      ${pptx} --input "slides.json" --output "slides.pptx"

  Word documents come out on A4 pages. The generator validates its input, so do not open the result in Office to check it. \`--input -\` reads the spec from standard input.
- ${WITHOUT_GENERATOR}
- Write the spec **inside the workspace, next to the document it describes**, never in the temporary folder: that would ask the user for access to a path outside the workspace, and the file would be lost. After it has written the document, the generator deletes the spec and prints "spec removed" (\`--keep-spec\` keeps it). In the end the workspace holds the finished document only, with no leftover spec or scratch script. Delete nothing else.
- **Never rebuild a sample Word document that the user gives you as a template.** Its logo, letterhead, header, footer and fonts cannot be recreated. List its paragraphs, write an edits file, and let the generator edit a copy:

      ${docx} --text "template.docx"
      ${docx} --template "template.docx" --edits "edits.json" --output "new contract.docx"

  The edits file is a JSON array: \`[{"match": "a phrase that is now in the paragraph", "replace": "the paragraph's new full text"}]\`. Only the paragraphs that it names change; everything else stays as it was, byte for byte. Always write to a new file name, never over the user's template. The generator deletes the edits file after the run.
- The template edit refuses a phrase that stands in several paragraphs, and a paragraph that holds an image or a field. Try again with a more specific phrase. Several contracts from one template are several edited copies with different names.`;
}

// The desktop app names its generators in the environment; the defaults serve runs from the repository.

function docxToolPath(env: NodeJS.ProcessEnv): string {
  // A variable that holds only blanks counts as not set, and blanks around a path are dropped: "
  // /my tools/word.mjs " gives "/my tools/word.mjs". The default is a relative path, which `node`
  // resolves against the folder where the command runs.
  return envText("VELMORA_DOCX_SCRIPT", env) ?? "apps/desktop/scripts/velmora-docx.mjs";
}

function xlsxToolPath(env: NodeJS.ProcessEnv): string {
  return envText("VELMORA_XLSX_SCRIPT", env) ?? "apps/desktop/scripts/velmora-xlsx.mjs";
}

function pptxToolPath(env: NodeJS.ProcessEnv): string {
  return envText("VELMORA_PPTX_SCRIPT", env) ?? "apps/desktop/scripts/velmora-pptx.mjs";
}
