// Runs in the engine's process before its own program.
import { RUN_FIRST } from "../engine/configuration/plugin-paths.ts";
import { repairHeadsEachTime } from "./ground-rules/repeated-heads.ts";
import { keepSettingsAsWritten } from "./ground-rules/settings-as-written.ts";

// Programs that the engine starts may be of the same kind.
delete process.env[RUN_FIRST];
keepSettingsAsWritten();
repairHeadsEachTime();
