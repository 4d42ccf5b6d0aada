/** The engine's own hosted service. It counts as connected without any key, so the engine would answer with it. */
export const FREE_PROVIDER = { id: "opencode", name: "OpenCode Zen", env: ["OPENCODE_API_KEY"] };
