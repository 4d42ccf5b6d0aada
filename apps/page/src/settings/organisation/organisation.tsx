// The organisation: signing in, what came with it, signing out.
import { useState } from "preact/hooks";
import type { SettingsClient } from "../../server/settings-client.ts";
import { isRecord, list, record, text } from "../../server/values.ts";
import type { Entry, EntryProps, SettingsNeeds } from "../entry.ts";
import { Confirm, Group, Item, Items, Problem, Read } from "../parts.tsx";
import { useAnswer, useTask, useWatch } from "../tasks.ts";
import { Disconnect } from "./disconnect.tsx";
import { signOut } from "./membership.ts";
import { SignInForms } from "./sign-in.tsx";

interface Membership {
  isSignedIn: boolean;
  /** Why the models don't follow the organisation's changes; empty when they do. */
  modelsProblem: string;
  models: string[];
  skills: string[];
  automations: string[];
  hasRules: boolean;
  /** What keeps the agent from the organisation's tools; empty when nothing does. */
  toolsProblem: string;
  hasTools: boolean;
}

async function readMembership(server: SettingsClient, base: string): Promise<Membership> {
  const [sync, health, skills, automations, policy] = await Promise.all([
    server.read("/cloud-provider-sync/status"),
    server.read(`${base}/mcp/tidewell-cloud/health`).catch(() => ({})),
    server.read("/experimental/connect/skills").catch(() => ({})),
    server.read("/experimental/connect/automations").catch(() => ({})),
    server.read("/managed-policy").catch(() => ({})),
  ]);
  const { hasSession, providers, lastRun } = record(sync);
  const { usable, phase, firstFailure } = record(health);
  const rules = record(policy).policy;
  return {
    isSignedIn: hasSession === true,
    modelsProblem: explainSync(record(lastRun)),
    models: list(providers).map((provider) => text(record(provider).name)),
    skills: names(record(skills).skills),
    automations: names(record(record(automations).index).automations),
    hasRules: isRecord(rules) && Object.keys(rules).length > 0,
    hasTools: usable === true,
    toolsProblem: usable === true || phase === "missing_desired" ? "" : text(record(firstFailure).message),
  };
}

function explainSync({ status, message }: Record<string, unknown>): string {
  if (status !== "failed") return "";
  return /_40[13]$/.test(text(message))
    ? "Your organisation refuses this sign-in. Sign out, then in again."
    : "The last look for changes failed. The app goes on trying.";
}

function names(value: unknown): string[] {
  return list(value).map((one) => text(record(one).title) || text(record(one).name));
}

function Organisation({ needs, base }: EntryProps) {
  const { server } = needs;
  const membership = useAnswer(() => readMembership(server, base));
  useWatch(membership.reload, false);
  const [problems, setProblems] = useState<string[]>([]);
  const show = async (found: string[]) => {
    setProblems(found);
    await membership.reload();
  };
  return (
    <>
      {problems.map((problem) => (
        <p key={problem} class="failure" role="alert">
          {problem}
        </p>
      ))}
      <Read answer={membership} server={server}>
        {(found) =>
          found.isSignedIn ? (
            <SignedIn membership={found} needs={needs} done={() => show([])} />
          ) : (
            <>
              {found.hasTools && (
                <p class="hint">
                  The agent can still use the organisation's tools, but its models and rules no longer follow
                  changes. Sign in again, or out.
                </p>
              )}
              <SignInForms needs={needs} done={show} />
              {found.hasTools && <SignOut needs={needs} done={() => show([])} />}
            </>
          )
        }
      </Read>
      <Disconnect needs={needs} />
    </>
  );
}

interface SignedInProps {
  membership: Membership;
  needs: SettingsNeeds;
  done: () => Promise<void>;
}

function SignedIn({ membership, needs, done }: SignedInProps) {
  const { models, modelsProblem, skills, automations, hasRules, hasTools, toolsProblem } = membership;
  const tools = hasTools ? "Ready" : toolsProblem ? "Not usable" : "None";
  return (
    <>
      <Group hint="You are signed in. This came with it:">
        <Items empty="">
          <Item
            name="Models"
            detail={[models.join(", ") || "None", modelsProblem].filter(Boolean).join("\n")}
            state={modelsProblem && "Not up to date"}
            isBad
          />
          <Item name="Tools" detail={toolsProblem} state={tools} isBad={toolsProblem !== ""} />
          <Item name="Skills" detail={skills.join(", ") || "None"} />
          <Item name="Automations" detail={automations.join(", ") || "None"} />
          <Item name="Rules" detail={hasRules ? "Set by your organisation" : "None"} />
        </Items>
      </Group>
      <SignOut needs={needs} done={done} />
    </>
  );
}

function SignOut({ needs, done }: Omit<SignedInProps, "membership">) {
  const task = useTask();
  const act = () =>
    task.run(async () => {
      await signOut(needs).finally(done);
    });
  return (
    <>
      <div class="buttons">
        <Confirm
          label="Sign out"
          sure="Sign out everywhere here"
          isDisabled={task.isBusy}
          act={() => void act()}
        />
      </div>
      <Problem of={task} server={needs.server} />
    </>
  );
}

export const organisationEntry: Entry = { id: "organisation", title: "Organisation", View: Organisation };
