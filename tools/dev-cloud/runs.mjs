// Offers runs by hand, in place of an Automation's schedule.
import { checked, HttpError } from "../http.mjs";
import { tick } from "./tokens.mjs";

export const offeredRuns = {
  "POST /runs"({ state, headers, body }) {
    // Only JSON, as a foreign web page can post other types without asking.
    if (!/^application\/json\b/.test(headers["content-type"] ?? ""))
      throw new HttpError(400, "Post application/json", "invalid_request");
    const { instructions, name } = checked(body, { instructions: "string", name: "string?" });
    const runId = `run_${tick()}`;
    const automation = { automationId: "aut_offered", automationName: name ?? "Development run" };
    // Without a model, so that the engine chooses one.
    state.work.push({ runId, ...automation, instructions });
    return { runId };
  },
};

export async function offerRun(instructions, cloud) {
  const response = await fetch(`${cloud}/runs`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ instructions }),
  }).catch(() => undefined);
  if (!response?.ok)
    throw new Error(`${cloud} ${response ? `answers ${response.status}` : "cannot be reached"}`);
  const { runId } = JSON.parse(await response.text());
  console.log(`offered: ${runId}. A desktop app that is signed in here takes it within a minute.`);
}
