/** The engine's own hosted service. Without any key it counts as connected, and the engine would answer with it. */
export const FREE_PROVIDER = { id: "opencode", name: "OpenCode Zen", env: ["OPENCODE_API_KEY"] };
