// The page of the organisation: signing in, what came with it, signing out.
import { useEffect, useRef, useState } from "preact/hooks";
import type { State } from "../../model/state.ts";
import { text } from "../../server/values.ts";
import type { Entry, EntryProps } from "../entry.ts";
import { Group, Item, Items, Read } from "../parts.tsx";
import { useAnswer, useWatch } from "../tasks.ts";
import { type AgentSide, readAgentSide } from "./agent-side.ts";
import { BrokenConnections } from "./broken-connections.tsx";
import { Disconnect } from "./disconnect.tsx";
import { type HandOver, organisationIn, recallOrganisation } from "./hand-over.ts";
import { NOT_KEPT, signIn } from "./membership.ts";
import { type OrganisationModels, readOrganisationModels } from "./models-of.ts";
import { DocumentForm, SignInForms } from "./sign-in.tsx";
import { SignOut } from "./sign-out.tsx";
import { WaitingModelList } from "./waiting-models.tsx";

/** When all is well, the cloud is asked only at every third look at the server. */
const SETTLED_LOOKS = 3;

function Organisation({ needs, base }: EntryProps) {
  const { server, memory } = needs;
  /**
   * Whether the next look asks the cloud, as the server's knowledge may be old. That happens at first, as long as
   * something is wrong, and now and then, since the organisation may have changed something.
   */
  const asksCloud = useRef(true);
  const looks = useRef(0);
  const change = needs.store.get().signing;
  const models = useAnswer(() => readOrganisationModels(server), change);
  const agent = useAnswer(async () => {
    const during = needs.store.get().signing;
    return { ...(await readAgentSide(server, base, asksCloud.current)), during };
  }, change);
  // Answers read during a sign-in or a sign-out say nothing about its outcome.
  const signing = change ?? agent.value?.during;
  const isLooking = useRef(false);
  const look = async () => {
    // Don't begin a look while another one runs: it would replace the one before, however long the cloud takes.
    if (isLooking.current) return;
    isLooking.current = true;
    const { problem, waiting = [] } = models.value ?? {};
    const isSettled = !problem && waiting.length === 0 && !agent.value?.problem;
    asksCloud.current = !isSettled || ++looks.current % SETTLED_LOOKS === 0;
    if (asksCloud.current) void askForModels();
    await Promise.all([models.reload(), agent.reload()]);
    isLooking.current = false;
  };
  const askForModels = () =>
    server.asHost("POST", "/cloud-provider-sync/run", { reason: "settings" }).then(models.reload, () => {});
  useEffect(() => {
    void askForModels();
    // Ask for the connections anew, as an administrator may have changed them.
    const path = `${base}/mcp/tidewell-cloud/reconcile`;
    void server.change("POST", path, { mode: "refresh_catalog" }).then(agent.reload, () => {});
  }, []);
  useWatch(look, false);

  const [problems, setProblems] = useState<string[]>([]);
  /** Name of the organisation to which the person is signing in. It may be another one than before. */
  const [joining, setJoining] = useState("");
  const enter = async (handOver: HandOver) => {
    setJoining(organisationIn(handOver));
    try {
      setProblems(await signIn(needs, handOver));
    } finally {
      setJoining("");
      await Promise.all([models.reload(), look()]);
    }
  };
  const leave = async () => {
    setProblems([]);
    await Promise.all([models.reload(), look()]);
  };
  const organisation = recallOrganisation(memory);
  // Once the tools are there, drop the problems of the sign-in that have solved themselves.
  const lasting = agent.value?.hasTools ? problems.filter((one) => one === NOT_KEPT) : problems;
  return (
    <>
      {organisation &&
        lasting.map((problem) => (
          <p key={problem} class="failure" role="alert">
            {problem}
          </p>
        ))}
      <Read answer={models} server={server}>
        {(found) => {
          const isStored = found.providers.length > 0 || agent.value?.isStored || organisation !== undefined;
          return (
            <>
              {(found.isSignedIn || isStored || joining) && (
                <Belongings
                  models={found}
                  agent={agent.value}
                  joining={joining}
                  name={text(organisation?.name) || "your organisation"}
                  signing={signing}
                />
              )}
              {/* Without any tools, each broken connection would only repeat that. */}
              {agent.value?.hasTools && <BrokenConnections broken={agent.value.broken} needs={needs} />}
              <WaitingModelList waiting={found.isRefused ? [] : found.waiting} needs={needs} />
              {(found.isSignedIn || isStored) && <SignOut needs={needs} done={leave} />}
              {found.isSignedIn ? (
                <DocumentForm
                  needs={needs}
                  enter={enter}
                  title="With a newer document"
                  hint="Paste it when your organisation has handed out a new one: it brings changed plugins, tools and sign-ins."
                />
              ) : (
                <SignInForms needs={needs} enter={enter} />
              )}
            </>
          );
        }}
      </Read>
      <Disconnect needs={needs} done={leave} />
    </>
  );
}

