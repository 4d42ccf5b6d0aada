// A plugin that the organisation offers. If it starts or calls something, the person sees what before it is installed.
import { useState } from "preact/hooks";
import type { SettingsClient } from "../../server/settings-client.ts";
import { record, texts } from "../../server/values.ts";
import { Item } from "../parts.tsx";
import type { Task } from "../tasks.ts";
import type { OfferedPlugin } from "./hand-over.ts";

export interface OfferWay {
  server: SettingsClient;
  base: string;
  task: Task;
  /** Called when the plugin is installed. */
  done: () => Promise<unknown>;
}

interface Props extends OfferWay {
  offer: OfferedPlugin;
  detail: string;
  action: "Install" | "Update";
}

export function PluginOffer({ offer, detail, action, server, base, task, done }: Props) {
  const plugin = JSON.stringify(offer.body);
  const [shown, setShown] = useState<{ plugin: string; reach: string[] }>();
  // Show it again if the plugin has changed: a newer document may have put something else behind the same name.
  const reach = shown?.plugin === plugin ? shown.reach : [];
  const path = `${base}/cloud-plugins`;
  const press = () =>
    task.run(async () => {
      if (reach.length === 0) {
        const look = await server.ask("POST", path, { ...record(offer.body), dryRun: true });
        const found = readReach(record(look).reach);
        setShown({ plugin, reach: found });
        if (found.length > 0) return;
      }
      await server.change("POST", path, offer.body);
      await done();
    });
  return (
    <Item name={offer.name} detail={[detail, ...reach].join("\n")}>
      <button type="button" disabled={task.isBusy} onClick={({ detail }) => detail > 1 || void press()}>
        {reach.length > 0 ? `${action} with these` : action}
      </button>
    </Item>
  );
}

/** Returns a line for each program, each address, and each agent that may do something without asking. */
export function readReach(reach: unknown): string[] {
  const { programs, addresses, allowances } = record(reach);
  return [
    ...texts(programs).map((program) => `Starts ${program}`),
    ...texts(addresses).map((address) => `Calls ${address}`),
    ...texts(allowances).map((tools) => `Allows without asking: ${tools}`),
  ];
}
