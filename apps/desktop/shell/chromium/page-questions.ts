// What a page asks its user: dialogs of its scripts, and files.
import type { Emitter } from "../emitter.ts";
import type { PageEvents } from "../page.ts";
import type { Session } from "./chromium.ts";

export function followDialogs(session: Session, page: Emitter<PageEvents>): void {
  session.on("Page.javascriptDialogOpening", ({ type: kind, message, defaultPrompt: defaultText = "" }) => {
    const answer = (accept: boolean, promptText?: string) => {
      void session.send("Page.handleJavaScriptDialog", { accept, promptText });
    };
    // Nobody listens: dismiss the dialog, as an open one would stop the page for good.
    if (page.has("dialog")) page.emit("dialog", { kind, message, defaultText, answer });
    else answer(kind === "beforeunload");
  });
}

/** Reports that a site wants files. The browser's own chooser would open where nobody sees it. */
export function followFileChoosers(session: Session, page: Emitter<PageEvents>): void {
  void session.send("Page.setInterceptFileChooserDialog", { enabled: true });
  session.on("Page.fileChooserOpened", async ({ mode, backendNodeId }) => {
    if (backendNodeId === undefined) return;
    const field = await session.send("DOM.describeNode", { backendNodeId }).catch(() => undefined);
    const choose = async (files: string[]) => {
      await session.send("DOM.setFileInputFiles", { files, backendNodeId });
    };
    const isFolder = field?.node.attributes?.includes("webkitdirectory") === true;
    page.emit("file-chooser", { isMultiple: mode === "selectMultiple", isFolder, choose });
  });
}
