// Describes a step of the agent in words for people.
import { nameAtConnection } from "../server/connection-tools.ts";
import type { ToolPart } from "../server/shapes.ts";
import { list, text } from "../server/values.ts";
import { browserAnswer, browserSubject, shownInput } from "./browser-answers.ts";

/**
 * ToolStep draws `deed` and `subject` in separate elements, so neither may rely on the other for a
 * space or a full stop.
 */
export interface StepWords {
  deed: string;
  /** What the step was about, in a few words. */
  subject: string;
  /** Set if the subject is a command or a pattern. */
  isCode?: true;
  /** The file on which the step has worked, as the agent has named it. */
  file?: string;
}

/** Words for a step while it runs, once it is done, and for "Couldn't …". */
type Deed = readonly [doing: string, done: string, deed: string];

/**
 * These forms are constants because several tools share them: edit, multiedit and apply_patch all
 * tell of a change in the same words.
 */
const WRITE: Deed = ["Writing", "Wrote", "write"];
const CHANGE: Deed = ["Changing", "Changed", "change"];
const LOOK_FOR: Deed = ["Looking for files", "Looked for files", "look for files"];
const LOOK_FOR_TOOLS: Deed = [
  "Looking what the organisation offers",
  "Looked what the organisation offers",
  "look what the organisation offers",
];

/**
 * The keys are the full names of the tools. The third form must fit both after "Couldn't" and
 * after "Wasn't allowed to", so it is a bare verb with its object. A tool without an entry is
 * shown by its name.
 */
const DEEDS = new Map<string, Deed>([
  ["read", ["Reading", "Read", "read"]],
  ["write", WRITE],
  ["edit", CHANGE],
  ["multiedit", CHANGE],
  ["apply_patch", CHANGE],
  ["bash", ["Running a command", "Ran a command", "run a command"]],
  ["glob", LOOK_FOR],
  ["list", LOOK_FOR],
  ["grep", ["Searching in files", "Searched in files", "search in files"]],
  ["webfetch", ["Reading a web page", "Read a web page", "read a web page"]],
  ["websearch", ["Searching the web", "Searched the web", "search the web"]],
  ["todowrite", ["Planning the work", "Planned the work", "plan the work"]],
  ["task", ["Has a part done", "Had a part done", "have a part done"]],
  ["skill", ["Reading the skill", "Read the skill", "read the skill"]],
  ["question", ["Asking you", "Asked you", "ask you"]],
  ["tidewell_pdf_pages", ["Looking at pages", "Looked at pages", "look at pages"]],
  ["tidewell_docs_search", ["Reading the manual", "Read the manual", "read the manual"]],
  ["tidewell_query", ["Looking at the app", "Looked at the app", "look at the app"]],
  ["tidewell_execute", ["Using the app", "Used the app", "use the app"]],
  ["tidewell-cloud_search_capabilities", LOOK_FOR_TOOLS],
  ["tidewell-cloud_execute_capability", ["Using a connection", "Used a connection", "use a connection"]],
  ["tidewell-cloud-uploads_drive_upload_file", ["Uploading a file", "Uploaded a file", "upload a file"]],
  [
    "tidewell-cloud-uploads_gmail_create_draft_with_attachments",
    ["Writing a draft of a mail", "Wrote a draft of a mail", "write a draft of a mail"],
  ],
  ["openai-image-generation_status", ["Looking at its tools", "Looked at its tools", "look at its tools"]],
  ["openai-image-generation_image_generate", ["Making an image", "Made an image", "make an image"]],
  ["tidewell_browser_tabs", ["Looking at the tabs", "Looked at the tabs", "look at the tabs"]],
  ["tidewell_browser_open", ["Opening a page", "Opened a page", "open a page"]],
  ["tidewell_browser_navigate", ["Going to a page", "Went to a page", "go to a page"]],
  ["tidewell_browser_observe", ["Looking at the page", "Looked at the page", "look at the page"]],
  ["tidewell_browser_click", ["Clicking on the page", "Clicked on the page", "click on the page"]],
  ["tidewell_browser_type", ["Filling in a field", "Filled in a field", "fill in a field"]],
  ["tidewell_browser_press", ["Pressing a key", "Pressed a key", "press a key"]],
  ["tidewell_browser_close", ["Closing a tab", "Closed a tab", "close a tab"]],
  ["tidewell_browser_site_tools", ["Looking at the page", "Looked at the page", "look at the page"]],
  ["tidewell_browser_site_tool", ["Using the page", "Used the page", "use the page"]],
]);

/** Arguments that say what a step is about, the best ones first. */
const SUBJECTS = ["description", "command", "pattern", "query", "url", "name", "key", "text"];
/**
 * A name has an effect here only if it is in SUBJECTS as well, as describeStep looks up the one
 * that it has found there.
 */
const CODE = new Set(["command", "pattern"]);

/**
 * The cases run from the special to the general, and the first that fits returns. Calls that could
 * not be made come first, then the browser, several files, plans, a single file, and at last
 * whichever argument says most.
 */
