// Deletes what the app itself knows of a sign-in, beside the server's session.
import { endCrashReports } from "../app/crash-reports.tsx";
import type { SettingsNeeds } from "../entry.ts";
import { forgetHandOver } from "./hand-over.ts";

export async function forgetSignIn(needs: SettingsNeeds): Promise<void> {
  const { memory, desktop } = needs;
  // Delete these first: with them still stored, the next start would sign in again.
  if (desktop) {
    await desktop.invokeDesktop("organisationSessionKeep", null);
    await desktop.invokeDesktop("automationRunnerConfigure", null);
  }
  forgetHandOver(memory);
  await endCrashReports(needs);
}
