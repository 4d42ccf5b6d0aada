// Plain JavaScript, as programs that Node runs without a build step load it too.

/** The `$schema` of an organisation's skill index: the Agent Skills discovery schema, version 0.2.0. */
export const SKILL_INDEX_SCHEMA = "https://schemas.agentskills.io/discovery/0.2.0/schema.json";
