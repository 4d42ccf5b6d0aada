// The organisation: signing in, what came with it, signing out.
import { useState } from "preact/hooks";
import type { SettingsClient } from "../../server/settings-client.ts";
import { isRecord, list, record, text } from "../../server/values.ts";
import type { Entry, EntryProps, SettingsNeeds } from "../entry.ts";
import { Confirm, Group, Item, Items, Problem, Read } from "../parts.tsx";
import { useAnswer, useTask } from "../tasks.ts";
import { signOut } from "./membership.ts";
import { SignInForms } from "./sign-in.tsx";

interface Membership {
  isSignedIn: boolean;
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
  const { hasSession, providers } = record(sync);
  const { usable, phase, firstFailure } = record(health);
  const rules = record(policy).policy;
  return {
    isSignedIn: hasSession === true,
    models: list(providers).map((provider) => text(record(provider).name)),
    skills: names(record(skills).skills),
    automations: names(record(record(automations).index).automations),
    hasRules: isRecord(rules) && Object.keys(rules).length > 0,
    hasTools: usable === true,
    toolsProblem: usable === true || phase === "missing_desired" ? "" : text(record(firstFailure).message),
  };
}

function names(value: unknown): string[] {
  return list(value).map((one) => text(record(one).title) || text(record(one).name));
}

function Organisation({ needs, base }: EntryProps) {
  const { server } = needs;
  const membership = useAnswer(() => readMembership(server, base));
  const [problems, setProblems] = useState<string[]>([]);
  const signedIn = async (found: string[]) => {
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
            <SignedIn membership={found} needs={needs} reload={membership.reload} />
          ) : (
            <>
              {found.hasTools && (
                <p class="hint">
                  The agent can still use the organisation's tools, but its models and rules no longer follow
                  changes. Sign in again, or out.
                </p>
              )}
              <SignInForms needs={needs} done={signedIn} />
              {found.hasTools && <SignOut needs={needs} reload={membership.reload} />}
            </>
          )
        }
      </Read>
    </>
  );
}

interface SignedInProps {
  membership: Membership;
  needs: SettingsNeeds;
  reload: () => Promise<void>;
}

function SignedIn({ membership, needs, reload }: SignedInProps) {
  const { models, skills, automations, hasRules, hasTools, toolsProblem } = membership;
  const tools = hasTools ? "Ready" : toolsProblem ? "Not usable" : "None";
  return (
    <>
      <Group hint="You are signed in. This came with it:">
        <Items empty="">
          <Item name="Models" detail={models.join(", ") || "None"} />
          <Item name="Tools" detail={toolsProblem} state={tools} isBad={toolsProblem !== ""} />
          <Item name="Skills" detail={skills.join(", ") || "None"} />
          <Item name="Automations" detail={automations.join(", ") || "None"} />
          <Item name="Rules" detail={hasRules ? "Set by your organisation" : "None"} />
        </Items>
      </Group>
      <SignOut needs={needs} reload={reload} />
    </>
  );
}

function SignOut({ needs, reload }: Omit<SignedInProps, "membership">) {
  const task = useTask();
  const act = () =>
    task.run(async () => {
      await signOut(needs);
      await reload();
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
