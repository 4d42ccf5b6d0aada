// Runs in the engine's process before its own program.
import { RUN_FIRST } from "../engine/configuration/plugin-paths.ts";
import { useFreshConnections } from "./ground-rules/fresh-connections.ts";
import { repairHeadsEachTime } from "./ground-rules/repeated-heads.ts";
import { keepSettingsAsWritten } from "./ground-rules/settings-as-written.ts";

// Remove the variable that has this file run: programs that the engine starts may have the same runtime, and obey it,
// too.
delete process.env[RUN_FIRST];
keepSettingsAsWritten();
repairHeadsEachTime();
useFreshConnections();
