// Reasons why the agent did not get what it asked for, in words that help it go on.

const MESSAGES = {
  missing_session: "The request names no conversation.",
  browser_disabled: "The person has switched off your use of the browser.",
  paused: "The person has taken over the browser. Go on only when they let you.",
  tab_closed: "There is no such tab. Open one first.",
  wrong_conversation: "This tab belongs to another conversation.",
  website_blocked: "This address is not allowed here.",
  busy: "Another operation is still at work in this tab.",
  timeout: "Browser operation timed out. Observe the page before deciding what remains.",
  needs_attention:
    "Select this tab in its conversation's browser panel to review its website action, then retry.",
  stale_observation: "The page has changed since it was observed. Nothing was done. Observe it again.",
  unknown_element: "The observation has no such element.",
  not_usable: "The element is hidden, covered or takes no text. Nothing was done.",
  partly_done: "The text was typed, but the keyboard then left the field, so Enter was not pressed.",
  denied: "The person did not allow this.",
  crashed: "The page has crashed. Reload it, or lead the tab to another one.",
  load_failed: "The page could not be loaded.",
  invalid_request: "The request lacks something, or has something of the wrong kind.",
  browser_operation_failed: "Browser operation could not finish. Observe the page or take over to continue.",
} as const;

export type FailureCode = keyof typeof MESSAGES;

export class TaskFailure extends Error {
  readonly code: FailureCode;

  constructor(code: FailureCode, message: string = MESSAGES[code]) {
    super(message);
    this.code = code;
  }
}

export const UNTRUSTED = "untrusted-site-content";

/**
 * Makes the answer to a failed request. `dispatched` means that the action may have reached the page, so that repeating
 * it could do it twice.
 */
export function failureRecord(error: unknown, dispatched: boolean) {
  const { code, message } =
    error instanceof TaskFailure ? error : new TaskFailure("browser_operation_failed");
  return {
    ok: false,
    code,
    error: message,
    dispatched,
    mayHaveChangedState: dispatched,
    retrySafe: false,
    next: dispatched ? "observe_before_retry" : "review",
    trust: UNTRUSTED,
  };
}
