// The plugin for the engine's first generation, whose configuration names the gateway's providers.

import { ensurePlainObject, isRecord } from "@tidewell/base/values.ts";
import { gatewayBase } from "../../engine/v2/quota.ts";
import { definePlugin } from "../plugin-host.ts";
import { explainQuota } from "./explain.ts";

export default definePlugin(() => ({
  configure({ provider }) {
    for (const [id, entry] of Object.entries(ensurePlainObject(provider))) {
      const { options } = ensurePlainObject(entry);
      const base = isRecord(options) && gatewayBase(id, options.baseURL);
      if (base) explainQuota(options, base);
    }
  },
}));
