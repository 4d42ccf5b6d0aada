// Asks for the organisation's models at once when an answer has failed. After a change of keys, answers fail until the
// new one is here. The server asks only every few minutes, while a person who has read the failure tries again at once.
import { isOfOrganisation } from "../../model/provider-names.ts";
import type { SettingsNeeds } from "../entry.ts";

export function followFailedAnswers({ store, server }: SettingsNeeds): void {
  let known = "";
  store.subscribe(() => {
    const { messages } = store.get();
    const last = messages.at(-1);
    if (!last?.failure || last.id === known) return;
    known = last.id;
    const model = messages.findLast((message) => message.model)?.model;
    if (!model || !isOfOrganisation(model.providerID)) return;
    server.asHost("POST", "/cloud-provider-sync/run", { reason: "answer_failed" }).catch(() => {});
  });
}