export function describeStep(part: ToolPart): StepWords {
  const { tool, status, input, changes } = part;
  if (tool === "invalid") return describeInvalid(input);
  const answer = browserAnswer(part);
  // A step in the browser may have the status "error" though somebody said no. The code "denied"
  // turns it into a refusal, so that it reads "Wasn't allowed to click on the page".
  const deed = deedOf(part, answer?.code === "denied" ? "refused" : status);
  // This must return before the search through SUBJECTS. That list contains "text", which for
  // tidewell_browser_type is what is typed into a field, perhaps a password.
  if (answer) return { deed, subject: browserSubject(shownInput(part), answer) };
  // A patch names its file only within its text, so the path of its single change stands in.
  // `path` comes last, as for a search it is merely the place to look in.
  const file = text(input.filePath) || (changes.length === 1 ? changes[0]?.path : "") || text(input.path);
  // With two changes this gives "2 files". It comes before the single file, as one name would hide
  // the others.
  if (changes.length > 1) return { deed, subject: `${changes.length} files` };
  if (tool === "todowrite") return { deed, subject: countOf(list(input.todos).length, "step") };
  // A search is about its pattern and not its folder: grep for "rent" in "/home/a" goes on to the
  // next lines and gets "rent".
  if (file && text(input.pattern) === "") return { deed, subject: nameOf(file), file };
  // The first name with a text wins. For a command "ls" with the description "List files", that is
  // the description, so `isCode` stays unset.
  const subject = SUBJECTS.find((name) => text(input[name]));
  // For tools with arguments of other names, the first string has to do: `{ limit: 3, question:
  // "Rent?" }` gives "Rent?".
  const first = text(Object.values(input).find((value) => typeof value === "string"));
  return {
    deed,
    subject: subject ? text(input[subject]) : first,
    ...(subject && CODE.has(subject) && { isCode: true }),
  };
}

/** Describes a call that the engine could not make. The engine gives all of these the same name. */
function describeInvalid({ tool, error }: ToolPart["input"]): StepWords {
  const wanted = text(tool);
  // Any other error, even an empty one, counts as a call to a tool that exists but got unusable
  // arguments.
  const isThere = !text(error).startsWith("Model tried to call unavailable tool");
  const [, , deed] = DEEDS.get(wanted) ?? [];
  // The deed says enough for a known tool. Otherwise, the wanted name becomes the subject below,
  // so that the person can see what was tried.
  if (isThere && deed) return { deed: `Couldn't ${deed}`, subject: "" };
  return { deed: isThere ? "Couldn't use a tool" : "Wanted a tool that isn't there", subject: wanted };
}

/** Words for failures. The engine's own texts tell the model to try again. */
const REASONS: readonly (readonly [signs: RegExp, words: string])[] = [
  [/^Could not find oldString/, "This place isn't in the file."],
  [/^Found multiple matches for oldString/, "This place is in the file more than once."],
  [/^No changes to apply/, "There was nothing to change."],
  [/ has changed since you last read or wrote it: /, "The file has changed since the agent read it."],
  [/ exists already, and you haven't read all of it: /, "The agent hadn't read all of this file."],
  [/^Nothing was written: .* mere text, /, "Most programs couldn't open this file."],
  [
    /^".*" would take the place of the text that it stands for: /,
    "The agent had left out a part of the text.",
  ],
  [/^An empty text would take the place of /, "The agent had left out the text."],
  [/^The numbers before the lines aren't in /, "The agent had written numbers before the lines."],
  [/^The drive with .* doesn't answer\. /, "The drive doesn't answer."],
  [/^(EACCES|EPERM|EROFS)\b/, "This place is protected."],
  [/^ENOSPC\b/, "The disk is full. Nothing was changed."],
  [
    /^The (\S+ )?tool was called with invalid arguments/,
    "The agent left out something that is needed for this.",
  ],
  [/^The user rejected permission to use this specific tool call\.?$/, "You didn't allow it."],
  [/^The user has specified a rule which prevents /, "A rule in the settings forbids it."],
  [
    /^The arguments provided to the tool are invalid: Invalid input /,
    "What the agent wanted to do was cut off, or had a mistake in it.",
  ],
  [/^The arguments provided to the tool are invalid/, "The agent was told so."],
];

/**
 * The first match wins, so a narrow pattern must stand before a wider one: "… are invalid: Invalid
 * input " comes before "… are invalid", which would catch it, too. Text without a match comes back
 * unchanged, and deedOf relies on that.
 */
export function whyFailed(output: string): string {
  return REASONS.find(([signs]) => signs.test(output))?.[1] ?? output;
}

/**
 * The status is passed on its own, as describeStep may have replaced the part's status by
 * "refused".
 */
function deedOf({ tool, output }: ToolPart, status: ToolPart["status"]): string {
  const known = DEEDS.get(tool);
  // An unknown tool has only its name for programs, but the person who has set it up knows it by that.
  if (!known) return nameAtConnection(tool);
  const [doing, done, deed] = known;
  if (status === "completed") return done;
  // A command that has run reports a fault by its exit code. Otherwise, the engine tells why it has not run.
  const hasRun = tool === "bash" && whyFailed(output) === output;
  // For bash, text that whyFailed would reword is taken as the engine's own, so the command never
  // ran and "Couldn't run a command" fits. Other text is the output of a command that did run.
  if (status === "error") return hasRun ? "A command failed" : `Couldn't ${deed}`;
  // Both "pending" and "running" end here, and get the form for work in progress.
  return status === "refused" ? `Wasn't allowed to ${deed}` : doing;
}

export function countOf(count: number, thing: string): string {
  // None gives an empty text instead of "0 steps", 1 gives "1 step", and 2 gives "2 steps".
  return count === 0 ? "" : `${count} ${thing}${count === 1 ? "" : "s"}`;
}

function nameOf(path: string): string {
  // Splits at both kinds of slash and takes the last piece that isn't empty, so "/home/a/" gives
  // "a". A path of slashes alone has no such piece and is returned whole.
  return path.split(/[\\/]/).findLast(Boolean) ?? path;
}
