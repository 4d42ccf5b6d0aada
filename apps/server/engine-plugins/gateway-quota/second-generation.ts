// The plugin for the engine's second generation. Its options name the gateway's providers with their addresses.

import { ensurePlainObject, isRecord } from "@tidewell/base/values.ts";
import { gatewayBase } from "../../engine/v2/quota.ts";
import { definePlugin } from "../plugin-host.ts";
import { explainQuota } from "./explain.ts";

export default definePlugin((_engine, options) => ({
  configure({ providers }) {
    for (const [id, address] of Object.entries(ensurePlainObject(options.providers))) {
      const { settings } = ensurePlainObject(ensurePlainObject(providers)[id]);
      const base = gatewayBase(id, address);
      if (base && isRecord(settings)) explainQuota(settings, base);
    }
  },
}));
