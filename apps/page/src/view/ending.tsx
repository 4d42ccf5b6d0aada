// Stands below the last message: says that the agent works or tries again, or why nothing more comes.
import { useRef } from "preact/hooks";
import { failureText, helpFor, INTERRUPTED, LOST, retryText } from "../model/failure-words.ts";
import type { State } from "../model/state.ts";
import { lastMessage } from "../model/transcript.ts";
import type { Workbench } from "../model/workbench.ts";
import { STOPPED } from "../server/read-message.ts";
import type { Failure, Retry } from "../server/shapes.ts";

const SILENT = "Nothing has come from the model for over a minute. It may still be thinking.";

interface WorkingProps {
  /** Changes when the answer goes on. */
  step: string;
  retry: Retry | undefined;
  /** Stops the agent and has it go on. Set if the model may have fallen silent. */
  tryAgain: (() => Promise<void>) | undefined;
}

export function Working({ step, retry, tryAgain }: WorkingProps) {
  // Keep saying why the agent tries again until the answer goes on: a silent provider holds up each try for minutes.
  const last = useRef({ step, retry });
  if (retry || last.current.step !== step) last.current = { step, retry };
  const words = last.current.retry ? retryText(last.current.retry) : "Working";
  return (
    <>
      <p class="working">
        <span class="working-dot" aria-hidden="true" />
        <span aria-live="polite">{tryAgain ? SILENT : words}</span>
      </p>
      {tryAgain && <TryAgain act={tryAgain} />}
    </>
  );
}

interface Props {
  state: State;
  workbench: Workbench;
  openModels: () => void;
  /** True if the last answer has no end, and nothing works on it any more. */
  isStandingStill: boolean;
}

/** The ending of a conversation in which the agent doesn't work. */
export function Ending({ state, workbench: { prompts }, openModels, isStandingStill }: Props) {
  const last = lastMessage(state.messages);
  const { lastSent } = prompts;
  // "Interrupted" means that the app or the engine has ended during the answer.
  const hasStopped = last?.failure?.name === INTERRUPTED || last?.failure?.name === STOPPED;
  const failure = state.failedTurns.get(state.conversationId);
  const reason = failure && failure.name !== STOPPED && (
    <p class="failure" role="alert">
      {failureText(failure)}
    </p>
  );
  if (isStandingStill || hasStopped) {
    return (
      <>
        {isStandingStill && reason}
        <TryAgain act={() => prompts.resume()} />
      </>
    );
  }
  if (last?.failure?.name === LOST && lastSent) return <TryAgain act={() => prompts.sendAgain(lastSent)} />;
  const waysOut = (failure: Failure) => (
    <WaysOut failure={failure} openModels={openModels} tryAgain={() => prompts.resume()} />
  );
  if (!last) return null;
  if (last.failure) return waysOut(last.failure);
  if (last.role === "assistant") {
    const isRefused =
      !last.isUnfinished && last.parts.some((part) => part.kind === "tool" && part.status === "refused");
    return isRefused ? <p class="stopped">The agent has stopped at your no. Tell it how to go on.</p> : null;
  }
  if (reason) {
    return (
      <>
        {reason}
        {waysOut(failure)}
      </>
    );
  }
  // The engine doesn't answer prompts that have waited behind a stopped turn.
  if (!failure && last.id !== state.standstill) return null;
  return <p class="stopped">Not answered. The agent reads it together with your next message.</p>;
}

/** Offers what to do after a failure. The question stays in the conversation and needn't be written again. */
function WaysOut(props: { failure: Failure; openModels: () => void; tryAgain: () => Promise<void> }) {
  const { failure, openModels, tryAgain } = props;
  const help = helpFor(failure);
  if (!help) return null;
  return (
    <div class="buttons">
      <TryAgain act={tryAgain} />
      {help === "model" && (
        <button type="button" onClick={openModels}>
          Models and keys …
        </button>
      )}
    </div>
  );
}

function TryAgain({ act }: { act: () => Promise<void> }) {
  return (
    <button type="button" class="try-again" onClick={() => void act()}>
      Try again
    </button>
  );
}
