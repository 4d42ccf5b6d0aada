// The pages of the settings, in their order. A new one is a module of its own and a line here.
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

export const ENTRY_GROUPS: readonly { title?: string; entries: readonly Entry[] }[] = [
  { title: "Everywhere", entries: [modelsEntry, organisationEntry] },
  // Named after the workspace.
  {
    entries: [
      mcpEntry,
      appsEntry,
      skillsEntry,
      commandsEntry,
      pluginsEntry,
      permissionsEntry,
      historyEntry,
      diagnosisEntry,
    ],
  },
  {
    title: "Preferences",
    entries: [updatesEntry, desktopIntegrationEntry, browserLoginsEntry, crashReportsEntry, freshStartEntry],
  },
];
