// Asks the person before the import does anything. The app's page has no part in the question.
import type { Desk } from "../../shell/index.ts";
import type { Confirmation } from "./login-sync.ts";

interface Question {
  button: string;
  title: string;
  detail: string;
}

const QUESTIONS: Record<Confirmation["action"], (sites: string) => Question> = {
  discover: () => ({
    button: "Look for browsers",
    title: "Look for browser profiles?",
    detail:
      "Velmora will look only for supported browser profile locations. It will not read cookie databases until you " +
      "choose a profile and confirm again.",
  }),
  read: () => ({
    button: "Read sites",
    title: "Read logins from this browser?",
    detail:
      "Velmora will read login metadata from this profile so you can choose sites. Nothing syncs until you confirm " +
      "those sites, and the source browser is never changed.",
  }),
  configure: (sites) => ({
    button: "Enable sync",
    title: "Enable browser login sync?",
    detail:
      `Velmora will keep reading login cookies for these sites until you pause or disconnect: ${sites}. ` +
      "It never changes the source browser.",
  }),
  resume: () => ({
    button: "Resume sync",
    title: "Resume browser login sync?",
    detail:
      "Velmora will resume reading the sites you selected from this profile. It never changes the source browser.",
  }),
};

export async function askForConsent(
  desk: Pick<Desk, "messageBox">,
  { action, source, sites = [] }: Confirmation,
): Promise<boolean> {
  const { button, title, detail } = QUESTIONS[action](sites.join(", "));
  const message = source
    ? `${source.label} · ${source.profile}`
    : "Supported browser profiles on this computer";
  const buttons = [button, "Cancel"];
  const box = { type: "warning", title, message, detail, buttons, defaultId: 1, cancelId: 1 } as const;
  return (await desk.messageBox(box)) === 0;
}