function explainStanding(
  { isRefused, isSignedIn, problem }: OrganisationModels,
  { signing, joining, name }: Pick<BelongingsProps, "signing" | "joining" | "name">,
): string {
  if (joining) return `Signing in to ${joining} …`;
  if (signing === "out") return `Signing out of ${name} …`;
  if (isRefused) return `${problem} This came from ${name}:`;
  if (isSignedIn) return `You are signed in to ${name}. This came with it:`;
  if (signing === "in") return `Signing in to ${name} …`;
  return `You are not signed in to ${name}. What came from there is still here, but no longer follows its changes: sign in again, or out.`;
}

interface BelongingsProps {
  models: OrganisationModels;
  /** Undefined until the first answer. */
  agent: AgentSide | undefined;
  name: string;
  /** Name of the organisation to which somebody is signing in now, or empty. */
  joining: string;
  signing: State["signing"];
}

const SHOWN_REFUSALS = 5;

function shortened(refused: readonly string[]): string {
  const more = refused.length - SHOWN_REFUSALS;
  return [...refused.slice(0, SHOWN_REFUSALS), ...(more > 0 ? [`… and ${more} more`] : [])].join("\n");
}

const TOOLS_AWAY = "They work again once the organisation's cloud can be reached.";

function Belongings({ models, agent, ...standing }: BelongingsProps) {
  const { signing } = standing;
  const { isSignedIn, isRefused, isAway, isComing, providers, problem, refused } = models;
  const names = providers.map((provider) => provider.name).join(", ");
  // Show a line for this from the start, so that nothing below moves while somebody is about to click it.
  const toolProblem = agent?.problem || (isAway && agent?.isUnseen ? TOOLS_AWAY : "");
  const unknown = isAway ? "Not known while the cloud is away" : "Not known at the moment";
  const areComing = isComing || (signing === "in" && !isSignedIn);
  const isComingStill = signing === "in" || !agent || agent.areComing;
  const has = (items: readonly string[] | undefined) =>
    items?.join(", ") || (isComingStill ? "Looking" : items ? "None" : unknown);
  return (
    <Group hint={explainStanding(models, standing)}>
      <Items empty="">
        <Item
          name="Models"
          detail={[names || (areComing ? "" : "None"), isRefused ? "" : problem].filter(Boolean).join("\n")}
          state={problem ? "Not up to date" : areComing ? "Coming" : undefined}
          isBad={problem !== ""}
        />
        {refused.length > 0 && (
          <Item
            name="Left out of the models"
            detail={shortened(refused)}
            state="Tell its administrator"
            isBad
          />
        )}
        <Item
          name="Tools"
          detail={isComingStill ? "" : toolProblem}
          state={isComingStill ? "Coming" : toolProblem ? "Not usable" : agent.hasTools ? "Ready" : "None"}
          isBad={!isComingStill && toolProblem !== ""}
        />
        <Item name="Skills" detail={has(agent?.skills)} />
        <Item name="Automations" detail={has(agent?.automations)} />
        {agent?.hasRules && <Item name="Rules" detail="Set by your organisation" />}
      </Items>
    </Group>
  );
}

export const organisationEntry: Entry = { id: "organisation", title: "Organisation", View: Organisation };
