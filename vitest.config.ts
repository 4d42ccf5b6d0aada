import { basename } from "node:path";
import { configDefaults, defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";

/** They replace modules, or change what a process has once: its log file and its output. */
const APART = [
  "apps/desktop/maintenance/nuke/removal.test.ts",
  "apps/desktop/shell/desk/x-window.test.ts",
  "tests/{company-network,enforced-policy}.test.ts",
  "apps/server/engine-plugins/pdf-attachments/*.test.ts",
  "apps/server/organisation/policy/service.test.ts",
  "apps/server/organisation/providers/full-disk.test.ts",
  "apps/server/engine/configuration/runtime-config-file.test.ts",
  "packages/base/transports.test.ts",
  "apps/server/platform/log/*.test.ts",
  "apps/server/platform/store/shared-file.test.ts",
  "apps/server/workspace/files/{catalog,replace-file}.test.ts",
  "apps/server/workspace/trust/settings-to-read.test.ts",
  "packages/pdf-attachments/{derive,pdf-reader,verified-files}.test.ts",
];
const UNITS = ["apps/{page,server}/**/*.test.ts", "packages/**/*.test.ts"];

/** The longest ones start first: begun late, each would keep the whole run waiting at its end. */
const LONGEST = [
  "page-drafts",
  "page-organisation",
  "agent",
  "panel",
  "desktop",
  "page-settings",
  "real-permissions",
  "mcp-servers",
  "real-access",
  "page-truth",
  "browser",
  "fresh-start",
  "page-reading",
  "page-journey",
  "whole-day",
  "engine-contract",
  "real-life",
  "saving",
  "real-newcomer",
  "real-mcp-start",
  "remote-workspaces",
  "updates",
  "page-focus",
  "real-commands",
  "other-servers",
  "real-rules",
  "task-recovery",
  "stranger-folders",
  "plan.property",
  "real-conversation",
  "program",
  "real-tools",
  "conversations",
  "team-repositories",
  "silent-drive",
  "page-in-browser",
  "real-files",
  "real-accounts",
  "real-browser",
  "real-settings",
  "real-mcp",
  "desktop-terminal-and-files",
  "mcp-week",
  "person-beside",
  "partition",
  "extensions",
];

class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const placeOf = ({ moduleId }: TestSpecification) => {
      const place = LONGEST.indexOf(basename(moduleId, ".test.ts"));
      return place === -1 ? LONGEST.length : place;
    };
    return (await super.sort(files)).sort((one, other) => placeOf(one) - placeOf(other));
  }
}

export default defineConfig({
  test: {
    sequence: { sequencer: LongestFirst },
    environment: "node",
    pool: "forks",
    // The programs that the tests start need cores as well.
    maxWorkers: "75%",
    // No test waits long in vain, as each wait has its own limit. But a whole day with the real engine takes some minutes
    // on an idle machine, and several times as long on a busy one.
    testTimeout: 900_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 180_000 } },
    globalSetup: ["tests/support/build.ts"],
    setupFiles: ["tests/support/clean-environment.ts"],
    projects: [
      {
        extends: true,
        test: {
          name: "apart",
          include: APART,
          setupFiles: ["tests/support/own-temporary-folder.ts"],
        },
      },
      {
        extends: true,
        test: {
          name: "programs",
          include: ["{apps/desktop,tests}/**/*.test.ts"],
          exclude: [...configDefaults.exclude, ...APART],
          isolate: false,
          setupFiles: ["tests/support/own-temporary-folder.ts"],
        },
      },
      {
        extends: true,
        test: {
          name: "units",
          include: UNITS,
          exclude: [...configDefaults.exclude, ...APART],
          // Loading the server's modules takes longer than most of these tests: one process after another does it once.
          isolate: false,
        },
      },
    ],
  },
});
