import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{apps,packages,tests}/**/*.test.ts"],
    environment: "node",
    pool: "forks",
    // Many tests start programs; on a busy machine that takes its time.
    testTimeout: 60_000,
    hookTimeout: 30_000,
    expect: { poll: { timeout: 20_000 } },
    globalSetup: ["tests/support/build.ts"],
    setupFiles: ["tests/support/clean-environment.ts"],
  },
});
