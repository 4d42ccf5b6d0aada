/** The two programs that can be the engine. Their APIs differ, and both may run at once. */
export type EngineKind = "v1" | "v2";
