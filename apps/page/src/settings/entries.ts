// The pages of the settings, in their order. To add one, write a module with its `Entry`, and name it here.
import { browserLoginsEntry } from "./app/browser-logins.tsx";
import { crashReportsEntry } from "./app/crash-reports.tsx";
import { desktopIntegrationEntry } from "./app/desktop-integration.tsx";
import { freshStartEntry } from "./app/fresh-start.tsx";
import { updatesEntry } from "./app/updates.tsx";
import { diagnosisEntry } from "./diagnosis/diagnosis.tsx";
import type { Entry } from "./entry.ts";
import { historyEntry } from "./history.tsx";
import { modelsEntry } from "./models.tsx";
import { organisationEntry } from "./organisation/organisation.tsx";
import { permissionsEntry } from "./permissions.tsx";
import { appsEntry } from "./tools/apps.tsx";
import { commandsEntry, skillsEntry } from "./tools/documents.tsx";
import { mcpEntry } from "./tools/mcp-servers.tsx";
import { pluginsEntry } from "./tools/plugins.tsx";
import { sharingEntry } from "./tools/sharing.tsx";

export interface EntryGroup {
  /** Without a title, the group is named after the workspace. */
  title?: string;
  entries: readonly Entry[];
}

export const ENTRY_GROUPS: readonly EntryGroup[] = [
  { title: "Everywhere", entries: [modelsEntry, organisationEntry] },
  {
    entries: [
      mcpEntry,
      appsEntry,
      skillsEntry,
      commandsEntry,
      pluginsEntry,
      permissionsEntry,
      historyEntry,
      sharingEntry,
      diagnosisEntry,
    ],
  },
  {
    title: "Preferences",
    entries: [updatesEntry, desktopIntegrationEntry, browserLoginsEntry, crashReportsEntry, freshStartEntry],
  },
];

/** Returns the groups of pages. In the app, pages that hold in all workspaces move to the group for these. */
export function entryGroupsFor(isApp: boolean): readonly EntryGroup[] {
  if (!isApp) return ENTRY_GROUPS;
  const moved = ENTRY_GROUPS.flatMap(({ entries }) => entries.filter(({ isForAllInApp }) => isForAllInApp));
  return ENTRY_GROUPS.map(({ title, entries }, index) => ({
    title,
    entries: index === 0 ? [...entries, ...moved] : entries.filter((entry) => !moved.includes(entry)),
  }));
}
