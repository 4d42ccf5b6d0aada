// What sites want from the person: answers, sign-ins, files, menus, other programs, downloads. The person always sees
// the tab when they decide.
import { runDetachedTask } from "../app/process-resilience.ts";
import { type Download, type Page, SHELL_WORLD } from "../shell/index.ts";
import { originOf } from "./addresses.ts";
import { shortened } from "./agent/piece.ts";
import type { BrowserApprovals } from "./approvals.ts";
import { answerDialog } from "./dialogs.ts";
import { safeFileName, takeDownload } from "./downloads.ts";
import { openField } from "./fields.ts";
import type { BrowserMenus } from "./menus.ts";
import type { BrowserPlacement } from "./placement.ts";
import type { BrowserSession } from "./session.ts";
import type { TabPages } from "./tab-pages.ts";
import { type BrowserTab, type BrowserTabs, currentUrl } from "./tabs.ts";

export interface SiteRequestNeeds {
  tabs: BrowserTabs;
  pages: TabPages;
  session: BrowserSession;
  placement: BrowserPlacement;
  approvals: BrowserApprovals;
  menus: BrowserMenus;
  downloadsFolder(): string;
  pickFiles(isMultiple: boolean, isFolder: boolean): Promise<string[] | null>;
  openOutside(url: string): Promise<void>;
  /** Takes a link to this app itself. */
  openDeepLink(tab: BrowserTab, url: string): void;
}

const DEEP_LINK = /^tidewell(-dev)?:/i;
const MAX_SHOWN = 2_000;

export function serveSites(needs: SiteRequestNeeds): void {
  const { tabs, pages, session, placement, approvals, menus } = needs;
  pages.on("dialog", async ({ tab, dialog }) => {
    const isAgreed = await answerDialog(tab, dialog, approvals);
    if (dialog.kind === "beforeunload" && !isAgreed) pages.emit("stayed", tab);
  });
  pages.on("login", ({ tab, login }) => {
    runDetachedTask("sign in to a site", async () => {
      const { allowed, text } = await approvals.ask({
        tabId: tab.tabId,
        title: "Sign in",
        message: `${login.origin} asks for a name and a password.`,
        detail: "",
        approveLabel: "Sign in",
        denyLabel: "Cancel",
        wantsLogin: true,
      });
      const [username = "", ...password] = text.split(":");
      login.answer(allowed ? { username, password: password.join(":") } : null);
    });
  });
  pages.on("context-menu", ({ tab, facts }) => {
    if (!placement.isOnScreen(tab)) return;
    runDetachedTask("show page menu", () => menus.forPage(tab, facts, placement.pointInPage(facts)));
  });
  pages.on("message", ({ tab, message: { world, frame, name, value } }) => {
    if (world !== SHELL_WORLD || name !== "field" || !tab.page || !placement.isOnScreen(tab)) return;
    openField(value, tab.page, frame, needs);
  });
  session.on("download", (download) => {
    runDetachedTask("save download", async () => {
      if (download.isUnasked && !(await mayHandOver(download, needs))) return download.cancel();
      return takeDownload(download, tabs, needs.downloadsFolder());
    });
  });

  /** Only one file dialog at a time, however many a site asks for. */
  let isPicking = false;
  pages.on("file-chooser", ({ tab, chooser }) => {
    if (!placement.isOnScreen(tab) || isPicking) return;
    isPicking = true;
    tabs.update(tab, { isPicking });
    runDetachedTask("pick files for a site", async () => {
      try {
        const paths = await needs.pickFiles(chooser.isMultiple, chooser.isFolder);
        if (paths) await chooser.choose(paths);
      } finally {
        isPicking = false;
        tabs.update(tab, { isPicking });
      }
    });
  });

  pages.on("other-program", ({ tab, url, userGesture }) => {
    if (DEEP_LINK.test(url)) {
      runDetachedTask("open link to the app", async () => {
        if (userGesture || (await mayLeadIntoApp(tab, url, approvals))) needs.openDeepLink(tab, url);
      });
      return;
    }
    if (!userGesture) return;
    runDetachedTask("open link in another program", async () => {
      const isAgreed = await approvals.confirm({
        tabId: tab.tabId,
        title: "Open another program?",
        message: `${originOf(currentUrl(tab))} wants to open a link in another program.`,
        detail: shortened(url, MAX_SHOWN),
        approveLabel: "Open",
      });
      if (isAgreed) await needs.openOutside(url);
    });
  });
}

/** Asks before a site opens a link to this app. Sites do that by themselves, for instance after a sign-in. */
function mayLeadIntoApp(tab: BrowserTab, url: string, approvals: BrowserApprovals): Promise<boolean> {
  return approvals.confirm({
    tabId: tab.tabId,
    title: "Open this link in the app?",
    message: `${originOf(currentUrl(tab))} wants to open a link in this app.`,
    detail: shortened(url, MAX_SHOWN),
    approveLabel: "Open",
  });
}

/** Pages with a download that the person has refused, each with its document at that time. */
const unwanted = new WeakMap<Page, string>();

async function mayHandOver(
  { page, suggestedName }: Download,
  { tabs, approvals }: SiteRequestNeeds,
): Promise<boolean> {
  const tab = page && tabs.ofPage(page);
  const documentId = page?.mainFrame.documentId ?? "";
  if (!tab || tab.approval || unwanted.get(page) === documentId) return false;
  const isAgreed = await approvals.confirm({
    tabId: tab.tabId,
    title: "Save a file?",
    message: `${originOf(currentUrl(tab))} wants to save a file that you haven't asked for.`,
    detail: safeFileName(suggestedName),
    approveLabel: "Save",
  });
  if (!isAgreed) unwanted.set(page, documentId);
  return isAgreed;
}
